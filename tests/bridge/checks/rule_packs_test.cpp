/*
 * Covers the warnings about design rules and the fetching of rule packs: how long the local index
 * is used, and whether a slow answer is waited for.
 */
#include "bridge/checks/rule_packs.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(scan_rule_warnings, FindsRulesThatEveryTrackBreaks) {
  // A missing scope counts like "all", and "Wire" is not taken for "wire". Rules that are switched
  // off or that apply between different signals are left out.
  const std::pair<std::string_view, bool> rules[] = {
      {R"(samesignal="yes" onescope="all" otherscope="all")", true},
      {R"(samesignal="yes" onescope="all" otherscope="wire")", true},
      {R"(samesignal="yes")", true},
      {R"(samesignal="yes" onescope="all" otherscope="Wire")", false},
      {R"(samesignal="yes" onescope="smd" otherscope="pad")", false},
      {R"(samesignal="yes" enabled="no")", false},
      {R"(samesignal="no" onescope="all" otherscope="all")", false},
  };
  for (const auto& [attributes, reported] : rules)
    EXPECT_EQ(scan_rule_warnings(fill("<designrules>\r\n  <rule name=\"A\" {}/>\r\n", {attributes})).size(), reported)
        << attributes;

  const Json warning = scan_rule_warnings(R"(<rule name="A" type="clearance" value="1mm" samesignal="yes"/>)")[0];
  EXPECT_TRUE(json_text(warning).starts_with(
      R"({"rule":"A","type":"clearance","value":"1mm","onescope":"","otherscope":"","why":"same-signal)"))
      << warning;
}

TEST(design_rules_index_fetch, TrustsItsCopyForAnHour) {
  const TemporaryProgram program;
  program.program()->addresses.wiki = "http://127.0.0.1:9";  // where nobody listens
  const std::filesystem::path copy = program.settings_dir() / "design-rules-index.json";
  // 3600 seconds are already too old, and 3590 leaves the test ten seconds to run. A copy dated a
  // minute ahead is not used either. As nobody answers at the address, a copy that is passed over
  // shows up as a problem.
  const std::pair<int, bool> ages[] = {{0, true}, {3590, true}, {3600, false}, {-60, false}};
  for (const auto& [seconds, used] : ages) {
    SCOPED_TRACE(seconds);
    ASSERT_EQ(write_file(copy, R"({"vendors":[]})"), "");
    std::filesystem::last_write_time(copy,
                                     std::filesystem::file_time_type::clock::now() - std::chrono::seconds(seconds));
    const RulePackIndex found = design_rules_index_fetch(program.context());
    EXPECT_EQ(found.problem.empty(), used) << found.problem;
    EXPECT_EQ(found.index.is_object(), used);
  }
  // The copy is new but cannot be read, so its age alone does not make it count.
  ASSERT_EQ(write_file(copy, "{damaged"), "");
  EXPECT_NE(design_rules_index_fetch(program.context()).problem, "");
}

TEST(rule_pack_fetch, WaitsForASlowWiki) {
  const Simulator desktop(Simulator::Fusion::closed, 200);
  const TemporaryProgram program(desktop);
  desktop.is_slow_on("*", 150, "cloud");
  const Json row = *parse_json(R"({"files": {"fusionEdru": "rules/edru/jlcpcb-standard-2.edru"}})");
  // A path is only there if the pack arrived in spite of the delay.
  EXPECT_NE(rule_pack_fetch(program.context(), row).path, "");
}
