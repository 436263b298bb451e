#include <filesystem>
#include <set>

#include "bridge/exports/pcb_order.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/bridge/open_design.h"

namespace {

class PcbOrder : public OpenDesign {
 protected:
  PcbOrder() { open("amp.brd", routed_board()); }

  std::set<std::string> files() const {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder))
      names.insert(entry.path().filename().string());
    return names;
  }
  Json order(std::string_view more = "{}") const {
    Json args = *parse_json(more);
    args.set("outputDir", path_text(folder));
    return run_with(args, "jlcpcb_order");
  }

  const std::filesystem::path folder = fusion.home() / "order";
  const std::set<std::string> complete = {"amp-gerbers.zip", "bom.csv", "bom-jlcpcb.csv", "cpl-jlcpcb.csv"};
};

}  // namespace

TEST_F(PcbOrder, PutsAllFilesIntoAFolderOfItsOwn) {
  const Json ready = order(R"({"lcscMissing": []})");
  EXPECT_TRUE(ready["ready"].is_true()) << ready;
  EXPECT_EQ(files(), complete);
  EXPECT_EQ(ready["bomFiles"].size(), 3u);
  EXPECT_EQ(ready["assemblyService"], Json("economic"));
  EXPECT_EQ(json_text(ready["orderForm"]["dimensionsMm"]), "[40.0,30.0]");
  EXPECT_EQ(ready["orderForm"]["thicknessMm"], Json(1.6));
  EXPECT_EQ(ready["orderForm"]["outerCopperOz"], Json(1.0));
  EXPECT_EQ(ready["orderForm"]["minHoleMm"], Json(1.0));

  const Json heavy = order(R"({"copperOz": 2})");
  EXPECT_FALSE(heavy.contains("keptCopies"));
  EXPECT_EQ(heavy["orderForm"]["outerCopperOz"], Json(2.0)) << "as it was checked";
  EXPECT_EQ(files(), complete);
  EXPECT_FALSE(order(R"({"copperOz": "2oz"})")["success"].is_true());
  EXPECT_EQ(files(), complete);

  // Others' files are neither lost nor in the way.
  const Json set = run_with(Json::object({{"outputDir", path_text(folder)}}), "export_manufacturing");
  EXPECT_TRUE(contains(json_text(set["notes"]), "not of this set: amp-gerbers.zip, bom-jlcpcb.csv")) << set["notes"];
  ASSERT_EQ(write_file(folder / "thesis.txt", "mine"), "");
  const Json beside = order(R"({"lcscMissing": []})");
  EXPECT_TRUE(beside["ready"].is_true() && !beside.contains("keptCopies")) << beside;
  EXPECT_TRUE(contains(json_text(beside["notes"]), "not of this order: assembly, bom, gerber, and 1 more")) << beside;
  EXPECT_EQ(read_file(folder / "thesis.txt").text, "mine");
}

TEST_F(PcbOrder, KeepsWhatTheUserWroteIntoItsFiles) {
  order();
  ASSERT_EQ(write_file(folder / "bom-jlcpcb.csv", "with his numbers"), "");
  const Json again = order(R"({"lcscMissing": []})");
  EXPECT_EQ(again["keptCopies"], Json::array({path_text(folder / "bom-jlcpcb.csv.bak")})) << again;
  EXPECT_TRUE(again["ready"].is_true()) << again;
  EXPECT_TRUE(contains(json_text(again["notes"]), "isn't in the new ones, only in these copies")) << again["notes"];
  EXPECT_EQ(read_file(folder / "bom-jlcpcb.csv.bak").text, "with his numbers");
  EXPECT_NE(read_file(folder / "bom-jlcpcb.csv").text, "with his numbers");
  EXPECT_TRUE(order()["success"].is_true()) << "beside that copy";
}

TEST_F(PcbOrder, IsReplacedAlsoOnceTheDesignIsSaved) {
  order();
  ASSERT_TRUE(run("save_to_cloud")["success"].is_true());
  EXPECT_TRUE(order()["success"].is_true()) << "the user had opened it";

  const auto written = [&](const char* name, std::string_view text) {
    const std::string path = path_text(fusion.home() / "built" / name);
    EXPECT_EQ(write_file(path, text), "");
    return Json::object({{"filePath", path}});
  };
  const Json file = written("power.brd", routed_board());
  const Json power = Json::object({{"expectDocument", "power"}});
  Json ordered = power;
  ordered.set("outputDir", path_text(fusion.home() / "power"));
  const Json close = *parse_json(R"({"expectDocument": "power", "save": true})");
  // After each of these the order is made anew, and must know its own files again.
  const std::pair<std::string_view, Json> verbs[] = {
      {"open_schematic", written("power.sch", design_schematic())},
      {"open_board", file},
      {"open_board", written("in front.brd", routed_board())},
      {"save_to_cloud", power},
      {"close_document", close},
      {"open_cloud_file", Json::object({{"fileName", "power"}})},
      {"close_document", close},
      {"open_board", file},
  };
  for (const auto& [verb, args] : verbs) {
    SCOPED_TRACE(verb);
    const Json done = program.run(verb, args);
    ASSERT_TRUE(done["success"].is_true()) << done;
    if (verb == "close_document" || verb == "open_schematic") continue;
    const Json answer = program.run("jlcpcb_order", ordered);
    EXPECT_TRUE(answer["success"].is_true() && !answer.contains("keptCopies")) << answer;
  }
}

TEST_F(PcbOrder, SaysOfWhichVersionItIs) {
  EXPECT_TRUE(order()["file"].is_null());
  run("save_to_cloud", R"({"folderPath": "Boards/2026"})");
  const Json saved = order();
  EXPECT_EQ(json_text(saved["file"]), R"({"project":"Admin Project","folder":"Boards/2026","version":1})");
  EXPECT_FALSE(contains(json_text(saved["notes"]), "no version has")) << "only its rules were checked";
  run("move_parts", R"({"parts": [{"ref": "U1", "x": 21}]})");
  EXPECT_TRUE(contains(order()["notes"][0].as_text(), "no version has"));
}

TEST_F(PcbOrder, LeavesTheFilesOfANamesakeAlone) {
  const auto in_front = [&] {
    return Json::object({{"expectDocument", program.context().addin("get_app_state")["data"]["documentId"]}});
  };
  const std::string path = path_text(fusion.home() / "second/amp.brd");
  ASSERT_EQ(write_file(path, replace_all(routed_board(), "U1", "U9")), "");
  const Json first = in_front();
  fusion.control("open_document", Json::object({{"path", path}}));
  Json second = in_front();
  for (const char* verb :
       {"jlcpcb_order", "export_manufacturing", "export_pos", "export_ipc2581", "panelize", "render_board_layers"}) {
    SCOPED_TRACE(verb);
    const auto paths = [&](const Json& design) {
      const Json answer = program.run(verb, design);
      std::string text;
      for (const char* key : {"folder", "outputDir", "path", "files", "pcbPath"}) text += json_text(answer[key]);
      return text;
    };
    EXPECT_NE(paths(first), paths(second));
  }
  Json named = first;
  named.set("outputDir", path_text(fusion.home() / "bills"));
  const Json bill = program.run("bom", named);
  second.set("outputDir", named["outputDir"]);
  EXPECT_EQ(program.run("board_bom", second)["keptCopies"].size(), bill["files"].size()) << "its placements, too";
  named.set("outputDir", path_text(folder));
  program.run("jlcpcb_order", named);
  second.set("outputDir", path_text(folder));
  EXPECT_EQ(program.run("jlcpcb_order", second)["keptCopies"].size(), complete.size())
      << "the first one's, all of them";
  EXPECT_EQ(files().size(), 2 * complete.size());
}

TEST_F(PcbOrder, ListsWhatIsWrongAndGoesOn) {
  fusion.control("fault", *parse_json(R"({"where": "addin", "command": "export_gerbers", "kind": "error",
                                          "answer": {"success": false, "error": "CAM is busy"}})"));
  const Json answer = order(R"({"limits": {"minTrack": 0.5, "maxLayers": 1}, "lcscMissing": []})");
  EXPECT_TRUE(answer["ready"].is_false());
  std::string issues;
  for (const Json& issue : answer["issues"].items()) issues += issue["what"].as_text() + "\n";
  EXPECT_EQ(issues, "minTrack 0.25 mm against JLCPCB's 0.5 mm\nmaxLayers 2 against JLCPCB's 1\nCAM is busy\n")
      << answer;
  EXPECT_EQ(answer["bomFiles"].size(), 3u);
}

TEST_F(PcbOrder, TakesTheCallersLimitsWhereNoWikiIsSet) {
  program.program()->addresses.wiki.clear();
  const Json without = order(R"({"lcscMissing": []})");
  EXPECT_TRUE(without["ready"].is_false());
  ASSERT_EQ(without["issues"].size(), 1u) << without;
  EXPECT_TRUE(contains(without["issues"][0]["_hint"].as_text(), "limits")) << without;

  const Json partly = order(R"({"limits": {"minTrack": 0.2}, "lcscMissing": []})");
  EXPECT_TRUE(partly["ready"].is_true()) << partly;
  EXPECT_TRUE(contains(json_text(partly["notes"]), "no limit was passed for them: minClearance, minViaDrill"))
      << partly;
  EXPECT_EQ(order(R"({"limits": {"minTrack": 0.5}, "lcscMissing": []})")["issues"].size(), 1u);
}

TEST_F(PcbOrder, IsNotReadyWhileConnectionsAreOpen) {
  open("amp.sch", design_schematic());
  open("amp.brd", design_board());
  const Json answer = order(R"({"lcscMissing": []})");
  EXPECT_TRUE(answer["ready"].is_false());
  ASSERT_EQ(answer["issues"].size(), 1u) << answer;
  EXPECT_EQ(answer["issues"][0]["what"],
            Json("5 connection(s) are still to be routed, of the nets D_N, D_P, GND, SIG, VCC"));
}

TEST_F(PcbOrder, NamesTheWayToAThicknessThatIsUnknown) {
  open("bare.brd", replace_all(routed_board(), R"(<param name="mt)", R"(<param name="no)"));
  const Json args = *parse_json(R"({"expectDocument": "bare", "lcscMissing": []})");
  const Json unknown = program.run("jlcpcb_order", args);
  EXPECT_TRUE(unknown["orderForm"]["outerCopperOz"].is_null() && unknown["ready"].is_true()) << unknown;
  EXPECT_TRUE(contains(json_text(unknown["notes"]), "give no thickness"));

  program.run("set_design_rules", Json::object({{"expectDocument", "bare"},
                                                {"druText", "mtCopper = 0.035mm 0.035mm\nmtIsolate = 1.53mm"}}));
  const Json known = program.run("jlcpcb_order", args);
  EXPECT_EQ(known["orderForm"]["outerCopperOz"], Json(1.0)) << known;
  EXPECT_FALSE(contains(json_text(known["notes"]), "give no thickness"));
}

TEST_F(PcbOrder, TellsThatTheBoardWasChangedBetweenItsFiles) {
  int x = 20;
  program.program()->gates.around = [&](HandlerContext&, const std::string& command, const Json&,
                                        const std::function<Json()>& send) {
    Json answer = send();
    const std::string move = fill("Electron.run MOVE U1 ({} 15);", {std::to_string(++x)});
    if (command == "export_gerbers") fusion.control("text_command", Json::object({{"command", move}}));
    return answer;
  };
  const Json ordered = order(R"({"lcscMissing": []})");
  EXPECT_TRUE(ordered["ready"].is_false() && contains(json_text(ordered["issues"]), "don't belong together"))
      << ordered;
  const Json set = program.run("export_manufacturing", Json::object({{"expectDocument", "amp"}}));
  EXPECT_TRUE(contains(json_text(set["boardIssues"]), "don't belong together")) << set;
}

TEST_F(PcbOrder, TellsThatTheBoardsFileWasCorrectedSince) {
  const std::string file = path_text(fusion.home() / "disk.brd");
  ASSERT_EQ(write_file(file, routed_board()), "");
  const Json opened = program.run("open_board", Json::object({{"filePath", file}}));
  const Json args = Json::object({{"expectDocument", "disk"}, {"lcscMissing", Json::array()}});
  EXPECT_TRUE(program.run("jlcpcb_order", args)["ready"].is_true()) << opened;
  ASSERT_EQ(write_file(file, replace_all(routed_board(), "U1", "U7")), "");
  const Json late = program.run("jlcpcb_order", args);
  EXPECT_TRUE(late["ready"].is_false() && contains(json_text(late["issues"]), "disk.brd was written anew")) << late;
  program.run("export_eagle_source", Json::object({{"documentName", "disk"}, {"outputPath", file}}));
  EXPECT_TRUE(program.run("jlcpcb_order", args)["ready"].is_true());

  // Both copies are open: the one with a change of its own, and the corrected one.
  program.run("move_parts", *parse_json(R"({"expectDocument": "disk", "parts": [{"ref": "U1", "x": 21}]})"));
  ASSERT_EQ(write_file(file, replace_all(routed_board(), "U1", "U7")), "");
  const Json corrected = program.run("open_board", Json::object({{"filePath", file}, {"beside", true}}));
  const auto issues_of = [&](const Json& document) {
    return json_text(program.run("jlcpcb_order", Json::object({{"expectDocument", document}}))["issues"]);
  };
  EXPECT_FALSE(contains(issues_of(corrected["data"]["documentId"]), "was written anew")) << corrected;
  EXPECT_TRUE(contains(issues_of(opened["data"]["documentId"]), "was written anew"));

  // With two sheets of one file open, nobody can tell which is the corrected board's.
  const std::string sheets = path_text(fusion.home() / "disk.sch");
  for (const char* value : {"1k", "2k"}) {
    ASSERT_EQ(write_file(sheets, replace_all(design_schematic(), R"(value="1k")", fill(R"(value="{}")", {value}))), "");
    program.run("open_schematic", Json::object({{"filePath", sheets}, {"beside", true}}));
  }
  EXPECT_TRUE(contains(issues_of(corrected["data"]["documentId"]), "schematic"));

  const std::string with_blank = path_text(fusion.home() / "on disk.brd");  // copied each time Fusion is to open it
  ASSERT_EQ(write_file(with_blank, routed_board()), "");
  program.run("open_board", Json::object({{"filePath", with_blank}}));
  const Json again = program.run("open_board", Json::object({{"filePath", with_blank}}));
  const Json unchanged =
      Json::object({{"expectDocument", again["data"]["documentId"]}, {"lcscMissing", Json::array()}});
  EXPECT_TRUE(program.run("jlcpcb_order", unchanged)["ready"].is_true()) << again;
  ASSERT_EQ(write_file(with_blank, replace_all(routed_board(), "U1", "U9")), "");
  EXPECT_TRUE(contains(issues_of(again["data"]["documentId"]), "on disk.brd was written anew"));
}

TEST_F(PcbOrder, HoldsNoFilesOfABoardThatCameToTheFrontMeanwhile) {
  HandlerContext context = program.context();
  context.send_addin_commands_with([&](std::string_view command, const Json& args) {
    if (command == "export_gerbers") open("other.brd", replace_all(routed_board(), "U1", "U9"));
    return program.context().addin(command, args);
  });
  context.begin_steps(true, "amp");
  jlcpcb_order(Json::object({{"expectDocument", "amp"}, {"outputDir", path_text(folder)}}), context);
  EXPECT_TRUE(files().contains("amp-gerbers.zip"));
  EXPECT_TRUE(contains(read_file(folder / "cpl-jlcpcb.csv").text, "U1,"));
}
