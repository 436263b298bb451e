// A panel of the open board, planned by the check engine and opened in a simulated Fusion.

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

/// A board of 20 by 10 mm with two parts on one net.
constexpr const char* kBoard =
    R"(<eagle version="9.6.2"><drawing><grid distance="0.1" unitdist="mm" unit="mm"/><layers/><board>
<plain><wire x1="0" y1="0" x2="20" y2="0" width="0" layer="20"/><wire x1="20" y1="0" x2="20" y2="10" width="0" layer="20"/>
<wire x1="20" y1="10" x2="0" y2="10" width="0" layer="20"/><wire x1="0" y1="10" x2="0" y2="0" width="0" layer="20"/></plain>
<libraries><library name="parts"><packages><package name="DOT"><smd name="1" x="0" y="0" dx="1" dy="1" layer="1"/></package>
</packages></library></libraries>
<elements><element name="P1" library="parts" package="DOT" value="" x="6" y="5"/>
<element name="P2" library="parts" package="DOT" value="" x="14" y="5"/></elements>
<signals><signal name="IN"><contactref element="P1" pad="1"/><contactref element="P2" pad="1"/></signal></signals>
</board></drawing></eagle>)";

}  // namespace

TEST(panelize, BuildsAPanelBesideTheOpenBoard) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const std::string board = path_text(fusion.home() / "amp.brd");
  ASSERT_EQ(write_file(board, kBoard), "");
  const Json opened = program.run("open_board", Json::object({{"filePath", board}}));
  ASSERT_TRUE(opened["success"].is_true()) << opened;
  Json args = *parse_json(R"({"expectDocument": "amp", "rows": 2, "cols": 2, "separation": "vscore", "dryRun": true})");
  const Json plan = program.run("panelize", args);
  EXPECT_EQ(plan["copyShift"].size(), 4u) << plan;
  EXPECT_FALSE(plan.contains("pcbPath"));

  args.set("dryRun", false);
  const Json panel = program.run("panelize", args);
  EXPECT_TRUE(panel["success"].is_true()) << panel;
  EXPECT_TRUE(panel["pcbPath"].as_text().ends_with("/zurn-panels/amp-panel-2x2.brd")) << panel["pcbPath"];
  EXPECT_EQ(panel["documentName"], Json("amp-panel-2x2"));
  EXPECT_EQ(json_text(panel["readBack"]), R"({"components":8,"expected":8,"unconnected":4,"outlineClosed":true})");
  EXPECT_EQ(json_text(panel["built"]), R"({"copies":4,"parts":8,"holes":3,"fiducials":3})");
  const Json assembly = program.run("assembly_check", Json::object({{"expectDocument", panel["documentId"]}}));
  EXPECT_EQ(assembly["board"]["fiducials"], Json(3)) << assembly;
  const auto order_notes = [&](const Json& of) {
    const Json order = program.run("jlcpcb_order", Json::object({{"expectDocument", of["documentId"]}}));
    EXPECT_FALSE(contains(json_text(order["issues"]), "was changed")) << order["issues"];
    return json_text(order["notes"]);
  };
  // What the fab won't make of a panel is known only while it is planned, and read when it is ordered.
  const std::string notes = order_notes(panel);
  for (const Json& rule : panel["jlcpcb"]["rules"].items())
    EXPECT_EQ(contains(notes, rule["rule"].as_text()), !rule["ok"].is_true()) << rule;

  args.erase("separation");
  const Json uncut = program.run("panelize", args);
  EXPECT_TRUE(uncut["warnings"][0]["onePlate"].is_true()) << uncut;
  EXPECT_TRUE(contains(order_notes(uncut), "2 x 2 copies come as one plate"));

  const Json move = *parse_json(R"({"expectDocument": "amp", "parts": [{"ref": "P1", "x": 7}]})");
  ASSERT_TRUE(program.run("move_parts", move)["success"].is_true());
  const Json late = program.run("jlcpcb_order", Json::object({{"expectDocument", uncut["documentId"]}}));
  EXPECT_EQ(late["issues"][0]["what"], Json("amp was changed after this panel was made of it.")) << late["issues"];

  // A board that is opened later under the same name may be another one.
  const Json closed =
      program.run("close_document", Json::object({{"documentId", opened["data"]["documentId"]}, {"save", false}}));
  ASSERT_TRUE(closed["success"].is_true()) << closed << opened;
  ASSERT_EQ(write_file(board, replace_all(kBoard, "x=\"14\"", "x=\"15\"")), "");
  const Json other = program.run("open_board", Json::object({{"filePath", board}}));
  ASSERT_TRUE(other["success"].is_true()) << other;
  EXPECT_TRUE(contains(order_notes(uncut), "the one that is open now differs from it"));

  args.set("expectDocument", "other");
  EXPECT_EQ(program.run("panelize", args)["errorCode"], Json("wrong_document"));
}
