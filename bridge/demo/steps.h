// The work of the step-list tour's steps, and what they share.
#pragma once

#include <string>
#include <string_view>

#include "bridge/demo/step_engine.h"

/// Does what the step's id stands for; nothing for an unknown one.
DemoStepEnd demo_step_work(DemoRun& run, const DemoStep& step);

// Fusion and the sample part. Without these there is no tour; only the chip may fail.
DemoStepEnd demo_launch_fusion(DemoRun& run, const DemoStep& step);
DemoStepEnd demo_stage_library(DemoRun& run, const DemoStep& step);
DemoStepEnd demo_open_library(DemoRun& run, const DemoStep& step);
DemoStepEnd demo_show_part(DemoRun& run, const DemoStep& step);
DemoStepEnd demo_make_chip(DemoRun& run, const DemoStep& step);

// The cloud. What they find goes into the record's `highlights`.
DemoStepEnd demo_list_projects(DemoRun& run, const DemoStep& step);
DemoStepEnd demo_search_cloud(DemoRun& run, const DemoStep& step);
DemoStepEnd demo_list_mcp_tools(DemoRun& run, const DemoStep& step);

// A design.
DemoStepEnd demo_make_project(DemoRun& run, const DemoStep& step);
DemoStepEnd demo_open_design(DemoRun& run, const DemoStep& step);
DemoStepEnd demo_show_design(DemoRun& run, const DemoStep& step);
DemoStepEnd demo_export_design(DemoRun& run, const DemoStep& step);

/// Adds a picture of Fusion to the record's `shots`, when one can be taken.
void demo_step_screenshot(DemoRun& run, const DemoStep& step);
/// Whether the add-in answers now. Unlike other commands, this one doesn't start a closed Fusion.
bool demo_addin_answers(HandlerContext& context);
/// Waits up to three minutes for the add-in; whether it answered.
bool demo_wait_addin(HandlerContext& context);
void demo_highlight(const DemoRun& run, std::string_view key, const Json& found);
/// The start of an answer's `error`, written as JSON, for a warning.
std::string demo_error_excerpt(const Json& answer, std::size_t chars);
