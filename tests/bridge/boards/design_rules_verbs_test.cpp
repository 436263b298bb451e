#include "core/base/hashes.h"
#include "core/base/text.h"
#include "tests/bridge/open_design.h"

namespace {

class DesignRules : public OpenDesign {
 protected:
  Json ask(std::string_view args) const { return run("set_design_rules", args); }
  /// A rule of the board that is open now.
  std::string rule(std::string_view name) const {
    return ask(R"({"action": "Show"})")["data"]["rules"][name].as_text();
  }
};

}  // namespace

TEST_F(DesignRules, ComeFromAFabricatorsPack) {
  const Json listed = ask(R"({"action": "List"})");
  EXPECT_EQ(listed["count"], Json(3)) << listed;
  EXPECT_EQ(json_text(listed["rules"][2]),
            R"({"fab":"jlcpcb","vendor":"JLCPCB","process":"flex","layers":2,"available":false})");

  const Json two_layers = ask(R"({"fab": " JLC PCB "})");
  EXPECT_TRUE(two_layers["success"].is_true()) << two_layers;
  EXPECT_EQ(two_layers["data"]["pack"]["layers"], Json(2)) << two_layers;
  EXPECT_EQ(two_layers["data"]["source"], listed["page"]);
  EXPECT_TRUE(contains(two_layers["_hint"].as_text(), "fusion_alerts")) << two_layers;
  EXPECT_FALSE(two_layers.contains("ruleWarnings")) << two_layers;
  EXPECT_EQ(rule("msWidth"), "0.127mm");

  const Json four_layers = ask(R"({"fab": "jlc", "layers": 4})");
  EXPECT_EQ(four_layers["ruleWarnings"][0]["rule"], Json("Same net")) << four_layers;
  EXPECT_EQ(rule("layerSetup"), "(1*2+15*16)");
  for (const std::string_view layers : {"4.0", R"("AUTO")", R"("four")"}) {
    ask(fill(R"({"fab": "jlc", "layers": {}})", {layers}));
    ASSERT_EQ(rule("layerSetup"), "(1*2+15*16)") << layers;
  }

  fusion.control("fault", *parse_json(R"({"where": "addin", "command": "detect_layers", "kind": "error",
                                          "answer": {"success": false, "error": "no idea"}})"));
  EXPECT_EQ(ask(R"({"fab": "jlcpcb"})")["error"], Json("no idea"));
  EXPECT_EQ(rule("layerSetup"), "(1*2+15*16)") << "rules for another number of layers were loaded";
}

TEST_F(DesignRules, AreListedFromWhatWasFetchedAhead) {
  EXPECT_EQ(json_text(program.run("prewarm")["steps"]), R"([{"step":"PCB design-rules catalog","ok":true}])");
  fusion.drops_the_connection_on("*", "cloud");
  EXPECT_EQ(ask(R"({"action": "list"})")["count"], Json(3));
}

TEST(prewarm, SucceedsWithoutTheWiki) {
  const Json reply = TemporaryProgram().run("prewarm");
  EXPECT_TRUE(reply["success"].is_true());
  EXPECT_TRUE(reply["steps"][0]["ok"].is_false()) << reply;
  EXPECT_FALSE(reply["steps"][0]["error"].as_text().empty());
}

TEST_F(DesignRules, ComeFromTheCallersFile) {
  const Json sent = ask(R"({"druText": "msWidth = 0.31mm", "druName": "../evil name"})");
  EXPECT_TRUE(sent["data"]["path"].as_text().ends_with("/rules/evilname.dru")) << sent;
  EXPECT_EQ(rule("msWidth"), "0.31mm");

  const std::string xml = "\xEF\xBB\xBF<designrules><param name='msWidth' value='0.32mm'/></designrules>";
  const Json encoded = run_with(Json::object({{"druBase64", base64_encode(xml)}}), "set_design_rules");
  EXPECT_TRUE(encoded["data"]["path"].as_text().ends_with("/rules/caller-rules.edru")) << encoded;
  EXPECT_EQ(rule("msWidth"), "0.32mm");

  const Json other = ask(R"({"druText": "msWidth = 0.33mm", "druName": "evilname"})");
  EXPECT_TRUE(other["data"]["path"].as_text().ends_with("/rules/evilname-2.dru")) << other;
  EXPECT_EQ(rule("msWidth"), "0.33mm");

  const std::string path = sent["data"]["path"].as_text();
  const Json on_this_machine = run_with(Json::object({{"druPath", path}, {"fab", "ignored"}}), "set_design_rules");
  EXPECT_FALSE(on_this_machine["data"].contains("pack")) << on_this_machine;
  EXPECT_EQ(rule("msWidth"), "0.31mm");
}

TEST_F(DesignRules, OfTheBoardInFrontNeedNoArguments) {
  const Json applied = program.run("set_design_rules");
  EXPECT_EQ(rule("msWidth"), "0.127mm") << "the add-in's own rules" << applied;
  EXPECT_TRUE(contains(read_file(applied["data"]["previousRules"].as_text()).text, "msWidth = 0.15mm")) << applied;
}

TEST(set_design_rules, SaysWhyThereAreNone) {
  const Simulator desktop(Simulator::Fusion::closed);
  const TemporaryProgram program(desktop);
  // Packs as the wiki might have them; the exact name wins over a longer one that comes first.
  ASSERT_EQ(write_file(program.settings_dir() / "design-rules-index.json", R"({"vendors": [
      {"vendorSlug": "osh-park", "process": "b", "layerCount": 4, "filesGenerated": true},
      {"vendorSlug": "osh", "process": "a", "layerCount": 6, "filesGenerated": true,
       "files": {"fusionEdru": "rules/records/jlcpcb.json"}},
      {"vendorSlug": "osh", "process": "a", "layerCount": 2, "filesGenerated": true, "files": {"fusionEdru": "gone"}},
      {"vendorSlug": "osh", "process": "standard", "layerCount": 2}]})"),
            "");
  const std::pair<const char*, const char*> cases[] = {
      {R"({"druBase64": "bXNXaWR0\naD0x", "fab": "osh"})", R"("errorCode":"dru_base64_invalid")"},
      {R"({"druBase64": "bXNXaWR0aD0", "fab": "osh"})", R"("errorCode":"dru_base64_invalid")"},
      {R"({"druText": "a = 1", "fab": "osh", "action": "list"})", R"("errorCode":"dru_source_ambiguous")"},
      {R"({"druText": "hello"})", R"("errorCode":"dru_not_rules")"},
      {R"({"fab": "nobody", "layers": 2})",
       R"("errorCode":"design_rules_not_found","fab":"nobody","layers":2,"available":["osh","osh-park"])"},
      {R"({"fab": "osh", "layers": 4, "process": "A"})",
       R"("fab":"osh","layers":4,"available":{"processes":["a","standard"],"layerCounts":[2,6]})"},
      {R"({"fab": "OSH", "layers": "+2"})",
       R"("errorCode":"design_rules_not_generated","fab":"OSH","process":"standard","layers":2)"},
      {R"({"fab": "osh", "layers": "2", "process": "a"})",
       R"("errorCode":"design_rules_download_failed","error":"HTTP 404","file":"gone")"},
      {R"({"fab": "osh", "layers": 6, "process": "a"})",
       R"("errorCode":"design_rules_invalid","file":"rules/records/jlcpcb.json")"},
  };
  for (const auto& [args, answer] : cases)
    EXPECT_TRUE(contains(json_text(program.run("set_design_rules", *parse_json(args))), answer))
        << args << "\n"
        << program.run("set_design_rules", *parse_json(args));
}
