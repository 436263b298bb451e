// The verb that moves Fusion's view, in a simulated Fusion.

#include "bridge/show/view.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "tests/bridge/open_design.h"

namespace {

/// Looks at the origin from the front.
constexpr const char* kStartCamera = R"(
c = cam()
c.eye, c.target = adsk.core.Point3D.create(0, -10, 0), adsk.core.Point3D.create(0, 0, 0)
c.upVector, c.viewExtents = adsk.core.Vector3D.create(0, 0, 1), 100
put(c))";
constexpr const char* kReadCamera = R"(
c = cam()
out = " ".join(f"{round(n, 1) + 0:g}" for n in [*c.eye.asArray(), *c.target.asArray(), c.viewExtents]))";

class ViewIn3d : public testing::Test {
 protected:
  ViewIn3d() {
    const Json made = run_script(context, "app.documents.add(adsk.core.DocumentTypes.FusionDesignDocumentType)");
    EXPECT_TRUE(made["success"].is_true()) << made;
  }
  Json evaluate(std::string_view fragment) { return view_script_run(context, fragment)["data"]["result"]; }

  const Simulator fusion;
  const TemporaryProgram program{fusion};
  HandlerContext context = program.context();
};

class ViewIn2d : public OpenDesign {
 protected:
  Json view(std::string_view args) const {
    fusion.control("forget");
    return program.run("view", parse_json(args)->merge(Json::object({{"space", "2D"}})));
  }
  /// What the last move had the editor show.
  std::string windows() const {
    std::vector<std::string> commands;
    for (const Json& request : fusion.asked("addin", "execute_text_command"))
      commands.push_back(replace_all(request["args"]["command"].as_text(), "Electron.run ", ""));
    return join(commands, "; ");
  }
};

}  // namespace

TEST_F(ViewIn3d, MovesTheCamera) {
  const struct {
    const char* args;
    const char* eye_target_extent;
  } cases[] = {
      {R"({"action": "ORBIT", "degrees": 90})", "10 0 0 0 0 0 100"},
      {R"({"action": "orbit", "degrees": "90", "space": "3d"})", "10 0 0 0 0 0 100"},
      {R"({"action": "tilt", "degrees": 30})", "0 -8.7 5 0 0 0 100"},
      {R"({"action": "zoom", "factor": 2})", "0 -10 0 0 0 0 50"},
      {R"({"action": "zoom", "factor": -1})", "0 -10 0 0 0 0 2000"},
      {R"({"action": "zoom"})", "0 -10 0 0 0 0 75.2"},
      {R"({"action": "pan", "dx": 10, "dy": -20})", "1 -12 0 1 -2 0 100"},
      {R"({"action": "focus", "x": 1, "z": 2.5})", "1 -10 2.5 1 0 2.5 100"},
      {R"({"action": "top", "fit": false})", "0 0 10 0 0 0 100"},
      {R"({"action": "left", "fit": false})", "-10 0 0 0 0 0 100"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.args);
    evaluate(kStartCamera);
    const Json answer = program.run("view", *parse_json(c.args));
    EXPECT_TRUE(answer["success"].is_true()) << answer;
    EXPECT_EQ(answer["space"], Json("3d"));
    EXPECT_EQ(evaluate(kReadCamera), Json(c.eye_target_extent));
  }
}

TEST_F(ViewIn3d, KnowsEveryActionAndStyle) {
  for (const char* action : {"fit", "home", "iso", "front", "right", "back", "bottom"})
    EXPECT_EQ(program.run("view", Json::object({{"action", action}, {"smooth", false}}))["data"]["result"]["action"],
              Json(action));
  const std::pair<const char*, int> styles[] = {{"shaded", 0},           {"hidden-edges", 1}, {"Wireframe", 3},
                                                {"wireframe-hidden", 4}, {"'; oops(", 2},     {"wireframe", 3}};
  for (const auto& [style, number] : styles) {
    program.run("view", Json::object({{"action", "style"}, {"style", style}}));
    EXPECT_EQ(evaluate("out = vp.visualStyle"), Json(number)) << style;
  }
  EXPECT_TRUE(evaluate(view_iso_shaded_fragment())["iso"].is_true());
  EXPECT_EQ(evaluate("out = vp.visualStyle"), Json(2));
}

TEST(view, RefusesWhatItDoesNotKnow) {
  const TemporaryProgram program;
  for (const char* args : {R"({})", R"({"action": "orbit", "space": "2d"})",
                           R"({"action": "pan", "space": "2d", "x1": 0, "y1": 0, "x2": 1, "y2": "1"})"})
    EXPECT_EQ(program.run("view", *parse_json(args))["errorCode"], Json("bad_args")) << args;
}

TEST_F(ViewIn2d, GlidesOnFromTheLastPan) {
  EXPECT_TRUE(view(R"({"action": "FIT"})")["success"].is_true());
  const Json jump = view(R"({"action": "pan", "x1": 0, "y1": 0, "x2": 10, "y2": 10.5, "from": [1, 2, 3]})");
  EXPECT_EQ(jump["frames"], Json(1));
  EXPECT_TRUE(jump["from"].is_null());
  EXPECT_EQ(windows(), "WINDOW (0.000mm 0.000mm) (10.000mm 10.500mm); WINDOW");

  const char* further = R"({"action": "pan", "x1": 27, "y1": 0, "x2": 37, "y2": 10.5, "steps": 3})";
  fusion.control("fault", Json::object({{"where", "addin"}, {"command", "execute_text_command"}, {"times", 1}}));
  const Json failed = view(further);
  EXPECT_TRUE(failed["success"].is_false());
  EXPECT_EQ(failed["action"], Json("pan"));

  EXPECT_EQ(view(further)["from"], jump["box"]);
  EXPECT_EQ(windows(),
            "WINDOW (7.000mm 0.000mm) (17.000mm 10.500mm); WINDOW (20.000mm 0.000mm) (30.000mm 10.500mm); "
            "WINDOW (27.000mm 0.000mm) (37.000mm 10.500mm); WINDOW");

  EXPECT_EQ(view(R"({"action": "zoom", "steps": 2})")["data"]["frames"], Json(2));
  EXPECT_TRUE(view(further)["from"].is_null());
}

TEST_F(ViewIn2d, HasNoCameraToMove) {
  const Json reply = program.run("view", Json::object({{"action", "orbit"}}));
  EXPECT_EQ(reply["error"], Json("The active document is not a 3D design")) << reply;
  EXPECT_EQ(reply["errorCode"], Json("no_3d_design"));
  EXPECT_FALSE(reply.contains("traceback"));
}
