#include "bridge/common/design_parts.h"

#include <gtest/gtest.h>

namespace {

struct RowCase {
  const char* name;
  const char* component;
  const char* row;  // null: none
};

const RowCase kRows[] = {
    {"a pin on several pads gives a row for each",
     R"({"designator": "U1", "value": "AMP", "libReference": "OPA", "pins": [{"number": "1 2", "name": "GND", "electrical": "pwr", "gate": "A"}]})",
     R"({"designator": "U1", "value": "AMP", "libRef": "OPA", "pins": [
         {"number": "1", "name": "GND", "electrical": "pwr", "gate": "A"}, {"number": "2", "name": "GND", "electrical": "pwr", "gate": "A"}], "params": []})"},
    {"parts without pads are left out", R"({"designator": "GND1", "pins": [{"number": " "}]})", nullptr},
    {"a pin without a pad stays beside one with a pad", R"({"pins": [{"number": "1"}, {"number": "", "name": "NC"}]})",
     R"({"designator": null, "value": null, "libRef": null, "pins": [
         {"number": "1", "name": null, "electrical": null, "gate": null}, {"number": "", "name": "NC", "electrical": null, "gate": null}], "params": []})"},
    {"texts without blanks around them",
     R"({"params": {"DESCRIPTION": " ", "DESC": " 10k 1% ", "TOL": 1}, "pins": [{"number": "1"}]})",
     R"({"designator": null, "value": null, "libRef": null, "pins": [
         {"number": "1", "name": null, "electrical": null, "gate": null}], "params": [{"name": "DESC", "value": "10k 1%"}]})"},
};

}  // namespace

TEST(components_to_bom_rows, MakesOneRowForEachPartWithPads) {
  for (const RowCase& c : kRows) {
    SCOPED_TRACE(c.name);
    const Json rows = components_to_bom_rows(Json::object({{"components", Json::array({*parse_json(c.component)})}}));
    EXPECT_EQ(json_text(rows), c.row ? json_text(Json::array({*parse_json(c.row)})) : "[]");
  }
  EXPECT_EQ(components_to_bom_rows(Json()), Json::array());
}
