// Files go to the simulated cloud, are found there and come back.

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/cloud/account.h"
#include "core/cloud/hubs.h"
#include "core/cloud/usage.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace fs = std::filesystem;

namespace {

class CloudFiles : public testing::Test {
 protected:
  void SetUp() override {
    desktop.signs_in_to_cloud();
    project_id = data("aps_browse", Json::object())["hubs"][0]["projects"][0]["id"].as_text();
    root_id = data("aps_browse", Json::object({{"projectId", project_id}}))["items"][0]["id"].as_text();
  }

  /// The answer's data, or the whole answer when the verb failed.
  Json data(std::string_view verb, const Json& args) const {
    const Json answer = program.run(verb, args);
    EXPECT_TRUE(answer["success"].is_true()) << verb << ": " << answer;
    return answer["data"];
  }

  /// Uploads a text file; its folder's id.
  void upload(const std::string& name, const std::string& folder_id, std::string_view text) const {
    const fs::path file = folder.write("local.step", text);
    data("aps_upload",
         Json::object(
             {{"projectId", project_id}, {"folderId", folder_id}, {"localPath", path_text(file)}, {"fileName", name}}));
  }

  /// The answer to a download of what that name means.
  Json saved(const char* query) const {
    return program.run("aps_download", Json::object({{"query", query}, {"saveDir", path_text(folder.path() / "got")}}));
  }

  std::string make_folder(const std::string& name) const {
    const Json args = Json::object({{"projectId", project_id}, {"parentFolderId", root_id}, {"name", name}});
    return data("aps_create_folder", args)["folderId"].as_text();
  }

  const Simulator desktop{Simulator::Fusion::closed};
  const TemporaryProgram program{desktop};
  const TemporaryFolder folder;
  std::string project_id, root_id;
};

}  // namespace

TEST_F(CloudFiles, GoUpIntoFoldersAndAreFound) {
  const std::string parts = make_folder("parts");
  upload("QFN 16 body.step", parts, "first");
  upload("list.txt", root_id, "x");  // the top folder's contents and the index both tell of it

  const Json again = program.run(
      "aps_create_folder", Json::object({{"projectId", project_id}, {"parentFolderId", root_id}, {"name", "parts"}}));
  EXPECT_EQ(again["data"]["httpStatus"], Json(409)) << again;
  const Json listed = data("aps_browse", Json::object({{"projectId", project_id}, {"folderId", parts}}));
  EXPECT_EQ(listed["items"][0]["name"], Json("QFN 16 body.step"));

  const Json found = data("aps_search", Json::object({{"query", " qfn 16 "}}));
  EXPECT_EQ(found["count"], Json(1)) << found;
  EXPECT_EQ(found["scanned"], Json::object({{"hubs", 1}, {"projects", 1}, {"folders", 1}}));
  EXPECT_EQ(data("aps_recent", Json::object())["results"].size(), 2);
}

TEST_F(CloudFiles, ComeDownWithTheirHistoryAndReplaceNothing) {
  upload("QFN 16 body.step", root_id, "first");
  const Json query = Json::object({{"query", "qfn 16"}});
  const Json versions = data("aps_versions", query);
  EXPECT_EQ(versions["versionCount"], Json(1)) << versions;
  EXPECT_EQ(data("aps_file_info", query)["tip"]["storageSize"], Json(5));

  Json download = Json::object({{"query", "qfn 16"}, {"saveDir", path_text(folder.path() / "new")}});
  const Json saved = data("aps_download", download);
  EXPECT_EQ(saved["path"], Json(path_text(folder.path() / "new" / "QFN 16 body.step")));
  EXPECT_EQ(read_file(saved["path"].as_text()).text, "first");
  ASSERT_EQ(write_file(saved["path"].as_text(), "edited since"), "");
  EXPECT_EQ(read_file(data("aps_download", download)["backup"].as_text()).text, "edited since");
  download.set("fileName", "../out.step");
  EXPECT_EQ(data("aps_download", download)["name"], Json(".._out.step")) << "it stays in its folder";

  for (const Json& request : desktop.control("asked", Json::object({{"where", "cloud"}}))["asked"].items()) {
    const bool goes_to_storage = request["command"].as_text().starts_with("/storage/");
    EXPECT_NE(request["hasToken"].is_true(), goes_to_storage) << request;
  }
}

TEST_F(CloudFiles, AreMeantByTheirWholeNamesFirst) {
  for (const char* name : {"cover.step", "old cover.step", "cover plate.step"}) upload(name, root_id, name);
  for (const char* query : {"cover.step", "Cover"})
    EXPECT_EQ(saved(query)["data"]["name"], Json("cover.step")) << query;
  EXPECT_EQ(saved("plate")["data"]["name"], Json("cover plate.step"));
  const Json newest = saved("cove")["data"];
  EXPECT_EQ(newest["name"], Json("cover plate.step")) << "none is called so";
  EXPECT_EQ(newest["alsoFound"].size(), 2) << newest;

  upload("lid.step", make_folder("old"), "old");
  upload("lid.step", make_folder("new"), "new");
  const Json lids = saved("lid");
  EXPECT_EQ(lids["candidates"][0]["folder"], Json("new")) << lids;
  EXPECT_EQ(lids["candidates"][1]["folder"], Json("old"));
  upload("LID.step", root_id, "capitals");
  EXPECT_EQ(saved("LID")["data"]["name"], Json("LID.step")) << "only one is written so";
}

TEST_F(CloudFiles, OfOneDesignCountAsOne) {
  upload("amp.fsch", root_id, "schematic");
  upload("amp.fbrd", root_id, "board");
  upload("amp.step", root_id, "model");
  const Json design = saved("amp");
  EXPECT_EQ(design["data"]["name"], Json("amp.fbrd")) << "the file that was saved last";
  EXPECT_TRUE(contains(design["_hint"].as_text(), "amp.fsch")) << design;
  EXPECT_EQ(saved("amp.fsch")["data"]["name"], Json("amp.fsch"));
  EXPECT_EQ(saved("amp.flbr")["error"], Json("No cloud file matching 'amp.flbr'."));
}

TEST_F(CloudFiles, OfALargeHubAreFoundWithinTheMonthsRequests) {
  constexpr int kProjects = 40;
  upload("amp.step", root_id, "1");
  for (int i = 1; i < kProjects; ++i)
    fs::create_directories(desktop.home() / "cloud" / "Alex Sample" / fill("Project {}", {std::to_string(i)}));
  const fs::path folder_of_account = aps_dir(program.context());
  const auto calls = [&] { return aps_usage_calls(folder_of_account).calls; };
  const auto leaves = [&](std::int64_t left) {
    const Json used =
        Json::object({{"month", aps_usage_calls(folder_of_account).month}, {"calls", kMonthlyCap - left}});
    ASSERT_EQ(aps_write_json(folder_of_account, "usage.json", used), "");
  };
  EXPECT_EQ(data("aps_search", Json::object({{"query", "amp"}}))["count"], Json(1));
  EXPECT_EQ(data("aps_recent", Json::object())["scanned"]["projects"], Json(kProjects));

  // Two requests for each project fit, and no more for shortened queries.
  const Json query = Json::object({{"query", "amp board rev"}});
  leaves(50 * (2 * kProjects + 10));
  const auto before = calls();
  const Json limited = data("aps_search", query);
  EXPECT_TRUE(contains(limited["completeness"].as_text(), "pass projectId")) << limited;
  EXPECT_LT(calls() - before, 2 * kProjects + 10);

  leaves(50 * kProjects);
  const Json which = program.run("aps_search", query);
  EXPECT_EQ(which["errorCode"], Json("ambiguous_cloud_project")) << which;
  EXPECT_EQ(which["candidates"].size(), kProjects);
  const Json here = Json::object({{"query", "amp board rev"}, {"projectId", project_id}});
  EXPECT_EQ(data("aps_search", here)["fallback"]["relatedFolders"].size(), 1) << "one project takes what it needs";
}

TEST_F(CloudFiles, AreLookedForInFoldersWhenTheIndexKnowsNothing) {
  const std::string amps = make_folder("amps");
  upload("amp board rev1.step", amps, "1");
  upload("amp board rev2.step", amps, "2");
  const Json newest = data("aps_search", Json::object({{"query", "amp board"}, {"limit", 1}}));
  EXPECT_EQ(newest["count"], Json(2)) << newest;
  EXPECT_EQ(newest["results"][0]["name"], Json("amp board rev2.step"));

  const Json unknown = Json::object({{"cloud_not_indexed", Json::array({"amp board rev2.step"})}});
  desktop.control("settings", unknown);

  const Json answer = program.run("aps_search", Json::object({{"query", "Amp board REV2"}}));
  EXPECT_EQ(answer["data"]["count"], Json(0)) << answer;
  const Json& fallback = answer["data"]["fallback"];
  EXPECT_EQ(fallback["relatedFolders"].size(), 1) << fallback;
  EXPECT_EQ(fallback["results"].size(), 1) << fallback;
  EXPECT_EQ(fallback["results"][0]["name"], Json("amp board rev2.step"));
  EXPECT_EQ(fallback["results"][0]["folderId"], Json(amps));

  // One word has no shorter form: only the project's own folders are left to look into.
  const Json one_word = Json::object({{"query", "rev2"}, {"projectId", project_id}});
  EXPECT_EQ(data("aps_search", one_word)["fallback"]["count"], Json(1));

  const Json absent = program.run("aps_download", Json::object({{"query", "rev3"}}));
  EXPECT_EQ(absent["error"], Json("No cloud file matching 'rev3'."));
  EXPECT_EQ(program.run("aps_search", Json::object({{"query", "  "}}))["error"], Json("Missing query."));
}

TEST_F(CloudFiles, AreNotCalledAbsentWhenTheyCouldNotBeListed) {
  upload("amp.step", root_id, "1");
  const Json root = Json::object({{"projectId", project_id}, {"folderId", root_id}});
  EXPECT_EQ(program.run("aps_browse", root)["output"], Json("1 item(s)"));
  EXPECT_TRUE(program.run("aps_browse", Json::object({{"projectId", "a.none"}}))["success"].is_false());

  const auto fails = [&](const char* listing, const char* kind) {
    const std::string path = fill("/data/v1/projects/{}/folders/{}/{}", {project_id, root_id, listing});
    desktop.control("fault", Json::object({{"where", "cloud"}, {"command", path}, {"kind", kind}}));
  };
  const auto run = [&](const std::string& verb) {
    return program.run(verb, verb == "aps_recent" ? Json() : Json::object({{"query", "amp"}}));
  };
  fails("search", "status_500");
  for (const char* verb : {"aps_search", "aps_recent"}) {
    const Json partly = run(verb);
    EXPECT_EQ(partly["data"]["count"], Json(1)) << partly;
    EXPECT_EQ(partly["data"]["scanned"]["failedListings"], Json(1));
    EXPECT_TRUE(contains(partly["output"].as_text(), "1 listing(s) failed"));
  }
  fails("contents", "garbage");  // a proxy's own page, for which it answers 200
  EXPECT_TRUE(program.run("aps_browse", root)["success"].is_false());
  for (const char* verb : {"aps_search", "aps_recent", "aps_download"}) {
    const Json nothing = run(verb);
    EXPECT_EQ(nothing["errorCode"], Json("aps_listing_failed")) << nothing;
    EXPECT_EQ(nothing["data"]["scanned"]["failedListings"], Json(2));
  }
}

TEST_F(CloudFiles, AreSortedBeforeTheListIsCut) {
  constexpr int kFiles = 210;  // more than any list answers, on pages of 20
  const fs::path project = desktop.home() / "cloud" / "Alex Sample" / "Admin Project";
  for (int i = 0; i < kFiles; ++i) {
    const std::string name = fill("part {}", {std::to_string(1000 + i)});
    const Json version = Json::object({{"at", 1'700'000'000 + i}, {"description", ""}});
    const Json record = Json::object({{"id", fill("urn:adsk.wipprod:dm.lineage:{}", {std::to_string(i)})},
                                      {"name", name},
                                      {"extension", "step"},
                                      {"versions", Json::array({version})}});
    EXPECT_EQ(write_file(project / (name + ".step") / "item.json", json_text(record)), "");
    EXPECT_EQ(write_file(project / (name + ".step") / "1", "x"), "");
  }
  const Json newest("part 1209.step");
  const Json recent = data("aps_recent", Json::object());
  EXPECT_EQ(recent["results"][0]["name"], newest);
  EXPECT_EQ(recent["results"].size(), 200);
  const Json found = data("aps_search", Json::object({{"query", "part"}, {"limit", 1}}));
  EXPECT_EQ(found["results"][0]["name"], newest);
  EXPECT_EQ(found["count"], Json(kFiles));
  const Json folder = data("aps_browse", Json::object({{"projectId", project_id}, {"folderId", root_id}}));
  EXPECT_EQ(folder["items"].size(), kFiles);
  EXPECT_FALSE(folder.contains("more"));
}

TEST_F(CloudFiles, KeepTheRegionOfTheirHub) {
  const Json version = Json::object({{"projectId", project_id}, {"urn", "urn:adsk.wipemea:fs.file:vf.Ab?version=4"}});
  EXPECT_EQ(program.run("aps_versions", version)["data"]["itemUrn"], Json("urn:adsk.wipemea:dm.lineage:Ab"));
  EXPECT_EQ(aps_first_version_id("urn:adsk.wipemea:dm.lineage:Ab"), "urn:adsk.wipemea:fs.file:vf.Ab?version=1");
  EXPECT_FALSE(aps_first_version_id("urn:adsk.wipemea:fs.folder:co.Ab"));
}

TEST_F(CloudFiles, StayOutOfAGuardedRoot) {
  program.program()->addresses.cloud.guarded_root_folder = "urn:shared";
  const Json answer = program.run(
      "aps_upload",
      Json::object({{"projectId", project_id}, {"folderId", "urn:shared"}, {"localPath", "/no/such/file"}}));
  EXPECT_EQ(answer["errorCode"], Json("refused_root_upload")) << answer;
}
