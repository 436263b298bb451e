// Photographs of library parts, the way an engineer checks them: symbol, footprint,
// component and 3D body.

#include <algorithm>
#include <map>
#include <set>

#include "bridge/common/documents_of_files.h"
#include "bridge/common/front_document.h"
#include "bridge/common/part_names.h"
#include "bridge/verbs.h"
#include "bridge/views/attributes.h"
#include "bridge/views/library_view.h"
#include "bridge/views/part_in_3d.h"
#include "core/base/arguments.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/opened_by_work.h"
#include "core/desktop/screenshot_files.h"
#include "core/desktop/windows.h"
#include "core/editor_turn.h"
#include "core/log.h"
#include "core/records/ledger.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace {

constexpr double kBuildSeconds = 3600;  // a build that is noted for longer has died
constexpr double kUsualSettle = 1.5;
// Caps the settle argument. The pause is made for each editor view, so 10 parts with 3 such views
// can wait 10 * 3 * 60 s = 30 minutes on it alone.
constexpr double kLongestSettle = 60;
constexpr std::size_t kListedNames = 20;

constexpr const char* kNoPackages = "packages: [<deviceset name>] (or package: <name>) required.";
constexpr const char* kNoPackagesHint =
    "Open the .lbr first (fusion_open_lbr). Names are the deviceset names, e.g. ESP32-S3FN8.";
constexpr const char* kBuilding =
    "A 3D build is still running for {} - refusing to capture, because the build holds the 3D-package editor on screen "
    "and every view would show that editor instead of the view it is labelled with.";
constexpr const char* kBuildingHint =
    "Wait for the build to finish and then re-capture: the same call returns correct content once it is done. Poll "
    "fusion_get_app_state until the <part>_3d document reports isSaved:true, or read the bound .lbr until it has one "
    "<package3d wip_urn=...> per part. Pass ignoreBuildInProgress:true only if you genuinely want a mid-build frame.";
constexpr const char* kNotInLibraryHint =
    "No EDIT was issued and no dialog was raised - this name is not in the library, so opening it would have popped "
    "Fusion's blocking 'Create new ...?' modal. Pick a name from `available`.";
constexpr const char* kUnverified =
    "Could not read which editor was active at capture time (the add-in did not answer), so this frame cannot be "
    "confirmed to show the view it is labelled with.";
constexpr const char* kUnverifiedHint =
    "Not necessarily a bad frame - it is an unverified one. Check fusion_addin_status and re-capture.";
constexpr const char* kWrongEditor =
    "Captured while {} was active, not the Electronics Library editor - the frame does not show the {} view it is "
    "labelled with.";
constexpr const char* kWrongLibrary =
    "Captured while {} was in front, not the library {} - the frame does not show the {} view it is labelled with.";
constexpr const char* kPrecheckHole =
    "PRE-CHECK HOLE: EDIT {}.{} still raised a dialog (lbr_path={}). Prevention failed; dismissal should not be "
    "load-bearing.";
constexpr const char* kCapturedHint =
    "Captured {}/{} library-editor views to %TEMP%/zurn-fusion-shots (kelo pulls them to you as localFullPath; or pull "
    "with desktop_pull_file). SYMBOL = full pinout; FOOTPRINT = pads + layer stack; COMPONENT = the Content Manager "
    "device view with the footprint<->package Mapped check + pin/pad counts. The COMPONENT view opens by DEVICESET "
    "name, SYMBOL and FOOTPRINT by the symbol or package name, which in a shared-footprint library is the combination "
    "name such as 'R-0603' and not the deviceset name 'R-0603-10K'. A deviceset name given to .sym or .pac makes "
    "Fusion pop 'Create new symbol/footprint?', which is dismissed in the background, shown in dialogDismissed, and "
    "marks the entry ok:false. Pass libraryPath so names are resolved from the file up front.";

// Several given names may share one ending and one answered name: "dev", "device" and "component"
// all open as .dev and are answered as "component". The comparison is exact, so "Symbol" with a
// capital isn't found.
struct ViewName {
  std::string_view given, ending, answered;
};

constexpr ViewName kViewNames[] = {
    {"component", "dev", "component"}, {"dev", "dev", "component"}, {"device", "dev", "component"},
    {"symbol", "sym", "symbol"},       {"sym", "sym", "symbol"},    {"footprint", "pac", "footprint"},
    {"pac", "pac", "footprint"},       {"3d", "3d", "3d"},          {"p3d", "3d", "3d"},
    {"package3d", "3d", "3d"},
};

struct View {
  std::string ending;  // that EDIT takes; empty when there is no such view
  std::string name;    // in the answer
};

View view_called(const std::string& given) {
  for (const ViewName& view : kViewNames)
    if (view.given == given) return {std::string(view.ending), std::string(view.answered)};
  // An unknown name isn't refused here. Its empty ending makes EditorCamera::capture answer with
  // an unknown_view entry, while the other views of the call are still taken.
  return {"", given};
}

// What is asked for

/// The texts of a list; without any, those that stand in for them.
std::vector<std::string> texts_or(const Json& args, std::string_view key, const std::vector<std::string>& others) {
  std::vector<std::string> texts = texts_arg(args, key);
  return texts.empty() ? others : texts;
}

// A list in `packages` wins over the single `package`. With neither the result is empty, which the
// handler refuses.
std::vector<std::string> wanted_parts(const Json& args) {
  const std::optional<std::string> one = arg_str(args, "package");
  return texts_or(args, "packages", one ? std::vector{*one} : std::vector<std::string>{});
}

/// {"lbrPath", "runningSec"} of each running 3D build.
Json::Array builds_in_flight(const HandlerContext& context) {
  std::map<std::string, double> started;  // in the order of their paths
  // Without a readable file there is nothing to go through, and so no build stands in the way.
  const Json builds = read_json_file(context.settings_dir() / "builds_in_flight.json").value_or(Json());
  // Each member is a library's path with the time when its build began. A value that isn't a
  // number, or that lies 3600 s or more back, is left out, so a build that died without clearing
  // its note stops blocking captures after an hour.
  for (const auto& [library, at] : builds.members())
    if (at.is_number() && now_secs() - at.as_double() < kBuildSeconds) started[library] = at.as_double();
  Json::Array running;
  for (const auto& [library, at] : started)
    running.push_back(Json::object({{"lbrPath", library}, {"runningSec", static_cast<std::int64_t>(now_secs() - at)}}));
  return running;
}

Json build_in_progress(const Json::Array& builds) {
  std::vector<std::string> libraries;
  for (const Json& build : builds) libraries.push_back(build["lbrPath"].as_text());
  return failure("build_in_progress", fill(kBuilding, {join(libraries, ", ")}), {},
                 {{"buildsInFlight", builds}, {"_hint", kBuildingHint}});
}

/// The library that was opened last; empty when its file is gone.
std::string library_opened_last(const HandlerContext& context) {
  const std::string last =
      read_json_file(context.settings_dir() / "open_library.json").value_or(Json())["libraryPath"].as_text();
  // The overload with an error code keeps exists() from throwing when the file system reports an
  // error.
  std::error_code error;
  return !last.empty() && std::filesystem::exists(last, error) ? last : "";
}

// Goes by `ok` alone, so a view whose picture was saved but can't be relied on is listed here too,
// next to those that have no picture.
Json::Array missing_views(const Json::Array& captured) {
  Json::Array missing;
  for (const Json& entry : captured)
    if (!entry["ok"].is_true())
      missing.push_back(
          Json::object({{"package", entry["package"]}, {"view", entry["view"]}, {"error", entry["error"]}}));
  return missing;
}

// One view in the editor

/// Photographs views of the library at a path, or of the library in front without one.
class EditorCamera {
 public:
  EditorCamera(HandlerContext& context, std::string library_path, double settle_seconds)
      : context_(context), library_path_(std::move(library_path)), settle_seconds_(settle_seconds) {
    // names_ is set once, here, and serves all parts of the call. With a path the names are those
    // of that library; without one they come from the library in front, which may give none.
    if (library_path_.empty())
      names_ = LibraryNames::in_front(context);
    else
      names_.emplace(library_path_);
  }

  /// One entry of the answer.
  Json capture(const std::string& part, const View& view) {
    // Both refusals come before anything is sent to Fusion, so a wrong view or an absent part
    // costs no settle time and raises no prompt.
    if (view.ending.empty()) return no_such_view(part, view);
    // EDIT with a name that the library lacks makes Fusion offer to create the part, hence the
    // check up front. Without a list of names the part's own name is tried as it was given.
    const ResolvedName name = names_ ? names_->resolve(part, view.ending) : ResolvedName{part, {}};
    if (!name) return not_in_library(part, view, name.refusal);
    // The id is looked up anew for each view, so a library that got another document id since the
    // last view is still addressed correctly.
    const Json library = Json::object({{"documentId", library_document()}});
    Json entry;
    // The callback fills `entry`, a local that it holds by reference, so it has to run before
    // look_at returns.
    look_at(context_, library["documentId"], [&] { entry = photograph(part, view, name.name, library); });
    return entry;
  }

 private:
  // The order matters: note the dialogs, EDIT, let it settle, close what EDIT raised, fit the
  // window, take the picture, and only then ask what is in front. The entry keeps its path even
  // when the picture turns out to be a bad one, with ok:false beside it.
  Json photograph(const std::string& part, const View& view, const std::string& name, const Json& library) {
    // Must be read before EDIT: close_new_dialogs tells EDIT's dialogs from others only by their
    // handles being absent from this set.
    const std::set<std::int64_t> dialogs_before = dialogs();
    const Json edit = context_.addin("electron_run", edit_command(name, view.ending).merge(library));
    // Gives the editor time to draw, and a prompt time to appear, before the dialogs are listed
    // again. With a settle of 0 a slow prompt may come after that listing.
    sleep_secs(settle_seconds_);
    // Done ahead of WINDOW FIT and the picture, because an open modal prompt blocks Fusion and
    // would lie over the view.
    const std::vector<std::string> closed = close_new_dialogs(dialogs_before);
    if (!closed.empty()) report_precheck_hole(name, view, closed);
    context_.addin("electron_run", Json::object({{"command", "WINDOW FIT"}}).merge(library));
    // The fitted view needs a moment to be drawn before the picture is taken.
    sleep_secs(0.6);
    // The name joins part and answered view: part "R-0603" with view "footprint" gives
    // "R-0603_footprint".
    const std::optional<std::string> picture = save_screenshot_png(context_, part + "_" + view.name);
    // Asked after the picture, so that a change of document during the pauses above shows up in
    // fault_of_frame.
    const FrontDocument front = front_document(context_);

    Json entry = Json::object({{"package", part},
                               {"view", view.name},
                               {"path", picture},
                               {"dialogDismissed", closed.empty() ? Json() : Json(closed)},
                               {"capturedInWorkspace", front.workspace.empty() ? Json() : Json(front.workspace)},
                               {"ok", false}});
    const Json fault = fault_of_frame(front, view);
    // Only an explicit false counts against the picture; an answer without `success` passes. A
    // declined prompt counts even when EDIT reports success, since the part isn't there.
    const bool is_part_shown = !edit["success"].is_false() && !edit["createPromptDeclined"].is_true();
    // All four must hold. For example, when EDIT succeeded and the picture was saved from the
    // right editor, but one dialog had to be closed, closed.empty() is false and the entry stays
    // ok:false.
    entry.set("ok", fault.is_null() && picture && closed.empty() && is_part_shown);
    entry.merge(fault);
    return entry;
  }

  /// Its id; null for the library in front.
  Json library_document() {
    if (library_path_.empty()) return {};
    // Also null when no open document belongs to the path. fault_of_frame still compares the
    // document in front with the path afterwards.
    return document_of_library(front_document(context_).documents, library_path_)["documentId"];
  }

  static Json no_such_view(const std::string& part, const View& view) {
    return Json::object({{"package", part},
                         {"view", view.name},
                         {"path", nullptr},
                         {"ok", false},
                         {"errorCode", "unknown_view"},
                         {"error", fill("There is no view {}.", {py_str_literal(view.name)})},
                         {"_hint", "Views are symbol, footprint, 3d and component."}});
  }

  static Json not_in_library(const std::string& part, const View& view, const Json& refusal) {
    Json::Array available = refusal["available"].items();
    // Taking the smaller number matters because resize() would also lengthen the list: 300 names
    // are cut to 20, but 5 stay 5 instead of gaining 15 nulls. The closest matches are passed on
    // whole.
    available.resize(std::min(available.size(), kListedNames));
    return Json::object({{"package", part},
                         {"view", view.name},
                         {"path", nullptr},
                         {"ok", false},
                         {"skipped", "name_not_in_library"},
                         {"error", refusal["error"]},
                         {"available", available},
                         {"closestMatches", refusal["closestMatches"]},
                         {"_hint", kNotInLibraryHint}});
  }

  // A window without a handle is left out, as it could be neither compared later nor closed.
  std::set<std::int64_t> dialogs() {
    std::set<std::int64_t> handles;
    for (const QtWindow& dialog : fusion_qt_windows(list_fusion_windows(context_).windows))
      if (dialog.hwnd) handles.insert(*dialog.hwnd);
    return handles;
  }

  /// The titles of those that EDIT raised. What was there before is somebody else's.
  std::vector<std::string> close_new_dialogs(const std::set<std::int64_t>& before) {
    std::vector<std::string> closed;
    // request_close stands last because it is the only test that acts: the && before it keep older
    // dialogs and the user's own from being touched. A title is listed only when the closing
    // succeeded.
    for (const QtWindow& dialog : fusion_qt_windows(list_fusion_windows(context_).windows))
      if (dialog.hwnd && !before.contains(*dialog.hwnd) && !is_users_dialog(context_, *dialog.hwnd) &&
          request_close(context_, *dialog.hwnd, 10))
        closed.push_back(dialog.title);
    return closed;
  }

  // capture() checks names so that EDIT raises no dialog. One that comes all the same is noted in
  // the log and in the ledger, together with the name, the view and the library that led to it.
  void report_precheck_hole(const std::string& name, const View& view, const std::vector<std::string>& closed) {
    log_line(fill(kPrecheckHole, {name, view.ending, json_text(library_path_)}));
    ledger_append(
        context_.settings_dir(), "dialog_precheck_hole",
        Json::object({{"name", name}, {"ext", view.ending}, {"lbrPath", library_path_}, {"dismissed", closed}}));
  }

  /// What the entry says of a picture that wasn't taken of the library's editor; null for one that was.
  Json fault_of_frame(const FrontDocument& front, const View& view) const {
    // Has to come first: an empty workspace means that the editor is unknown, and the next test
    // would report it as a wrong editor.
    if (front.workspace.empty())
      return Json::object({{"errorCode", "editor_unverified"}, {"error", kUnverified}, {"_hint", kUnverifiedHint}});
    std::string error;
    // The editor is judged first, then the library. Without a path there is no library to compare
    // with, so any library's editor will do.
    if (!front.is_in_library_editor())
      error = fill(kWrongEditor, {py_str_literal(front.workspace), view.name});
    else if (!library_path_.empty() && !front.shows_library(library_path_))
      error = fill(kWrongLibrary,
                   {py_str_literal(front.name), py_str_literal(library_document_name(library_path_)), view.name});
    return error.empty() ? Json() : Json::object({{"errorCode", "wrong_editor_captured"}, {"error", error}});
  }

  HandlerContext& context_;
  // Empty when the views are those of whichever library is in front.
  std::string library_path_;
  double settle_seconds_;
  // Empty when the library in front gave no list of names; parts then go to EDIT unresolved.
  std::optional<LibraryNames> names_;
};

/// Notes which tab the user looks at, and shows it again at the end, unless they have gone to another one themselves.
class UsersTab {
 public:
  // The tab is noted at construction, so this has to exist before anything brings another document
  // to the front.
  UsersTab(HandlerContext& context, const std::string& library)
      : context_(context), library_(library), id_(front_document(context).id) {}
  // Runs on every way out of the handler, including an early refusal. If the user was on tab A and
  // the library L is in front at the end, A is shown again. If they went to B meanwhile, B is
  // neither the library nor opened by this work, and it stays. If L was their own tab, nothing
  // needs to change.
  ~UsersTab() {
    const FrontDocument front = front_document(context_);
    const bool is_library = document_of_library(front.documents, library_)["documentId"] == Json(front.id);
    const bool is_from_verb = is_library || is_opened_here(context_, Json::object({{"documentId", front.id}}));
    if (is_from_verb && !id_.empty() && front.id != id_)
      context_.addin("activate_document", Json::object({{"name", id_}, {"comesBack", true}}));
  }
  // A copy would switch tabs a second time when it is destroyed.
  UsersTab(const UsersTab&) = delete;
  UsersTab& operator=(const UsersTab&) = delete;

 private:
  HandlerContext& context_;
  const std::string library_, id_;
};

// One good view is enough for success. With 2 parts and 4 views there are 8 entries; if 3 of them
// aren't ok, the hint says 5/8, success is true and `missing` lists the 3.
Json report(const Json::Array& captured) {
  const Json::Array missing = missing_views(captured);
  const std::size_t good = captured.size() - missing.size();
  const std::string of_all = std::to_string(captured.size());
  Json reply = Json::object({{"success", good > 0},
                             {"captured", captured},
                             {"_hint", fill(kCapturedHint, {std::to_string(good), of_all})},
                             {"missing", missing}});
  if (good == 0) {
    reply.set("errorCode", "views_missing");
    reply.set("error", fill("None of {} views could be shown: their entries say why.", {of_all}));
  }
  return reply;
}

// Arguments and running builds are checked before the editor's turn is taken, so a call that can't
// go ahead changes nothing on the screen. After that a single view that fails only spoils its own
// entry.
Json handle_capture_library_views(const Json& args, HandlerContext& context) {
  const std::vector<std::string> parts = wanted_parts(args);
  if (parts.empty()) return plain_failure(kNoPackages, {{"_hint", kNoPackagesHint}});
  const Json::Array builds = builds_in_flight(context);
  // Only a literal true overrides the refusal; a text such as "true" isn't meant to.
  if (!builds.empty() && !args["ignoreBuildInProgress"].is_true()) return build_in_progress(builds);

  const EditorTurn turn;
  const Work work(context);
  std::vector<View> views;
  // Unknown names stay in the list, so the answer has an entry for each part and each view asked
  // for.
  for (const std::string& view : texts_or(args, "views", {"symbol", "footprint", "3d", "component"}))
    views.push_back(view_called(view));
  const std::optional<std::string> named = arg_path(args, "libraryPath");
  const std::string library = named.value_or(library_opened_last(context));
  // Without a path the editor's views are those of whichever library is in front. For 3D bodies, which the editor
  // doesn't show, it is always the one that was opened last.
  const std::string in_editor = named || front_document(context).shows_library(library) ? library : "";
  // Declared after `turn` and `work`, it is destroyed before them, so the user's tab comes back
  // while both still exist. It also has to precede bring_library_to_front, or it would take the
  // library for the user's own tab.
  const UsersTab users_tab(context, library);
  // When only 3D views are wanted, the library needn't come to the front.
  const bool needs_editor = std::ranges::any_of(views, [](const View& view) { return view.ending != "3d"; });
  if (needs_editor && !in_editor.empty()) {
    const LibraryInFront in_front = bring_library_to_front(context, in_editor);
    if (!in_front) return library_not_active(in_editor, in_front);
  }

  // A negative settle becomes 0 and one of 600 becomes 60, so a single argument can't hold the
  // editor for long at each view.
  const double settle = std::clamp(number_arg(args, "settle", kUsualSettle), 0.0, kLongestSettle);
  EditorCamera camera(context, in_editor, settle);
  // Entries are grouped by part: for A and B with symbol and footprint the order is A symbol, A
  // footprint, B symbol, B footprint. A part named twice is taken twice.
  Json::Array captured;
  for (const std::string& part : parts)
    for (const View& view : views)
      captured.push_back(view.ending == "3d" ? capture_3d_view(context, part, library, settle)
                                             : camera.capture(part, view));
  return report(captured);
}

/// The same under the name that sister programs use.
Json library_views(const Json& args, HandlerContext& context) {
  Json ours = args;
  // A filled `parts` replaces `packages`; with an empty or absent one, `packages` or `package`
  // still counts.
  if (const Json::Array& parts = list_arg(args, "parts"); !parts.empty()) ours.set("packages", parts);
  Json reply = handle_capture_library_views(ours, context);
  // Set on refusals as well, so the caller can tell which verb's hints apply.
  reply.set("aliasOf", "fusion_capture_library_views");
  return reply;
}

}  // namespace

VerbTable capture_verbs() {
  return {
      {.name = "capture_library_views", .handler = handle_capture_library_views, .dialogs = DialogCheck::errors},
      {.name = "library_views", .handler = library_views, .dialogs = DialogCheck::errors},
      {.name = "show_attributes", .handler = handle_show_attributes},
  };
}
