// What surrounds the build of a library's 3D packages: its banner, and for a build in the
// background its record in the run registry and its entry in "builds_in_flight.json".

#include <algorithm>
#include <exception>
#include <filesystem>

#include "bridge/common/background_steps.h"
#include "bridge/packages3d/build_library.h"
#include "bridge/packages3d/model_features.h"
#include "bridge/packages3d/package_environment.h"
#include "bridge/packages3d/texts.h"
#include "bridge/runs/run_not_recorded.h"
#include "core/background.h"
#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/busy.h"
#include "core/context.h"
#include "core/desktop/banner.h"
#include "core/records/run_registry.h"
#include "core/records/timings.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace {

constexpr const char* kVerb = "fusion_build_library_3d";
constexpr const char* kBuildsFile = "builds_in_flight.json";
constexpr const char* kPartTiming = "mint.part";
constexpr double kTypicalPartSeconds = 90;
/// The rest of the bar is for proving the parts, where that follows.
constexpr double kPercentWhenMinted = 40;

std::string package_of(const Json& part) {
  const std::string& package = part["package"].as_text();
  return package.empty() ? "part" : package;
}

std::string library_name(const Json& args) {
  const std::string name = path_text(std::filesystem::path(path_arg(args, {"lbrPath"})).stem());
  return name.empty() ? "library" : name;
}

/// Times the parts, and tells the user in Fusion how far the build is.
class BuildBanner {
 public:
  BuildBanner(HandlerContext& context, const Json& args) : context_(context), library_(library_name(args)) {}

  void show_part(const std::string& about, std::size_t done, std::size_t total) {
    // The first part's time holds the search for the cloud folder too.
    if (done > 1) timing_record(context_.settings_dir(), kPartTiming, now_secs() - part_began_);
    part_began_ = now_secs();
    const double per_part = timing_estimate_or(context_.settings_dir(), kPartTiming, kTypicalPartSeconds).first;
    title_ = fill("{}: binding 3D, part {} of {}", {library_, std::to_string(done), std::to_string(total)});
    palette_banner_show(context_, title_, about + ". Importing its STEP and saving its 3D package",
                        kPercentWhenMinted * static_cast<double>(done) / static_cast<double>(total),
                        static_cast<double>(total - done + 1) * per_part);
  }

  /// One that took its place meanwhile stays.
  void hide() {
    const std::optional<Banner> last = palette_last_banner();
    if (!title_.empty() && last && last->title == title_) palette_banner_hide(context_);
  }

 private:
  HandlerContext& context_;
  std::string library_, title_;
  double part_began_ = now_secs();
};

Json build_now(HandlerContext& context, const Json& args) {
  BuildBanner banner(context, args);
  Json reply = build_library_3d_worker(context, args, [&](const Json& part, std::size_t done, std::size_t total) {
    const std::string story = step_feature_story(path_arg(args["parts"][done - 1], {"modelPath"}));
    banner.show_part(fill("{}. {}", {package_of(part), story}), done, total);
    // The chain that waits for this answer can't tell how far it is.
    const std::string chain = text_arg(args, "_cancelKey");
    prove_runs_change(context.host(), [&](Json& runs) {
      if (Json* run = runs.find(chain))
        run->merge(
            Json::object({{"savedAt", now_secs()},
                          {"partsDone", done},
                          {"stageLabel", fill("binding 3D: {} ({} of {})",
                                              {package_of(part), std::to_string(done), std::to_string(total)})}}));
    });
  });
  banner.hide();
  return reply;
}

/// A build in the background. While it is in flight, nobody photographs libraries.
class BuildInFlight {
 public:
  BuildInFlight(const HandlerContext& request, const Json& args)
      : context_(request.program_pointer(), request.caller()), args_(args), library_(bound_library_path(args)) {}

  /// Empty when the run is recorded, else what went wrong.
  std::string announce() {
    const std::string problem = note({{"runId", run_id_},
                                      {"verb", kVerb},
                                      {"stage", "starting"},
                                      {"boundLbr", library_},
                                      {"partsTotal", args_["parts"].size()},
                                      {"partsDone", 0},
                                      {"parts", Json::array()},
                                      {"owner", "exe"}});
    if (problem.empty()) change_builds([&](Json& builds) { builds.set(library_, started_at_); });
    return problem;
  }

  Json start_reply() const {
    return success({{"status", "started"},
                    {"async", true},
                    {"runId", run_id_},
                    {"statusVerb", "fusion_prove_result"},
                    {"boundLbr", library_},
                    {"partsTotal", args_["parts"].size()},
                    {"owner", "exe"},
                    {"_hint", package_text("build", "started_hint")}});
  }

  void run() {
    const Json reply = build();
    if (reply["cancelled"].is_true())
      note({{"stage", "cancelled"},
            {"success", false},
            {"errorCode", "cancelled_by_user"},
            {"error", fill("Cancelled: {} of {} part(s) were bound before the stop.",
                           {json_text(reply["partsBound"]), json_text(reply["partsTotal"])})},
            {"result", reply}});
    else
      note({{"stage", "done"}, {"success", reply["success"].is_true()}, {"result", reply}});
    // A later build of the same library has put its own time there, and takes the entry out itself.
    change_builds([&](Json& builds) {
      if (builds[library_].as_double() == started_at_) builds.erase(library_);
    });
  }

 private:
  Json build() try {
    const LongOperation operation(kVerb);
    const BackgroundSteps steps(context_);
    BuildBanner banner(context_, args_);
    const auto progress = [&](const Json& part, std::size_t done, std::size_t total) {
      record_.member("parts").push_back(part);
      note({{"stage", fill("minting {} ({}/{})", {package_of(part), std::to_string(done), std::to_string(total)})},
            {"partsDone", done}});
      banner.show_part(package_of(part), done, total);
    };
    Json reply = build_library_3d_worker(context_, args_, progress, run_id_);
    banner.hide();
    return reply;
  } catch (const std::exception& error) {
    return thrown_failure(kVerb, error);
  }

  std::string note(std::initializer_list<Json::Member> changes) {
    record_.merge(Json::object(changes));
    return prove_runs_upsert(context_.host(), run_id_, record_);
  }

  /// The build goes on without its entry when the file can't be written.
  void change_builds(const std::function<void(Json&)>& change) const {
    (void)update_json_file(context_.settings_dir() / kBuildsFile, change);
  }

  HandlerContext context_;
  Json args_;
  std::string library_;
  std::string run_id_ = prove_run_id();
  double started_at_ = now_secs();
  Json record_ = Json::object();
};

}  // namespace

void forget_builds_in_flight(OsHost& host, const std::filesystem::path& settings_dir) {
  const Json runs = prove_runs_load(host);
  const auto is_built = [&](const std::string& library) {
    return std::ranges::any_of(runs.members(), [&](const auto& run) {
      return run.second["boundLbr"] == Json(library) && run_is_at_work(host, run.second);
    });
  };
  (void)update_json_file(settings_dir / kBuildsFile, [&](Json& builds) {
    Json kept = Json::object();
    for (const auto& [library, started_at] : builds.members())
      if (is_built(library)) kept.set(library, started_at);
    builds = std::move(kept);
  });
}

Json handle_build_library_3d_start(const Json& args, HandlerContext& context) {
  // What can't be built is refused at once, not by a run.
  const bool complete = arg_path(args, "lbrPath") && !parts_to_build(args).empty();
  if (args["async"].is_false() || !complete) return build_now(context, args);
  // An unusable one is listed as ignored by whoever reads it, and only this answer can tell that, not the run.
  for (const char* key : {"task", "projectId", "folderId"}) (void)arg_str(args, key);
  BuildInFlight build(context, args);
  if (const std::string problem = build.announce(); !problem.empty()) return run_not_recorded(problem);
  const Json reply = build.start_reply();
  in_background("3D build", [build = std::move(build)]() mutable { build.run(); });
  return reply;
}
