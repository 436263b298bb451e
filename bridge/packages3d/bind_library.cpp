/*
 * Gives a component of a library file a 3D package: it mints one from a STEP model, writes the
 * resulting URN into the file and opens the file again. Component and footprint are chosen from a
 * first reading, and the checks that can stop the call come before the mint, which is slow. The
 * write does not use that first reading but takes the file's text anew under a lock. Until the
 * binding is written a problem ends the verb with a refusal; afterwards a failed re-open is only
 * reported within a success.
 */
#include "bridge/packages3d/bind_library.h"

#include <algorithm>
#include <filesystem>
#include <system_error>

#include "bridge/common/bodies_on_pads.h"
#include "bridge/common/leftover_documents.h"
#include "bridge/common/part_names.h"
#include "bridge/common/refusal.h"
#include "bridge/opening/open_library.h"
#include "bridge/packages3d/make_package.h"
#include "bridge/packages3d/package_environment.h"
#include "bridge/packages3d/texts.h"
#include "bridge/views/library_in_front.h"
#include "bridge/views/part_in_3d.h"
#include "core/base/arguments.h"
#include "core/base/choice.h"
#include "core/base/hashes.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/base/text.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/opened_by_work.h"
#include "core/editor_turn.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "lbr/bind_package3d.h"
#include "lbr/component.h"
#include "lbr/xml.h"

namespace {

const std::string& text(std::string_view key) { return package_text("bind", key); }

// An unreadable file and one that doesn't parse end in the same kind of refusal. The converted
// text serves only to look things up; write_binding edits the text of its own reading.
lbr::LbrElement read_library(const std::string& path) {
  const FileText file = read_file(path);
  if (!file) refuse_plainly(fill("cannot read {}: {}", {path, read_problem(file)}));
  try {
    return lbr::lbr_parse(to_utf8(file.text));
  } catch (const lbr::LbrError& error) {
    refuse_plainly(fill("cannot read {}: {}", {path, error.what()}));
  }
}

const lbr::LbrElements& component_list(const lbr::LbrElement& root) {
  // Static, because the function returns a reference, which must stay valid also when the library
  // has no such section.
  static const lbr::LbrElements kNone;
  const lbr::LbrElement* components = lbr::lbr_find_deep(root, "devicesets");
  return components ? components->children : kNone;
}

/// For an empty name, whether it has any footprint.
bool has_footprint(const lbr::LbrElement& component, const std::string& footprint) {
  const std::vector<std::string> footprints = lbr::lbr_footprints_of(component);
  return footprint.empty() ? !footprints.empty() : lbr::str_list_find_ci(footprints, footprint) != nullptr;
}

/// The component of that name; for an empty name the first with the footprint, else the first.
const lbr::LbrElement& component_of(const lbr::LbrElement& root, const std::string& asked,
                                    const std::string& footprint) {
  // The result points into `root`, which must outlive it. Say A has the footprint SO8 and B has
  // QFN16: with no component asked for, "qfn16" picks B. "DIP8" fits neither and falls back to A,
  // whereupon footprint_of refuses and lists what A has.
  const lbr::LbrElements& components = component_list(root);
  const lbr::LbrElement* first = lbr::lbr_find_child(components, "deviceset");
  if (!first) refuse_plainly("no deviceset in the library");
  if (asked.empty()) {
    const auto fitting = std::ranges::find_if(
        components, [&](const lbr::LbrElement& component) { return has_footprint(component, footprint); });
    return fitting == components.end() ? *first : *fitting;
  }
  const lbr::LbrElement* named = lbr::lbr_find_named_ci(components, "deviceset", asked);
  if (!named) refuse_plainly(fill("no deviceset {} in the library", {asked}));
  return *named;
}

/// The footprint that the model is for: the one asked for, else the component's first.
std::string footprint_of(const lbr::LbrElement& component, const std::string& asked) {
  const std::string& name = lbr::lbr_name(component);
  const std::vector<std::string> footprints = lbr::lbr_footprints_of(component);
  if (footprints.empty()) refuse_plainly(fill("deviceset {} has no footprint to put a 3D package on", {name}));
  if (asked.empty()) return footprints.front();
  // Hands back the library's spelling instead of the caller's, since find_footprint and the
  // binding go by this name afterwards.
  if (const std::string* found = lbr::str_list_find_ci(footprints, asked)) return *found;
  refuse_plainly(fill("deviceset {} has the footprints {}: pass the one that the model is for as footprint",
                      {name, join(footprints, ", ")}));
}

/// Refuses a call without that argument where it could mean several things.
void require_named(const Json& args, const std::string& argument, std::string_view kind,
                   const std::vector<std::string>& names) {
  // One name or none leaves nothing to confuse, and a given argument settles the matter. Otherwise
  // each candidate is an object with the argument already filled in, such as {"footprint": "SO8"},
  // which the caller can pass back.
  if (names.size() < 2 || !text_arg(args, argument).empty()) return;
  Json::Array candidates;
  for (const std::string& name : names) candidates.push_back(Json::object({{argument, name}}));
  throw Ambiguous(kind, "", std::move(candidates), fill("Pass {}.", {argument}));
}

/// Makes the 3D package. Answers what fusion_make_3d_package does, which has its `wip_urn`; ends the verb without one.
Json mint(HandlerContext& context, const std::string& library, const std::string& model, const std::string& component,
          const std::string& footprint) {
  // Taken before the mint starts, so that check_error_dialog can tell this mint's time from what
  // was before it.
  const double began_at = now_secs();
  Json minted = handle_make_3d_package(Json::object({{"lbrPath", library},
                                                     {"modelPath", model},
                                                     {"footprint", footprint},
                                                     {"fileName", bound_design_name(component)}}),
                                       context);
  check_error_dialog(minted, context, began_at);
  // The URN decides, not a success flag, because the URN is what the binding needs. Both texts are
  // cut to 150 characters to keep the refusal short.
  if (minted["wip_urn"].as_text().empty())
    refuse_plainly("mint failed: " + first_chars(text_member(minted, "error", "None"), 150),
                   {{"_hint", first_chars(minted["_hint"].as_text(), 150)}});
  return minted;
}

/// Keeps the library from before its first binding in `copy`. Empty on success, else what went wrong.
std::string replace_library(const std::string& library, const std::string& bound, const std::string& copy,
                            const std::string& old) {
  std::error_code error;
  // An existing copy is left alone. After binding one component and then a second, it still holds
  // the file from before the first. If the copy can't be made, the binding is written all the same
  // by the line below.
  if (!std::filesystem::exists(copy, error) && write_file_and_backup(library, bound, copy, old).empty()) return {};
  return write_changed_file(library, bound, old);  // also without a copy: the mint took minutes
}

/// Into the file as it is now: a mint takes minutes, in which others may have edited it. Answers the path of the copy
/// from before the first binding; null when there is none.
Json write_binding(const std::string& library, const std::string& component, const lbr::Package3dBinding& binding) {
  const std::string copy = library + ".prebind";
  // Spans both the reading and the writing, so that another holder of this lock can't change the
  // file in between.
  const FileLock lock(library);
  const std::string problem = with_latest_file([&] {
    const FileText file = read_file(library);
    if (!file) return read_problem(file);
    // The component or the footprint may have gone from the file since the first reading. No value
    // then becomes a problem text, and nothing is written.
    const std::optional<std::string> bound = lbr::lbr_bind_component_text(file.text, component, binding);
    if (!bound) return fill("the library has no {} on the footprint {}", {component, binding.footprint});
    return replace_library(library, *bound, copy, file.text);
  });
  // The package exists by now, so its URN goes along with the refusal and the minutes spent on it
  // aren't lost.
  if (!problem.empty()) refuse_plainly("binding write failed: " + problem, {{"wip_urn", binding.wip_urn}});
  std::error_code error;
  return std::filesystem::exists(copy, error) ? Json(copy) : Json();
}

// Answers success in both cases, because the binding is already in the file. `reopened` tells them
// apart, and only a re-opened library has the blank documents closed.
Json reopen(HandlerContext& context, const std::string& library, const std::string& component, const std::string& urn,
            const Json& copy) {
  sleep_secs(1);
  const Json opened = handle_open_lbr(Json::object({{"filePath", library}}), context);
  if (opened["success"].is_true())
    return success({{"wip_urn", urn},
                    {"mutatedInput", true},
                    {"untitledScratchClosed", close_blank_documents(context)},
                    {"prebindBackup", copy},
                    {"libraryPath", library},
                    {"deviceset", component},
                    {"bound", true},
                    {"reopened", true},
                    {"_hint", fill(text("bound_hint"), {component})}});
  const std::string why = opt_text_member(opened, {"error", "_hint"})
                              .value_or("library re-open returned success:false with no detail (open_lbr)");
  return success({{"wip_urn", urn},
                  {"libraryPath", library},
                  {"deviceset", component},
                  {"bound", true},
                  {"reopened", false},
                  {"mutatedInput", true},
                  {"prebindBackup", copy},
                  {"reopenError", first_chars(why, 220)},
                  {"_hint", fill(text("not_reopened_hint"), {urn})}});
}

Json bind_library(const Json& args, HandlerContext& context) {
  const std::optional<std::string> library = arg_path(args, "libraryPath"), model = arg_path(args, "stepPath");
  if (!library || !model) refuse_plainly("libraryPath (.lbr) and stepPath (.step) required (Windows paths).");
  const lbr::LbrElement root = read_library(*library);
  // Runs only when the caller named no component, that is, when component_of will pick one by
  // itself.
  if (text_arg(args, "deviceset").empty()) check_default_target("deviceset");
  const lbr::LbrElement& component = component_of(root, text_arg(args, "deviceset"), text_arg(args, "footprint"));
  const std::string& name = lbr::lbr_name(component);
  const std::string footprint = footprint_of(component, text_arg(args, "footprint"));
  // A component can refer to a footprint that the library doesn't hold. Its pads are needed below
  // to judge the body that is already linked.
  const lbr::LbrElement* drawn = find_footprint(root, footprint);
  if (!drawn) refuse_plainly(fill("no package {} in the library", {footprint}));
  const std::string urn = linked_package3d_urn(root, name, footprint);
  // An existing link is kept unless the pads or the model's hash show its body to be outdated.
  // That answer changes nothing, so it comes before the test for write protection and before the
  // editor is taken. A true `force` skips the comparison, and also the demand for names below.
  if (!args["force"].is_true() && !urn.empty()) {
    const std::string hash = sha256_hex(read_file(*model).text);
    if (!is_outdated_body(context.settings_dir(), urn, pads_under_model(drawn), hash))
      return success({{"alreadyBound", true},
                      {"wip_urn", urn},
                      {"deviceset", name},
                      {"libraryPath", *library},
                      {"_hint", text("already_bound_hint")},
                      {"package", footprint}});
    // The body of another model is only replaced where the caller has named what it is on.
    if (is_body_of_another_model(context.settings_dir(), urn, hash)) {
      // With one component that has SO8 and SO8W, the first line passes without a name, while the
      // second stops the call until a footprint is given.
      require_named(args, "deviceset", "component", lbr::lbr_find_all_named(component_list(root), "deviceset"));
      require_named(args, "footprint", "footprint", lbr::lbr_footprints_of(component));
    }
  }

  // Tested ahead of the mint, so that no package is made for a file that could not take its URN.
  if (const auto refusal = write_protected(*library)) throw Refusal{*refusal};
  // The turn and the work record both last to the end of the function, and so cover mint, write
  // and re-open.
  const EditorTurn turn;
  const Work work(context);
  const Json minted = mint(context, *library, *model, name, footprint);
  const std::string& new_urn = minted["wip_urn"].as_text();
  // Arguments are evaluated before the call, so the binding is in the file before reopen starts,
  // and a refusal from the write keeps it from starting at all.
  Json reply = reopen(context, *library, name, new_urn, write_binding(*library, name, {footprint, new_urn}));
  reply.set("package", footprint);
  // How the body stands on its pads is only a warning here, since the binding has been made and
  // stays.
  if (const std::string warning = standing_warning(minted["standing"]); !warning.empty())
    reply.set("warnings", Json::array({warning}));
  return reply;
}

}  // namespace

std::string bound_design_name(std::string_view component) {
  // The component's part is cut to 40 characters, so with the five before it and the three after
  // it the name has at most 48.
  return fill("ZURN-{}-3D", {first_chars(file_word(component), 40)});
}

Json handle_bind_library_3d(const Json& args, HandlerContext& context) { return refuses<bind_library>(args, context); }
