/*
 * Settles what surrounds a run in the 3D package environment: which footprints a name means, a
 * library file that begins with the wanted one, and the call into the generator's design. Since
 * the footprint can't be chosen once the environment is open, library_beginning_with has to come
 * before it is entered. What the script then reports of a model's standing becomes an exception in
 * refuse_misfit or a text in standing_warning.
 */
#include "bridge/packages3d/package_environment.h"

#include <algorithm>
#include <set>

#include "bridge/common/library_edit.h"
#include "bridge/common/part_names.h"
#include "bridge/common/refusal.h"
#include "bridge/packages3d/texts.h"
#include "core/base/arguments.h"
#include "core/base/json_copy.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/context.h"
#include "core/held_tab.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "lbr/xml.h"
#include "os-win/os_host.h"

// An answer without an error text reads "open_lbr failed: None".
Json stage_failure(std::string_view stage, const Json& answer, std::string_view hint) {
  Json reply = plain_failure(fill("{} failed: {}", {stage, text_member(answer, "error", "None")}));
  copy_known(answer, {"errorCode"}, reply);
  if (!hint.empty()) reply.set("_hint", hint);
  return reply;
}

std::string name_before_extension(std::string_view path) {
  const std::string_view file = path.substr(path.rfind('/') + 1);
  // The dot is sought in the file's name alone, so a folder such as "v1.2" isn't cut, and
  // "R.4k7.step" gives "R.4k7".
  const std::size_t dot = file.rfind('.');
  return dot == std::string_view::npos ? "" : std::string(file.substr(0, dot));
}

std::optional<Json> write_protected(const std::string& library) {
  using std::filesystem::perms;
  std::error_code missing;
  const std::filesystem::file_status file = std::filesystem::status(library, missing);
  // A file that isn't there counts as unprotected. Passing the error code keeps status() from
  // throwing for it.
  if (!exists(file) || (file.permissions() & perms::owner_write) != perms::none) return std::nullopt;
  return failure("write_protected", library + " is write-protected, so no 3D package was made.",
                 "Pass a copy of it, or allow writing to it.");
}

const lbr::LbrElement* first_footprint(const lbr::LbrElement& root) { return lbr::lbr_find_deep(root, "package"); }

// Looks only among the direct children of "packages", so an element of that name elsewhere in the
// tree isn't found.
const lbr::LbrElement* find_footprint(const lbr::LbrElement& root, std::string_view name) {
  const lbr::LbrElement* footprints = lbr::lbr_find_deep(root, "packages");
  return footprints ? lbr::lbr_find_named(footprints->children, "package", name) : nullptr;
}

std::vector<std::string> footprints_meant(const std::string& library, const std::string& name) {
  if (name.empty()) return {};
  // A footprint's name goes before a component's: the component is looked up only when no
  // footprint answers to the name.
  if (const ResolvedName footprint = resolve_library_name(name, "pac", library)) return {footprint.name};
  std::vector<std::string> of_component = list_library_file(library).device_packages[name];
  std::erase(of_component, "");  // of a device without a footprint
  return of_component;
}

std::string library_beginning_with(HandlerContext& context, const std::string& path, const std::string& footprint) {
  lbr::LbrElement root = read_library_tree(path);
  const lbr::LbrElement* wanted = find_footprint(root, footprint);
  // A footprint that the library lacks also gives the path back unchanged, and the environment
  // then opens on whichever stands first.
  if (!wanted || wanted == first_footprint(root)) return path;

  lbr::LbrElements& footprints = lbr::lbr_find_deep(root, "packages")->children;
  // Compared by address, which works because `wanted` points into this same tree.
  const auto at = std::ranges::find_if(footprints, [&](const lbr::LbrElement& each) { return &each == wanted; });
  // splice moves the one element within its list, and the others keep their order: A, B, C with C
  // wanted becomes C, A, B.
  footprints.splice(footprints.begin(), footprints, at);
  const std::filesystem::path copy = context.host().temp_dir() / "zurn-fusion-wrap" /
                                     fill("zurn-mint-{}.lbr", {first_chars(file_word(footprint), 60)});
  const std::string problem = write_file_copy(copy, lbr::lbr_to_xml(root));
  if (!problem.empty()) refuse_plainly(fill("cannot write {}: {}", {path_text(copy), problem}));
  return path_text(copy);
}

// The status is looked at first, so an unclear standing is told as such even if the answer also
// names a guess.
std::string standing_warning(const Json& standing) {
  if (standing["status"].as_text() == "unclear")
    return fill(package_text("make", "unclear_standing"), {standing["why"].as_text()});
  if (standing["guessed"].is_text())
    return fill(package_text("make", "guessed_standing"), {standing["guessed"].as_text()});
  return {};
}

void refuse_misfit(const Json& standing) {
  if (standing["status"].as_text() == "misfit")
    refuse("model_does_not_fit", fill(package_text("make", "misfit"), {standing["why"].as_text()}),
           package_text("make", "misfit_hint"));
}

Json layers_off(const Json& args) {
  std::set<std::string> names;
  // A layer that isn't given as text is written as JSON, so 21 and "21" become one name.
  for (const Json& name : list_arg(args, "layersOff")) names.insert(name.is_text() ? name.as_text() : json_text(name));
  return Json::Array(names.begin(), names.end());
}

Json in_package_environment(HandlerContext& context, const Json& generator, std::string_view action, const Json& args,
                            bool own_step) {
  // Works on a copy, because the model's path is replaced below and the caller's args must stay as
  // they are.
  Json sent = Json(args).merge(Json::object({{"document", generator}}));
  if (const auto model = arg_path(args, "modelPath"))  // Fusion works in another folder
    sent.set("modelPath", path_text(absolute_path(*model)));
  // Has to be a named local: it then lives until ask_module has answered, since locals are
  // destroyed after the return value is made.
  const ReleasedTab released(context);  // the generator comes forward by itself
  return ask_module(context, "packages3d/package_environment.py", action, sent,
                    own_step ? Json::object({{"ownStepIn", generator}}) : Json::object());
}
