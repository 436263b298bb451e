// What an answer says of a folder, a file or a version in the cloud can be posted to every verb that takes one, and
// means the same there.

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <set>

#include "bridge/catalog.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace fs = std::filesystem;

namespace {

const Json kProject = "Admin Project", kFolder = "Boards/2026";

/// How a verb is posted, and what in its answer tells the thing that it took.
struct Taking {
  const char* verb;
  Json args;
  std::function<Json(const Json& reply)> taken;
};

/// A design "amp" in Boards/2026, in two versions. Others of that name lie in Old and in 2026, and another project has
/// the same folders.
class CloudWords : public testing::Test {
 protected:
  void SetUp() override {
    desktop.signs_in_to_cloud();
    for (const char* folder : {"Old", "2026"})
      desktop.control("put_design", Json::object({{"name", "amp"}, {"folder", folder}}));
    fs::create_directories(desktop.home() / "cloud/Alex Sample/Audio/Boards/2026");
    run("schematic", {{"action", "create"}, {"name", "amp"}});
    const Json place = Json::object({{"documentName", "amp"}, {"projectName", kProject}, {"folderPath", kFolder}});
    first = program.run("save_to_cloud", place)["data"];
    second = program.run("save_to_cloud", place)["data"];
    ASSERT_EQ(second["versionNumber"], Json(2)) << second;
  }

  Json run(std::string_view verb, std::initializer_list<Json::Member> args) const {
    return program.run(verb, Json::object(args));
  }

  /// All verbs that take one of these, under the name that they prefer.
  static std::set<std::string> verbs_with(std::initializer_list<const char*> arguments) {
    std::set<std::string> verbs;
    for (const VerbSpec& verb : Catalog().verbs)
      for (const char* argument : arguments)
        if (verb["input"].contains(argument)) verbs.insert(verb["name"].as_text().substr(std::size("fusion_") - 1));
    return verbs;
  }

  static void expect_all_are_tried(std::set<std::string> verbs, const std::vector<Taking>& tried,
                                   std::initializer_list<const char*> elsewhere) {
    for (const Taking& one : tried) verbs.erase(one.verb);
    for (const char* verb : elsewhere) verbs.erase(verb);
    EXPECT_EQ(verbs, std::set<std::string>());
  }

  std::size_t count_folders() const {
    const fs::recursive_directory_iterator all(desktop.home() / "cloud");
    return std::ranges::count_if(all, [](const fs::directory_entry& entry) {
      return entry.is_directory() && !fs::exists(entry.path() / "item.json");
    });
  }

  const Simulator desktop;
  const TemporaryProgram program{desktop};
  Json first, second;  // what was answered when amp was saved
};

}  // namespace

TEST_F(CloudWords, ForAFolderAreTakenByAllVerbs) {
  const Json project_id = run("list_cloud_projects", {})["data"]["projects"][0]["id"];
  const Json in_boards = run("aps_browse", {{"projectId", kProject}, {"folderId", "Boards"}});
  const Json folder_id = in_boards["data"]["items"][0]["id"];
  const Json path = run("document_info", {})["path"];
  EXPECT_EQ(path, Json("Admin Project/Boards/2026/amp.fsch"));
  const std::vector<Json> words = {
      Json::object({{"project", second["project"]}, {"folder", second["folder"]}}),
      Json::object({{"projectName", kProject},
                    {"folderPath", run("list_cloud_files", {{"folderPath", "Boards"}})["data"]["folders"][0]}}),
      Json::object({{"projectId", project_id},
                    {"folder", run("walk_cloud_tree", {{"folder", "Boards"}})["data"]["files"][0]["folder"]}}),
      Json::object({{"project", kProject}, {"folderPath", "Admin Project/Boards/2026"}}),
      Json::object({{"projectId", project_id}, {"folderId", folder_id}}),
      run("create_cloud_folder", {{"folderName", kFolder}})["data"],  // its id, and the path beside it
      in_boards["data"]["items"][0],
  };

  const auto told_folder = [](const Json& reply) { return reply["data"]["folder"]; };
  const auto folder_of_files = [](const Json& reply) { return reply["data"]["files"][0]["folder"]; };
  const auto in_front = [this](const Json&) {
    const std::string now = run("document_info", {})["path"].as_text();
    return Json(now == "Admin Project/Boards/2026/amp.fsch" ? kFolder : Json(now));
  };
  const auto by_id = [&](const Json& reply) { return reply["data"]["folderId"] == folder_id ? kFolder : reply; };
  const std::string file = path_text(desktop.home() / "note.txt");
  ASSERT_EQ(write_file(file, "x"), "");
  const std::vector<Taking> verbs = {
      {"list_cloud_files", {}, told_folder},
      {"walk_cloud_tree", {}, folder_of_files},
      {"create_cloud_folder", {}, told_folder},
      {"save_to_cloud", Json::object({{"documentName", "other"}}), told_folder},
      {"open_cloud_file", Json::object({{"fileName", "amp"}}), in_front},
      {"open_design", Json::object({{"fileName", "amp"}}), in_front},
      {"schematic", Json::object({{"action", "open"}, {"fileName", "amp"}}), in_front},
      {"aps_browse", {}, by_id},
      {"aps_upload", Json::object({{"localPath", file}}), by_id},
      {"aps_create_folder", Json::object({{"name", "new"}}), [](const Json&) { return kFolder; }},
  };
  expect_all_are_tried(verbs_with({"folderPath", "folderId"}), verbs,
                       {"make_3d_package", "build_library_3d", "open_document"});

  run("schematic", {{"action", "create"}, {"name", "other"}});
  const std::size_t folders = count_folders();
  int number = 0;
  for (const Json& word : words)
    for (const Taking& one : verbs) {
      SCOPED_TRACE(fill("{} {}", {one.verb, json_text(word)}));
      Json args = Json(word).merge(one.args.is_null() ? Json::object() : one.args);
      const std::string verb = one.verb;
      if (verb == "aps_upload") args.set("fileName", fill("note {}.txt", {std::to_string(++number)}));
      if (verb == "aps_create_folder") args.set("name", fill("new {}", {std::to_string(++number)}));
      const Json reply = program.run(verb, args);
      const bool needs_a_path = !word.contains("folder") && !word.contains("folderPath") && !verb.starts_with("aps_");
      if (needs_a_path)
        EXPECT_TRUE(reply["success"].is_false()) << reply;
      else
        EXPECT_EQ(one.taken(reply), kFolder) << reply;
    }
  EXPECT_EQ(count_folders() - folders, words.size()) << "those of aps_create_folder";
}

TEST_F(CloudWords, ForAHubAndAProjectAreTakenAsTheyAreListed) {
  const Json hub = run("aps_browse", {})["data"]["hubs"][0], project = hub["projects"][0];
  const Json listed = run("list_cloud_projects", {})["data"]["hubs"][0];
  for (const Json& word : {hub, Json::object({{"hubId", hub}}), Json::object({{"hub", listed["name"]}}),
                           Json::object({{"id", listed["id"]}})})
    EXPECT_EQ(program.run("aps_browse", word)["data"]["hubs"], Json::array({hub})) << word;
  for (const Json& word : {project, Json::object({{"project", project}}), Json::object({{"folder", kProject}}),
                           Json::object({{"projectName", kProject}})})
    EXPECT_EQ(program.run("aps_browse", word)["data"]["projectId"], project["id"]) << word;
}

TEST_F(CloudWords, ForAPlaceSaveADesignThereOrNowhere) {
  const Json project_id = run("list_cloud_projects", {})["data"]["projects"][0]["id"];
  const std::pair<Json, Json> cases[] = {
      {Json::object({{"name", "amp 2"}}), kFolder},
      {Json::object({{"name", "amp 3"}, {"folder", second}}), kFolder},
      {Json::object({{"name", "amp 4"}, {"project", kProject}, {"folder", ""}}), ""},
      {Json::object({{"name", "amp 4.sch"}}), ""},
      {Json::object({{"name", "amp 5"}, {"projectName", Json::object({{"colour", "red"}})}}), "bad_args"},
      {Json::object({{"name", "amp 5"}, {"folder", project_id}}), "bad_args"},
      {Json::object({{"name", second["fileId"]}}), "bad_args"},
      {Json::object({{"id", "amp"}}), "bad_args"},  // it may be that of the document
      {Json::object({{"name", "amp"}, {"folder", kFolder}}), "name_taken"},
      {Json::object({{"nextVersionOf", second}}), kFolder},
  };
  for (const auto& [args, outcome] : cases) {
    const Json reply = program.run("save_to_cloud", args);
    EXPECT_EQ(reply["success"].is_true() ? reply["data"]["folder"] : reply["errorCode"], outcome) << args << reply;
  }
}

TEST_F(CloudWords, ForAFileAndItsVersionsAreTakenByAllVerbs) {
  const Json found = run("aps_search", {{"query", "amp"}})["data"]["results"];
  const Json version_1 = first["versionId"], file = second["fileId"];
  const std::string path = "Admin Project/Boards/2026/amp.fsch";
  const auto in_front = [&](const Json& reply) {
    const std::string now = run("document_info", {})["path"].as_text();
    return now == path ? file : reply;
  };
  const auto told_file = [](const Json& reply) { return reply["data"]["itemUrn"]; };
  const auto version = [](const Json& reply) { return reply["data"]["version"]; };
  const Json save_here = Json::object({{"saveDir", path_text(desktop.home())}});
  const std::vector<Taking> verbs = {
      {"open_by_urn", {}, in_front},
      {"open_cloud_file", {}, in_front},
      {"open_design", {}, in_front},
      {"schematic", Json::object({{"action", "open"}}), in_front},
      {"show_project", {}, in_front},
      {"aps_open", {}, in_front},
      {"aps_file_info", {}, told_file},
      {"aps_versions", {}, told_file},
      {"aps_download", save_here,
       [&](const Json& reply) { return version(reply) == second["versionId"] ? file : reply; }},
  };
  expect_all_are_tried(verbs_with({"urn", "fileId"}), verbs, {"open_document"});

  const Json other = run("walk_cloud_tree", {{"folder", "Old"}})["data"]["files"][0]["id"];
  const std::vector<Json> words = {
      Json::object({{"fileId", file}}),
      Json::object({{"versionId", second["versionId"]}}),
      Json::object({{"id", run("walk_cloud_tree", {{"folder", "Boards/2026"}})["data"]["files"][0]["id"]}}),
      Json::object({{"itemUrn", run("aps_versions", {{"query", path}})["data"]["itemUrn"]}}),
  };
  for (const Json& word : words)
    for (const Taking& one : verbs) {
      SCOPED_TRACE(fill("{} {}", {one.verb, json_text(word)}));
      run("open_by_urn", {{"urn", other}});
      Json args = Json(word).merge(one.args.is_null() ? Json::object() : one.args);
      if (std::string_view(one.verb).starts_with("aps_")) args.set("project", kProject);
      EXPECT_EQ(one.taken(program.run(one.verb, args)), file);
    }

  for (const char* name : {"open_cloud_file", "open_design"}) {
    run("open_by_urn", {{"urn", other}});
    EXPECT_EQ(in_front(run(name, {{"fileName", path}})), file) << name;
    EXPECT_EQ(run("open_cloud_file", {{"fileName", "amp"}})["candidates"].size(), 3u) << "a name that three have";
  }
  const Json listed = run("list_cloud_files", {{"folderPath", kFolder}})["data"]["files"][0];
  for (const Json& word : {listed, Json::object({{"name", path}}), Json::object({{"path", path}})})
    EXPECT_EQ(told_file(program.run("aps_file_info", word)), file) << word;
  const Json versions = run("aps_versions", {{"query", path}})["data"]["versions"];
  const std::vector<Json> words_for_version_1 = {
      versions[1],
      Json::object({{"urn", versions[1]}}),
      Json::object({{"urn", version_1}, {"project", kProject}}),
      Json::object({{"fileId", file}, {"versionId", version_1}, {"project", kProject}}),
      Json::object({{"fileId", file}, {"versionNumber", first["versionNumber"]}, {"project", kProject}}),
      Json::object({{"query", "amp"}, {"urn", version_1}}),
      Json::object({{"query", path}, {"version", 1}}),
  };
  for (const Json& word : words_for_version_1)
    EXPECT_EQ(version(program.run("aps_download", Json(word).merge(save_here))), version_1) << word;
  const std::pair<const char*, Json> opening[] = {
      {"open_by_urn", Json::object({{"urn", version_1}})},
      {"open_by_urn", Json::object({{"fileId", file}, {"versionNumber", 1}})},
      {"open_cloud_file", Json::object({{"name", path}, {"versionNumber", 1}})},
      {"open_cloud_file", Json::object({{"name", path}, {"version", 1}, {"wait", false}})},
      {"open_cloud_file", first},
      {"open_design", Json::object({{"name", path}, {"versionNumber", 1}})},
  };
  for (const auto& [verb, args] : opening) {
    const Json newest = program.run(verb, args);
    EXPECT_TRUE(contains(newest["warnings"][0].as_text(), "version 2, its newest")) << verb << args << newest;
  }
  const Json newest = run("open_cloud_file", {{"name", path}, {"versionNumber", 2}});
  EXPECT_TRUE(newest["success"].is_true() && !contains(json_text(newest["warnings"]), "version")) << newest;
}
