#include "core/lifecycle/restart_notice.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/lifecycle/restart_policy.h"
#include "core/records/ledger.h"
#include "core/records/settings.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "os-win/os_host.h"
#include "tests/support/eventually.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

/// An add-in that has these documents open; without any text it is silent.
AddinCall addin_with(const char* documents) {
  // Empty text doesn't parse and becomes null, which gives an unsuccessful answer. "[]" parses, so
  // it is a successful answer with nothing open.
  const Json open = parse_json(documents).value_or(Json());
  return [open](std::string_view, const Json&) {
    return Json::object({{"success", !open.is_null()}, {"data", Json::object({{"documents", open}})}});
  };
}

/// Waits for that action of the restart's watcher.
Json ledger_line(const TemporaryProgram& program, std::string_view action) {
  // Looks once a second for up to ten minutes of program time and returns the first match. If none
  // comes, the empty value makes the caller's comparison fail instead of waiting for ever.
  for (int look = 0; look < 600; ++look, sleep_secs(1))
    for (const Json& line : ledger_since(program.settings_dir(), 0))
      if (line["action"] == Json(action)) return line;
  return {};
}

}  // namespace

TEST(addin_restart_info, RestartsByItselfOnlyWhereNobodyLosesWork) {
  struct Case {
    const char* name;
    const char* documents;
    const char* policy;
    bool declined;
    bool restarts;
    std::vector<std::string> users;
  };
  // A name never makes a document scratch; asOpened does, and without isSaved it counts as the
  // user's. When the documents are unknown nothing restarts, though no names can be listed, so an
  // empty list alone is no permission. The policy "force" overrides both.
  const Case cases[] = {
      {"nothing open", "[]", "auto", false, true, {}},
      {"nothing open, though it was refused just now", "[]", "auto", true, true, {}},
      {"saved", R"([{"name": "amp v3*", "isSaved": true}])", "auto", false, true, {}},
      {"new", R"([{"name": "Untitled 3*", "isSaved": false}])", "auto", false, false, {"Untitled 3*"}},
      {"new and empty", R"([{"name": "Untitled", "isSaved": false, "isModified": false}])", "auto", false, true, {}},
      {"scratch", R"([{"name": "Wrapper*", "isSaved": false, "asOpened": true}])", "auto", false, true, {}},
      {"named like a sample", R"([{"name": "zurn-test-1*"}])", "auto", false, false, {"zurn-test-1*"}},
      {"named like a 3D package", R"([{"name": "Case_3D*"}])", "auto", false, false, {"Case_3D*"}},
      {"given up", R"([{"name": "preamp*"}])", "force", false, true, {}},
      {"never by itself", R"([{"name": "preamp*"}])", "save", false, false, {"preamp*"}},
      {"unknown documents", "", "auto", false, false, {}},
      {"unknown, and given up", "", "force", false, true, {}},
  };
  const Json ask_nobody = Json::object({{"fireToast", false}});
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    // A new program for each case keeps the policy and a recorded refusal from reaching the next
    // one.
    const TemporaryProgram program;
    HandlerContext context = program.context();
    ASSERT_EQ(prefs_set(program.settings_dir(), "restartPolicy", c.policy), "");
    // A refusal over unsaved work must not hold up a restart once nothing is open.
    if (c.declined) record_auto_restart_declined(program.settings_dir(), "unsaved work");
    const Json info = addin_restart_info(context, ask_nobody, addin_with(c.documents));
    EXPECT_EQ(info["autoRestart"], Json(c.restarts)) << info;
    EXPECT_EQ(info["userUnsaved"].items(), Json(c.users).items());
    EXPECT_FALSE(info.contains("toast"));
  }
}

TEST(addin_restart_info, AsksTheUserOnceAndDoesAsTheySay) {
  const Simulator desktop(Simulator::Fusion::closed, 12);  // slow enough for a Fusion that starts under Wine
  const TemporaryProgram program(desktop);
  HandlerContext context = program.context();
  const auto ask = [&] { return addin_restart_info(context, Json::object(), addin_with(R"([{"name": "preamp*"}])")); };
  EXPECT_TRUE(ask()["toast"]["delivered"].is_true());
  // The first notice is on record, so the second call sends none and the desktop shows just one.
  EXPECT_EQ(ask()["toast"]["suppressed"], Json("already toasted recently"));
  const Json notices = desktop.control("state")["notices"];
  ASSERT_EQ(notices.size(), 1u);
  EXPECT_TRUE(contains(notices[0]["body"].as_text(), "1 unsaved document(s) that look like YOURS: preamp*."));

  desktop.control("answer_notice", Json::object({{"button", "I'll handle it"}}));
  EXPECT_EQ(ledger_line(program, "restart_choice")["choice"], Json("later"));
  sleep_secs(1);
  EXPECT_TRUE(user_owns_restart(context));

  const std::filesystem::path record = program.settings_dir() / "addin_restart_toast.json";
  // Else what takes the answered notice off the record would write the rest of it anew.
  EXPECT_TRUE(eventually([&] { return (*read_json_file(record))["standing"].empty(); }));
  // Without the record the next call may ask again at once.
  std::filesystem::remove(record);  // as if that were long ago
  EXPECT_TRUE(ask()["toast"]["delivered"].is_true());
  desktop.control("answer_notice", Json::object({{"button", "Save and restart"}}));
  EXPECT_TRUE(ledger_line(program, "restart_choice_result")["success"].is_true());
  // The simulator began with Fusion closed, so a process now shows that the answer really started
  // it.
  EXPECT_FALSE(context.host().fusion_pids().empty());
}
