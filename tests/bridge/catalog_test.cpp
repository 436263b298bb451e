// The catalogue promises, the tables keep: each names what the other has.

#include "bridge/catalog.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <memory>
#include <set>

#include "bridge/standard_verbs.h"
#include "bridge/verbs.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

// Served for other programs of the house, but promised to nobody.
const std::set<std::string> kUnlisted = {"fusion_check_3d_thumbnail", "fusion_prove_library"};

/// They end what the others need, or go on by themselves.
const std::set<std::string> kEnding = {
    "fusion_close_all_documents", "fusion_close_document", "fusion_demo", "fusion_restart_for_addin",
    "fusion_save_to_cloud",       "fusion_signin",         "fusion_stop"};

/// As against a refusal of what was given.
bool asks_for_more(const std::string& error) {
  const std::array words = {"required", "rovide ", "specified", " needs ", "given nothing"};
  return std::ranges::any_of(words, [&](const char* word) { return contains(error, word); });
}

std::set<std::string> served_verbs() {
  std::set<std::string> names;
  for (const Verb& verb : all_verbs()) names.insert("fusion_" + std::string(verb.name));
  return names;
}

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
    for (const auto& [argument, about] : verb["input"].members()) {
      EXPECT_FALSE(help_text(verb, argument).empty()) << argument;
      EXPECT_TRUE(verb["input"].contains(first_name(verb, argument))) << argument << " is another name of nothing";
    }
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

/// The entries' own examples, with a design in front as they name it, and their files in a folder of the test's.
class CatalogExamples : public testing::Test {
 protected:
  CatalogExamples() {
    fusion.signs_in_to_cloud();
    program.run("create_symbol", Json::object({{"libraryPath", library}, {"name", "R"}, {"pins", "1,A,left,0"}}));
    program.run("schematic", Json::object({{"action", "create"}, {"name", "Preamp"}}));
    const Json shown = program.run("show_2d_board", Json::object({{"documentName", "Preamp"}, {"make", true}}));
    EXPECT_TRUE(shown["success"].is_true()) << shown;
  }

  Json example(const VerbSpec& verb) const {
    const std::string here = path_text(folder.path()) + "/";
    Json args = *parse_json(replace_all(json_text(verb["example"]["args"]), "C:/", here));
    args.for_each_value([&](Json& value) {
      if (value.as_text().ends_with(".lbr")) value = library;
    });
    return args;
  }

  const Simulator fusion{Simulator::Fusion::running, 100};
  const TemporaryProgram program{fusion};
  const TemporaryFolder folder;
  const Json library = path_text(folder.path() / "parts.lbr");
  const Catalog catalog;
};

TEST_F(CatalogExamples, MarkOnlyWhatAVerbRefusesToDoWithout) {
  for (const VerbSpec& verb : catalog.verbs) {
    const std::string& name = verb["name"].as_text();
    for (const auto& [argument, about] : verb["input"].members()) {
      if (!help_text(verb, argument).ends_with("(required)") || argument == "expectDocument") continue;
      Json args = example(verb);
      ASSERT_TRUE(args.erase(argument)) << name << ": the example lacks " << argument;
      const Json reply = program.run(name, args);
      EXPECT_TRUE(reply["success"].is_false()) << name << " does without " << argument;
      const std::string code = reply["errorCode"].as_text();
      if (code == "no_3d_design" || code == "no_library" || code == "no_such_net") continue;  // there is none here
      EXPECT_TRUE(contains(reply["error"].as_text() + reply["_hint"].as_text(), argument))
          << name << " without " << argument << ": " << reply["error"];
    }
  }
}

TEST_F(CatalogExamples, MarkAllThatAVerbRefusesToDoWithout) {
  // A refusal for a missing argument comes with the first step at the latest.
  const auto steps = std::make_shared<std::atomic<int>>(0);  // runs in the background count them, too
  program.program()->gates.before = [steps](HandlerContext&, const std::string&, const Json&) {
    return (*steps)-- > 0 ? std::nullopt : std::optional(failure("enough", "The test has seen enough."));
  };
  for (const VerbSpec& verb : catalog.verbs) {
    const std::string& name = verb["name"].as_text();
    if (kEnding.contains(name)) continue;
    const Json all = example(verb);
    Json marked = all;
    for (const auto& [argument, value] : all.members())
      if (!contains(help_text(verb, argument), "required")) marked.erase(argument);
    if (marked.size() == all.size()) continue;
    *steps = verb["longRunning"].is_true() ? 0 : 1;
    const std::string error = program.run(name, marked)["error"].as_text();
    const auto is_marked = [&](const auto& argument) {
      const std::string& name = argument.first;
      return contains(help_text(verb, name), "required") && !marked.contains(name) && contains(error, name);
    };
    EXPECT_TRUE(!asks_for_more(error) || std::ranges::any_of(verb["input"].members(), is_marked))
        << name << ": " << error;
  }
}

TEST(catalog, SaysWhereAVerbRefusesWithoutTheDocumentsName) {
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  ASSERT_TRUE(program.run("schematic", Json::object({{"action", "create"}}))["success"].is_true());
  EXPECT_EQ(program.run("read_board")["errorCode"], Json("wrong_document"));
  const Catalog catalog;
  for (const VerbSpec& verb : catalog.verbs) {
    const std::string said = help_text(verb, "expectDocument");
    if (said.empty() || contains(said, "required") || contains(said, "in front without it")) continue;
    EXPECT_NE(program.run(verb["name"].as_text())["errorCode"], Json("wrong_document")) << verb["name"];
  }
}

}  // namespace
