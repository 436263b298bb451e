// Designs from the disk, from the cloud and from nothing, each with its schematic in front.

#include <gtest/gtest.h>

#include "core/channels/addin_client.h"
#include "core/system/files.h"
#include "tests/support/eventually.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

class Designs : public testing::Test {
 protected:
  Json run(std::string_view verb, std::string_view args) const { return program.run(verb, *parse_json(args)); }
  std::string document_in_front() const { return program.run("get_app_state")["data"]["activeDocument"].as_text(); }
  void close(const std::string& name) const {
    const Json answer = program.run("close_document", Json::object({{"name", name}, {"save", false}}));
    EXPECT_TRUE(answer["success"].is_true()) << answer;
  }

  const Simulator fusion;
  const TemporaryProgram program{fusion};
};

TEST_F(Designs, BeginWithABlankSchematic) {
  const Json created = run("schematic", R"({"action": " CREATE ", "name": "My Board 2"})");
  EXPECT_EQ(created["data"]["activeDocument"], Json("My Board 2")) << created;
  const Json blank = run("read_schematic", R"({"expectDocument": "My Board 2"})");
  EXPECT_EQ(blank["components"], Json::array()) << blank;
  const Json without_ascii = run("schematic", R"({"action": "create", "name": "前置放大器"})");
  EXPECT_EQ(without_ascii["documentName"], Json("前置放大器")) << without_ascii;
}

TEST_F(Designs, ReplaceNoCircuitOfTheirName) {
  const auto create = [&] { return run("schematic", R"({"action": "create", "name": "amp"})"); };
  const std::string path = create()["schPath"].as_text();
  ASSERT_EQ(write_file(path, "<eagle/>"), "");  // where the caller has written his circuit
  const Json second = create();
  EXPECT_EQ(second["documentName"], Json("amp-2")) << second;
  EXPECT_EQ(read_file(path).text, "<eagle/>");

  ASSERT_TRUE(run("sch_text", R"({"text": "a", "at": [10, 10]})")["success"].is_true());
  EXPECT_EQ(create()["documentName"], Json("amp-3")) << "there is a text on the second, in Fusion";
}

TEST_F(Designs, AreOpenedFromTheDiskWithoutTheirBoard) {
  const Json created = run("schematic", R"({"action": "create", "name": "amp"})");
  const Json local =
      program.run("schematic", Json::object({{"action", "open"}, {"schPath", created["schPath"]}, {"brdPath", ""}}));
  EXPECT_TRUE(local["via"].as_text().starts_with("open_schematic")) << local;
  EXPECT_TRUE(local["success"].is_true()) << local;
}

TEST_F(Designs, AreOpenedWholeAlsoWhenTheirBoardWasSavedLast) {
  fusion.signs_in_to_cloud();
  fusion.control("put_design", Json::object({{"name", "Charger"}}));
  ASSERT_TRUE(run("aps_open", R"({"query": "Charger", "wait": true})")["success"].is_true());
  ASSERT_TRUE(run("show_2d_board", R"({"documentName": "Charger"})")["success"].is_true());
  const Json board = program.run("get_app_state")["data"]["documentId"];
  const Json saved = program.run("save_to_cloud", Json::object({{"documentName", board}}))["data"];
  for (const auto& [verb, args] : {std::pair("aps_open", Json::object({{"query", "Charger"}, {"wait", true}})),
                                   std::pair("open_cloud_file", Json::object({{"fileName", "Charger"}})),
                                   std::pair("open_cloud_file", Json::object({{"fileId", saved["fileId"]}}))}) {
    run("close_all_documents", "{}");
    const Json opened = program.run(verb, args);
    EXPECT_EQ(opened["data"]["productType"], Json("EcadDesignProductType")) << verb << opened;
  }
}

/// With the design "Preamp" in the cloud, which is closed again.
class CloudDesigns : public Designs {
 protected:
  void SetUp() override {
    fusion.signs_in_to_cloud();
    ASSERT_TRUE(run("schematic", R"({"action": "create"})")["success"].is_true());
    const Json saved = run("save_to_cloud", R"({"name": "Preamp"})");
    ASSERT_TRUE(saved["success"].is_true()) << saved;
    urn = saved["data"]["fileId"].as_text();
    close("Preamp");
  }

  std::string urn;
};

TEST_F(Designs, AreOpenedFromTheCloudByWhoIsSignedIn) {
  EXPECT_EQ(run("aps_open", R"({"query": "preamp"})")["errorCode"], Json("aps_not_signed_in"));
}

TEST_F(CloudDesigns, AreOpenedWithTheirSchematicInFront) {
  const Json cases[] = {
      Json::object({{"action", "open"}, {"fileName", "Preamp"}}),
      Json::object({{"action", "open"}, {"query", "pream"}}),
      Json::object({{"action", "open"}, {"urn", urn}}),
  };
  for (const Json& args : cases) {
    const Json opened = program.run("schematic", args);
    EXPECT_TRUE(opened["success"].is_true() && opened["via"].as_text().ends_with(" + show_schematic")) << opened;
    EXPECT_EQ(document_in_front(), "Preamp");
    close("Preamp");
  }
  EXPECT_TRUE(run("show_project", R"({"query": "preamp"})")["success"].is_true());
  EXPECT_EQ(document_in_front(), "Preamp");
}

TEST_F(CloudDesigns, AreOpenedInTheBackgroundUnlessTheCallerWaits) {
  EXPECT_TRUE(run("aps_open", R"({"query": "preamp"})")["data"]["opening"].is_true());
  EXPECT_TRUE(eventually([&] { return document_in_front() == "Preamp"; })) << document_in_front();
}

TEST_F(CloudDesigns, AreFoundWhereverTheUserGoesMeanwhile) {
  // He clicks back to his own board as soon as the design is open.
  const std::string his = path_text(fusion.home() / "his.brd");
  ASSERT_EQ(write_file(his, "<eagle version=\"9.6.2\"><drawing><layers/><board/></drawing></eagle>"), "");
  fusion.control("open_document", Json::object({{"path", his}}));
  program.program()->gates.around = [](HandlerContext& context, const std::string& command, const Json&,
                                       const std::function<Json()>& send) {
    Json answer = send();
    if (command == "open_by_urn") addin_post(context, "activate_document", Json::object({{"name", "his"}}), 60);
    return answer;
  };
  const Json shown = program.run("schematic", Json::object({{"action", "open"}, {"urn", urn}}));
  program.program()->gates.around = nullptr;
  EXPECT_EQ(shown["data"]["documentName"], Json("Preamp")) << shown;
}

TEST_F(CloudDesigns, AreToldFrom3dModelsWhichHaveNoSchematic) {
  ASSERT_TRUE(run("save_to_cloud", R"({"documentName": "Untitled", "name": "Case"})")["success"].is_true());
  const Json mechanical = run("schematic", R"({"action": "open", "fileName": "Case"})");
  EXPECT_EQ(mechanical["errorCode"], Json("not_an_electronics_design")) << mechanical;
  EXPECT_EQ(mechanical["candidates"].size(), 1u) << mechanical;
}

TEST_F(CloudDesigns, OfOneNameAreAskedAbout) {
  for (const char* folder : {"Old", "New"})
    fusion.control("put_design", Json::object({{"name", "PCB"}, {"folder", folder}}));
  const Json several = run("aps_open", R"({"query": "PCB"})");
  EXPECT_EQ(several["errorCode"], Json("ambiguous_cloud_file")) << several;
  EXPECT_EQ(several["candidates"].size(), 2u) << several;
}

TEST_F(CloudDesigns, AreNotWhatTheDeliveriesOfALibraryAre) {
  // Each delivery makes a file of its own, in one folder.
  Json place = Json::object({{"documentName", "parts"}, {"name", "parts"}});
  for (const char* folder : {"1", "2"}) {
    const std::string library = path_text(fusion.home() / folder / "parts.lbr");
    ASSERT_EQ(write_file(library, "<eagle version=\"9.6.2\"><drawing><layers/><library/></drawing></eagle>"), "");
    program.run("open_design", Json::object({{"filePath", library}}));
    const Json saved = program.run("save_to_cloud", place);
    ASSERT_TRUE(saved["success"].is_true()) << saved;
    place.set("nextVersionOf", saved["data"]["fileId"]);
    close("parts");
  }
  const Json newest = run("aps_open", R"({"query": "p", "wait": true})")["data"];
  EXPECT_EQ(newest["match"]["name"], Json("parts")) << newest;
  EXPECT_FALSE(newest["alsoFound"].empty());
  close("parts");
  const Json deliveries = run("aps_open", R"({"query": "parts"})")["candidates"];
  EXPECT_EQ(deliveries.size(), 2u);
  EXPECT_EQ(deliveries[0]["name"], Json("parts.flbr")) << deliveries;
  const Json first = Json::object({{"urn", deliveries[1]["urn"]}});
  EXPECT_TRUE(program.run("open_cloud_file", first)["success"].is_true());
}

TEST_F(CloudDesigns, ThatDoNotOpenAreToldWithTheDialogInTheWay) {
  fusion.shows_dialog("save_changes");
  fusion.control("fault", *parse_json(R"({"where": "addin", "command": "open_cloud_file", "kind": "error"})"));
  const Json refused = run("open_cloud_file", R"({"fileName": "Preamp"})");
  EXPECT_EQ(refused["blockingDialogs"][0]["category"], Json("save_changes")) << refused;
  EXPECT_TRUE(refused["data"]["postOpenScreenshot"].is_object());
}

}  // namespace
