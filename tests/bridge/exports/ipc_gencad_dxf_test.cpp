// The open board as files for other tools.

#include "bridge/exports/ipc_gencad_dxf.h"

#include <tuple>

#include "bridge/common/refusal.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/bridge/open_design.h"

namespace {

// Exports from the base's open design, which is named amp; the verbs build their file names from
// that.
class WriterExports : public OpenDesign {
 protected:
  /// Into a folder that doesn't exist yet.
  Json export_with(std::string_view verb, std::string_view more = "{}") const {
    Json args = *parse_json(more);
    // The folder goes in with backslashes, while the tests expect forward slashes in the replies,
    // so every export made this way also checks that both are understood.
    args.set("outputDir", replace_all(folder, "/", "\\"));
    return run_with(args, verb);
  }

  const std::string folder = path_text(fusion.home() / "fab" / "new");
};

std::string text_of(const Json& path) { return read_file(path.as_text()).text; }

}  // namespace

TEST_F(WriterExports, KeepWhatTheUserChangedInTheirFiles) {
  // Each row is a verb, its further arguments and the file it writes. All of them go through the
  // same four writes, so a verb that replaces files without keeping a copy fails here under its
  // name.
  for (const auto& [verb, more, name] : {
           std::tuple("export_ipc2581", "{}", "amp.xml"),
           std::tuple("export_gencad", "{}", "amp.cad"),
           std::tuple("board_dxf", R"({"layers": ["F.SilkS"]})", "amp-F_SilkS.dxf"),
           std::tuple("export_cpl", "{}", "cpl.csv"),
           std::tuple("export_board_image", "{}", "board.png"),
           std::tuple("take_silkscreen_screenshot", "{}", "silk.png"),
           std::tuple("take_screenshot", "{}", "view.png"),
           std::tuple("render_board_layers", "{}", "layers.png"),
           std::tuple("render_board_3d", "{}", "board 3d.png"),
           std::tuple("render_schematic", "{}", "schematic-s1.png"),
           std::tuple("render_schematic", R"({"baseline": "set"})", "schematic-s1.baseline.png"),
           std::tuple("export_gerbers", "{}", "amp-gerbers.zip"),
           std::tuple("export_odb", "{}", "amp.odb.tgz"),
           std::tuple("export_pdf", R"({"board": true})", "sheets.pdf"),
           std::tuple("export_spice", "{}", "netlist.net"),
       }) {
    const std::string path = folder + "/" + name;
    const auto write = [&] {
      Json args = *parse_json(more);
      // Names that start with "amp" or "schematic-" are chosen by the verb, so it gets only the
      // folder. For the others the full path is passed, which export_pdf takes as `output`.
      if (std::string_view(name).starts_with("amp") || std::string_view(name).starts_with("schematic-"))
        args.set("outputDir", folder);
      else
        args.set(std::string_view(verb) == "export_pdf" ? "output" : "outputPath", path);
      return run_with(args, verb);
    };
    // Nothing is there on the first write, so no copy may be reported. The second finds the
    // program's own output, and only the third finds a file that was changed in between.
    const Json first = write();
    EXPECT_TRUE(first["success"].is_true() && !first.contains("keptCopies")) << verb << first;
    EXPECT_FALSE(write().contains("keptCopies")) << verb << ": it is as the program wrote it";
    ASSERT_EQ(write_file(path, "his notes"), "");
    const Json again = write();
    EXPECT_EQ(again["keptCopies"], Json::array({path + ".bak"})) << verb << again;
    EXPECT_EQ(text_of(path + ".bak"), "his notes") << verb;
    EXPECT_NE(text_of(path), "his notes") << verb;
  }
  // This file is the one the loop wrote last for export_cpl, now changed again by the user.
  const std::string path = folder + "/cpl.csv";
  ASSERT_EQ(write_file(path, "his rotations"), "");
  run_with(Json::object({{"outputPath", path}, {"side", "left"}}), "export_cpl");
  EXPECT_EQ(text_of(path), "his rotations") << "a verb that is refused leaves the file";
  // The loop has left cpl.csv.bak behind, so a further copy would have got this numbered name.
  EXPECT_FALSE(std::filesystem::exists(folder + "/cpl.csv-2.bak"));
}

TEST_F(WriterExports, NameAnotherDesignsFilesInTheirFolder) {
  // The first export finds the folder without another design's files and has nothing to warn of.
  EXPECT_FALSE(export_with("export_gerbers").contains("folderWarning"));
  open("other.brd", design_board());
  // Both designs now write to one folder, and the warning names the file that the first one left
  // there.
  const Json answer = program.run("export_gerbers", Json::object({{"expectDocument", "other"}, {"outputDir", folder}}));
  EXPECT_EQ(answer["folderWarning"], Json("The folder also holds files of another design: amp-gerbers.zip")) << answer;
}

TEST_F(WriterExports, WriteOneFileForIpc2581AndGencad) {
  const Json ipc = export_with("export_ipc2581");
  EXPECT_EQ(ipc["path"], Json(folder + "/amp.xml")) << ipc;
  EXPECT_EQ(ipc["components"], Json(6));
  // The total at the top and the one among the counts have to agree.
  EXPECT_EQ(ipc["counts"]["components"], ipc["components"]);
  EXPECT_TRUE(contains(text_of(ipc["path"]), "<IPC-2581 "));

  const Json gencad = export_with("export_gencad");
  EXPECT_EQ(gencad["path"], Json(folder + "/amp.cad")) << gencad;
  EXPECT_TRUE(contains(text_of(gencad["path"]), "$HEADER"));

  // An empty outputDir counts as none given, and the file goes to a folder named after the verb
  // and the design.
  const Json unnamed = run("export_gencad", R"({"outputDir": ""})");
  EXPECT_TRUE(unnamed["path"].as_text().ends_with("/zurn-gencad/amp.cad")) << unnamed;

  // A plain file stands where the folder would have to be made, so the export can't write and has
  // to say so by its error code.
  ASSERT_EQ(write_file(folder + "/taken", "a file"), "");
  const Json failed = run_with(Json::object({{"outputDir", folder + "/taken"}}), "export_gencad");
  EXPECT_EQ(failed["errorCode"], Json("write_failed")) << failed;
}

TEST_F(WriterExports, WriteEachDxfLayerByWhomeverKnowsIt) {
  // X.Cu is no layer of this board. Beside three that are, it becomes a note and doesn't stop the
  // export.
  const Json dxf = export_with("export_dxf", R"({"layers": ["F.SilkS", "Edge.Cuts", "F.Cu", "X.Cu"], "units": "in"})");
  std::string files;
  for (const Json& file : dxf["files"].items()) {
    // One line for each file with its name and writer. The expected text also fixes the order,
    // which isn't the order asked for, and the underscore that replaces the dot of the layer's
    // name.
    files += replace_all(file["path"].as_text(), folder + "/", "") + " by " + file["writer"].as_text() + "\n";
    // AC1009 is the version mark of a DXF in the R12 format.
    EXPECT_TRUE(contains(text_of(file["path"]), "AC1009"));
  }
  EXPECT_EQ(files,
            "amp-Edge_Cuts.dxf by zurn-eda-checks\namp-F_Cu.dxf by zurn-eda-checks\namp-F_SilkS.dxf by velquin\n")
      << dxf;
  EXPECT_EQ(dxf["notes"], *parse_json(R"([{"unknownLayers": ["X.Cu"]}])"));
  EXPECT_EQ(dxf["units"], Json("in"));

  const Json stencil = export_with("board_dxf", R"({"layers": ["F.SilkS", "F.Paste"]})");
  EXPECT_EQ(stencil["notes"][0]["drawnOnly"], Json::array({"F.Paste"})) << "the pads' openings are not in it";

  // With nothing left to write, the call fails: an empty list is a bad argument, and an unknown
  // layer on its own is an error, unlike the X.Cu above that came with known ones.
  EXPECT_EQ(export_with("board_dxf", R"({"layers": []})")["errorCode"], Json("bad_args"));
  for (const char* layer : {"X.Cu", "Nowhere"})
    EXPECT_EQ(export_with("board_dxf", fill(R"({"layers": ["{}"]})", {layer}))["errorCode"], Json("invalid_layer"));
}

TEST_F(WriterExports, WriteNoDxfOfCopperWhosePoursCannotBeRead) {
  // The context answers "busy" where the board is looked up. A file with the copper's tracks but
  // without its pours would look complete, so the error has to come through.
  HandlerContext context = busy_on("board_look");
  const Json args = Json::object({{"expectDocument", "amp"}, {"outputDir", folder}, {"layers", Json::array({"F.Cu"})}});
  // export_board serves several verbs and learns from the context which one it is to be.
  context.verb = "board_dxf";
  EXPECT_EQ(answer_of(export_board, args, context)["error"], Json("busy"));
}

TEST_F(WriterExports, TellOfCopperOutsideTheStack) {
  // A wire is put on layer 7 as the first item of the GND signal, and that layer isn't part of
  // this board's stack.
  open("stray.brd", replace_all(design_board(), R"(<signal name="GND">)",
                                R"(<signal name="GND"><wire x1="1" y1="1" x2="2" y2="1" width="0.2" layer="7"/>)"));
  // The three verbs read the copper for different ends, and none may pass over the stray piece in
  // silence.
  for (const char* verb : {"export_gencad", "net_lengths", "routing_state"}) {
    const Json reply = program.run(verb, Json::object({{"expectDocument", "stray"}}));
    EXPECT_TRUE(reply["copperWarning"].as_text().starts_with("Copper on layer 7")) << verb;
  }
}

TEST_F(WriterExports, SayThatTheEdgeIsOpen) {
  // The outline's last segment now stops at (0, 0.05) and not at (0, 0), where it began. The
  // warning has to name both ends, so that the gap of 0.05 mm can be found.
  open("open.brd", replace_all(design_board(), R"(x2="0" y2="0" width="0" layer="20"/>)",
                               R"(x2="0" y2="0.05" width="0" layer="20"/>)"));
  for (const auto& [verb, args] : {std::pair("board_dxf", R"({"expectDocument": "open", "layers": ["Edge.Cuts"]})"),
                                   std::pair("export_gencad", R"({"expectDocument": "open"})"),
                                   std::pair("export_ipc2581", R"({"expectDocument": "open"})")}) {
    const Json reply = program.run(verb, *parse_json(args));
    EXPECT_TRUE(contains(reply["warning"].as_text(), "they end at (0, 0.05) and (0, 0)")) << reply;
  }
}

TEST_F(WriterExports, LeaveNoPlaneOutOfIpc2581Unsaid) {
  const Json args = Json::object({{"expectDocument", "amp"}, {"outputDir", folder}});
  // When the pours can't be read, the export fails instead of writing a board without its planes.
  HandlerContext context = busy_on("look");
  context.verb = "export_ipc2581";
  EXPECT_EQ(answer_of(export_board, args, context)["error"], Json("busy"));
  EXPECT_FALSE(export_with("export_ipc2581").contains("warning"));

  // Opens the board with a triangular GND pour on the given layer. Each one gets a name of its
  // own, so expectDocument can't pick the board of the call before.
  const auto export_plane = [&](const std::string& layer) {
    const std::string name = "plane" + layer;
    open(name + ".brd",
         replace_all(design_board(), R"(<signal name="GND">)",
                     R"(<signal name="GND"><polygon width="0.2" layer=")" + layer +
                         R"("><vertex x="1" y="1"/><vertex x="39" y="1"/><vertex x="39" y="29"/></polygon>)"));
    return program.run("export_ipc2581", Json::object({{"expectDocument", name}}));
  };
  const Json poured = export_plane("1");
  EXPECT_TRUE(poured["pourIslands"].as_int() > 0 && !poured.contains("warning")) << "it is poured first" << poured;
  // The pour ends up without copper, and the warning counts it. Layer 1 above has pads of the net,
  // so its pour gets islands and needs no warning.
  const Json bare = export_plane("16");  // no pad of the net is there
  EXPECT_TRUE(bare["warning"].as_text().starts_with("1 pour(s)")) << bare;
}
