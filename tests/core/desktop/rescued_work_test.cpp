/*
 * Checks that work rescued after a crash of Fusion is reported to the caller and the user. A
 * changed document is left open, the simulator crashes Fusion, and the next verb starts it again
 * and names the folder with the rescued files. Later calls of that verb stay silent, while
 * readiness goes on telling for a day.
 */
#include "core/desktop/rescued_work.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/lifecycle/addin_gates.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace fs = std::filesystem;

TEST(rescued_work, IsToldByTheVerbThatMovedItAndByReadinessForADay) {
  const Simulator fusion(Simulator::Fusion::running, 100);
  const TemporaryProgram program(fusion);
  // The gates are set before the crash, so that the verb runs through them.
  program.program()->gates = addin_gates();
  open_changed_document(fusion, "preamp");
  fusion.control("crash_fusion");

  const Json reply = program.run("get_app_state");  // which starts Fusion again
  ASSERT_EQ(reply["rescuedWork"].size(), 1u) << reply;
  const std::string folder = reply["rescuedWork"][0]["folder"].as_text();
  EXPECT_FALSE(fs::is_empty(folder));
  EXPECT_TRUE(contains(json_text(fusion.control("state")["notices"]), folder));
  EXPECT_FALSE(program.run("get_app_state").contains("rescuedWork"));

  EXPECT_EQ(program.run("readiness")["rescuedWork"], reply["rescuedWork"]);
  const fs::path ledger = fs::path(folder).parent_path() / "actions.jsonl";
  Json line = *parse_json(read_file(ledger).text);
  // An age of 25 hours puts the entry just past the day in which readiness mentions it.
  line.set("epoch", now_secs() - 25 * 3600);
  EXPECT_EQ(write_file(ledger, json_text(line)), "");
  EXPECT_FALSE(program.run("readiness").contains("rescuedWork"));
}
