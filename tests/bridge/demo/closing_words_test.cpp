/*
 * Checks that the closing caption and the spoken summary of a tour name nothing that wasn't shown.
 * Each case turns arguments into options and a plan, puts a record of failed and skipped steps
 * into the registry under the tour's id, and compares both texts. Plan and record are needed
 * together: the one tells what was intended, the other what came of it.
 */
#include "bridge/demo/closing_words.h"

#include <gtest/gtest.h>

#include "bridge/demo/demo_registry.h"
#include "bridge/demo/demo_run.h"
#include "tests/support/temporary_program.h"

namespace {

struct ClosingCase {
  const char* name;
  const char *args, *record;
  const char *named, *narration_end;
};

// In the second case all steps of the design failed, so the design vanishes from both texts, while
// MCP is named because the record has a highlight for it. In the third, two skipped steps and one
// failed view drop out one by one and the rest is joined anew.
const ClosingCase kClosingCases[] = {
    {"a design from the cloud", R"({"query": "amp", "preset": "electronics"})", "{}",
     "library, symbol, footprint, and your design in schematic, 2D and 3D", "library and the board design."},
    {"a design that never opened", R"({"query": "amp"})",
     R"({"failedSteps": ["open-design", "schematic", "2d-board", "3d-board"], "highlights": {"mcp": {}}})",
     "library, symbol, footprint, and MCP", "library."},
    {"skipped and failed views", "{}", R"({"skippedSteps": ["symbol", "footprint"], "failedSteps": ["2d-board"]})",
     "library and a generated project in schematic and 3D", "library."},
    {"no design planned", R"({"query": "amp", "includeDesign": false})", "{}", "library, symbol, and footprint",
     "library."},
};

}  // namespace

TEST(demo_closing_words, NameOnlyWhatWasShown) {
  const TemporaryProgram program;
  for (const ClosingCase& c : kClosingCases) {
    SCOPED_TRACE(c.name);
    const DemoOptions options = demo_options(parse_json(c.args).value());
    const DemoRun run = {.context = program.context(),
                         .demo_id = "tour-test",
                         .options = options,
                         .plan = demo_plan(options, false, program.settings_dir())};
    // The id is the same in all cases; inserting replaces the record of the case before.
    demo_registry_insert(run.demo_id, parse_json(c.record).value());
    EXPECT_EQ(demo_closing_caption(run),
              std::string("Tour complete: ") + c.named + " - all driven in the background by the bridge.");
    EXPECT_EQ(demo_closing_narration(run),
              std::string("Fusion tour complete: 0 views captured across the electronics ") + c.narration_end);
  }
}
