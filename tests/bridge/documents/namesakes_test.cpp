// Two designs called "amp" are open, from two folders. A verb works on the one whose documentId it gets, and on none
// when it gets the name.

#include "core/base/text.h"
#include "core/system/clock.h"
#include "tests/bridge/open_design.h"

namespace {

/// The design that is behind has a U1 and is 40 mm wide; the one in front has a U9 and is 30 mm wide.
class Namesakes : public testing::Test {
 protected:
  // The old pair is opened first and so ends up behind the new one. Three ids are kept: schematic
  // and board are those of the old design, other_board is that of the new one.
  Namesakes() {
    schematic = open("old/amp.sch", design_schematic());
    board = open("old/amp.brd", design_board());
    const auto other = [](std::string text) {
      // The quotes belong to what is replaced, so whole attribute values change: "U1" becomes
      // "U9", but a value such as "U12" would not.
      return replace_all(replace_all(std::move(text), "\"U1\"", "\"U9\""), "\"40\"", "\"30\"");
    };
    open("new/amp.sch", other(design_schematic()));
    other_board = open("new/amp.brd", other(design_board()));
  }

  /// The documentId.
  Json open(const std::string& name, const std::string& text) const {
    const std::string path = path_text(fusion.home() / name);
    EXPECT_EQ(write_file(path, text), "");
    const char* verb = name.ends_with(".brd") ? "open_board" : "open_schematic";
    const Json opened = program.run(verb, Json::object({{"filePath", path}, {"beside", true}}));
    EXPECT_TRUE(opened["success"].is_true()) << opened;
    return opened["data"]["documentId"];
  }

  Json run(std::string_view verb, std::string_view more, const Json& document) const {
    Json args = *parse_json(replace_all(more, "{}", path_text(fusion.home() / "out")));
    args.set("expectDocument", document);
    return program.run(verb, args);
  }

  const Simulator fusion;
  const TemporaryProgram program{fusion};
  Json schematic, board, other_board;
};

}  // namespace

TEST_F(Namesakes, KeepApartByTheirDocumentId) {
  struct Case {
    // For verbs whose answer needn't name a part this is just success; there the absent U9 and the
    // documentId below tell the designs apart.
    const char *verb, *args, *only_the_first_has;
  };
  const Case cases[] = {
      {"board_info", "{}", R"("name":"U1")"},
      {"board_stackup", "{}", R"("success":true)"},
      {"board_summary", "{}", R"("U1")"},
      {"export_gencad", R"({"outputDir": "{}"})", R"("success":true)"},
      {"export_pdf", R"({"output": "{}/amp.pdf"})", R"("sheets":1)"},
      {"pcb_report", "{}", R"("U1")"},
      {"placement_check", "{}", R"("success":true)"},
      {"project_info", "{}", R"("sizeMm":[40.0,30.0])"},
      {"project_snapshot", R"({"pdfs": false, "outputDir": "{}"})", R"("success":true)"},
      {"read_schematic", "{}", R"("U1")"},
      {"render_board_3d", R"({"outputPath": "{}/amp.png"})", R"("success":true)"},
      {"run_erc", "{}", R"("success":true)"},
      {"sch_page", "{}", R"("success":true)"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.verb);
    const Json answer = run(c.verb, c.args, board);
    EXPECT_TRUE(contains(json_text(answer), c.only_the_first_has)) << answer;
    EXPECT_FALSE(contains(json_text(answer), "U9")) << answer;
    const Json& told = answer["documentId"];
    EXPECT_TRUE(told == board || told == schematic) << answer;
    // Two ids that were both missing would be equal above, so the answer must hold a real one.
    EXPECT_TRUE(told.is_text());
    // The first two files are the sources, and both must be of the design with U1.
    if (c.verb == std::string_view("project_snapshot"))
      for (int file = 0; file < 2; ++file)
        EXPECT_TRUE(contains(read_file(answer["files"][file].as_text()).text, "U1")) << answer;
    if (fusion.has_company()) continue;  // there a test's names are turned into ids
    const Json asks = run(c.verb, c.args, "amp");
    EXPECT_EQ(asks["errorCode"], Json("ambiguous_document")) << asks;
  }
}

TEST_F(Namesakes, HaveFilesOfTheirOwnWhereTheCallerNamesNone) {
  // The member is where the verb tells the path of the file it made. With no path from the caller,
  // two boards of one name must not lead to the same file.
  const std::pair<const char*, const char*> cases[] = {
      {"board_stackup", "brdPath"}, {"export_spice", "path"}, {"render_board_3d", "path"}, {"sch_zoom", "image"}};
  for (const auto& [verb, member] : cases) {
    SCOPED_TRACE(verb);
    const char* args = verb == std::string_view("sch_zoom") ? R"({"refs": ["R1"]})" : "{}";
    const Json first = run(verb, args, board)[member], second = run(verb, args, other_board)[member];
    EXPECT_TRUE(first.is_text() && second.is_text()) << first << second;
    EXPECT_NE(first, second);
  }
}

TEST_F(Namesakes, KeepTheirGerbersInOneFolder) {
  const Json first = run("export_gerbers", R"({"outputDir": "{}"})", board);
  ASSERT_TRUE(first["success"].is_true()) << first;
  // Read before the second export, which writes to the same folder. The copy that it keeps must be
  // this zip, byte for byte.
  const std::string zip = first["data"]["zipPath"].as_text(), written = read_file(zip).text;
  const Json other = run("export_gerbers", R"({"outputDir": "{}"})", other_board);
  ASSERT_EQ(other["keptCopies"].size(), 1u) << other;
  EXPECT_TRUE(read_file(other["keptCopies"][0].as_text()).text == written);
  // When the same board is exported again, the files in the folder are no other board's, so no
  // copy is kept.
  EXPECT_FALSE(run("export_gerbers", R"({"outputDir": "{}"})", other_board).contains("keptCopies")) << "its own";
}

TEST_F(Namesakes, AreExportedInTheBackgroundAsTheyWereMeant) {
  const char* args = R"({"outputPath": "{}/model.glb", "async": true, "gerbers": false, "silkscreen": false})";
  const Json started = run("export_optimized_glb", args, board);
  // The first answer may already be done or have failed, so the loop looks before it waits. An
  // answer without success ends it too, and the check on phase then shows that answer.
  Json status = started;
  while (!status["done"].is_true() && status["success"].is_true()) {
    sleep_secs(1);
    status = program.run("fetch_optimized_glb", Json::object({{"exportId", started["exportId"]}}));
  }
  EXPECT_EQ(status["phase"], Json("complete")) << status;
  // The board file is written beside the model, and U1 shows that the background part worked on
  // the old board although the other is in front.
  EXPECT_TRUE(contains(read_file(fusion.home() / "out" / "model.brd").text, "U1")) << "that of the board in front";
  if (!fusion.has_company())
    EXPECT_EQ(run("export_optimized_glb", args, "amp")["errorCode"], Json("ambiguous_document"));
}

TEST_F(Namesakes, APlanSaysForWhichBoardItIs) {
  const Json plan = run("plan_route", R"({"net": "SIG", "from": "R1.2", "to": "J1.1"})", board);
  // Carries the documentId, so that whoever follows the plan works on the board for which it was
  // made.
  EXPECT_TRUE(contains(json_text(plan), R"("expectDocument":)" + json_text(board))) << plan;
}

TEST_F(Namesakes, ABillSaysWhenItWentWithoutASchematic) {
  EXPECT_TRUE(run("board_bom", "{}", board)["warning"].is_null());
  // The old schematic is closed by its id. The new amp's schematic stays open, and the bill must
  // not borrow from it by name.
  program.run("close_document", Json::object({{"name", schematic}, {"save", false}}));
  const Json bill = run("board_bom", "{}", board);
  EXPECT_TRUE(contains(bill["warning"].as_text(), "without a schematic")) << bill;
  EXPECT_FALSE(contains(json_text(bill), "U9")) << "the other amp's schematic is none of its";
}

TEST(a_cloud_design, AnswersToItsNameWhileAnotherIsInFront) {
  const Simulator fusion;
  const TemporaryProgram program{fusion};
  // amp is opened last and is in front. The name "amp v2" looks like amp at version 2, yet it has
  // to lead to the design that is really called so.
  for (const char* name : {"amp v2", "amp"}) {
    const Json design = fusion.control("put_design", Json::object({{"name", name}}));
    ASSERT_TRUE(program.run("open_by_urn", Json::object({{"urn", design["urn"]}}))["success"].is_true());
  }
  const Json read = program.run("board_summary", *parse_json(R"({"expectDocument": "amp v2"})"));
  EXPECT_EQ(read["summary"]["board"]["name"], Json("amp v2")) << read;
}
