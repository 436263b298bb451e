// Saving a library to the cloud of a simulated Fusion.

#include "bridge/managed_libraries/publish_library.h"

#include <algorithm>

#include "core/channels/addin_client.h"
#include "tests/bridge/proving/proving_lab.h"
#include "tests/support/fusion_documents.h"

namespace {

// Publishes libraries by calling publish_library_to_cloud directly and compares the reply with
// what the simulated Fusion then reports through get_app_state. Drafts with names like the
// library's are kept open, because a save that picks its document by name could put the user's own
// work in the cloud. The last test needs no Fusion and answers the add-in's commands itself.
class PublishLibrary : public ProvingLab {
 protected:
  Json publish(std::initializer_list<Json::Member> args) const {
    HandlerContext context = program.context();
    return publish_library_to_cloud(Json::object(args), context);
  }
  /// The names of the open documents that have a place in the cloud.
  std::string saved_documents() const {
    std::vector<std::string> names;
    for (const Json& document : run("get_app_state")["data"]["documents"].items())
      if (document["isSaved"].is_true()) names.push_back(document["name"].as_text());
    return join(names, ", ");
  }
};

}  // namespace

TEST_F(PublishLibrary, SavesTheLibraryAndKeepsOlderOnes) {
  const std::string path = library("", "My.Lib.lbr");
  ASSERT_TRUE(run("open_lbr", {{"filePath", path}})["success"].is_true());
  open_changed_document(fusion, "My.Lib final");
  // A blank name falls back to the file's name without its last extension, so the dot in "My.Lib"
  // stays, and an empty folder gives the default one.
  const Json first = publish({{"libraryPath", path}, {"name", "  "}, {"folder", ""}});
  ASSERT_TRUE(first["saved"].is_true()) << first;
  EXPECT_EQ(first["name"], Json("My.Lib"));
  EXPECT_EQ(first["folder"], Json("Zurn Libraries"));
  // The library is still open from open_lbr, so the reply has no "reopened" member.
  EXPECT_TRUE(first["folderCreated"].is_true() && first["savedClean"].is_true() && !first.contains("reopened"))
      << first;
  EXPECT_TRUE(saved_documents().starts_with("My.Lib") && !contains(saved_documents(), "final")) << saved_documents();

  // Trimmed and without regard to case, this is the first name again. The older file is reported
  // by its id and not overwritten, hence the new fileId.
  const Json second = publish({{"libraryPath", path}, {"name", " my.lib "}});
  EXPECT_TRUE(second["reopened"].is_true() && second["savedClean"].is_true()) << second;
  EXPECT_EQ(second["olderSameName"], Json::array({first["fileId"]}));
  EXPECT_NE(second["fileId"], first["fileId"]);
}

TEST_F(PublishLibrary, PublishesTheFileAndNotTheUsersDraftOfThatName) {
  open_changed_document(fusion, "parts");
  const Json reply = publish({{"libraryPath", library("", "elsewhere/parts.LBR")}, {"name", "Custom"}});
  EXPECT_TRUE(reply["reopened"].is_true() && reply["savedClean"].is_true()) << reply;
  const Json documents = run("get_app_state")["data"]["documents"];
  EXPECT_TRUE(documents.items().back()["name"].as_text().starts_with("Custom")) << documents;
  // The one "parts" is the draft; a second would be the library's copy under its file name.
  EXPECT_EQ(std::ranges::count(open_documents(fusion), "parts"), 1) << documents;
}

TEST_F(PublishLibrary, TheUsersDraftNeverStandsInForACopyThatWasClosed) {
  open_changed_document(fusion, "parts");
  Json copy;
  // Closes the copy just before the handler's next get_app_state or activate_document. Its id is
  // known once execute_text_command has answered, so the commands before that pass untouched.
  program.program()->gates.around = [&](HandlerContext& context, const std::string& command, const Json&,
                                        const std::function<Json()>& send) {
    const bool is_next_step = command == "get_app_state" || command == "activate_document";
    if (is_next_step && copy.is_text()) addin_post(context, "close_document", Json::object({{"documentId", copy}}), 60);
    const Json answer = send();
    if (command == "execute_text_command") copy = answer["data"]["openedId"];
    return answer;
  };
  const Json reply = publish({{"libraryPath", library("", "elsewhere/parts.lbr")}});
  // A text in copy proves that a copy was opened at all; without it the refusal would say nothing
  // about a closed one.
  EXPECT_TRUE(copy.is_text() && reply["saved"].is_false()) << reply;
  EXPECT_EQ(saved_documents(), "");
}

TEST_F(PublishLibrary, TellsWhyNothingWasSaved) {
  EXPECT_TRUE(publish({})["success"].is_false());
  const Json gone = publish({{"libraryPath", "no/such.lbr"}});
  EXPECT_TRUE(gone["saved"].is_false() && gone["error"].as_text().starts_with("could not reopen")) << gone;

  fusion.drops_the_connection_on("save_to_cloud");
  const Json dropped = publish({{"libraryPath", library("")}});
  EXPECT_TRUE(dropped["saved"].is_false() && dropped["error"].is_text()) << dropped;
}

TEST(publish_library_to_cloud, PrefersTheProjectMain) {
  const TemporaryProgram program;
  // The library path doesn't exist, but the reply still names the project. "Main" wins although
  // "Alpha" comes first, an empty name is passed over, and an empty list gives null.
  for (const auto& [projects, chosen] : {std::pair(R"([{"name": "Alpha"}, {"name": "Main"}])", Json("Main")),
                                         {R"([{"name": ""}, {"name": "Alpha"}, {"name": "Beta"}])", Json("Alpha")},
                                         {"[]", Json()}}) {
    const Json listed = *parse_json(fill(R"({"success": true, "data": {"hubs": [{"projects": {}}]}})", {projects}));
    HandlerContext context = program.context();
    context.send_addin_commands_with([&](std::string_view, const Json&) { return listed; });
    EXPECT_EQ(publish_library_to_cloud(Json::object({{"libraryPath", "no/such.lbr"}}), context)["project"], chosen);
  }
}
