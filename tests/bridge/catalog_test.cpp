// The catalogue promises, the tables keep: each names what the other has.

#include "bridge/catalog.h"

#include <gtest/gtest.h>

#include <set>

#include "bridge/standard_verbs.h"
#include "bridge/verbs.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

// Served for other programs of the house, but promised to nobody.
const std::set<std::string> kUnlisted = {"fusion_check_3d_thumbnail", "fusion_prove_library"};

std::set<std::string> served_verbs() {
  std::set<std::string> names;
  for (const Verb& verb : all_verbs()) names.insert("fusion_" + std::string(verb.name));
  return names;
}

}  // namespace

TEST(catalog, ListsEveryVerbAndNoOther) {
  const Catalog catalog;
  const std::set<std::string> served = served_verbs();
  for (const std::string& name : served)
    if (!kUnlisted.contains(name)) EXPECT_TRUE(catalog.find(name)) << name << " is missing in the catalogue";
  std::set<std::string> listed;
  for (const VerbSpec& verb : catalog.verbs) {
    const std::string& name = verb["name"].as_text();
    EXPECT_TRUE(listed.insert(name).second) << name << " stands there twice";
    EXPECT_TRUE(served.contains(resolve_verb(name, verb["example"]["args"]).name)) << name << " is served by nobody";
    if (const auto target = verb_alias(name))
      EXPECT_TRUE(verb["summary"].as_text().find(*target) != std::string::npos) << name;
  }
}

TEST(catalog, DescribesEveryVerbInFull) {
  const Catalog catalog;
  EXPECT_EQ(catalog.contract, "velquin verb catalog");
  for (const VerbSpec& verb : catalog.verbs) {
    SCOPED_TRACE(verb["name"].as_text());
    EXPECT_FALSE(verb["summary"].as_text().empty());
    EXPECT_TRUE(verb["input"].is_object());
    EXPECT_TRUE(verb["output"].is_text());
    EXPECT_EQ(verb["example"]["command"], verb["name"]);
    EXPECT_TRUE(verb["longRunning"].is_bool());
    EXPECT_GT(verb["timeoutSeconds"].as_int(), 0);
    if (verb["statusVerb"].is_text()) EXPECT_TRUE(catalog.find(verb["statusVerb"].as_text())) << "no such status verb";
    for (const auto& [argument, value] : verb["example"]["args"].members())
      EXPECT_TRUE(verb["input"].contains(argument)) << argument << " is in the example only";
  }
}

TEST(fusion_describe, TakesNoExampleForAPicture) {
  const Json all = TemporaryProgram().run("describe");
  EXPECT_FALSE(all["verbs"].empty());
  EXPECT_FALSE(all.contains("screenshots") || all.contains("fullPath"));
}

TEST(catalog, MarksWhatAVerbRefusesToDoWithout) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const TemporaryFolder folder;
  const Json library = path_text(folder.path() / "parts.lbr");
  program.run("create_symbol", Json::object({{"libraryPath", library}, {"name", "R"}, {"pins", "1,A,left,0"}}));
  program.run("schematic", Json::object({{"action", "create"}, {"name", "Preamp"}}));  // as in the examples
  ASSERT_TRUE(program.run("show_2d_board", Json::object({{"documentName", "Preamp"}}))["success"].is_true());

  const Catalog catalog;
  for (const VerbSpec& verb : catalog.verbs) {
    const std::string& name = verb["name"].as_text();
    Json example = verb["example"]["args"];
    example.for_each_value([&](Json& value) {
      if (value.as_text().ends_with(".lbr")) value = library;
    });
    for (const auto& [argument, said] : verb["input"].members()) {
      if (!said.as_text().ends_with("(required)") || argument == "expectDocument") continue;
      Json args = example;
      ASSERT_TRUE(args.erase(argument)) << name << ": the example lacks " << argument;
      const Json reply = program.run(name, args);
      EXPECT_TRUE(reply["success"].is_false()) << name << " does without " << argument;
      EXPECT_TRUE(contains(reply["error"].as_text() + reply["_hint"].as_text(), argument))
          << name << " without " << argument << ": " << reply["error"];
    }
  }
}

TEST(catalog, SaysWhereAVerbRefusesWithoutTheDocumentsName) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  ASSERT_TRUE(program.run("schematic", Json::object({{"action", "create"}}))["success"].is_true());
  EXPECT_EQ(program.run("read_board")["errorCode"], Json("wrong_document"));
  const Catalog catalog;
  for (const VerbSpec& verb : catalog.verbs) {
    const std::string& said = verb["input"]["expectDocument"].as_text();
    if (said.empty() || contains(said, "required") || contains(said, "in front without it")) continue;
    EXPECT_NE(program.run(verb["name"].as_text())["errorCode"], Json("wrong_document")) << verb["name"];
  }
}
