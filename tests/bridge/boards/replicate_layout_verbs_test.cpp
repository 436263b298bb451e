// Channels laid out like another one, on a board in a simulated Fusion.

#include <gtest/gtest.h>

#include <cmath>
#include <map>

#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

/// U1 has its resistor beside it and its capacitor below the board; U2 is turned. U3 with
/// R3 is a channel at the bottom, and U4 is turned there.
constexpr std::string_view kBoard =
    R"xml(<eagle version="9.6.2"><drawing><grid distance="0.1" unitdist="mm" unit="mm"/><layers/><board><plain/>
<libraries><library name="parts"><packages>
<package name="IC"><smd name="1" x="-2" y="1" dx="1" dy="0.5" layer="1"/><smd name="2" x="-2" y="-1" dx="1" dy="0.5" layer="1"/>
<smd name="3" x="2" y="0" dx="1" dy="0.5" layer="1"/></package>
<package name="0603"><smd name="1" x="-0.85" y="0" dx="1" dy="1.1" layer="1"/><smd name="2" x="0.85" y="0" dx="1" dy="1.1" layer="1"/></package>
<package name="0402"><smd name="1" x="-0.5" y="0" dx="0.5" dy="0.5" layer="1"/><smd name="2" x="0.5" y="0" dx="0.5" dy="0.5" layer="1"/></package>
</packages></library></libraries>
<elements><element name="U1" library="parts" package="IC" value="" x="10" y="10"/>
<element name="R1" library="parts" package="0603" value="" x="14" y="11" rot="R300"/>
<element name="C1" library="parts" package="0603" value="" x="10" y="13" rot="MR30"/>
<element name="U2" library="parts" package="IC" value="" x="40" y="10" rot="R90"/>
<element name="R2" library="parts" package="0402" value="" x="60" y="1"/>
<element name="C2" library="parts" package="0603" value="" x="60" y="5" rot="MR0"/>
<element name="U3" library="parts" package="IC" value="" x="10" y="40" rot="MR0"/>
<element name="R3" library="parts" package="0603" value="" x="14" y="42" rot="MR90"/>
<element name="U4" library="parts" package="IC" value="" x="40" y="40" rot="MR90"/>
<element name="R4" library="parts" package="0603" value="" x="60" y="9" rot="MR0"/></elements>
<signals/></board></drawing></eagle>)xml";

// Each test gets its own simulator with kBoard open as mixer. The checks go by distances between
// pads read back from the board, so they hold for turned and mirrored channels without working out
// the transformation a second time.
class ReplicateLayout : public testing::Test {
 protected:
  ReplicateLayout() {
    const std::string path = path_text(fusion.home() / "mixer.brd");
    EXPECT_EQ(write_file(path, kBoard), "");
    fusion.control("open_document", Json::object({{"path", path}}));
  }

  // Sets the document last, so every request goes to mixer whatever its arguments say.
  Json run(std::string_view verb, std::string_view args = "{}") const {
    Json with_document = *parse_json(args);
    with_document.set("expectDocument", "mixer");
    return program.run(verb, with_document);
  }

  /// How far each pad of `part` lies from each of `ic`: the same when both stand alike.
  std::vector<double> distances(const std::string& ic, const std::string& part) const {
    // Grouped by part in the order the board lists them, so the distances of two channels can be
    // compared one by one. A name that isn't on the board gives no pads and thus an empty list.
    std::map<std::string, std::vector<Json>> pads;
    const Json board = run("routing_state");
    for (const Json& pad : board["pads"].items()) pads[pad["ref"].as_text()].push_back(pad["at"]);
    std::vector<double> all;
    for (const Json& a : pads[ic])
      for (const Json& b : pads[part])
        all.push_back(std::hypot(a[0].as_double() - b[0].as_double(), a[1].as_double() - b[1].as_double()));
    return all;
  }

  void expect_alike(const std::string& source_ic, const std::string& source, const std::string& ic,
                    const std::string& part) const {
    const std::vector<double> wanted = distances(source_ic, source), got = distances(ic, part);
    // Three pads of the IC times two of the part make 6. The check also keeps a misspelt part from
    // passing with nothing compared. The pads of the IC don't lie on one line, so three distances
    // settle where a pad is.
    ASSERT_EQ(got.size(), 6u);
    for (std::size_t i = 0; i < got.size(); ++i) EXPECT_NEAR(got[i], wanted[i], 0.005) << part << " pads " << i;
  }

  const Simulator fusion;
  const TemporaryProgram program{fusion};
};

}  // namespace

TEST_F(ReplicateLayout, PlacesEachPartAsItsModelStands) {
  const Json plan =
      run("replicate_layout", R"({"source": ["U1", "R1", "C1"], "targets": [["U2", "r2", "C2"]], "dryRun": true})");
  EXPECT_EQ(plan["moved"], Json(0)) << plan;
  // R1 stands 4 right of and 1 above U1. Turned by the 90 degrees of U2 this becomes 1 left and 4
  // up, so from (40, 10) it gives (39, 14), and 300 + 90 degrees come round to 30. The reply keeps
  // the spelling of the request.
  EXPECT_EQ(plan["moves"][0], *parse_json(R"({"ref": "r2", "x": 39.0, "y": 14.0, "rotation": 30.0})"));
  // Another footprint is reported but doesn't keep the part from being planned.
  EXPECT_EQ(plan["footprintMismatches"][0],
            *parse_json(R"({"ref": "r2", "footprint": "0402", "source": "R1", "sourceFootprint": "0603"})"));

  const Json moved = run("replicate_layout", R"({"source": ["U1", "C1"], "targets": [["U2", "c2"]]})");
  EXPECT_EQ(moved["moved"], Json(1)) << moved;
  // On the bottom a turn counts the other way: 30 - 90 is -60, thus 300.
  EXPECT_EQ(moved["moves"][0]["rotation"], Json("MR300"));
  expect_alike("U1", "C1", "U2", "C2");

  // The IC comes second here, so it has to be named as the anchor, and its case doesn't matter.
  // Only R4 moves; the anchors stay where they are.
  const Json below = run("replicate_layout", R"({"source": ["R3", "U3"], "targets": [["R4", "U4"]], "anchor": "u3"})");
  EXPECT_EQ(below["moved"], Json(1)) << below;
  expect_alike("U3", "R3", "U4", "R4");

  // U4 is at the bottom: its channel is the mirror image. C1's twin would have to be at the top there.
  const Json mirrored = run("replicate_layout", R"({"source": ["U1", "R1", "C1"], "targets": [["U4", "R4", "R3"]]})");
  expect_alike("U1", "R1", "U4", "R4");
  EXPECT_EQ(mirrored["sideMismatches"], *parse_json(R"([{"ref": "R3", "side": "bottom", "neededSide": "top"}])"));
  // R3 served as a model above and is a target now, so the check against it had to come first.
  // Once it is on the top side, the same request has nothing left to complain of and places it.
  EXPECT_TRUE(run("move_parts", R"({"parts": [{"ref": "R3", "side": "top"}]})")["success"].is_true());
  const Json again = run("replicate_layout", R"({"source": ["U1", "R1", "C1"], "targets": [["U4", "R4", "R3"]]})");
  EXPECT_FALSE(again.contains("sideMismatches")) << again;
  expect_alike("U1", "C1", "U4", "R3");

  // The simulated add-in now fails the script that would move the parts, and its own error has to
  // reach the caller.
  fusion.control("fault", *parse_json(R"({"where": "addin", "command": "run_modeling_script", "kind": "error",
      "answer": {"success": false, "error": "busy"}})"));
  EXPECT_EQ(run("replicate_layout", R"({"source": ["U1", "C1"], "targets": [["U2", "C2"]]})")["error"], Json("busy"));
}

TEST_F(ReplicateLayout, RefusesChannelsThatDontFitTheSource) {
  struct Case {
    const char* args;
    const char* error;
  };
  // Two cases hide a rule. Unknown parts are gathered from source and targets into one message, so
  // X1 and X2 are told together. R2 and r2 are the same part, since names are compared without
  // regard to case, and the message has the spelling that came second.
  const Case cases[] = {
      {R"({"source": ["U1", "R1"], "targets": []})", "targets is [[refs], ...], each in the same order as source"},
      {R"({"source": ["U1"], "targets": [["U2"]]})", "source is the placed channel's parts, two or more"},
      {R"({"source": ["U1", "R1"], "targets": [["U2", "R2"]], "anchor": "R9"})", "anchor R9 is not in source"},
      {R"({"source": ["U1", "X1"], "targets": [["U2", "X2"]]})", "not on the board: X1, X2"},
      {R"({"source": ["U1", "R1"], "targets": [["U2", "R2"], ["U4", "r2"]]})",
       "r2 is named twice: a part has one place, in one channel"},
      {R"({"source": ["U1", "R1"], "targets": [["U2", "R2"], ["U4"]]})",
       R"(target ["U4"] has 1 parts; source has 2 (same order as source))"},
  };
  // The code is the same for each case, so only the exact text shows that a request was refused
  // for its own reason and not for another one.
  for (const Case& c : cases) {
    const Json reply = run("replicate_layout", c.args);
    EXPECT_EQ(reply["errorCode"], Json("bad_args")) << reply;
    EXPECT_EQ(reply["error"], Json(c.error));
  }
}
