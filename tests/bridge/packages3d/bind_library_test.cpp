// Libraries that get their 3D packages: one component, a part that is imported, or all at once.

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <utility>

#include "bridge/packages3d/build_library.h"
#include "bridge/packages3d/model_features.h"
#include "bridge/views/part_in_3d.h"
#include "core/channels/addin_client.h"
#include "core/desktop/windows.h"
#include "core/editor_turn.h"
#include "core/records/run_registry.h"
#include "core/records/settings.h"
#include "core/records/timings.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "lbr/xml.h"
#include "tests/bridge/packages3d/two_parts.h"
#include "tests/support/eventually.h"
#include "tests/support/fusion_documents.h"

namespace {

std::string urn_in(const std::string& library, const std::string& component) {
  const lbr::LbrElement root = lbr::lbr_parse(read_file(library).text);
  return linked_package3d_urn(root, component,
                              lbr::lbr_attr_text(find_device_with_footprint(root, component)->attributes, "package"));
}

class BindLibraryTest : public TwoParts {
 protected:
  /// The library's LM358, unless told otherwise.
  Json bind(const char* more) const {
    return run("fusion_bind_library_3d",
               {{"libraryPath", library}, {"stepPath", model("chip")}, {"deviceset", "LM358"}}, more);
  }
};

TEST_F(BindLibraryTest, BindsEachComponentOnItsOwnFootprint) {
  std::filesystem::permissions(library, std::filesystem::perms(0600));
  const std::string near_by = path_text(std::filesystem::proximate(model("chip")));  // Fusion works in another folder
  const Json second = bind(json_text(Json::object({{"deviceset", "R/10K"}, {"stepPath", near_by}})).c_str());
  ASSERT_TRUE(second["reopened"].is_true()) << second;
  EXPECT_EQ(urn_in(library, "R/10K"), second["wip_urn"].as_text());
  EXPECT_EQ(urn_in(library, "LM358"), "");
  EXPECT_TRUE(std::ranges::any_of(fusion.asked("addin", "execute_text_command"), [](const Json& asked) {
    const std::string& command = asked["args"]["command"].as_text();
    return command.starts_with("Electron.Create3DPackage") && command.ends_with("/zurn-mint-R0603.lbr");
  })) << "minted on the component's footprint, not on the library's first";
  EXPECT_EQ(open_documents(fusion), (std::vector<std::string>{"Untitled", "ZURN-R_10K-3D", "parts"}));
  EXPECT_EQ(second["untitledScratchClosed"].as_int(), 0) << "that one is the user's";

  const Json first = bind("{}");
  EXPECT_EQ(first["deviceset"].as_text(), "LM358") << first;
  const Json again = bind(R"({"force":"false"})");
  EXPECT_TRUE(again["alreadyBound"].is_true()) << again;
  EXPECT_EQ(again["wip_urn"], first["wip_urn"]);

  const Json forced = bind(R"({"force":true})");
  EXPECT_EQ(urn_in(library, "LM358"), forced["wip_urn"].as_text());
  EXPECT_FALSE(contains(read_file(library).text, first["wip_urn"].as_text()));
  EXPECT_EQ(urn_in(library, "R/10K"), second["wip_urn"].as_text());
  EXPECT_EQ(read_file(library + ".prebind").text, kTwoParts);
  EXPECT_EQ(std::filesystem::status(library + ".prebind").permissions(),
            std::filesystem::status(library).permissions());
}

TEST_F(BindLibraryTest, PassesOnThatThePinsDoNotTellHowTheModelStands) {
  const Json marked = Json::object({{"stepPath", model("marked", R"({"mark":[-2,1.5]})")}});
  EXPECT_FALSE(bind(json_text(marked).c_str()).contains("warnings"));
  const Json args = Json::object({{"stepPath", model("narrow", R"({"size":[10,2,4]})")}, {"force", true}});
  EXPECT_EQ(bind(json_text(args).c_str())["warnings"].size(), 1u);
}

TEST_F(BindLibraryTest, BindsAnewWhatWasCorrectedSince) {
  std::string urn = bind("{}")["wip_urn"].as_text();
  const auto is_bound_anew = [&](const Json& more) {
    const Json reply = bind(json_text(more).c_str());
    EXPECT_TRUE(reply["success"].is_true()) << reply;
    return std::exchange(urn, urn_in(library, "LM358")) != urn;
  };
  const Json other = Json::object({{"stepPath", model("corrected", R"({"mark":[-2,1.5]})")}});
  EXPECT_TRUE(is_bound_anew(other)) << "another model";
  EXPECT_FALSE(is_bound_anew(other));
  const std::string corrected = replace_all(read_file(library).text, R"(x="-2")", R"(x="-9")");
  ASSERT_EQ(write_file(library, corrected), "");
  EXPECT_TRUE(is_bound_anew(other)) << "other pads";
}

TEST_F(BindLibraryTest, AComponentOnABoundFootprintGetsALinkOfItsOwn) {
  ASSERT_EQ(write_file(library, replace_all(kTwoParts, R"(package="R0603")", R"(package="SO8")")), "");
  const Json first = bind("{}"), second = bind(R"({"deviceset":"R/10K"})");
  EXPECT_TRUE(second["bound"].is_true()) << second;
  EXPECT_EQ(urn_in(library, "R/10K"), second["wip_urn"].as_text());
  EXPECT_EQ(urn_in(library, "LM358"), first["wip_urn"].as_text());
}

TEST_F(BindLibraryTest, TakesTheFirstComponentUnlessThatLosesTheBodyOfAnotherModel) {
  const Json first = bind(R"({"deviceset":""})");
  EXPECT_EQ(first["deviceset"], Json("LM358")) << first;
  EXPECT_EQ(first["package"], Json("SO8"));
  const std::string bound = read_file(library).text;
  EXPECT_TRUE(bind(R"({"deviceset":""})")["alreadyBound"].is_true());

  Json other = Json::object({{"deviceset", ""}, {"stepPath", model("other", R"({"mark":[-2,1.5]})")}});
  const Json which = bind(json_text(other).c_str());
  EXPECT_EQ(which["errorCode"], Json("ambiguous_component")) << which;
  EXPECT_EQ(which["candidates"], *parse_json(R"([{"deviceset":"LM358"},{"deviceset":"R/10K"}])"));
  EXPECT_EQ(read_file(library).text, bound);
  other.set("force", true);
  EXPECT_EQ(bind(json_text(other).c_str())["deviceset"], Json("LM358"));
}

TEST_F(BindLibraryTest, TakesTheComponentsFirstFootprintUnlessAnotherIsNamed) {
  const std::string two = replace_all(kTwoParts, R"(<devices>
<device name="" package="SO8">)",
                                      R"(<devices><device name="R" package="R0603"/><device name="" package="SO8">)");
  ASSERT_EQ(write_file(library, two), "");
  EXPECT_EQ(bind("{}")["package"], Json("R0603"));
  ASSERT_EQ(write_file(library, two), "");
  const Json bound = bind(R"({"footprint":"so8"})");
  const lbr::LbrElement root = lbr::lbr_parse(read_file(library).text);
  EXPECT_EQ(linked_package3d_urn(root, "LM358", "SO8"), bound["wip_urn"].as_text()) << bound;
  EXPECT_EQ(linked_package3d_urn(root, "LM358", "R0603"), "");
}

TEST_F(BindLibraryTest, TakesFusionsEmptyPackageForNoBody) {
  const Json first = bind("{}");
  ASSERT_EQ(write_file(library, replace_all(read_file(library).text, R"(type="model")", R"(type="empty")")), "");
  EXPECT_EQ(run("show_3d_package", {{"libraryPath", library}, {"name", "SO8"}})["errorCode"],
            Json("no_3d_package_bound"));
  const Json second = bind("{}");
  EXPECT_TRUE(second["bound"].is_true()) << second;
  EXPECT_EQ(urn_in(library, "LM358"), second["wip_urn"].as_text());
}

TEST_F(BindLibraryTest, LeavesTheFileAloneWhenItFails) {
  const struct {
    const char *args, *error;
  } kCases[] = {
      {R"({"stepPath":""})", "libraryPath (.lbr) and stepPath (.step) required"},
      {R"({"libraryPath":"C:\\no.lbr"})", "cannot read C:/no.lbr: "},
      {R"({"deviceset":"LM359"})", "no deviceset LM359 in the library"},
      {R"({"stepPath":"missing.step"})", "mint failed: f3d saveAs did not produce"},
  };
  for (const auto& c : kCases) {
    const Json reply = bind(c.args);
    EXPECT_TRUE(reply["error"].as_text().starts_with(c.error)) << reply;
  }
  EXPECT_EQ(read_file(library).text, kTwoParts);
  EXPECT_FALSE(read_file(library + ".prebind"));
}

TEST_F(BindLibraryTest, MakesNoBodyForALibraryThatCantBeWritten) {
  using std::filesystem::perms;
  std::filesystem::permissions(library, perms::owner_read);
  const Json part = Json::object({{"package", "SO8"}, {"lbrPath", library}, {"modelPath", model("chip")}});
  const Json args = Json::object({{"lbrPath", library}, {"parts", Json::array({part})}, {"async", false}});
  for (const Json& reply : {bind("{}"), program.run("build_library_3d", args)})
    EXPECT_EQ(reply["errorCode"], Json("write_protected")) << reply;
  std::filesystem::permissions(library, perms::owner_read | perms::owner_write);
  EXPECT_TRUE(fusion.asked("addin", "execute_text_command").empty());
}

TEST_F(BindLibraryTest, GivesAnImportedPartItsBody) {
  const Json imported =
      run("fusion_import_part", {{"libraryPath", library}, {"step", model("chip")}},
          R"({"footprintSpec":"META|SOD|small\nPAD|1|-1|0|1|1|rect|0|top|0\nPAD|2|1|0|1|1|rect|0|top|0",
                                "symbolSpec":"META|D1|diode|D\nPIN|0|1|A|-100|0|left|100\nPIN|0|2|K|100|0|right|100"})");
  ASSERT_TRUE(imported["success"].is_true()) << imported;
  const Json& body = imported["steps"].items().back();
  EXPECT_TRUE(body["add_body"].is_true());
  EXPECT_EQ(urn_in(library, imported["symbol"].as_text()), body["wipUrn"].as_text());
  EXPECT_EQ(urn_in(library, "LM358"), "");
  EXPECT_EQ(imported["warnings"].size(), 1u) << "its one pin can't stand on both pads";
}

class BuildLibraryTest : public TwoParts {
 protected:
  Json part(const char* package, const std::string& step) const {
    return Json::object({{"package", package}, {"lbrPath", library}, {"modelPath", step}});
  }
  Json builds_in_flight() const { return read_json_file(program.settings_dir() / "builds_in_flight.json").value(); }
  /// A build's thread holds the program until it has ended.
  void wait_for_builds() const {
    for (int wait = 0; wait < 3000 && program.program().use_count() > holders_; ++wait) sleep_secs(2);
  }

 private:
  const long holders_ = program.program().use_count();
};

TEST_F(BuildLibraryTest, GoesOnPastFailedPartsAndAddsTheMissingOneLater) {
  open_changed_document(fusion, "mine");
  const std::string out = path_text(fusion.home() / "bound.lbr");
  const Json parts = Json::array({part("SO8", "missing.step"), part("SO8", ""), part("SO16", model("a")),
                                  part("R0603", model("b", R"({"mark":[2,0]})"))});
  const Json built = run("build_library_3d", {{"lbrPath", library}, {"outLbrPath", out}, {"parts", parts}},
                         R"({"async":false,"openWhenDone":false})");
  ASSERT_TRUE(built["success"].is_true()) << built;
  EXPECT_EQ(built["partsBound"].as_int(), 1);
  EXPECT_TRUE(contains(built["parts"][0]["error"].as_text(), "f3d saveAs"));
  EXPECT_TRUE(built["parts"][1]["error"].as_text().ends_with("all required"));
  EXPECT_TRUE(built["parts"][2]["error"].as_text().starts_with("no package SO16 in "));
  EXPECT_EQ(built["parts"][3]["pin1"]["status"].as_text(), "aligned") << "by the pad of its own footprint";
  EXPECT_TRUE(built["opened"].is_null());
  EXPECT_EQ(built["screenshots"].size(), 4u);
  EXPECT_EQ(open_documents(fusion), (std::vector<std::string>{"Untitled", "mine"}));
  EXPECT_EQ(prefs_get(program.settings_dir(), "bridgeDocs"), Json::array()) << "ours is saved and closed";

  // The first attempt fails.
  fusion.control("fault", *parse_json(R"({"where":"fusion","command":"save","kind":"error","times":1})"));
  const Json added = run("build_library_3d",
                         {{"lbrPath", library}, {"outLbrPath", out}, {"parts", Json::array({part("SO8", model("a"))})}},
                         R"({"async":false,"capture":false})");
  EXPECT_TRUE(added["opened"].is_true()) << added;
  EXPECT_TRUE(added["screenshots"].empty());
  EXPECT_EQ(urn_in(out, "LM358"), added["parts"][0]["wip_urn"].as_text());
  EXPECT_EQ(urn_in(out, "R/10K"), built["parts"][3]["wip_urn"].as_text());
  EXPECT_EQ(read_file(library).text, kTwoParts);
}

TEST_F(BuildLibraryTest, CountsNothingAsBoundInAFileThatIsNoLibrary) {
  const std::string out = path_text(fusion.home() / "empty.lbr");
  ASSERT_EQ(write_file(out, ""), "");
  const Json built = run("build_library_3d",
                         {{"lbrPath", library}, {"outLbrPath", out}, {"parts", Json::array({part("SO8", model("a"))})}},
                         R"({"async":false,"capture":false})");
  EXPECT_TRUE(built["error"].as_text().starts_with("binding injection failed: ")) << built;
  EXPECT_EQ(built["bindings"].size(), 1u);
}

TEST_F(BuildLibraryTest, RunsInTheBackgroundUnderARunId) {
  ASSERT_EQ(write_file(program.settings_dir() / "builds_in_flight.json", R"({"other.lbr":1})"), "");
  const Json parts = Json::array({part("SO8", model("a")), part("R0603", model("b"))});
  const Json started = run("build_library_3d", {{"lbrPath", library}, {"parts", parts}}, R"({"capture":false})");
  EXPECT_EQ(started["status"].as_text(), "started") << started;
  EXPECT_TRUE(builds_in_flight().contains(library));
  wait_for_builds();

  EXPECT_EQ(json_text(builds_in_flight()), R"({"other.lbr":1})");
  const Json record = prove_runs_load(*program.program()->host)[started["runId"].as_text()];
  EXPECT_EQ(record["stage"].as_text(), "done");
  EXPECT_EQ(record["partsDone"].as_int(), 2);
  EXPECT_EQ(record["parts"], record["result"]["parts"]);
  EXPECT_EQ(urn_in(library, "R/10K"), record["parts"][1]["wip_urn"].as_text());
  EXPECT_EQ(timings_load(program.settings_dir())["mint.part|any"]["samples"].size(), 1u);
  const Json banner = [&] {
    for (const Json& asked : fusion.asked("addin", "activity_banner"))
      if (asked["args"]["title"].as_text() == "parts: binding 3D, part 1 of 2") return asked["args"];
    return Json();
  }();
  EXPECT_EQ(banner["percent"].as_double(), 20) << banner;
  EXPECT_EQ(banner["etaSec"].as_double(), 180);
}

TEST_F(BuildLibraryTest, InTheBackgroundItIsCancelledByItsRunId) {
  const Json parts = Json::array({part("SO8", model("a")), part("R0603", model("b"))});
  std::optional<EditorTurn> turn(std::in_place);  // the first part can't end before the request is in
  const Json started = run("build_library_3d", {{"lbrPath", library}, {"parts", parts}}, R"({"capture":false})");
  EXPECT_TRUE(run("cancel_run", {{"runId", started["runId"]}})["cancelRequested"].is_true());
  turn.reset();
  wait_for_builds();
  const Json record = run("prove_result", {{"runId", started["runId"]}});
  EXPECT_EQ(record["stage"], Json("cancelled")) << record;
  EXPECT_EQ(urn_in(library, "R/10K"), "");
}

TEST_F(BuildLibraryTest, BindsWhatWasMintedBeforeACancel) {
  HandlerContext context = program.context();
  const Json args = Json::object({{"lbrPath", library},
                                  {"parts", Json::array({part("SO8", model("a")), part("R0603", model("b"))})},
                                  {"capture", false},
                                  {"_cancelKey", "run"}});
  const Json built = build_library_3d_worker(context, args, [&](const Json&, std::size_t, std::size_t) {
    prove_runs_upsert(context.host(), "run", Json::object({{"cancelRequested", true}}));
  });
  EXPECT_TRUE(built["cancelled"].is_true()) << built;
  EXPECT_EQ(built["parts"].size(), 1u);
  EXPECT_NE(urn_in(library, "LM358"), "");
}

TEST_F(BuildLibraryTest, TellsTheChainThatWaitsForItHowFarItIs) {
  HandlerContext context = program.context();
  prove_runs_upsert(context.host(), "chain", Json::object({{"stage", "binding 3D"}}));
  const Json parts = Json::array({part("SO8", model("a"))});
  handle_build_library_3d_start(
      Json::object({{"lbrPath", library}, {"parts", parts}, {"async", false}, {"_cancelKey", "chain"}}), context);
  const Json record = prove_runs_load(context.host())["chain"];
  EXPECT_EQ(record["stageLabel"], Json("binding 3D: SO8 (1 of 1)")) << record;
}

TEST(features_of_bodies, TellsWhatIsThereBesideTheChip) {
  EXPECT_EQ(features_of_bodies(Json::array({"C/Zurn.Chip", "V/Zurn.HeatsinkVias", "V/Zurn.HeatsinkVias", "Zurn.Board",
                                            5, "/Zurn.Lid", "Zurn.Pads/Body1"})),
            "unlike the chip-only model, this one carries 1 board stock and 2 heatsink via barrels under the exposed "
            "pad and 1 Lid, all left visible");
  const TemporaryFolder folder;
  EXPECT_EQ(features_of_step_file(path_text(folder.write("a.step", "'Zurn.Pads' 'Zurn.SolderBalls'"))),
            "unlike the chip-only model this STEP carries solder-ball hemispheres on every pad and rendered pads, kept "
            "visible");
  EXPECT_EQ(features_of_step_file(path_text(folder.write("b.step", "'Zurn.Chip'"))), features_of_bodies(Json()));
}

}  // namespace

TEST_F(BindLibraryTest, ALibrarysRunGivesTheUsersTabBackBetweenItsSteps) {
  open_changed_document(fusion, "his");
  HandlerContext context = program.context();
  fusion.control("user", Json::object({{"works_on", true}, {"focus", *fusion_windows(context).main}}));
  std::atomic<int> steps = 0, away = 0;
  program.program()->gates.around = [&](HandlerContext& own, const std::string& command, const Json&,
                                        const std::function<Json()>& send) {
    Json answer = send();
    if (command != "run_modeling_script") return answer;  // the editor's own steps need the library in front
    ++steps;
    away += addin_post(own, "get_app_state", Json::object(), 60)["data"]["activeDocument"] != Json("his");
    return answer;
  };
  const Json part = Json::object({{"package", "SO8"}, {"lbrPath", library}, {"modelPath", model("chip")}});
  const Json started = run("build_library_3d", {{"lbrPath", library}, {"parts", Json::array({part})}});
  const auto record = [&] { return program.run("prove_result", Json::object({{"runId", started["runId"]}})); };
  EXPECT_TRUE(eventually([&] { return record()["stage"] == Json("done"); })) << record();
  program.program()->gates.around = nullptr;
  EXPECT_GT(steps, 1);
  EXPECT_EQ(away, 0);
  EXPECT_EQ(program.run("get_app_state")["data"]["activeDocument"], Json("his"));
}
