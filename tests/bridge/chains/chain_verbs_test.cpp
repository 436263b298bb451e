// Chains as callers meet them: over HTTP, with a simulated Fusion.

#include <algorithm>

#include "core/channels/addin_files.h"
#include "core/desktop/save_prompts.h"
#include "core/lifecycle/addin_gates.h"
#include "core/records/run_registry.h"
#include "core/records/settings.h"
#include "lbr/bind_package3d.h"
#include "lbr/listing.h"
#include "tests/bridge/chains/chain_fixtures.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/running_server.h"

namespace {

using Names = std::vector<std::string>;

class Desk {
 public:
  explicit Desk(Simulator::Fusion state = Simulator::Fusion::running) : fusion(state) {
    program.program()->gates = addin_gates();
    fusion.signs_in_to_cloud();
  }
  ~Desk() { wait_for_background_work(); }

  Json post(std::string_view verb, const Json& args) const {
    return parse_json(server_.post(json_text(Json::object({{"command", verb}, {"args", args}}))).body).value_or(Json());
  }
  Json record(const Json& started) const {
    return post("fusion_prove_result", Json::object({{"runId", started["runId"]}}));
  }
  /// Once the run has closed its documents, too.
  Json last_record(const Json& started) const {
    EXPECT_EQ(started["started"], Json(true)) << started;
    wait_for_background_work();
    return record(started);
  }

  std::string staged(const std::string& name, std::string_view bytes) const {
    const std::filesystem::path path = fusion.home() / "staged" / name;
    EXPECT_EQ(write_file_copy(path, bytes), "");
    return path_text(path);
  }
  std::string chip_model() const {
    const Json body = Json::object({{"family", "chip"}, {"outputDir", path_text(fusion.home() / "models")}});
    return post("fusion_generate_body", body)["path"].as_text();
  }
  Json one_part() const {
    return Json::object(
        {{"libraryPath", staged("One part.lbr", library_of({{"RA", "R0603"}}))}, {"stepPath", chip_model()}});
  }
  /// For a closed Fusion; as the program does at its start.
  void install_addin() const { sync_addin(*program.program()->host); }
  void start_fusion_before_the_addin_is_installed() const {
    fusion.control("start_fusion", Json::object({{"addin", false}, {"start_seconds", 1}}));
    sleep_secs(30);
    install_addin();
  }
  /// Three components on two footprints.
  Json bundle() const {
    const std::string model = read_file(chip_model()).text;
    const std::string library = library_of({{"RA", "R0603"}, {"RB", "R0805"}, {"RC", "R0603"}});
    return Json::object({{"zipPath", staged("Resistors.zip", zip_of({{"Resistors.lbr", library},
                                                                     {"3dmodels/R0603.step", model},
                                                                     {"3dmodels/r_0805.stp", model}}))}});
  }

  const Simulator fusion;
  const TemporaryProgram program{fusion};

 private:
  /// Every thread in the background holds the program.
  void wait_for_background_work() const {
    EXPECT_TRUE(eventually([&] { return program.program().use_count() <= holders_; }));
  }

  const RunningServer server_{program};
  const long holders_ = program.program().use_count();
};

Names bound_footprints(const Json& record) {
  return lbr::lbr_list_library(read_file(record["libraryPath"].as_text()).text).packages3d;
}

TEST(chain_verbs, ABundleIsBoundProvenAndPublishedBesideTheUsersWork) {
  const Desk desk;
  open_changed_document(desk.fusion, "Mine");
  const Json run = desk.last_record(desk.post("fusion_install_library_bundle", desk.bundle()));
  EXPECT_EQ(run["verdict"], Json("proven")) << run["error"] << run["provedParts"];
  EXPECT_EQ(run["evidenceCount"], Json(10));
  EXPECT_EQ(bound_footprints(run), (Names{"R0603", "R0805"}));
  EXPECT_EQ(run["cloudLibrary"]["saved"], Json(true)) << run["cloudLibrary"];
  const Names open = open_documents(desk.fusion);
  EXPECT_EQ(open.size(), 3u) << Json(open);
  for (const char* users : {"Untitled", "Mine"}) EXPECT_EQ(std::ranges::count(open, users), 1) << Json(open);
}

TEST(chain_verbs, ABundleThatIsBoundAgainLeavesAComponentItsOwnBody) {
  const Desk desk;
  const Json placed =
      desk.post("fusion_install_library_bundle", desk.bundle().merge(Json::object({{"capture", false}})));
  const std::string path = placed["libraryPath"].as_text();
  ASSERT_EQ(write_file(path, lbr::lbr_bind_component_text(read_file(path).text, "RC", {"R0603", "urn:own"}).value()),
            "");
  const Json args = desk.bundle().merge(Json::object({{"prove", false}}));
  const Json run = desk.last_record(desk.post("fusion_install_library_bundle", args));
  EXPECT_EQ(run["verdict"], Json("bound_not_proven")) << run["error"];
  EXPECT_EQ(bound_footprints(run).size(), 3u);
  EXPECT_TRUE(contains(read_file(path).text, R"(package3d_urn="urn:own")"));
}

TEST(chain_verbs, ABindThatMeetsABusyMainThreadIsTriedAgain) {
  const Desk desk;
  const Json args = desk.one_part().merge(Json::object({{"prove", false}}));
  // Both tries of the first build get the add-in's answer.
  desk.fusion.control("fault", *parse_json(R"({"where": "addin", "command": "execute_text_command", "times": 2,
      "answer": {"success": false, "errorCode": "main_thread_busy",
                 "error": "Another verb is at work in a dialog."}})"));
  const Json run = desk.last_record(desk.post("fusion_create_library", args));
  EXPECT_EQ(run["verdict"], Json("bound_not_proven")) << run["error"];
  EXPECT_EQ(bound_footprints(run), Names{"R0603"});
}

TEST(chain_verbs, ARunWaitsWhileTheUserHasADialogOpen) {
  const Desk desk;
  const Json started = desk.post("fusion_create_library", desk.one_part());
  for (const char* stage : {"binding 3D", "proving"}) {
    ASSERT_TRUE(eventually([&] { return contains(desk.record(started)["stage"].as_text(), stage); }));
    const Json dialog = desk.fusion.shows_dialog("file_dialog");
    desk.fusion.control("user", Json::object({{"focus", dialog}, {"works_on", true}}));
    sleep_secs(60);
    desk.fusion.control("user", Json::object({{"hwnd", dialog}, {"close", true}}));
  }
  const Json run = desk.last_record(started);
  EXPECT_EQ(run["verdict"], Json("proven")) << run["error"] << run["provedParts"] << run["bind"];
}

TEST(chain_verbs, ALibraryThatIsPublishedUnderAnotherNameStaysOpenToo) {
  const Desk desk;
  const Json args = desk.bundle().merge(Json::object({{"libraryName", "Passives"}, {"prove", false}}));
  for (const int earlier : {0, 1}) {
    const Json run = desk.last_record(desk.post("fusion_install_library_bundle", args));
    EXPECT_EQ(run["cloudLibrary"]["duplicatesBefore"], Json(earlier)) << run["cloudLibrary"];
    EXPECT_EQ(run["cloudLibrary"]["savedClean"], Json(true));
    const Json state = desk.post("fusion_get_app_state", Json::object())["data"];
    EXPECT_TRUE(state["activeDocument"].as_text().starts_with("Passives")) << state;
    EXPECT_EQ(open_documents(desk.fusion).size(), 2u) << "the earlier one is closed: " << state;
  }
}

TEST(chain_verbs, AFootprintMayHaveASlashInItsName) {
  const Desk desk;
  const Json args = Json::object(
      {{"libraryPath", desk.staged("Axial.lbr", library_of({{"R", "0204/5"}}))}, {"stepPath", desk.chip_model()}});
  const Json run = desk.last_record(desk.post("fusion_create_library", args));
  EXPECT_EQ(run["verdict"], Json("proven")) << run["error"] << run["provedParts"];
}

TEST(chain_verbs, AClosedFusionIsStartedFirst) {
  const Desk desk(Simulator::Fusion::closed);
  desk.install_addin();
  const Json run = desk.last_record(desk.post("fusion_create_library", desk.one_part()));
  EXPECT_EQ(run["verdict"], Json("proven")) << run["error"] << run["provedParts"];
  EXPECT_EQ(run["stageReason"], Json("fusion_not_running"));
  EXPECT_EQ(run["stagesDone"].size(), 3u);
  EXPECT_EQ(bound_footprints(run), Names{"R0603"});
  EXPECT_EQ(run["libraryDocClosed"], Json(true));
}

TEST(chain_verbs, AFusionWithoutTheAddinIsRestartedWhenTheCallerAllowsIt) {
  const Desk desk(Simulator::Fusion::closed);
  desk.start_fusion_before_the_addin_is_installed();
  const Json args = desk.one_part().merge(Json::object({{"allowRestart", true}, {"prove", false}}));
  const Json run = desk.last_record(desk.post("fusion_create_library", args));
  EXPECT_EQ(run["verdict"], Json("bound_not_proven")) << run;
  EXPECT_EQ(run["restartResult"]["success"], Json(true)) << run;
}

TEST(chain_verbs, WithoutThatTheUserIsAskedAndTheRunGoesOnAfterTheRestart) {
  const Desk desk(Simulator::Fusion::closed);
  desk.start_fusion_before_the_addin_is_installed();
  const Json started = desk.post("fusion_create_library", desk.one_part().merge(Json::object({{"prove", false}})));
  ASSERT_TRUE(eventually([&] { return desk.record(started)["errorCode"] == Json("addin_restart_required"); }));
  desk.fusion.control("answer_notice",
                      Json::object({{"id", desk.record(started)["notificationId"]}, {"button", "Save and restart"}}));
  const Json run = desk.last_record(started);
  EXPECT_EQ(run["verdict"], Json("bound_not_proven")) << run;
  EXPECT_EQ(run["restartChoice"], Json("restart"));
}

TEST(chain_verbs, ACancelledRunStopsBetweenTwoParts) {
  const Desk desk;
  const Json started = desk.post("fusion_install_library_bundle", desk.bundle());
  ASSERT_TRUE(eventually([&] { return !desk.fusion.asked("addin", "run_modeling_script").empty(); }));
  EXPECT_EQ(desk.post("fusion_cancel_run", Json::object({{"by", "Ada"}}))["runId"], started["runId"]);
  const Json run = desk.last_record(started);
  EXPECT_EQ(run["verdict"], Json("cancelled")) << run["error"] << run["provedParts"];
  EXPECT_EQ(run["cancelledBy"], Json("Ada"));
  EXPECT_EQ(Json(bound_footprints(run).size()), run["bind"]["partsBound"]);
  EXPECT_FALSE(run.contains("cloudLibrary"));
}

TEST(chain_host, NeitherABannerNorTidyingUpStartsFusion) {
  const Desk desk(Simulator::Fusion::closed);
  const auto host = make_chain_host(desk.program.context());
  for (const char* step :
       {"activity_banner", "activate_document", "chain_docs_open", "chain_close_docs_since", "chain_close_bridge_doc"})
    host->run_step(step, Json::object({{"name", "Amp"}}), 20);
  EXPECT_FALSE(host->fusion_running());
}

TEST(chain_host, LeavesALibraryInWhichTheUserHasWorkedWithoutAskingAboutIt) {
  const Desk desk;
  const Json library = Json::object({{"filePath", desk.staged("Amp.lbr", library_of({{"A", "P"}}))}});
  ASSERT_EQ(desk.post("fusion_open_lbr", library)["success"], Json(true));
  desk.fusion.control("user_edits", Json::object({{"name", "Amp"}}));
  const auto host = make_chain_host(desk.program.context());
  EXPECT_EQ(host->run_step("chain_close_bridge_doc", Json::object({{"name", "Amp"}}), 60)["closed"], Json(false));
  EXPECT_EQ(std::ranges::count(open_documents(desk.fusion), "Amp"), 1);
  HandlerContext context = desk.program.context();
  EXPECT_FALSE(save_prompt_find(context));
}

TEST(chain_host, SweepsUpAfterAnInterruptedRunOnce) {
  const Desk desk;
  const auto host = make_chain_host(desk.program.context());
  desk.fusion.control("open_document", Json::object({{"path", desk.staged("Case_3D.lbr", library_of({{"A", "P"}}))}}));
  const Json part = Json::object({{"lbrPath", desk.staged("One.lbr", library_of({{"RA", "R0603"}}))},
                                  {"modelPath", desk.chip_model()},
                                  {"fileName", "R0603_3d"}});
  ASSERT_EQ(host->run_step("make_3d_package", part, 600)["success"], Json(true));
  prove_runs_upsert(host->os(), "a", Json::object({{"stage", "binding"}}));
  ASSERT_EQ(mark_orphaned_runs(host->os()), 1);

  host->run_step("chain_sweep_orphans", Json::object(), 60);
  EXPECT_EQ(open_documents(desk.fusion), (Names{"Untitled", "Case_3D", "One", "R0603_3d"})) << "this program lives";
  EXPECT_EQ(desk.fusion.dialog_answers(), "");
  EXPECT_TRUE(prove_runs_load(host->os())["a"]["scratchSwept"].is_true());
  EXPECT_EQ(host->run_step("chain_sweep_orphans", Json::object(), 60), success({{"swept", 0}}));
}

TEST(chain_host, HandsToTheSidecarWhatIsNotItsOwn) {
  const TemporaryProgram program;
  const auto host = make_chain_host(program.context());
  EXPECT_EQ(host->run_step("fusion_chain_docs_open", Json::object(), 15)["errorCode"], Json("sidecar_absent"));
  ASSERT_EQ(prefs_set(program.settings_dir(), "addinOwner", "sidecar"), "");
  EXPECT_EQ(host->run_step("chain_docs_open", Json::object(), 15)["errorCode"], Json("sidecar_absent"));
}

}  // namespace
