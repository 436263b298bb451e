// A verb works on the design that its caller names, with all its steps, whatever the user has in front.

#include <future>
#include <utility>

#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/desktop/windows.h"
#include "core/editor_turn.h"
#include "tests/bridge/open_design.h"
#include "tests/support/fusion_documents.h"

namespace {

/// "amp" has a U1 and 40 mm; "other", which is in front, has a U9 and 30 mm.
class OneDocument : public OpenDesign {
 protected:
  OneDocument() {
    open("other.sch", replace_all(design_schematic(), "\"U1\"", "\"U9\""));
    open("other.brd", replace_all(replace_all(design_board(), "\"U1\"", "\"U9\""), "\"40\"", "\"30\""));
  }

  std::string in_front() const { return program.run("get_app_state")["data"]["activeDocument"].as_text(); }
};

}  // namespace

TEST_F(OneDocument, AllStepsGoToTheDesignThatIsNamed) {
  const std::string folder = path_text(fusion.home() / "out");
  struct Case {
    const char *verb, *args, *only_amp_has;
  };
  const Case cases[] = {
      {"board_info", "{}", R"("name":"U1")"},
      {"bodies", "{}", R"("ref":"U1")"},
      {"placement_check", "{}", R"("documentName":"amp")"},
      {"project_info", "{}", R"("sizeMm":[40.0,30.0])"},
      {"project_snapshot", R"({"pdfs": false})", R"("design":"amp")"},
      {"export_optimized_glb", R"({"outputPath": "{}/amp.glb"})", R"("success":true)"},
      {"jlcpcb_order", R"({"outputDir": "{}/order", "lcscMissing": []})", R"("dimensionsMm":[40.0,30.0])"},
      {"set_design_rules", R"({"druText": "msWidth = 0.31mm"})", R"("documentName":"amp")"},
      {"render_board_layers", "{}", R"("documentName":"amp")"},
      {"move_parts", R"({"parts": [{"ref": "U1", "x": 21, "y": 15}]})", R"("documentName":"amp")"},
      {"sch_text", R"({"text": "checked", "at": [10, 10]})", R"("documentName":"amp")"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.verb);
    const Json answer = run(c.verb, replace_all(c.args, "{}", folder));
    EXPECT_TRUE(contains(json_text(answer), c.only_amp_has)) << answer;
    EXPECT_EQ(in_front(), "other") << "the user's tab";
  }
  const auto holds = [&](const char* file, const char* text) {
    return contains(read_file(fusion.home() / file).text, text);
  };
  EXPECT_TRUE(holds("out/order/cpl-jlcpcb.csv", "U1") && holds("out/amp.brd", "U1"));
  EXPECT_TRUE(contains(
      program.run("set_design_rules", *parse_json(R"({"action": "show"})"))["data"]["rules"]["msWidth"].as_text(),
      "0.15"))
      << "the rules of the board in front are as they were";
  EXPECT_EQ(run("board_stackup")["fr4"]["x_mm"], Json(40.0));
  EXPECT_EQ(in_front(), "amp") << "its 3D board stays in front";
}

TEST_F(OneDocument, AnswersAreTheSameHoweverOftenTheUserClicksOnOtherTabsMeanwhile) {
  // He clicks on his own tab after that step in Fusion, and after every fourth one from there.
  const auto clicks_from = [](int first) {
    return [first, steps = 0](HandlerContext& context, const std::string&, const Json&,
                              const std::function<Json()>& send) mutable {
      Json answer = send();
      ++steps;
      if (steps % 4 == first % 4) addin_post(context, "activate_document", Json::object({{"name", "other"}}), 60);
      return answer;
    };
  };
  for (const char* verb : {"board_stackup", "bodies", "height_check", "placement_check", "project_info", "bom"}) {
    SCOPED_TRACE(verb);
    run(verb);  // the first one makes the 3D board
    const Json quiet = run(verb);
    EXPECT_TRUE(quiet["success"].is_true()) << quiet;
    for (const int first : {1, 2, 3, 4}) {  // so there is a click after each step of the verb once
      program.program()->gates.around = clicks_from(first);
      EXPECT_EQ(json_text(run(verb)), json_text(quiet));
      program.program()->gates.around = nullptr;
    }
  }
}

TEST_F(OneDocument, WithoutANameEachAgentMeansTheOneWithWhichHeWorks) {
  const auto ask = [&](const char* agent, const char* verb, const char* args) {
    return program.router().run(verb, *parse_json(args), {agent, {}, {}});
  };
  ask("A", "show_schematic", R"({"documentName": "amp"})");
  ask("B", "show_schematic", R"({"documentName": "other"})");
  const char* text = R"({"text": "checked", "at": [10, 10]})";
  EXPECT_EQ(ask("A", "sch_text", text)["errorCode"], Json("document_not_named"));
  EXPECT_EQ(ask("A", "export_manufacturing", "{}")["errorCode"], Json("document_not_named")) << "before it writes";
  EXPECT_EQ(ask("B", "sch_text", text)["documentName"], Json("other"));
  ask("A", "show_schematic", R"({"documentName": "amp"})");
  EXPECT_EQ(ask("A", "sch_text", text)["documentName"], Json("amp"));
}

TEST_F(OneDocument, WithoutANameTheOneThatWasInFrontAtFirstIsMeant) {
  const std::string glb = path_text(fusion.home() / "it.glb");
  const std::pair<const char*, Json> cases[] = {{"board_stackup", Json::object()},
                                                {"export_optimized_glb", Json::object({{"outputPath", glb}})},
                                                {"project_info", Json::object()},
                                                {"render_board_3d", Json::object()},
                                                {"render_board_layers", Json::object()}};
  const Json other = program.open_document("other", "BoardProductType"), amp = program.open_document("amp");
  for (const auto& [verb, args] : cases) {
    SCOPED_TRACE(verb);
    program.run("activate_document", Json::object({{"name", other}}));
    bool has_left = false;
    program.program()->gates.around = [&](HandlerContext& context, const std::string&, const Json& sent,
                                          const std::function<Json()>& send) {
      Json answer = send();
      if (sent["turn"].is_object() && !has_left) {
        has_left = true;
        addin_post(context, "activate_document", Json::object({{"name", amp}}), 60);
      }
      return answer;
    };
    const Json answer = program.run(verb, args);
    program.program()->gates.around = nullptr;
    EXPECT_TRUE(has_left && answer["success"].is_true()) << answer;
    if (verb == std::string_view("export_optimized_glb"))
      EXPECT_TRUE(contains(read_file(fusion.home() / "it.brd").text, "U9"));
    else
      EXPECT_TRUE(contains(json_text(answer), "\"other") && !contains(json_text(answer), "\"amp")) << answer;
  }
}

TEST_F(OneDocument, APanelIsOpenThoughTheUserGoesOnElsewhereAtOnce) {
  program.program()->gates.around = [](HandlerContext& context, const std::string&, const Json& args,
                                       const std::function<Json()>& send) {
    Json answer = send();
    if (contains(args["command"].as_text(), "newDesignFromLocal"))
      addin_post(context, "activate_document", Json::object({{"name", "other"}}), 60);
    return answer;
  };
  const Json panel = run("panelize", R"({"rows": 1, "cols": 2})");
  EXPECT_TRUE(panel["success"].is_true()) << panel;
}

TEST_F(OneDocument, TheUsersTabComesBackAfterEachStepWhileHeWorksInFusion) {
  HandlerContext context = program.context();
  fusion.control("user", Json::object({{"works_on", true}, {"focus", *fusion_windows(context).main}}));
  int steps = 0, steps_that_kept_him_away = 0;
  program.program()->gates.around = [&](HandlerContext& step_context, const std::string&, const Json&,
                                        const std::function<Json()>& send) {
    Json answer = send();
    ++steps;
    const Json state = addin_post(step_context, "get_app_state", Json::object(), 60)["data"];
    if (state["activeDocument"] != Json("other")) ++steps_that_kept_him_away;
    return answer;
  };
  const std::string folder = R"({"outputDir": ")" + path_text(fusion.home() / "out") + R"("})";
  for (const auto& [verb, args] :
       {std::pair("jlcpcb_order", folder.c_str()), {"bodies", "{}"}, {"project_info", "{}"}}) {
    SCOPED_TRACE(verb);
    steps = 0;
    const Json answer = run(verb, args);
    EXPECT_FALSE(answer["errorCode"] == Json("editor_busy")) << answer;
    EXPECT_GT(steps, 2);
    EXPECT_EQ(steps_that_kept_him_away, 0);
  }
}

TEST_F(OneDocument, WhoeverLooksAtTheBoardIn3DLeavesOpenWhatWasOpen) {
  const std::string glb = R"({"outputPath": ")" + path_text(fusion.home() / "amp.glb") + R"("})";
  for (const bool is_open_in_3d : {false, true}) {
    if (is_open_in_3d) program.run("show_3d_board", *parse_json(R"({"expectDocument": "amp"})"));
    program.run("activate_document", Json::object({{"name", program.open_document("other")}}));
    const std::vector<std::string> open = open_documents(fusion);
    for (const auto& [verb, args] : {std::pair("export_optimized_glb", glb.c_str()),
                                     {"bodies", "{}"},
                                     {"height_check", "{}"},
                                     {"render_board_3d", "{}"}}) {
      SCOPED_TRACE(verb);
      const Json answer = run(verb, args);
      EXPECT_TRUE(answer["success"].is_true()) << answer;
      EXPECT_EQ(open_documents(fusion), open);
      EXPECT_EQ(in_front(), "other");
    }
  }
}

TEST_F(OneDocument, WhoNamesNothingWaitsForWhoeverKeepsADesignInFront) {
  const std::pair<const char*, std::string> cases[] = {
      {"execute_text_command", R"({"command": "Electron.run MOVE U9 (5 5);"})"},
      {"run_modeling_script", R"({"script": "result = app.activeDocument.name"})"},
      {"electron_run", R"({"command": "MOVE U9 (5 5);"})"},
      {"export_gerbers", R"({"outputDir": ")" + path_text(fusion.home() / "out") + R"("})"},
      {"board_bom", "{}"},
  };
  const DesignTurn order("jlcpcb_order", DesignUse::keeps, 1);
  std::vector<std::future<Json>> answers;  // on threads of their own: this one has the turn
  for (const auto& [verb, args] : cases)
    answers.push_back(std::async(std::launch::async, [&, verb, args] { return program.run(verb, *parse_json(args)); }));
  for (std::size_t i = 0; i < answers.size(); ++i) {
    SCOPED_TRACE(cases[i].first);
    const Json answer = answers[i].get();
    EXPECT_EQ(answer["errorCode"], Json("editor_busy")) << answer;
  }
}

TEST_F(OneDocument, NobodyChangesADesignWhileAVerbKeepsIt) {
  auto order = std::make_unique<DesignTurn>("jlcpcb_order", DesignUse::keeps, 1);
  ASSERT_TRUE(order->is_taken());
  auto elsewhere = std::async(std::launch::async, [&] {
    const Json read = run("routing_state");
    const Json change = run("move_parts", R"({"parts": [{"ref": "U1", "x": 21, "y": 15}]})");
    return std::pair(read, change);
  });
  const auto [read, change] = elsewhere.get();
  EXPECT_TRUE(read["success"].is_true()) << "reading comes in between" << read;
  EXPECT_EQ(change["errorCode"], Json("editor_busy")) << change;
  EXPECT_EQ(change["busyCommand"], Json("fusion_jlcpcb_order"));
  EXPECT_GT(change["retryAfterSeconds"].as_double(), 0);
  order.reset();
  EXPECT_TRUE(run("move_parts", R"({"parts": [{"ref": "U1", "x": 21, "y": 15}]})")["success"].is_true());
}
