// Verbs that start a demo or a tour, follow it and steer it.

#include <map>
#include <system_error>

#include "bridge/demo/demo.h"
#include "bridge/demo/demo_registry.h"
#include "bridge/tour/progress.h"
#include "bridge/tour/remote_presses.h"
#include "bridge/tour/tour_run.h"
#include "bridge/tour/voice.h"
#include "bridge/verbs.h"
#include "core/background.h"
#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/desktop/fusion_options.h"
#include "core/system/clock.h"

namespace {

constexpr const char* kStartedHint =
    "Tour started in the background. Poll fusion_demo_progress {\"demoId\": \"{}\"} every 2-3 s: percent, stepLabel, "
    "per-step verified/placed/motion, presses[], captions[], panel, and a per-beat evidence frame in shots[]. Drive it "
    "with fusion_demo_control {demoId, action: play|pause|next|prev|exit|mute|unmute} or the glass remote on screen.";
constexpr const char* kRunningHint =
    "Poll fusion_demo_progress with that demoId, or fusion_demo_control {action:'exit'} to stop it.";
constexpr const char* kClosingHint =
    "Wait a few seconds and start again; fusion_demo_progress {demoId} shows tourDocsClosed as a list once it is done.";
constexpr const char* kPressedHint =
    "Honoured at the running beat's next gesture (a document mid-open finishes first); exit stops the tour, silences "
    "narration and clears the captions.";

Json tour_started(const Json& demo_id) {
  Json steps = Json::array();
  for (const PlannedBeat& beat : kTourBeats)
    steps.push_back(Json::object({{"step", beat.key}, {"label", beat.title}, {"estimatedSec", beat.seconds}}));
  return success({{"demoId", demo_id},
                  {"estimatedSec", planned_seconds()},
                  {"steps", steps},
                  {"statusVerb", "fusion_demo_progress"},
                  {"_hint", fill(kStartedHint, {demo_id.as_text()})}});
}

Json handle_demo_tour(const Json& args, HandlerContext& context) {
  const TourDesign design = tour_design(args);
  const auto [outcome, tour] = tour_begin(context, args["muted"].is_true());
  const Json demo_id = tour_record_get(*tour, "demoId");
  if (outcome == TourStart::Outcome::another_runs)
    return failure("tour_running", "a tour is already running", kRunningHint, {{"demoId", demo_id}});
  if (outcome == TourStart::Outcome::another_closes)
    return failure("tour_closing", "the previous tour is still closing its documents", kClosingHint,
                   {{"demoId", demo_id}});
  try {
    in_background("tour", [tour = tour, design] { tour_supervisor(tour, design); });
  } catch (const std::system_error& error) {
    tour_record_set(*tour, {{"done", true}, {"failed", true}, {"error", error.what()}});
    throw;
  }
  return tour_started(demo_id);
}

Json demo(const Json& args, HandlerContext& context) {
  if (word_arg(args, "mode", {"tour"}).empty()) return handle_demo_staged(args, context);
  if (args["legacy"].is_true()) return handle_demo_legacy(args, context);
  return add_display_warning(context.host(), handle_demo_tour(args, context));
}

Json no_running_tour(std::string_view error) {
  return failure("no_running_tour", error, "Controls only apply while a tour is running.");
}

Json control_guided_tour(Tour& tour, const std::string& action) {
  if (!is_tour_button(action)) return failure("bad_args", "action must be play|pause|next|prev|exit|mute|unmute");
  if (tour.stop_requested && tour.closing && (action == "exit" || action == "stop"))
    return success({{"action", action},
                    {"alreadyStopping", true},
                    {"_hint", "The tour is already stopped; its documents are closing."}});
  if (!tour_is_running(tour) && action != "mute" && action != "unmute") return no_running_tour("no running tour");
  const Json result = tour_remote_press(tour, action, now_secs(), "dashboard");
  return success({{"action", action},
                  {"result", result},
                  {"muted", tour.tour_muted.load()},
                  {"paused", tour_record_get(tour, "paused")},
                  {"_hint", kPressedHint}});
}

Json control_step_list_tour(const std::string& demo_id, const std::string& action) {
  static const std::map<std::string, DemoTransport> requests = {{"pause", DemoTransport::pause},
                                                                {"resume", DemoTransport::resume},
                                                                {"next", DemoTransport::next},
                                                                {"prev", DemoTransport::prev},
                                                                {"exit", DemoTransport::exit}};
  const std::optional<DemoRecord> record = demo_registry_get(demo_id);
  if (!record || (*record)["done"].is_true()) return no_running_tour("no running tour with id " + demo_id);
  const auto request = requests.find(action);
  if (request == requests.end()) return failure("bad_args", "action must be pause|resume|next|prev|exit");
  demo_registry_update(demo_id, [&](DemoRecord& kept) { demo_record_request(kept, request->second); });
  return success({{"action", action},
                  {"paused", action == "pause"},
                  {"_hint", "Takes effect at the next step boundary - a running Fusion verb finishes first."}});
}

Json demo_control(const Json& args, HandlerContext& context) {
  const std::string demo_id = text_arg(args, "demoId");
  const std::string action = lower(text_arg(args, "action"));
  const std::shared_ptr<Tour> tour = current_tour(context);
  if (demo_id.empty() || tour_is_current(*tour, demo_id)) return control_guided_tour(*tour, action);
  return control_step_list_tour(demo_id, action);
}

/// In the tour's voice: a muted tour mutes it, and the tour's record logs it.
Json narrate(const Json& args, HandlerContext& context) {
  return handle_narrate(args,
                        [tour = current_tour(context)](const Clip& clip) { return tour_narrate_clip(*tour, clip); });
}

}  // namespace

VerbTable tour_verbs() {
  return {
      {.name = "demo", .handler = demo},
      {.name = "demo_control", .handler = demo_control, .timed = false},
      {.name = "demo_progress", .handler = demo_progress, .timed = false, .only_reads = true},
      {.name = "narrate", .handler = narrate, .timed = false},
  };
}
