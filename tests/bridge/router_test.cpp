/*
 * Sends verb names, arguments and raw request bodies through a program's router and checks the
 * replies, above all their error codes and the alias that was followed. The programs here have no
 * simulated Fusion beside them, so a verb that needs the add-in fails at the request. Malformed
 * input has to come back as an ordinary JSON reply, never as a crash or an empty answer.
 */
#include "bridge/router.h"

#include <gtest/gtest.h>

#include "core/records/timings.h"
#include "tests/support/temporary_program.h"

// One leading "fusion_" is optional, a second one is not ignored, and upper case makes another
// name. `aliasOf` appears only when the posted name stands for another verb.
TEST(router, ResolvesNames) {
  struct Case {
    const char* posted;
    const char* error_code;  // null: any
    const char* alias_of;    // null: none
  };
  const Case cases[] = {
      {"fusion_action_ledger", nullptr, nullptr},
      {"action_ledger", nullptr, nullptr},
      {"dialog_log", nullptr, "fusion_action_ledger"},
      {"fusion_dialog_log", nullptr, "fusion_action_ledger"},
      {"Dialog_log", "unknown_verb", nullptr},
      {"fusion_fusion_dialog_log", "unknown_verb", nullptr},
      {"a365_query", "not_supported", "fusion_not_supported"},
      {"fusion_selection", "not_supported", "fusion_not_supported"},
  };
  const TemporaryProgram program;
  for (const Case& c : cases) {
    SCOPED_TRACE(c.posted);
    const Json reply = program.run(c.posted);
    if (c.error_code) EXPECT_EQ(reply["errorCode"].as_text(), c.error_code);
    EXPECT_EQ(reply["aliasOf"].as_text(), c.alias_of ? c.alias_of : "");
    // `_contribute` goes with failures alone, so its presence must match `success` being false in
    // every case.
    EXPECT_EQ(reply["success"].is_false(), reply.contains("_contribute"));
  }
}

TEST(router, AnswersNotSupportedInThreeShapes) {
  const TemporaryProgram program;
  EXPECT_EQ(program.run("fusion_not_supported")["verbs"].size(), 30u);
  EXPECT_EQ(program.run("fusion_not_supported", Json::object({{"verb", "fusion_selection"}}))["verb"],
            Json("selection"));
  EXPECT_EQ(program.run("fusion_not_supported", Json::object({{"verb", "nope"}}))["errorCode"], Json("bad_args"));
}

TEST(router, AnswersUnreadableRequests) {
  const TemporaryProgram program;
  // A million open brackets would exhaust the stack of a parser that recurses without a limit.
  const std::string deep(1000000, '[');
  for (const std::string& body :
       {std::string(), std::string("{"), std::string("[]"), std::string(R"({"command":5})"), deep}) {
    const auto reply = parse_json(program.router().answer(body, {}));
    ASSERT_TRUE(reply);
    EXPECT_EQ((*reply)["errorCode"].as_text(), "bad_request");
  }
}

TEST(router, RunsNothingWithArgumentsThatItCannotRead) {
  const TemporaryProgram program;
  // A text that contains JSON is not unpacked into arguments, and an array is refused too, while
  // null counts as no arguments.
  EXPECT_EQ(program.run("fusion_describe", Json(R"({"verb":"fusion_start"})"))["errorCode"], Json("bad_args"));
  EXPECT_EQ(program.run("fusion_describe", Json::array({1}))["errorCode"], Json("bad_args"));
  EXPECT_EQ(program.run("fusion_describe", Json())["success"], Json(true));
  // An unsupported verb is reported as such even when its arguments are unreadable.
  EXPECT_EQ(program.run("a365_query", Json::array({1}))["errorCode"], Json("not_supported"));
  const Json one_layer = Json::object({{"layers", "F.Cu"}, {"sketch", "Outline"}});
  EXPECT_EQ(program.run("export_dxf", one_layer)["aliasOf"], Json("fusion_board_dxf"))
      << "layers are a board's, also as a text";
}

TEST(router, SaysWhenNobodyListensInFusion) {
  const TemporaryProgram program;
  const Json reply = program.run("get_app_state");
  EXPECT_TRUE(reply["error"].as_text().starts_with("Add-in request failed")) << json_text(reply);
  EXPECT_EQ(reply["shell"], Json("native"));
  // The 99 would put this entry first if stages were listed among the verbs.
  verb_time_record(program.settings_dir(), "stage:bind", 99, true);  // no verb
  EXPECT_EQ(program.run("fusion_verb_times")["verbs"][0]["verb"], Json("fusion_get_app_state"));
}
