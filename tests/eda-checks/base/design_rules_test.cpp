#include "eda-checks/base/design_rules.h"

#include "tests/eda-checks/input.h"

namespace eda {
namespace {

struct ClearanceCase {
  const char* name;
  const char* rules;
  std::optional<double> mm;
};

const ClearanceCase kClearances[] = {
    {"no rules", "[]", std::nullopt},
    {"the largest of the whole board wins over scoped ones",
     "[{'kind': 0, 'clearanceMm': 0.2, 'scope1': 'All'}, {'kind': 0, 'clearanceMm': 0.25},"
     " {'kind': 0, 'clearanceMm': 0.3, 'scope1': 'HV'}]",
     0.25},
    {"without one the smallest",
     "[{'kind': 0, 'gapMm': 0.2, 'scope1': 'A'}, {'kind': 0, 'minMm': 0.15, 'scope2': 'B'}]", 0.15},
    {"mils, rounded", "[{'name': 'Clearance', 'value': '8mil'}]", 0.203},
    {"no unit says nothing", "[{'kindName': 'Clearance', 'value': '0.2'}]", std::nullopt},
    {"but the descriptor may", "[{'kindName': 'Clearance', 'value': '0.2', 'descriptor': 'x Gap=0.2mm y'}]", 0.2},
    {"a descriptor in mils", "[{'kind': 'clearance', 'descriptor': 'Gap=10mil'}]", 0.254},
    {"or in inches", "[{'kind': 'clearance', 'descriptor': 'Clearance (Gap=0.02in) (All)'}]", 0.508},
    {"silkscreen is no copper", "[{'name': 'Silkscreen clearance', 'clearanceMm': 0.1}]", std::nullopt},
    {"nor is a hole", "[{'kind': 'Hole Clearance', 'clearanceMm': 0.1}]", std::nullopt},
    {"switched off", "[{'kind': 0, 'clearanceMm': 0.1, 'enabled': false}]", std::nullopt},
    {"only the JSON false switches off", "[{'kind': 0, 'clearanceMm': 0.1, 'enabled': 'false'}]", 0.1},
    {"another number is another kind", "[{'kind': 0.0, 'clearanceMm': 0.1}]", std::nullopt},
};

TEST(rules_clearance_mm, ReadsWhatTheToolsWrite) {
  for (const ClearanceCase& c : kClearances) {
    EXPECT_EQ(rules_clearance_mm(json(c.rules).items()), c.mm) << c.name;
  }
}

struct ViaCase {
  const char* name;
  const char* rules;
  double size, drill;  // 0: nothing
};

#define ROUTING_VIA(width, more) "{'descriptor': 'Routing Via (" width ") (PreferredHoleWidth=0.3mm)'" more "}"

const ViaCase kVias[] = {
    {"none", "[]", 0, 0},
    {"a plain via rule comes first wherever it stands",
     "[" ROUTING_VIA("PreferredWidth=0.5mm", "") ", {'kind': 'VIA', 'sizeMm': 0.6, 'drillMm': 0.35}]", 0.6, 0.35},
    {"a via rule needs both numbers", "[{'kind': 'via', 'sizeMm': 0.6}]", 0, 0},
    {"mils", "[" ROUTING_VIA("PreferedWidth=20mil", "") "]", 0.508, 0.3},
    {"inches", "[" ROUTING_VIA("PreferredWidth=0.02in", "") "]", 0.508, 0.3},
    {"a blank before the unit", "[" ROUTING_VIA("PreferredWidth=20 mil", "") "]", 0, 0},
    {"the whole board before priority",
     "[" ROUTING_VIA("PreferredWidth=0.5mm", ", 'priority': 1, 'scope1': 'HV'") ", " ROUTING_VIA(
         "PreferredWidth=0.7mm", ", 'scope1': 'All'") ", " ROUTING_VIA("PreferredWidth=0.6mm",
                                                                       ", 'priority': 2, 'scope1': 'All'") "]",
     0.6, 0.3},
};

TEST(rules_via_size, TakesTheRuleThatRanksFirst) {
  for (const ViaCase& c : kVias) {
    const std::optional<ViaSize> via = rules_via_size(json(c.rules).items());
    EXPECT_DOUBLE_EQ(via ? via->size : 0, c.size) << c.name;
    EXPECT_DOUBLE_EQ(via ? via->drill : 0, c.drill) << c.name;
  }
}

struct WidthCase {
  const char* name;
  const char* rules;
  std::optional<double> mm;
};

const WidthCase kWidths[] = {
    {"none", "[{'kind': 'clearance', 'minMm': 0.2}]", std::nullopt},
    {"the preferred width before the least", "[{'kind': 'WIDTH', 'minMm': 0.1, 'preferredMm': 0.2}]", 0.2},
    {"only the first width rule counts", "[{'kind': 'width'}, {'kind': 'width', 'minMm': 0.1}]", std::nullopt},
    {"a descriptor in mils", "[{'descriptor': 'Width (Min=6mil) (Preferred=8mil)'}]", 0.2032},
    {"the whole board's descriptor",
     "[{'descriptor': 'Width (Min=0.1mm)'}, {'descriptor': 'Width (Min=0.15)', 'scope1': 'All'}]", 0.15},
};

TEST(rules_width_mm, TakesTheRuleThatRanksFirst) {
  for (const WidthCase& c : kWidths) EXPECT_EQ(rules_width_mm(json(c.rules).items()), c.mm) << c.name;
}

}  // namespace
}  // namespace eda
