// Which steps a step-list tour takes, in which order, and how long each should last.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

struct DemoStep {
  std::string id;  // the key of its caption and of its timing samples as well
  std::string label;
  std::uint64_t estimate_seconds = 0;
};

using DemoPlan = std::vector<DemoStep>;

/// What the caller of a tour asked for.
struct DemoOptions {
  bool include_design = true;
  std::string query;        // the cloud design to show; without one a test project is generated
  std::string own_library;  // shown in place of the sample
  bool electronics_only = false;
  bool remote = false;
  bool foreground = false;
  bool captions = true;
};

DemoOptions demo_options(const Json& args);

/// The estimates are what the steps took on this machine before. A cold start begins with "launch".
DemoPlan demo_plan(const DemoOptions& options, bool cold_start, const std::filesystem::path& settings_dir);
std::uint64_t demo_plan_seconds(const DemoPlan& plan);

/// What the audience reads during the step; nothing for an id that no step has.
std::optional<std::string> demo_step_caption(std::string_view id);
