// How a step-list tour sums itself up. Only what it did show is named.
#pragma once

#include <string>

struct DemoRun;

/// For the audience.
std::string demo_closing_caption(const DemoRun& run);
/// For the caller to say.
std::string demo_closing_narration(const DemoRun& run);
