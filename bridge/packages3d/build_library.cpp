/*
 * Mints 3D packages for a list of parts and binds them all into one library file. LibraryBuild
 * first mints part by part, gathering URNs in memory, and then writes them in one go and may open
 * the result. A part that fails is recorded and the run goes on; a cancelled run still binds what
 * it has minted. If the writing fails, the answer lists the URNs, so the mints can be used again.
 */
#include "bridge/packages3d/build_library.h"

#include <filesystem>
#include <system_error>
#include <vector>

#include "bridge/common/leftover_documents.h"
#include "bridge/common/library_edit.h"
#include "bridge/common/refusal.h"
#include "bridge/opening/open_library.h"
#include "bridge/packages3d/make_package.h"
#include "bridge/packages3d/model_features.h"
#include "bridge/packages3d/package_environment.h"
#include "bridge/packages3d/texts.h"
#include "bridge/packages3d/work_folder.h"
#include "core/base/arguments.h"
#include "core/base/json_copy.h"
#include "core/base/text.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/opened_by_work.h"
#include "core/editor_turn.h"
#include "core/records/run_registry.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "lbr/bind_package3d.h"

namespace {

/// `why` is the failure of the step that ended it.
Json failed_part(const std::string& package, const Json& why) {
  // Takes over only the error and its code from the failed step; the rest of that reply is
  // dropped.
  Json part = Json::object({{"package", package}, {"success", false}, {"error", why["error"]}});
  copy_known(why, {"errorCode"}, part);
  return part;
}

// mint_parts has to run before bind_and_open, which works on the bindings that the former
// gathered.
class LibraryBuild {
 public:
  LibraryBuild(HandlerContext& context, const Json& args)
      : context_(context),
        args_(args),
        parts_to_build_(parts_to_build(args)),
        library_(path_arg(args, {"lbrPath"})),
        target_(bound_library_path(args)) {
    // Without a task the library's file name stands in for it, and the same value goes into the
    // work folder and each mint.
    const std::string task = text_arg(args, "task");
    task_ = task.empty() ? name_before_extension(library_) : task;
    work_folder_ = mint_work_folder(context, Json(args).merge(Json::object({{"task", task_}})));
  }

  /// False when it was cancelled.
  bool mint_parts(const BuildProgress& progress, const std::string& own_run) {
    // Read once for the whole run, as it only serves to check that the footprints exist.
    const lbr::LbrElement combined = read_library_tree(source());
    for (const PartToBuild& part : parts_to_build_) {
      // Looked at between parts, so a mint under way is completed first. Either the caller's key
      // or the run's own name can stop the rest.
      if (is_cancelled(text_arg(args_, "_cancelKey")) || is_cancelled(own_run)) return false;
      const Json result = build_part(part, combined);
      parts_.push_back(result);
      // The count includes failed parts, so it reaches the total unless the run is cancelled.
      if (progress) progress(result, parts_.size(), parts_to_build_.size());
    }
    return true;
  }

  Json bind_and_open(bool cancelled) {
    Json bound, opened;
    const std::size_t bound_parts = bindings_.size() + own_bindings_.size();
    // With nothing minted, neither file is touched and the answer reports no success.
    if (bound_parts > 0) {
      if (const std::string problem = write_bindings(); !problem.empty()) return not_bound(problem);
      bound = target_;
      // `opened` stays null when opening wasn't wanted, and is false when it was tried and failed.
      if (!args_["openWhenDone"].is_false())
        opened = handle_open_lbr(Json::object({{"filePath", target_}}), context_)["success"].is_true();
    }
    const std::size_t total = parts_to_build_.size();
    const std::string hint =
        fill(package_text("build", "built_hint"),
             {std::to_string(bound_parts), std::to_string(total), bound_parts == 0 ? "None" : target_});
    // One bound part is enough for success. With two of three minted, partsBound is 2 and
    // partsTotal is 3, and the entry of the third in `parts` holds its error.
    return Json::object({{"success", bound_parts > 0},
                         {"cancelled", cancelled},
                         {"boundLbr", bound},
                         {"partsBound", bound_parts},
                         {"partsTotal", total},
                         {"parts", parts_},
                         {"screenshots", screenshots_},
                         {"opened", opened},
                         {"_hint", hint}});
  }

 private:
  bool is_cancelled(const std::string& run) const { return !run.empty() && prove_run_cancel(context_.host(), run); }

  /// The target once it exists, so that a run for the missing parts adds to what an earlier one bound.
  const std::string& source() const {
    // Asked afresh on each call, so the answer can change during a run once the target has been
    // written. The error code keeps a path that can't be examined from throwing; it counts as not
    // there.
    std::error_code error;
    return std::filesystem::exists(target_, error) ? target_ : library_;
  }

  Json build_part(const PartToBuild& part, const lbr::LbrElement& combined) {
    const std::string& package = part.package;
    // An incomplete entry fails by itself, and the other parts are still built.
    if (package.empty() || part.library.empty() || part.model.empty())
      return failed_part(package, plain_failure("package, lbrPath (per-part .lbr) and modelPath (.step) all required"));
    // Its 3D package would count as bound, and belong to nothing.
    if (!combined.tag.empty() && !find_footprint(combined, package))
      return failed_part(package, plain_failure(fill("no package {} in {}", {package, source()})));

    // Taken for each part and given up after it, not held over the whole run.
    const EditorTurn turn;
    // Tells what was open before the mint. If the list can't be had, it is taken as empty, and the
    // clean-up then rests on is_opened_here alone.
    const Json::Array open_before = list_open_documents(context_.addin_call()).value_or(Json::Array());
    const Json minted = mint_with_second_try(part);
    Json result = minted["success"].is_true() ? note_binding(part, minted) : failed_part(package, minted);
    // Pictures are kept from failed mints too, where they may show what went wrong.
    for (const char* stage : {"before", "after"})
      if (!minted[stage].is_null())
        screenshots_.push_back(Json::object({{"package", package}, {"stage", stage}, {"path", minted[stage]}}));
    // Closes only documents that this work opened and that weren't there before the part, and does
    // so after failures as well.
    result.set("scratchClosed", close_leftovers(context_, [&](const Json& document) {
                 return is_opened_here(context_, document) && !is_among(open_before, document);
               }));
    return result;
  }

  // The handler covers the whole body, so a refusal from preparing the library or from either
  // attempt becomes this part's failure instead of ending the run.
  Json mint_with_second_try(const PartToBuild& part) try {
    const Json request =
        Json::object({{"lbrPath", library_beginning_with(context_, part.library, part.package)},
                      {"modelPath", part.model},
                      {"projectId", work_folder_.project_id},
                      {"folderId", work_folder_.folder_id},
                      {"projectName", args_["projectName"]},
                      {"folderPath", args_["folderPath"]},
                      {"fileName", built_design_name(part.component.empty() ? part.package : part.component)},
                      {"task", task_},
                      {"placement", part.placement},
                      {"orient", part.orient},
                      {"captureLabel", args_["capture"].is_false() ? Json() : Json(part.package)}});
    const Json minted = make_3d_package_or_leave_nothing(context_, request);
    // A mint that still runs will have its design in the hub, and a model that can't fit never will.
    const bool is_final = minted["commandRan"].is_true() || minted["errorCode"] == Json("model_does_not_fit");
    if (minted["success"].is_true() || is_final) return minted;
    sleep_secs(2);
    // Sends the same request again and returns whatever comes, so a part is tried at most twice.
    return make_3d_package_or_leave_nothing(context_, request);
  } catch (Refusal& refusal) {
    return std::move(refusal.reply);
  }

  Json note_binding(const PartToBuild& part, const Json& minted) {
    const lbr::Package3dBinding binding{part.package, minted["wip_urn"].as_text()};
    // Without a component the binding belongs to the footprint, for whatever uses it; with one, it
    // is kept for that component alone.
    if (part.component.empty())
      bindings_.push_back(binding);
    else
      own_bindings_.emplace_back(part.component, binding);
    return Json::object({{"package", part.package},
                         {"success", true},
                         {"wip_urn", minted["wip_urn"]},
                         {"dims_mm", minted["dims_mm"]},
                         {"standing", minted["standing"]},
                         {"pin1", minted["pin1"]},
                         {"stepStory", features_of_bodies(minted["bodies"])}});
  }

  /// Empty on success, else what went wrong.
  std::string write_bindings() const {
    // Locks the target even when the text still comes from the combined library, since the target
    // is the file that gets written.
    const FileLock lock(target_);
    return with_latest_file([&] { return bind_as_read(); });
  }

  std::string bind_as_read() const {
    // Takes the text as it is now, not as it was at the start, because the mints between may have
    // taken long.
    const FileText file = read_file(source());
    if (!file) return read_problem(file);
    std::string bound = file.text;
    if (!bindings_.empty()) {
      bound = args_["_keepOwnBodies"].is_true() ? lbr::lbr_rebind_footprints_text(file.text, bindings_)
                                                : lbr::lbr_bind_package3d_text(file.text, bindings_);
      // What has no place in the text is left out without a word.
      if (!contains(bound, bindings_.back().wip_urn)) return source() + " holds no footprints";
    }
    // Works on the text that already has the footprints' bindings, so a component's own one comes
    // last. A single one without a place ends the whole write, and the file stays as it was.
    for (const auto& [component, binding] : own_bindings_) {
      std::optional<std::string> with_own = lbr::lbr_bind_component_text(bound, component, binding);
      if (!with_own) return fill("{} has no {} on the footprint {}", {source(), component, binding.footprint});
      bound = std::move(*with_own);
    }
    // A new target is simply written, and the combined library remains unchanged. An existing one
    // is replaced as an edit of the text read above.
    return source() == target_ ? write_changed_file(target_, bound, file.text) : write_file(target_, bound);
  }

  /// With the URNs, so that nothing has to be minted again.
  Json not_bound(const std::string& problem) const {
    Json pairs = Json::array();
    // Lists both kinds of binding, the second with its component, so that each URN can still be
    // put where it belongs.
    for (const lbr::Package3dBinding& binding : bindings_)
      pairs.push_back(Json::object({{"package", binding.footprint}, {"wip_urn", binding.wip_urn}}));
    for (const auto& [component, binding] : own_bindings_)
      pairs.push_back(
          Json::object({{"package", binding.footprint}, {"component", component}, {"wip_urn", binding.wip_urn}}));
    return plain_failure("binding injection failed: " + problem,
                         {{"parts", parts_}, {"bindings", pairs}, {"screenshots", screenshots_}});
  }

  HandlerContext& context_;
  // A reference, like the context, so the arguments must live as long as the build.
  const Json& args_;
  const std::vector<PartToBuild> parts_to_build_;
  // Both are the same path when no separate output was given, and the library is then changed in
  // place.
  const std::string library_, target_;
  std::string task_;
  WorkFolder work_folder_;
  std::vector<lbr::Package3dBinding> bindings_;                              // of footprints
  std::vector<std::pair<std::string, lbr::Package3dBinding>> own_bindings_;  // of single components
  Json parts_ = Json::array(), screenshots_ = Json::array();
};

}  // namespace

std::string built_design_name(std::string_view package) {
  // Slashes of either kind would read as path separators: "SOT/23" becomes "SOT_23_3d".
  return replace_all(replace_all(package, "/", "_"), "\\", "_") + "_3d";
}

std::vector<PartToBuild> parts_to_build(const Json& args) {
  std::vector<PartToBuild> parts;
  for_each_row(args, "parts", [&](const Json& part) {
    // The last three stand in the parts that the install of a bundle lists.
    check_members(part, {"package", "lbrPath", "modelPath", "component", "placement", "orient", "deviceset", "mintedOn",
                         "doubt"});
    // Missing texts come through empty here, and build_part then fails that part alone. `orient`
    // counts as true unless given.
    parts.push_back({text_arg(part, "package"), path_arg(part, {"lbrPath"}), path_arg(part, {"modelPath"}),
                     text_arg(part, "component"), part["placement"], flag_arg(part, "orient", true)});
  });
  return parts;
}

// The first path given wins, so without outLbrPath the library itself is the target.
std::string bound_library_path(const Json& args) { return path_arg(args, {"outLbrPath", "lbrPath"}); }

Json build_library_3d_worker(HandlerContext& context, const Json& args, const BuildProgress& progress,
                             const std::string& own_run) {
  if (!arg_path(args, "lbrPath") || list_arg(args, "parts").empty())
    return plain_failure("lbrPath (combined .lbr) and parts[] are required.",
                         {{"_hint", package_text("build", "no_parts_hint")}});
  // Asked before any part is minted, as the URNs could not be written into a protected file.
  if (const auto refusal = write_protected(bound_library_path(args))) return *refusal;
  const Work work(context);
  LibraryBuild build(context, args);
  const bool cancelled = !build.mint_parts(progress, own_run);
  // Called after a cancellation too, so that finished mints are not wasted.
  return build.bind_and_open(cancelled);
}
