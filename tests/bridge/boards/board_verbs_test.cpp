// Verbs on the open board, from the router into a simulated Fusion and back.

#include <gtest/gtest.h>

#include "core/channels/scripts.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

// Two parts whose pads are joined by nothing yet.
constexpr const char* kBoard =
    R"(<eagle version="9.6.2"><drawing><grid distance="0.1" unitdist="mm" unit="mm"/><layers/><board>
<plain><wire x1="0" y1="0" x2="20" y2="0" width="0" layer="20"/><wire x1="20" y1="0" x2="10" y2="9" width="0" layer="20"/>
<wire x1="10" y1="9" x2="0" y2="0" width="0" layer="20"/></plain>
<libraries><library name="parts"><packages><package name="DOT"><smd name="1" x="0" y="0" dx="1" dy="1" layer="1"/></package>
</packages></library></libraries>
<elements><element name="P1" library="parts" package="DOT" value="" x="6" y="2"/>
<element name="P2" library="parts" package="DOT" value="" x="14" y="2"/></elements>
<signals><signal name="IN"><contactref element="P1" pad="1"/><contactref element="P2" pad="1"/></signal></signals>
</board></drawing></eagle>)";

class BoardVerbs : public testing::Test {
 protected:
  BoardVerbs() {
    const std::string path = path_text(fusion.home() / "amp.brd");
    EXPECT_EQ(write_file(path, kBoard), "");
    EXPECT_TRUE(program.run("open_board", Json::object({{"filePath", path}}))["success"].is_true());
  }

  /// On the board that is open.
  Json run(std::string_view verb, Json args = Json::object()) const {
    args.set("expectDocument", "amp");
    return program.run(verb, args);
  }

  const Simulator fusion;
  const TemporaryProgram program{fusion};
};

}  // namespace

TEST_F(BoardVerbs, ReadTheOpenBoard) {
  const Json state = run("fusion_routing_state");
  EXPECT_EQ(state["unconnected"], Json(1)) << state;
  EXPECT_EQ(state["components"][1]["ref"], Json("P2"));
  EXPECT_EQ(run("fusion_read_board", Json::object({{"sections", "outline"}}))["revision"], state["revision"]);
  const Json bill = run("fusion_export_bom", Json::object({{"outputDir", path_text(fusion.home() / "bom")}}));
  EXPECT_TRUE(read_file(bill["files"]["bom.csv"].as_text())) << bill;
  EXPECT_EQ(program.run("fusion_layer_stack")["errorCode"], Json("wrong_document"));
}

TEST_F(BoardVerbs, ChangeItOnlyAsTheCallerKnowsIt) {
  const Json revision = run("fusion_routing_state")["revision"];
  const Json route = *parse_json(R"({"net": "IN", "width": 0.3, "paths": [[{"pad": "P1.1"}, {"pad": "P2.1"}]]})");
  Json known = route;
  known.set("expectedRevision", revision);
  const Json drawn = run("fusion_route_net", known);
  EXPECT_EQ(drawn["unconnected"], Json(0)) << drawn;
  EXPECT_EQ(run("fusion_route_net", known)["errorCode"], Json("stale_board"));
  EXPECT_EQ(run("fusion_routing_state")["revision"], drawn["revision"]);
}

TEST_F(BoardVerbs, SayWhetherTheBoardMayHaveChangedWhenFusionAnswersNothing) {
  HandlerContext context = program.context();
  for (const auto& [action, may_have] : {std::pair("routing_state", false), std::pair("move_parts", true)}) {
    fusion.control("fault", Json::object({{"where", "addin"},
                                          {"command", "run_modeling_script"},
                                          {"kind", "error"},
                                          {"times", 1},
                                          {"answer", Json::object({{"success", true}})}}));
    const Json answer = live_module_call(context, action, Json::object({{"expectDocument", "amp"}}));
    EXPECT_EQ(answer["errorCode"], Json("invalid_routing_response")) << answer;
    EXPECT_EQ(answer["mutationMayHaveOccurred"], Json(may_have));
  }
}
