// 3D packages minted in a simulated Fusion.

#include <algorithm>

#include "bridge/cloud/cloud.h"
#include "bridge/packages3d/work_folder.h"
#include "core/base/hashes.h"
#include "core/desktop/open_documents.h"
#include "core/lifecycle/addin_gates.h"
#include "tests/bridge/packages3d/two_parts.h"
#include "tests/support/fusion_documents.h"

namespace {

class MakePackageTest : public TwoParts {
 protected:
  // The library's path is given with backslashes, so each mint made this way also covers Windows
  // paths.
  Json make(const std::string& step, const char* more = "{}") const {
    return run("fusion_make_3d_package", {{"lbrPath", replace_all(library, "/", "\\")}, {"modelPath", step}}, more);
  }

  /// The names in the cloud's folder for that task.
  std::vector<std::string> cloud_files(const char* task) const {
    // Finds the folder with the program's own lookup, so the task's name is cleaned just as it was
    // when saving. It needs a cloud sign-in first, as there is no folder to list without one.
    HandlerContext context = program.context();
    const WorkFolder work = mint_work_folder(context, Json::object({{"task", task}}));
    const Json folder = Json::object({{"projectId", work.project_id}, {"folderId", work.folder_id}});
    std::vector<std::string> names;
    for (const Json& item : handle_aps_browse(folder, context)["data"]["items"].items())
      names.push_back(item["name"].as_text());
    return names;
  }
};

TEST(make_3d_package, RefusesWhatItCannotFollow) {
  const TemporaryProgram program;
  // Each case changes a request for two files that do not exist. The placement is checked before
  // either is opened: only the last case, whose units and scale are all accepted, gets as far as
  // failing on the library. An empty code means that the reply has none. Where rotation and scale
  // are both wrong, the rotation is reported.
  const struct {
    const char *args, *code, *error;
  } kCases[] = {
      {R"({"modelPath":""})", "", "lbrPath (.lbr with the footprint) and modelPath"},
      {R"({"lbrPath":""})", "", "lbrPath (.lbr with the footprint) and modelPath"},
      {R"({"placement":[]})", "invalid_placement", "placement must be an object"},
      {R"({"placement":{"translation":[1,2]}})", "invalid_placement", "placement.translation must be an array"},
      {R"({"placement":{"rotation":[0,"90",0],"scale":2}})", "invalid_placement", "placement.rotation[1] must be"},
      {R"({"placement":{"scale":1.0001}})", "unsupported_scale", "placement.scale must be 1"},
      {R"({"placement":{"scale":[1,1]}})", "unsupported_scale", "placement.scale must be 1"},
      {R"({"placement":{"scale":"1"}})", "unsupported_scale", "placement.scale must be 1"},
      {R"({"placement":{"units":"MM"}})", "invalid_placement", "placement.units must be mm (got MM)"},
      {R"({"placement":{"rotationUnits":"rad"}})", "invalid_placement", "placement.rotationUnits must be deg"},
      {R"({"placement":{"scale":[1,1.0,1],"units":null,"rotationUnits":"degrees"}})", "lbr_invalid",
       "open_lbr failed: "},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.args);
    const Json reply = program.run(
        "make_3d_package", Json::object({{"lbrPath", "a.lbr"}, {"modelPath", "a.step"}}).merge(*parse_json(c.args)));
    EXPECT_EQ(reply["errorCode"].as_text(), c.code);
    EXPECT_TRUE(reply["error"].as_text().starts_with(c.error)) << reply;
  }
}

TEST_F(MakePackageTest, TurnsTheMarkToPad1AndSavesBesideAnOlderDesign) {
  fusion.signs_in_to_cloud();
  // The mark is in the corner opposite pad 1 at (-2, 2). Half a turn takes it from (2, -1.5) to
  // (-2, 1.5), next to the pad, hence the 180 below. The apostrophe of the name is dropped from
  // the file's name, while the dot stays.
  const std::string step = model("it's.rev", R"({"mark":[2,-1.5],"groups":["Zurn.Board","Zurn.Pads"]})");
  const Json made = make(step, R"({"task":"a/b","captureLabel":"SO8","layersOff":["Zurn.Board",5]})");
  ASSERT_TRUE(made["success"].is_true()) << made;
  const std::string& lineage = made["lineageUrn"].as_text();
  // The version's URN is built from the last part of the lineage's URN, so the two must name the
  // same design.
  EXPECT_EQ(made["wip_urn"].as_text(),
            "urn:adsk.wipprod:fs.file:vf." + lineage.substr(lineage.rfind(':') + 1) + "?version=1");
  EXPECT_EQ(json_text(made["dims_mm"]), "[5.0,4.0,1.5]");
  // mark_mm is where the mark was before the turn.
  EXPECT_EQ(json_text(made["pin1"]),
            R"({"pad1_mm":[-2.0,2.0],"mark_mm":[2.0,-1.5],"rotatedDeg":180,"status":"rotated"})");
  EXPECT_EQ(json_text(made["bodies"]), R"(["/Body","Zurn.Board/Body1","Zurn.Pads/Body1"])");
  EXPECT_EQ(made["source"]["sha256"].as_text(), sha256_hex(read_file(step).text));
  EXPECT_EQ(made["fileName"].as_text(), "its.rev_3d.f3d");
  EXPECT_EQ(made["warnings"].size(), 1u);
  EXPECT_NE(read_file(made["before"].as_text()).text, read_file(made["after"].as_text()).text);

  // Cleaning turns the task a/b into ab, so both designs go to one folder under the same name. The
  // second has to be renamed, or it would become a new version of the first or fail.
  const Json again = make(step, R"({"task":"ab","orient":false})");
  EXPECT_TRUE(again["renamedTo"].as_text().starts_with("its.rev_3d-")) << again;
  EXPECT_NE(again["wip_urn"], made["wip_urn"]);
  EXPECT_EQ(again["pin1"]["status"].as_text(), "skipped_orient_false");
  EXPECT_EQ(cloud_files("ab").size(), 2u);
}

TEST_F(MakePackageTest, SaysWhenThePinsDoNotTellHowItStands) {
  // Three models for one footprint: a mark beside pad 1 settles how the body stands, no mark
  // leaves a guess that is reported, and a body of 10 by 2 mm fits the pads in no turn, so it is
  // called unclear.
  const Json stands = make(model("chip", R"({"mark":[-2,1.5]})"));
  EXPECT_EQ(json_text(stands["standing"]), R"({"status":"stands"})");
  const Json guessed = make(model("no mark"));
  EXPECT_TRUE(contains(guessed["warnings"][1].as_text(), "was guessed: ")) << guessed;
  const Json unclear = make(model("narrow", R"({"size":[10,2,4]})"));
  EXPECT_EQ(unclear["standing"]["status"].as_text(), "unclear") << unclear;
  ASSERT_EQ(unclear["warnings"].size(), 2u);
  EXPECT_TRUE(contains(unclear["warnings"][1].as_text(), "(whichever way it is turned, some pad has no pin on it)"));
}

TEST_F(MakePackageTest, SavesNoBodyThatCannotBeTheFootprints) {
  // Only the start of pad 1's element. The replacement puts a whole second pad before it and
  // repeats this start, so the rest of the element still follows. The footprint then has pads at
  // (-2, 2) and (2, -2), small against a model of 120 by 80 mm.
  constexpr const char* kPad = R"(<smd x="-2" y="2" name="1")";
  const std::string two_pads = fill(R"(<smd x="2" y="-2" name="2" dx="1" dy="1" layer="1"/>{})", {kPad});
  ASSERT_EQ(write_file(library, replace_all(kTwoParts, kPad, two_pads)), "");
  const Json refused = make(model("enclosure", R"({"size":[120,80,40]})"));
  EXPECT_EQ(refused["errorCode"], Json("model_does_not_fit")) << refused;
  EXPECT_TRUE(contains(refused["error"].as_text(), "120 x 80 x 40 mm"));
  // The refusal comes before saving, so there is no URN to link.
  EXPECT_TRUE(refused["wip_urn"].is_null());
}

TEST_F(MakePackageTest, FollowsTheMakersPlacementIntoANamedProject) {
  const Json made = make(model("chip"), R"({"placement":{"translation":[1,2,3],"rotation":[90,0,90]},
                                            "projectName":" admin project ","folderPath":"Libs\\ /3D"})");
  ASSERT_TRUE(made["success"].is_true()) << made;
  // The turns are about fixed axes, x first and then z, followed by the shift in the last column.
  // The point (1, 0, 0) stays put in the x turn, goes to (0, 1, 0) in the z turn and ends at (1,
  // 3, 3). The other order would give a different matrix.
  const double kMatrix[3][4] = {{0, 0, 1, 1}, {1, 0, 0, 2}, {0, 1, 0, 3}};
  // Walks the three rows of four: cell 7 is row 1, column 3. The 9 occurs nowhere in kMatrix, so a
  // cell that falls back to it cannot match.
  for (int cell = 0; cell < 12; ++cell)
    EXPECT_EQ(made["placement"]["appliedMatrix"][cell / 4][cell % 4].as_double(9), kMatrix[cell / 4][cell % 4]) << cell;
  EXPECT_EQ(made["placement"]["verification"].as_text(), "verified");
  EXPECT_EQ(made["pin1"]["status"].as_text(), "skipped_explicit_placement");
  EXPECT_TRUE(made["warnings"].empty());
  // The project is found despite the spaces around its name and the small letters. In the folder
  // path a backslash separates too, and the blank piece between the separators is dropped.
  // newFolder names the topmost folder that had to be made.
  const std::string place = R"({"project":"Admin Project","folder":"Libs/3D/AI 3D packages")";
  EXPECT_EQ(json_text(made["savedTo"]), place + R"(,"newFolder":"Libs"})");
  // What a reply says in savedTo can be given back as arguments to save beside it. The folders
  // exist by now, so newFolder is absent.
  const Json beside = make(model("chip"), json_text(made["savedTo"]).c_str());
  EXPECT_EQ(json_text(beside["savedTo"]), place + "}") << beside;

  // An unknown project is an error; the design must not end up in a default place instead.
  const Json lost = make(model("chip"), R"({"projectName":"Nowhere"})");
  EXPECT_EQ(lost["errorCode"].as_text(), "project_not_found") << lost;
}

TEST_F(MakePackageTest, SaysWhyNothingWasSaved) {
  const Json missing = make(path_text(fusion.home() / "missing.step"));
  EXPECT_TRUE(missing["error"].as_text().starts_with("f3d saveAs did not produce a .f3d path: None | addin: "))
      << missing;

  // There is no cloud sign-in in this test, so an upload cannot take the place of a save that is
  // too slow.
  fusion.control("slow_saves", Json::object({{"seconds", 100}}));
  EXPECT_EQ(make(model("chip"))["errorCode"].as_text(), "no_work_folder");
}

TEST_F(MakePackageTest, LeavesAFailedDesignAsScratchUnderNoNameOfTheUsers) {
  // Tells whether an open document of this name counts as holding work. The designs left by failed
  // mints must not, or they would be taken for the user's.
  const auto is_users = [&](const std::string& name) {
    const Json listed = program.context().addin("document_info", Json::object({{"compare", true}}));
    return std::ranges::any_of(listed["data"]["openDocuments"].items(),
                               [&](const Json& row) { return row["name"] == Json(name) && holds_work(row); });
  };
  EXPECT_TRUE(make("missing.step")["success"].is_false());
  EXPECT_EQ(open_documents(fusion).back(), "missing_3d");
  EXPECT_FALSE(is_users("missing_3d"));

  // The user's Case_3D differs from the mint's usual Case_3d only in the case of its letters. That
  // is close enough to confuse the two, so the scratch design is named after the footprint
  // instead.
  open_changed_document(fusion, "Case_3D");
  EXPECT_TRUE(make("Case.step")["success"].is_false());
  EXPECT_TRUE(is_users("Case_3D"));
  EXPECT_EQ(open_documents(fusion).back(), "SO8");
  EXPECT_FALSE(is_users("SO8"));
}

TEST_F(MakePackageTest, UploadsWhatFusionDoesNotGetThrough) {
  fusion.signs_in_to_cloud();
  // Far longer than the mint waits, so it has to fall back on the upload.
  fusion.control("slow_saves", Json::object({{"seconds", 100000}}));
  // Fusion saves into a folder of its own, the upload goes into the work folder.
  const Json made = make(model("chip"));
  ASSERT_TRUE(made["success"].is_true()) << made;
  EXPECT_TRUE(made["f3d"].as_text().ends_with("chip_3d.f3d"));
  EXPECT_TRUE(contains(made["_hint"].as_text(), made["wip_urn"].as_text()));
  // The design whose save never got through must not stay open after the upload.
  EXPECT_EQ(open_documents(fusion), (std::vector<std::string>{"Untitled", "parts"}));

  // Both go into the task's folder, where the cloud knows the design already.
  const Json first = make(model("chip"), R"({"task":"both"})"), second = make(model("chip"), R"({"task":"both"})");
  EXPECT_TRUE(first["success"].is_true() && second["success"].is_true()) << first << second;
  EXPECT_NE(first["wip_urn"], second["wip_urn"]);
  // Two mints of one model must stay two designs: a shared entry would give both the same URN.
  EXPECT_EQ(cloud_files("both").size(), 2u);
}

TEST_F(MakePackageTest, WaitsForASlowFusionAndSavesOneDesign) {
  // Puts the program's regular gates in place for this test, so the commands pass through them.
  program.program()->gates = addin_gates();
  fusion.signs_in_to_cloud();
  fusion.control("fault", *parse_json(R"({"where":"fusion","command":"save","kind":"slow","seconds":300,"times":1})"));
  const Json built =
      run("fusion_build_library_3d",
          {{"lbrPath", library},
           {"async", false},
           {"task", "slow"},
           {"parts",
            Json::array({Json::object({{"package", "SO8"}, {"lbrPath", library}, {"modelPath", model("chip")}})})}});
  EXPECT_EQ(built["partsBound"], Json(1)) << built;
  // One save takes 300 seconds. A second save or an upload sent meanwhile would leave a second
  // file here. In a build the design is named after the package, not after the model's file.
  EXPECT_EQ(cloud_files("slow"), std::vector<std::string>{"SO8_3d"});
}

TEST_F(MakePackageTest, HasAWorkFolderOnlyWhereItCanMakeOne) {
  HandlerContext context = program.context();
  const auto folder = [&](const char* args) { return mint_work_folder(context, *parse_json(args)).folder_id; };
  EXPECT_EQ(folder("{}"), std::nullopt) << "not signed in";
  // A folder that is named outright is taken as it is, even without a sign-in.
  EXPECT_EQ(folder(R"({"folderId":"mine"})"), "mine");

  fusion.signs_in_to_cloud();
  const auto work = folder("{}");
  ASSERT_TRUE(work);
  // Naming the default folder comes to the same as naming none: the work folder is found in both
  // cases.
  EXPECT_EQ(folder(fill(R"({"folderId":"{}"})", {environment("ZURN_DEFAULT_FOLDER_ID")}).c_str()), work);
  const auto of_task = folder(R"({"task":"??"})");
  EXPECT_NE(of_task, work);
  EXPECT_EQ(of_task, aps_find_subfolder(context, default_project_id(), *work, "task"));
}

TEST(sanitize_task_name, GivesANameThatTheCloudKeeps) {
  EXPECT_EQ(sanitize_task_name(R"( a<>:"/\|?*b )"), "ab");
  // The limit is 60 characters, not bytes: é takes two bytes in UTF-8, and the cut falls between
  // the two letters, not inside one.
  EXPECT_EQ(sanitize_task_name(std::string(59, 'x') + "éé"), std::string(59, 'x') + "é");
  // Cutting at 60 characters leaves a space at the end, so spaces have to be trimmed after the cut
  // as well.
  EXPECT_EQ(sanitize_task_name(std::string(59, 'x') + " y"), std::string(59, 'x'));
}

}  // namespace
