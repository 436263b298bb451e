/*
 * Has board_report write its page, then checks the answer against the file: path, size, title,
 * picture and sections. The tests vary what the report can draw on, such as the schematic, the
 * fab's limits or a poured plane.
 */
#include <filesystem>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/bridge/open_design.h"

using BoardReport = OpenDesign;

TEST_F(BoardReport, IsOnePageWithAllChecksAndAPicture) {
  const std::string folder = path_text(fusion.home() / "report");
  // The folder goes in with backslashes and comes back with forward slashes.
  const Json report = run_with(Json::object({{"outputDir", replace_all(folder, "/", "\\")}}), "board_report");
  ASSERT_EQ(report["path"], Json(folder + "/amp-report.html")) << report;
  const std::string page = read_file(report["path"].as_text()).text;
  EXPECT_EQ(report["sizeBytes"], Json(page.size()));
  EXPECT_TRUE(contains(page, "<h1>amp</h1>") && contains(page, "src=\"data:image/png;base64,iVBO"));
  EXPECT_TRUE(report["drcStoredInBoard"].is_true());
  // A summary with "pass " in it asks the caller for a missing argument, as the next test shows.
  for (const Json& section : report["sections"].items())
    EXPECT_FALSE(contains(section["summary"].as_text(), "pass ")) << section << " lacks something";
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 1) << "only the page was asked for";

  const Json plain = run("board_report", R"({"drc": false, "fab": {"vendor": "Mine"}, "title": "Amp <2>"})");
  EXPECT_TRUE(plain["drcStoredInBoard"].is_false());
  EXPECT_TRUE(plain["picture"].is_true()) << plain;
  EXPECT_EQ(plain["sections"][1]["title"], Json("Fab limits (Mine)"));
  EXPECT_TRUE(contains(read_file(plain["path"].as_text()).text, "<h1>Amp &lt;2&gt;</h1>"));
}

TEST_F(BoardReport, NeedsNoSchematic) {
  open("alone.brd", design_board());
  const Json report = program.run("board_report", *parse_json(R"({"expectDocument": "alone"})"));
  EXPECT_TRUE(contains(json_text(report["sections"]), "pass the comparison with the schematic")) << report;
  const Json review = program.run("review_board", *parse_json(R"({"expectDocument": "alone"})"));
  EXPECT_TRUE(review["skipped"].contains("vendor_part_numbers")) << review;
}

TEST_F(BoardReport, CountsPlanesThatWereNotPouredWhenTheBoardWasOpened) {
  // The plane is put right behind this tag and so belongs to SIG. It is only an outline of 38 by
  // 28 mm, with no poured copper.
  constexpr std::string_view kNet = R"(<signal name="SIG">)";
  constexpr std::string_view kPlane = R"(<polygon width="0.3" layer="16"><vertex x="1" y="1"/><vertex x="39" y="1"/>
                                         <vertex x="39" y="29"/><vertex x="1" y="29"/></polygon>)";
  // The share of copper has to be right with the rule check and without it.
  for (const bool drc : {false, true}) {
    const std::string name = drc ? "checked" : "unchecked";
    open(name + ".sch", design_schematic());
    open(name + ".brd", replace_all(design_board(), kNet, std::string(kNet).append(kPlane)));
    const Json report =
        program.run("board_report", Json::object({{"expectDocument", name}, {"vendor", "nobody"}, {"drc", drc}}));
    // Two pieces mean that the row is there exactly once. The second begins with the percentage,
    // and stod stops where the number ends.
    const std::vector<std::string> rows = split(read_file(report["path"].as_text()).text, "B.Cu</th><td>");
    ASSERT_EQ(rows.size(), 2u) << report;
    EXPECT_GT(std::stod(rows[1]), 70) << "percent of the board " << name;
    EXPECT_EQ(report["sections"][1]["title"], Json("Fab limits")) << "of a vendor that nobody knows";
  }
}
