/*
 * Checks which arguments a verb accepts, under which names, and what becomes of the rest: they are
 * either set aside and reported or the call is refused. A table of cases runs against one made-up
 * verb, then the real catalogue is checked verb by verb, and last come whole calls through a
 * temporary program. The refusals guard against a call that changes something although its sender
 * asked for a dry run or meant another document.
 */
#include "bridge/accepted_args.h"

#include <gtest/gtest.h>

#include "core/base/arguments.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

// The made-up verb has one sample of each kind of entry: flags, plain values, a map of names to
// values, and second names marked "sameAs". "side" also carries "whichWins", and the cases show
// the effect: side "top" beside layer "F.Cu" is set aside, though this call doesn't only read.
const VerbSpec kEntry = *parse_json(R"({"name": "fusion_draw", "input": {
  "expectDocument": "the board", "documentId": {"sameAs": "expectDocument"}, "dryRun": {"flag": "true only plans"},
  "fit": {"flag": "true shows all"}, "net": "a net", "signal": {"sameAs": "net"}, "layer": "a layer",
  "side": {"sameAs": "layer", "whichWins": true}, "width": "in mm",
  "params": "{name: value}"}})");

// `ignored` is the JSON text of the names set aside, and `reads` is handed on as the last argument
// of accepted_args.
struct Case {
  const char* args;
  const char* accepted;  // or the beginning of the refusal
  const char* ignored = "[]";
  bool reads = false;
};

// The same slip can end in two ways, depending on what else was given. "widht" alone is refused
// with a hint at width, but beside a proper width it is only set aside. Likewise "apply": false is
// refused as a wish for a dry run, while "apply": true is set aside. Two names with different
// values are refused, unless `reads` is true: then signal "OUT" yields to net "IN", in whichever
// order they come.
const Case kCases[] = {
    {R"({"net": "GND", "width": null})", R"({"net":"GND"})"},
    {R"({"dryRun": "true"})", R"({"dryRun":true})"},
    {R"({"dryRun": "yes"})", "dryRun must be true or false, not \"yes\""},
    {R"({"fit": "no", "net": "GND"})", R"({"net":"GND"})", R"(["fit"])"},
    {R"({"documentId": 7})", R"({"expectDocument":"7"})"},
    {R"({"expectDocument": {"documentId": "7f", "name": "amp"}})", R"({"expectDocument":"7f"})"},
    {R"({"documentId": "amp", "expectDocument": "amp"})", R"({"expectDocument":"amp"})"},
    {R"({"documentId": "", "expectDocument": "amp"})", R"({"expectDocument":"amp"})"},
    {R"({"documentId": 5, "expectDocument": "amp"})", R"({"expectDocument":"amp"})", R"(["documentId"])"},
    {R"({"documentId": "7f", "expectDocument": "amp"})", "expectDocument and documentId are two names of one argument"},
    {R"({"signal": "OUT", "net": "IN"})", R"({"net":"IN"})", R"(["signal"])", true},
    {R"({"net": "IN", "signal": "OUT"})", R"({"net":"IN"})", R"(["signal"])", true},
    {R"({"side": "top", "layer": "F.Cu"})", R"({"layer":"F.Cu"})", R"(["side"])"},
    {R"({"dryrun": true})", "dryrun is no argument of fusion_draw, so nothing was done. Did you mean dryRun?"},
    {R"({"preview": true})", "preview is no argument of fusion_draw, so nothing was done. Did you mean dryRun?"},
    {R"({"plan_only": true})", "plan_only is no argument of fusion_draw, so nothing was done. Did you mean dryRun?"},
    {R"({"mode": "what-if"})", "mode is no argument of fusion_draw, so nothing was done. Did you mean dryRun?"},
    {R"({"apply": false})", "apply is no argument of fusion_draw, so nothing was done. Did you mean dryRun?"},
    {R"({"apply": true})", "{}", R"(["apply"])"},
    {R"({"layer": {"name": "Top", "layer": "F.Cu"}, "net": {"name": "GND"}})", R"({"layer":"F.Cu","net":"GND"})"},
    {R"({"params": {"MPN": "A", "VALUE": 1}})", R"({"params":{"MPN":"A","VALUE":1}})"},
    {R"({"params": {"name": "MPN", "value": "A"}})", R"({"params":{"MPN":"A"}})"},
    {R"({"params": [{"name": "MPN", "value": "A", "hidden": true}, {"name": "REV", "value": "2"}]})",
     R"({"params":{"MPN":"A","REV":"2"}})"},
    {R"({"params": [{"name": "MPN", "value": "A"}, {"name": "MPN", "value": "B"}]})", "params has two values for MPN"},
    {R"({"widht": 1})", "widht is no argument of fusion_draw, so nothing was done. Did you mean width?"},
    {R"({"nte": "GND"})", "nte is no argument of fusion_draw, so nothing was done. Did you mean net?"},
    {R"({"widht": 1, "width": 2})", R"({"width":2})", R"(["widht"])"},
    {R"({"colour": 1})", "{}", R"(["colour"])"},
    {R"({"caller": {}, "_sync": true})", R"({"caller":{},"_sync":true})"},
    {R"({"foreground": "true", "foregroundReason": "look"})", R"({"foreground":true,"foregroundReason":"look"})"},
};

// Turns both endings into one text, so that a single column of the table can hold either. Only
// BadArgument counts as a refusal; another exception would leave this function and fail the test.
std::string outcome(const Case& c) {
  try {
    return json_text(accepted_args(kEntry, *parse_json(c.args), c.reads));
  } catch (const BadArgument& fault) {
    return fault.what();
  }
}

}  // namespace

TEST(accepted_args, AreThoseOfTheEntry) {
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.args);
    // It isn't passed to accepted_args, yet it is asked for the names afterwards, so it must exist
    // before the call. A new one for each case keeps the names of one case out of the next.
    const IgnoredArguments ignored;
    const std::string said = outcome(c);
    EXPECT_TRUE(said.starts_with(c.accepted)) << said;
    EXPECT_EQ(json_text(ignored.names()), c.ignored);
  }
}

// Keeps the catalogue's examples in step with its inputs: an example that uses a renamed or
// misspelt argument is either refused or leaves a name in `ignored`, and both fail here.
TEST(accepted_args, EveryVerbTakesItsOwnExample) {
  for (const VerbSpec& verb : Catalog().verbs) {
    const IgnoredArguments ignored;
    EXPECT_NO_THROW(accepted_args(verb, verb["example"]["args"])) << verb["name"];
    EXPECT_TRUE(ignored.names().empty()) << verb["name"] << json_text(ignored.names());
  }
}

// The last argument is true on purpose. Even where a call that only reads may set a conflicting
// name aside, another word for a dry run has to throw.
TEST(accepted_args, NoVerbThatOffersADryRunTakesAnotherWordForItAndGoesOn) {
  const IgnoredArguments ignored;
  for (const VerbSpec& verb : Catalog().verbs)
    if (verb["input"].contains("dryRun"))
      for (const char* args : {R"({"preview": true})", R"({"planOnly": true})", R"({"simulate": true})"})
        EXPECT_THROW(accepted_args(verb, *parse_json(args), true), BadArgument) << verb["name"];
}

// An unknown argument that resembles nothing doesn't stop the call; the reply succeeds and lists
// it under ignoredArguments.
TEST(accepted_args, TheAnswerTellsWhatNobodyKnows) {
  const Json reply = TemporaryProgram().run("describe", Json::object({{"verb", "fusion_start"}, {"colour", 1}}));
  EXPECT_TRUE(reply["success"].is_true());
  EXPECT_EQ(reply["ignoredArguments"], Json::array({"colour"}));
}

// export_bom stands in both lists. With an outputDir it would write, so dryRun is refused; without
// one it only reads, and dryRun is merely reported as ignored.
TEST(accepted_args, NothingIsWrittenForWhoAsksForADryRunThatIsNotOffered) {
  const TemporaryProgram program;
  for (const char* verb :
       {"remove_items", "save_to_cloud", "kill", "aps_upload", "export_gencad", "export_eagle_source", "export_bom"})
    for (const char* name : {"dryRun", "dry_run"}) {
      const Json refused = program.run(verb, Json::object({{name, true}, {"outputDir", "fab"}}));
      EXPECT_EQ(refused["errorCode"], Json("bad_args")) << verb << refused;
      EXPECT_TRUE(refused["error"].as_text().find("so nothing was done") != std::string::npos) << refused;
    }
  for (const char* verb : {"routing_state", "export_bom", "list_library", "placement_check", "auto_classes"}) {
    const Json read = program.run(verb, Json::object({{"dryRun", true}}));
    EXPECT_EQ(read["ignoredArguments"], Json::array({"dryRun"})) << verb << " writes nothing";
  }
  // A dryRun of false asks for nothing special, so even a verb that removes things reports it as
  // ignored instead of refusing.
  const Json meant = program.run("remove_items", Json::object({{"dryRun", false}}));
  EXPECT_EQ(meant["ignoredArguments"], Json::array({"dryRun"})) << "nobody asked for a dry run";
}

// "doc" isn't an argument of close_document. Alone it may have been meant to name the target, so
// the verb refuses rather than close whichever document is in front. Once documentId settles the
// target, the same unknown "doc" no longer stands in the way.
TEST(accepted_args, NobodyWritesOnWhatAnIgnoredTextMayHaveNamed) {
  const Simulator fusion(Simulator::Fusion::running);
  const TemporaryProgram program(fusion);
  const Json made = program.run("schematic", Json::object({{"action", "create"}, {"name", "amp"}}));
  ASSERT_TRUE(made["success"].is_true()) << made;
  const Json refused = program.run("close_document", Json::object({{"doc", "buck"}}));
  EXPECT_TRUE(refused["error"].as_text().starts_with("name is required here, since doc isn't known")) << refused;
  const Json closed = program.run("close_document",
                                  Json::object({{"doc", "amp"}, {"documentId", made["documentId"]}, {"save", false}}));
  EXPECT_TRUE(closed["success"].is_true()) << closed;
}
