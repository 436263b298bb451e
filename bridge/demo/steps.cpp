/*
 * Connects step ids with the functions that do their work, and holds the helpers that those
 * functions share. demo_step_work fits DemoStepWork, so the step engine can call it for each step.
 * It drops the remembered Fusion process ids first, as does every probe of the add-in, so that a
 * restarted Fusion is found.
 */
#include "bridge/demo/steps.h"

#include "bridge/demo/demo_registry.h"
#include "bridge/demo/shots.h"
#include "core/base/text.h"
#include "core/system/clock.h"

namespace {

constexpr double kAddinSeconds = 180, kBetweenProbes = 5;

// Ids that share a function are told apart inside it by `step.id`, as in demo_show_part.
constexpr std::pair<std::string_view, DemoStepEnd (*)(DemoRun&, const DemoStep&)> kWork[] = {
    {"launch", demo_launch_fusion},  {"stage", demo_stage_library},       {"library", demo_open_library},
    {"symbol", demo_show_part},      {"footprint", demo_show_part},       {"device", demo_show_part},
    {"3d-package", demo_make_chip},  {"datahub", demo_list_projects},     {"aps", demo_search_cloud},
    {"mcp", demo_list_mcp_tools},    {"make-project", demo_make_project}, {"open-design", demo_open_design},
    {"schematic", demo_show_design}, {"2d-board", demo_show_design},      {"3d-board", demo_show_design},
    {"exports", demo_export_design},
};

}  // namespace

DemoStepEnd demo_step_work(DemoRun& run, const DemoStep& step) {
  // A tour lasts long enough for Fusion to come and go.
  run.context.forget_fusion_pids();
  for (const auto& [id, work] : kWork)
    if (id == step.id) return work(run, step);
  // An id without an entry counts as a step that worked.
  return {};
}

void demo_step_screenshot(DemoRun& run, const DemoStep& step) {
  if (const std::optional<Json> shot = demo_capture_view(run.context, step.label)) run.append("shots", *shot);
}

bool demo_addin_answers(HandlerContext& context) {
  context.forget_fusion_pids();
  return context.addin("get_app_state", Json::object({{"noAutoStart", true}}))["success"].is_true();
}

bool demo_wait_addin(HandlerContext& context) {
  // The deadline is tested before a probe, not during it, so a slow last probe can exceed the 180
  // seconds.
  for (const double deadline = now_secs() + kAddinSeconds; now_secs() < deadline; sleep_secs(kBetweenProbes))
    if (demo_addin_answers(context)) return true;
  return false;
}

void demo_highlight(const DemoRun& run, std::string_view key, const Json& found) {
  demo_registry_update(run.demo_id, [&](DemoRecord& record) { record.member("highlights").set(key, found); });
}

std::string demo_error_excerpt(const Json& answer, std::size_t chars) {
  return first_chars(json_text(answer["error"]), chars);
}
