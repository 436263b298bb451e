// A step-list tour while it runs, as its thread and its steps see it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "bridge/demo/demo_plan.h"
#include "core/context.h"

/// What earlier steps leave for later ones.
struct DemoStepState {
  std::string library_path;  // always a copy that the tour may change
  std::string deviceset;
  bool bound = false;  // the library has its 3D chip
  // The ids of the documents that the tour opened or generated; of a design from the cloud, twice the id of the whole.
  Json schematic = {}, board = {};
};

struct DemoRun {
  HandlerContext context;
  std::string demo_id;
  DemoOptions options;
  DemoPlan plan;
  bool cold_start = false;  // the add-in didn't answer when the tour was asked for
  double started_at = 0;
  DemoStepState state = {};

  std::uint64_t elapsed_seconds() const;

  // The tour's record in the demo registry.
  /// Null when it has no such key.
  Json recorded(std::string_view key) const;
  void record(std::initializer_list<Json::Member> members) const;
  void append(std::string_view key, const Json& value) const;
  void warn(const std::string& warning) const { append("warnings", warning); }
};

/// Shows the plan, tidies up after it and stores the final record. Never throws.
void demo_tour_runner(DemoRun run);
