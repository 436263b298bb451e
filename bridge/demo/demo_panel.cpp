/*
 * Puts captions and a remote on the desktop through calls to the desktop agent, and turns the
 * presses polled from that remote into flags in the tour's record. The tour's thread moves the
 * panel from stop to stop while a listener thread polls, so the two share the current stop and the
 * record. Whether the tour is paused is kept in the record alone and read from there before the
 * panel is drawn again.
 */
#include "bridge/demo/demo_panel.h"

#include <algorithm>

#include "core/background.h"
#include "core/base/text.h"
#include "core/channels/agent_calls.h"
#include "core/system/clock.h"

namespace {

constexpr const char* kPanelTool = "desktop_demo_panel";
constexpr const char* kCaptionTool = "desktop_caption";
constexpr const char* kId = "fusion-tour";
constexpr double kShowSeconds = 10, kOtherSeconds = 8, kBetweenPolls = 2;
constexpr std::size_t kLoggedPresses = 8;  // of one poll

constexpr std::pair<std::string_view, DemoTransport> kButtons[] = {
    {"pause", DemoTransport::pause}, {"play", DemoTransport::resume}, {"next", DemoTransport::next},
    {"back", DemoTransport::prev},   {"stop", DemoTransport::exit},
};

Json ask(const CallerContext& caller, const char* tool, const char* action) {
  return kelo_call(caller, tool, Json::object({{"action", action}, {"id", kId}}), kOtherSeconds);
}

}  // namespace

void demo_caption_show(const CallerContext& caller, std::string_view text, std::uint64_t seconds) {
  // In milliseconds: a step of 20 seconds gives 40000, one of 5 is raised to 15000, and one of 150
  // is cut from 300000 to 240000.
  const std::uint64_t duration_ms = std::clamp<std::uint64_t>(seconds * 2000, 15000, 240000);
  kelo_call(caller, kCaptionTool, Json::object({{"text", text}, {"id", kId}, {"duration", duration_ms}}), kShowSeconds);
}

void demo_caption_hide(const CallerContext& caller) { ask(caller, kCaptionTool, "hide"); }

// Presses count in their order, so a pause followed by "next" leaves the tour running with the
// skip set. An unknown button is logged but asks for nothing.
void demo_record_presses(DemoRecord& record, const Json::Array& events) {
  for (std::size_t i = 0; i < events.size(); ++i) {
    const std::string press = lower(events[i]["button"].as_text());
    for (const auto& [button, request] : kButtons)
      if (press == button) demo_record_request(record, request);
    // Of 10 events, the first two are left out of the log (10 - 1 is still above 8), but they have
    // set their flags all the same.
    if (events.size() - i <= kLoggedPresses) demo_record_push(record, "remotePresses", press);
  }
}

DemoPanel::DemoPanel(const DemoRun& run) : caller_(run.context.caller()), demo_id_(run.demo_id) {
  // Filled before the listener starts and not changed later, so both threads read the labels
  // without a lock.
  for (const DemoStep& step : run.plan) labels_.push_back(step.label);
  demo_panel_show(true);
  listener_ =
      std::jthread([this](const std::stop_token& stop) { survives("demo panel", [&] { demo_panel_poll(stop); }); });
}

DemoPanel::~DemoPanel() {
  // First the listener: a press that it is just handling would bring the panel back for good.
  listener_.request_stop();
  // This waits for the round in progress, its sleep included, because the loop looks at the stop
  // token only between rounds.
  listener_.join();
  ask(caller_, kPanelTool, "hide");
}

void DemoPanel::move_to(std::size_t stop) {
  stop_ = stop;
  demo_panel_show(!is_paused());
}

// A tour without a record counts as not paused.
bool DemoPanel::is_paused() const { return demo_registry_get(demo_id_).value_or(Json())["paused"].is_true(); }

void DemoPanel::demo_panel_show(bool playing) const {
  // Read once, so that the panel and the record name the same stage even if move_to changes it
  // during the call.
  const std::size_t stop = stop_;
  kelo_call(caller_, kPanelTool,
            Json::object({{"action", "show"},
                          {"id", kId},
                          {"title", "Velquin tour"},
                          {"stops", labels_},
                          {"stage", stop},
                          {"state", playing ? "playing" : "paused"},
                          {"position", "bottom-right"},
                          {"reason", "Guided Fusion tour: this remote pauses, skips, or replays the tour steps"}}),
            kShowSeconds);
  // The call to the agent is over by now; it must not run under the registry's lock.
  demo_registry_update(demo_id_, [&](DemoRecord& record) {
    record.set("remote", Json::object({{"shown", true}, {"stage", stop}}));
  });
}

void DemoPanel::demo_panel_poll(const std::stop_token& stop) const {
  // Empty at first, which differs from both true and false, so the first round draws the panel in
  // any case.
  std::optional<bool> was_paused;
  for (; !stop.stop_requested(); sleep_secs(kBetweenPolls)) {
    // The presses go into the record before the pause is read back, so the panel shows their
    // effect in the same round.
    const Json::Array events = listed_in(ask(caller_, kPanelTool, "poll"), "events");
    demo_registry_update(demo_id_, [&](DemoRecord& record) { demo_record_presses(record, events); });
    // fusion_demo_control pauses as well, and the panel shows that too.
    const bool paused = is_paused();
    if (!events.empty() || paused != was_paused) demo_panel_show(!paused);
    was_paused = paused;
  }
}
