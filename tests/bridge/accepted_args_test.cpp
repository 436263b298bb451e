#include "bridge/accepted_args.h"

#include <gtest/gtest.h>

#include "core/base/arguments.h"
#include "core/base/text.h"
#include "tests/support/temporary_program.h"

namespace {

const VerbSpec kEntry = *parse_json(R"({"name": "fusion_draw", "input": {
  "expectDocument": "the board", "documentId": "the same as expectDocument", "dryRun": "true only plans",
  "net": "a net", "width": "in mm"}})");

struct Case {
  const char* args;
  const char* accepted;  // or the beginning of the refusal
};

const Case kCases[] = {
    {R"({"net": "GND", "width": null})", R"({"net":"GND"})"},
    {R"({"dryRun": "true"})", R"({"dryRun":true})"},
    {R"({"dryRun": "yes"})", "dryRun must be true or false, not \"yes\""},
    {R"({"documentId": 7})", R"({"expectDocument":"7"})"},
    {R"({"documentId": "amp", "expectDocument": "amp"})", R"({"expectDocument":"amp"})"},
    {R"({"documentId": "", "expectDocument": "amp"})", R"({"expectDocument":"amp"})"},
    {R"({"documentId": "7f", "expectDocument": "amp"})", "expectDocument and documentId are two names of one argument"},
    {R"({"dryrun": true})", "dryrun is no argument of fusion_draw, so nothing was done. Did you mean dryRun?"},
    {R"({"colour": 1})", "colour is no argument of fusion_draw, so nothing was done. It takes expectDocument, dryRun"},
    {R"({"caller": {}, "_sync": true})", R"({"caller":{},"_sync":true})"},
};

std::string outcome(const char* args) {
  try {
    return json_text(accepted_args(kEntry, *parse_json(args)));
  } catch (const BadArgument& fault) {
    return fault.what();
  }
}

}  // namespace

TEST(accepted_args, AreThoseOfTheEntry) {
  for (const Case& c : kCases) EXPECT_TRUE(outcome(c.args).starts_with(c.accepted)) << c.args << outcome(c.args);
}

TEST(accepted_args, EveryVerbRefusesOneThatItDoesNotKnow) {
  const TemporaryProgram program;
  const Catalog catalog;
  for (const VerbSpec& verb : catalog.verbs) {
    const Json args = verb["example"]["args"];
    EXPECT_NO_THROW(accepted_args(verb, args)) << verb["name"];
    if (verb["input"].contains("*")) continue;  // the operation's schema tells
    const Json reply = program.run(verb["name"].as_text(), Json(args).merge(Json::object({{"inventedName", 1}})));
    EXPECT_EQ(reply["errorCode"], Json("bad_args")) << reply;
    EXPECT_TRUE(contains(reply["error"].as_text(), "inventedName")) << reply;
  }
}
