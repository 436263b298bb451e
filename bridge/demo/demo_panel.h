// What a step-list tour puts on the desktop: captions, and a remote whose buttons steer it.
// The tour goes on whatever the desktop agent makes of them.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "bridge/demo/demo_registry.h"
#include "bridge/demo/demo_run.h"

/// The caption stays twice as long as its step should last, within 15 seconds and 4 minutes.
void demo_caption_show(const CallerContext& caller, std::string_view text, std::uint64_t seconds);
void demo_caption_hide(const CallerContext& caller);

/// Turns the panel's events ({"button"}) into the flags of a tour's record, and logs them there.
void demo_record_presses(DemoRecord& record, const Json::Array& events);

/// The remote is on the screen, and listened to, for as long as this lives.
class DemoPanel {
 public:
  explicit DemoPanel(const DemoRun& run);
  ~DemoPanel();

  /// Marks that step of the plan as the current one.
  void move_to(std::size_t stop);

 private:
  bool is_paused() const;
  void demo_panel_show(bool playing) const;
  void demo_panel_poll(const std::stop_token& stop) const;

  const CallerContext caller_;
  const std::string demo_id_;
  std::vector<std::string> labels_;
  std::atomic<std::size_t> stop_ = 0;
  std::jthread listener_;
};
