/*
 * Checks which record fab_record_in picks for a number of layers and a process, and what it
 * reports if none fits.
 */
#include "bridge/checks/fab_records.h"

#include <gtest/gtest.h>

namespace {

// The cases name the records by their ids.
constexpr const char* kFile = R"({"vendor": "The Fab", "records": [
    {"id": 1, "layerCount": 2, "process": "standard", "vendor": "another"}, {"id": 2, "layerCount": 4, "process": "standard"},
    {"id": 3, "layerCount": 4, "process": "advanced"}]})";

struct ChoiceCase {
  int layers;
  std::optional<std::string> process;
  Json id;  // null: none
};

// A given process must match exactly, so "Standard" finds nothing. Layers only choose among the
// rest: 2 layers with "advanced" give record 3, and 6 layers fall back to the first.
const ChoiceCase kChoices[] = {
    {4, {}, 2},         {4, "advanced", 3},  {2, "advanced", 3}, {6, {}, 1},
    {6, "standard", 1}, {2, "Standard", {}}, {4, "standard", 2},
};

}  // namespace

TEST(fab_record_in, PrefersTheProcessToTheNumberOfLayers) {
  for (const ChoiceCase& c : kChoices) {
    SCOPED_TRACE(std::to_string(c.layers) + " layers, " + c.process.value_or("any process"));
    const FabRecord found = fab_record_in(*parse_json(kFile), "fab", c.layers, c.process);
    EXPECT_EQ(found.record["id"], c.id);
    EXPECT_EQ(found.problem.empty(), !c.id.is_null());
    // The file's vendor replaces the "another" of record 1.
    if (!c.id.is_null()) EXPECT_EQ(found.record["vendor"], Json("The Fab"));
  }
  EXPECT_EQ(fab_record_in(Json::object(), "fab", 6, "gold").problem, "fab has no record for a 6-layer board (gold)");
}
