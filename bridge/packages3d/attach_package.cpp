/*
 * Carries one library through Fusion's 3D package environment: it opens the file, enters the
 * environment, imports the model over the footprint's pads, and finishes. The stages depend on
 * each other in that order, the later ones working through the generator that entering hands over.
 * `steps` gathers a line per completed stage and goes into most failures, so the caller can see
 * how far the work came. A call that means a footprint other than the library's first is turned
 * away before anything is opened.
 */
#include "bridge/packages3d/attach_package.h"

#include <algorithm>

#include "bridge/common/bodies_on_pads.h"
#include "bridge/common/library_edit.h"
#include "bridge/common/refusal.h"
#include "bridge/opening/open_library.h"
#include "bridge/packages3d/package_environment.h"
#include "bridge/packages3d/texts.h"
#include "bridge/views/library_in_front.h"
#include "core/base/arguments.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/editor_turn.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

// Ten minutes, to cover all the stages and pauses of one attachment.
constexpr double kBackgroundSeconds = 600;

const std::string& text(std::string_view key) { return package_text("attach", key); }

/// The refusal when the caller means another footprint of the library than the one that Fusion will take.
std::optional<Json> other_footprint_meant(const std::string& library, const std::string& package) {
  // No match for the name means there is nothing to compare, so the call goes on. With the first
  // footprint SO8 and a name that means only QFN16, the call is refused; if SO8 is among several
  // meant, it passes.
  const std::vector<std::string> meant = footprints_meant(library, package);
  if (meant.empty()) return std::nullopt;
  const lbr::LbrElement root = read_library_tree(library);
  const lbr::LbrElement* first = first_footprint(root);
  if (!first || std::ranges::count(meant, lbr::lbr_name(*first)) > 0) return std::nullopt;
  return failure("wrong_footprint_loaded",
                 fill(text("not_first"), {py_str_literal(lbr::lbr_name(*first)), py_str_literal(package)}),
                 text("not_first_hint"));
}

Json after_steps(Json failure, const Json& steps) {
  failure.set("data", Json::object({{"steps", steps}}));
  return failure;
}

void note_import(const Json& result, Json& steps) {
  // The dimensions are quoted when the result is an object; otherwise the whole result is shown as
  // it came.
  steps.push_back(fill("import+orient: ok ({})", {py_literal(result.is_object() ? result["dims_mm"] : result)}));
  if (!result["bodies"].is_null())
    steps.push_back(
        fill("bodies: {}; layers hidden: {}", {py_literal(result["bodies"]), py_literal(result["layersHidden"])}));
  if (const std::string warning = standing_warning(result["standing"]); !warning.empty()) steps.push_back(warning);
}

Json attach_package(const Json& args, HandlerContext& context) {
  const std::optional<std::string> library = arg_path(args, "filePath"), model = arg_path(args, "modelPath");
  const std::string package = text_arg(args, "packageName");
  if (!library || !model) return plain_failure(text("no_paths"), {{"_hint", text("no_paths_hint")}});
  if (const auto refusal = other_footprint_meant(*library, package)) return *refusal;
  // Only a literal true keeps Fusion in front; a missing argument counts as background work.
  if (!args["foreground"].is_true()) context.host().keep_fusion_in_background(kBackgroundSeconds, false);

  // Held until the function returns, so opening, importing and finishing all fall within one turn.
  const EditorTurn turn;
  Json steps = Json::array();
  const Json opened = handle_open_lbr(Json::object({{"filePath", *library}}), context);
  // Returned untouched, without `steps`, because the command never ran and no stage was reached.
  if (opened["commandRan"].is_false()) return opened;
  if (!opened["success"].is_true()) return after_steps(stage_failure("open_lbr", opened), steps);
  steps.push_back("open_lbr: ok (library active)");
  sleep_secs(1);

  // The document id from the opening ties this stage to the library just opened, not merely to
  // whichever is in front.
  const Json entered = require_library_active(context, *library, opened["data"]["documentId"]);
  if (!entered["success"].is_true())
    return after_steps(stage_failure("Create3DPackage", entered, text("not_entered_hint")), steps);
  const Json& generator = generator_of(entered);
  // Entering may report success and still yield no generator, and both later stages need one.
  if (generator.is_null())
    return after_steps(plain_failure(kNoGenerator, {{"_hint", text("not_entered_hint")}}), steps);
  sleep_secs(2);
  steps.push_back("Create3DPackage: ok (Package3DEnvironment)");

  const lbr::LbrElement tree = read_library_tree(*library);
  const lbr::LbrElement* footprint = first_footprint(tree);
  // The answer names the footprint that is really first in the file; packageName may be empty or
  // spelt otherwise, and serves only when the file shows no footprint.
  const std::string name = footprint ? lbr::lbr_name(*footprint) : package;
  const Json imported = in_package_environment(context, generator, "attach",
                                               Json::object({{"modelPath", *model},
                                                             {"orient", !args["orient"].is_false()},
                                                             {"pads", pads_under_model(footprint)},
                                                             {"layersOff", layers_off(args)}}));
  if (!imported["success"].is_true()) return after_steps(stage_failure("import/orient", imported), steps);
  // Has to come before the finish, so that a body refused for how it stands on the pads is not
  // carried on to the Save dialog.
  refuse_misfit(imported["data"]["result"]["standing"]);
  note_import(imported["data"]["result"], steps);
  sleep_secs(1);

  // The Save dialog may hold up the answer, so only a plain "no" is a failure.
  if (in_package_environment(context, generator, "finish")["data"]["result"]["finished"].is_false())
    return after_steps(plain_failure("FINISH (Package3DStop) failed: Fusion did not run the command"), steps);
  steps.push_back("FINISH (Package3DStop): executed");
  return success({{"output", fill(text("attached"), {name})},
                  {"data", Json::object({{"steps", steps}, {"package", name}})},
                  {"savePending", true},
                  {"_hint", text("save_pending_hint")}});
}

}  // namespace

Json handle_attach_3d_package(const Json& args, HandlerContext& context) {
  return refuses<attach_package>(args, context);
}
