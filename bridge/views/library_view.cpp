/*
 * Shows one part of a library in Fusion's editor and answers with its name and a picture.
 * show_library_view holds the editor's turn throughout and calls open_library_view, which resolves
 * the name, brings the library to the front, sends EDIT, clears any offer to create the part and
 * fits the window. Each of these steps can end the call with a refusal, and the next one relies on
 * it having passed. An empty library path stands for whichever library is in front; the document
 * id is then null in the commands.
 */
#include "bridge/views/library_view.h"

#include <re2/re2.h>

#include <optional>

#include "bridge/common/documents_of_files.h"
#include "bridge/common/front_document.h"
#include "bridge/common/part_names.h"
#include "bridge/views/library_in_front.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/banner.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/windows.h"
#include "core/editor_turn.h"
#include "core/log.h"
#include "core/records/timings.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "lbr/error.h"
#include "lbr/listing.h"
#include "lbr/xml.h"

namespace {

// If Fusion stays busy throughout, the pauses alone come to 7 * 15 s = 105 s before the last
// answer is given back.
constexpr int kEditAttempts = 7;
constexpr double kPromptClickSeconds = 12;

constexpr const char* kNotActive =
    "Could not make {} the ACTIVE document (active: {}), so EDIT was not issued - it would have driven the wrong "
    "library.";
constexpr const char* kNotActiveHint =
    "fusion_open_lbr the library, then re-call. In a batch, close the previous part's documents first (the "
    "create_library chain now does this itself).";
constexpr const char* kDeclined =
    "No {} named {} in the open library. Fusion offered to CREATE it; the bridge declined.";
constexpr const char* kDeclinedHint =
    "The prompt was answered (No) inside this call, so nothing is left blocking Fusion's main thread. Answering Yes "
    "would have created an EMPTY artifact and made this look like it worked. Pass libraryPath so the bridge can verify "
    "names up front and never raise the prompt at all.";
constexpr const char* kEditFailedHint =
    "The name must match the deviceset/artifact inside the OPEN library exactly. EDIT on a missing name pops a 'Create "
    "new?' dialog (run fusion_dismiss_blocking_dialogs if one appeared). fusion_get_app_state shows the active "
    "document; the .lbr's <symbol>/<package> name attributes are the source of truth.";

struct ViewWords {
  std::string_view view, label, noun;
};

constexpr ViewWords kViews[] = {
    {"sym", "symbol", "symbol"}, {"pac", "footprint", "footprint"}, {"dev", "component view", "device"}};

ViewWords words_for(std::string_view view) {
  for (const ViewWords& words : kViews)
    if (words.view == view) return words;
  // An unknown view serves as its own label and noun, so messages still have a word for it.
  return {view, view, view};
}

// Without a "/" rfind gives npos, and npos + 1 is 0, so the whole text is kept. Backslashes don't
// count as separators, which is why display_name replaces them first.
std::string file_name(const std::string& path) { return path.substr(path.rfind('/') + 1); }

// The ending is removed as often as it occurs: "C:\parts\amp.lbr.lbr" gives "amp". An empty path,
// or a file called just ".lbr", gives "Library".
std::string display_name(const std::string& library_path) {
  std::string name = file_name(replace_all(library_path, "\\", "/"));
  while (name.ends_with(".lbr")) name.resize(name.size() - 4);
  return name.empty() ? "Library" : name;
}

/// Without a path the library in front is asked: EDIT with a name that it hasn't got
/// succeeds, and leaves the part that was there before on the screen.
ResolvedName find_part(HandlerContext& context, const std::string& name, std::string_view view,
                       const std::string& library_path) {
  if (!library_path.empty()) return resolve_library_name(name, view, library_path);
  const std::optional<LibraryNames> names = LibraryNames::in_front(context);
  // When the library in front gives no list, the name is passed on unchecked, and
  // decline_create_prompts has to deal with a wrong one.
  return names ? names->resolve(name, view) : ResolvedName{name, {}};
}

/// The answer to EDIT, once Fusion is free and in the library editor. `document` is the library's id, or null for the
/// library in front.
Json edit_part(HandlerContext& context, const std::string& name, std::string_view view, const std::string& library_path,
               Json& document) {
  Json answer;
  // Two kinds of failure are worth another attempt: Fusion being in another editor, and Fusion
  // being busy. Any other error is returned at once, since repeating the command wouldn't change
  // it.
  for (int attempt = 1; attempt <= kEditAttempts; ++attempt) {
    answer = context.addin("electron_run", edit_command(name, view).merge(Json::object({{"documentId", document}})));
    if (answer["success"].is_true()) return answer;
    const std::string error = lower(text_member(answer, "error"));
    const std::string count = std::to_string(attempt);
    // Needs a path, because without one there is no telling which library to go back to.
    if (!library_path.empty() && (contains(error, "not in electronics editor") || contains(error, "current: design"))) {
      log_line(fill("EDIT {}.{} hit Design workspace (attempt {}) - re-entering the library editor and retrying",
                    {name, view, count}));
      // The library may have been reopened under a new id. `document` is a reference, so the next
      // EDIT and the caller's WINDOW FIT both go to the new one.
      document = ensure_library_in_front(context, library_path, 20).document_id;
      sleep_secs(1);
    } else if (contains(error, "busy")) {
      log_line(fill("EDIT {}.{} deferred - main thread busy (attempt {}), waiting 15s", {name, view, count}));
      sleep_secs(15);
    } else {
      return answer;
    }
  }
  return answer;
}

/// Answers No to Fusion's offers to create a part; whether one was about this part.
bool decline_create_prompts(HandlerContext& context, const std::string& name) {
  bool any = false, about_this = false;
  for (const ClassifiedWindow& prompt : list_dialogs(context)) {
    // Only offers to create something are answered. Those that belong to the user are left alone,
    // and one without a handle can't be clicked.
    if (prompt.category != "create_confirm" || !prompt.hwnd || is_users_dialog(context, *prompt.hwnd)) continue;
    std::string text = prompt.title;
    // The part's name may stand in the text of the dialog and not in its title, so the texts of
    // all its controls are searched too.
    for (const Json& control : read_controls(context, *prompt.hwnd)) text += " " + control["name"].as_text();
    any = true;
    about_this = about_this || contains(lower(text), lower(name));
    // Older prompts get their No as well, because any of them would block Fusion. Only one that
    // mentions the part, in capitals or not, changes the result.
    click_control(context, *prompt.hwnd, "No", kPromptClickSeconds);
  }
  if (about_this)
    log_line(
        fill("declined a Create-new prompt for {} - the name is not in the library (answering Yes would fabricate "
             "an empty artifact)",
             {json_text(name)}));
  else if (any)
    log_line(
        fill("declined a STALE Create-new prompt that does not mention {} - clearing it and trusting the EDIT's "
             "own result",
             {json_text(name)}));
  return about_this;
}

Json prompt_declined(std::string_view noun, const std::string& name) {
  return plain_failure(fill(kDeclined, {noun, py_str_literal(name)}),
                       {{"errorCode", "artifact_not_in_library"}, {"promptDeclined", true}, {"_hint", kDeclinedHint}});
}

Json edit_failed(const std::string& name, std::string_view view, const Json& answer) {
  return plain_failure(fill("EDIT {}.{} failed: {}", {name, view, text_member(answer, "error", "None")}),
                       {{"_hint", kEditFailedHint}});
}

// The view is already on the screen by now, so a file that can't be read or parsed just leaves
// these members out of the reply.
void add_library_names(const std::string& path, Json& reply) {
  const FileText file = read_file(path);
  if (!file) return;
  try {
    const lbr::LbrListing library = lbr::lbr_list_library(file.text);
    reply.merge(Json::object({{"libraryPath", path},
                              {"symbolNames", library.symbols},
                              {"packageNames", library.packages},
                              {"devicesetNames", library.devicesets},
                              {"has3d", !library.packages3d.empty()},
                              {"package3dNames", library.packages3d}}));
  } catch (const lbr::LbrError&) {
  }
}

}  // namespace

Json open_library_view(HandlerContext& context, const std::string& wanted, std::string_view view,
                       const std::string& library_path) {
  const ViewWords words = words_for(view);
  // The banner is a local of the whole function, so it lasts through every return below.
  const ActivityBanner banner(context, fill("{}: {} of {}", {display_name(library_path), words.label, wanted}),
                              fill("EDIT {}.{}, then WINDOW FIT", {wanted, view}),
                              timing_eta_known(context.settings_dir(), "show_library_view"));
  // Done before the library is brought to the front, so with a path a name that it lacks is
  // refused without changing what the user sees.
  const ResolvedName part = find_part(context, wanted, view, library_path);
  if (!part) return part.refusal;
  if (part.name != wanted)
    log_line(fill("resolved {} -> {} from the library (avoids a Create-new prompt)",
                  {json_text(wanted), json_text(part.name)}));
  // Stays null without a path, and then EDIT and WINDOW FIT go to the library in front.
  Json document;
  if (!library_path.empty()) {
    const LibraryInFront in_front = bring_library_to_front(context, library_path);
    if (!in_front) return library_not_active(library_path, in_front);
    document = in_front.document_id;
  }
  const Json edit = edit_part(context, part.name, view, library_path, document);
  // Whoever stands around add-in commands may have answered the prompt already.
  if (edit["createPromptDeclined"].is_true() || decline_create_prompts(context, part.name))
    return prompt_declined(words.noun, part.name);
  // Comes after the prompts on purpose: an EDIT that raised one may have failed too, and
  // artifact_not_in_library tells the caller more than a general failure.
  if (!edit["success"].is_true()) return edit_failed(part.name, view, edit);
  context.addin("electron_run", Json::object({{"command", "WINDOW FIT"}, {"documentId", document}}));
  // Lets the fitted view be drawn before show_library_view takes its picture.
  sleep_secs(1);
  return Json::object({{"success", true}, {"view", view}, {"name", part.name}, {"resolvedName", part.name}});
}

// Tries for 30 s, rests for 8 s and tries for another 60 s. The second call starts afresh and may
// open the file again, which the first may have used up. A refusal from the add-in ends it without
// the rest, since waiting wouldn't help.
LibraryInFront bring_library_to_front(HandlerContext& context, const std::string& library_path) {
  LibraryInFront in_front = ensure_library_in_front(context, library_path, 30);
  if (in_front || in_front.refusal.is_object()) return in_front;
  sleep_secs(8);
  return ensure_library_in_front(context, library_path, 60);
}

Json library_not_active(const std::string& library_path, const LibraryInFront& in_front) {
  // The add-in's own reason, such as a dialog in the way, goes before the general message.
  if (in_front.refusal.is_object()) return in_front.refusal;
  return failure("library_not_active",
                 fill(kNotActive, {file_name(library_path), py_str_literal(in_front.other_document)}), kNotActiveHint);
}

// Takes the first name it finds: the `name` argument without surrounding spaces, then the name of
// the fragment's root, then a search in the raw text. The result is empty when all three fail.
std::string xml_name_attr(const Json& args, std::string_view fragment_key) {
  const std::string given(trim(text_arg(args, "name")));
  if (!given.empty()) return given;
  const std::string& fragment = args[fragment_key].as_text();
  try {
    if (const std::string name = lbr::lbr_name(lbr::lbr_parse(fragment)); !name.empty()) return name;
  } catch (const lbr::LbrError&) {
  }
  // Serves text that doesn't parse, or whose root has no name, and takes the first attribute in
  // double quotes: a broken `<symbol name="OPA2"><pin name="1">` gives OPA2. Being static, the
  // pattern is compiled once.
  static const RE2 attribute(R"re(name="([^"]+)")re");
  std::string name;
  RE2::PartialMatch(fragment, attribute, &name);
  return name;
}

Json show_library_view(HandlerContext& context, const std::string& name, std::string_view view,
                       const std::string& library_path) {
  // Held until the picture is taken, so that no other call that waits for its turn changes the
  // editor between EDIT and the picture.
  const EditorTurn turn;
  Json reply = open_library_view(context, name, view, library_path);
  // A refusal goes out without a picture, which would show some other view.
  if (!reply["success"].is_true()) return reply;
  if (!library_path.empty()) add_library_names(library_path, reply);
  // The id is looked up again because edit_part may have reopened the library, and the reply
  // doesn't carry the id.
  const Json library =
      library_path.empty() ? Json() : document_of_library(front_document(context).documents, library_path);
  add_picture(context, library["documentId"], reply);
  return reply;
}
