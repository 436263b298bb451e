// Signing the simulated Fusion in, through the simulated user's browser.

#include "bridge/signin/signin.h"

#include <gtest/gtest.h>
#include <sqlite3.h>

#include <algorithm>
#include <future>

#include "bridge/signin/signin_button.h"
#include "bridge/signin/signin_history.h"
#include "bridge/signin/signin_profile.h"
#include "core/base/text.h"
#include "core/desktop/windows.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "os-win/os_host.h"
#include "tests/support/eventually.h"
#include "tests/support/fusion_documents.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

constexpr const char* kProfile = "chrome:alex@example.com";

/// What stands in the controls of a window, one after the other.
std::string typed_into(const Simulator& desktop, const Json& hwnd) {
  std::string typed;
  for (const Json& window : desktop.control("state")["windows"].items())
    if (window["hwnd"] == hwnd)
      for (const Json& control : window["controls"].items()) typed += control["value"].as_text() + "|";
  return typed;
}

class Signin : public testing::Test {
 protected:
  void SetUp() override {
    desktop.control("start_fusion", Json::object({{"signed_out", true}, {"start_seconds", 0}}));
    for (int i = 0; i < 60 && !program.run("readiness")["needsSignin"].is_true(); ++i) sleep_secs(1);
  }

  Json signin(const Json& args = Json::object()) const { return program.run("signin", args); }

  void changes_browser(const char* what, const Json& value) const {
    desktop.control("browser", Json::object({{what, value}}));
  }

  Json fusion_pid() const { return desktop.control("state")["processes"][0]["pid"]; }

  bool left_history_behind() const {
    for (const auto& entry : std::filesystem::directory_iterator(program.context().host().temp_dir()))
      if (entry.path().filename().string().starts_with("zurn_hist_")) return true;
    return false;
  }

  const Simulator desktop{Simulator::Fusion::closed, 40};
  const TemporaryProgram program{desktop};
};

/// Pages in the history of the user's Chrome, opened `age` seconds ago.
void note_visits(const TemporaryProgram& program, const std::vector<std::string>& urls, double age) {
  const std::filesystem::path profile =
      program.context().host().local_dir() / "Google" / "Chrome" / "User Data" / "Default";
  std::filesystem::create_directories(profile);
  const auto microseconds = static_cast<std::int64_t>((now_secs() - age + 11'644'473'600) * 1e6);
  std::string statements = "CREATE TABLE IF NOT EXISTS urls (url, last_visit_time); DELETE FROM urls;";
  for (const std::string& url : urls)
    statements += fill("INSERT INTO urls VALUES ('{}', {});", {url, std::to_string(microseconds)});
  sqlite3* history = nullptr;
  sqlite3_open(path_text(profile / "History").c_str(), &history);
  EXPECT_EQ(sqlite3_exec(history, statements.c_str(), nullptr, nullptr, nullptr), SQLITE_OK);
  sqlite3_close(history);
}

constexpr const char* kSigninRequest =
    "https://signin.autodesk.com/as/authorize?client_id=x&redirect_uri=https%3A%2F%2Fsignin.autodesk.com%2Fidmgr";

Json edit(const char* name) { return Json::object({{"name", name}, {"role", "Edit"}}); }
Json button(const char* name) { return Json::object({{"name", name}, {"role", "Button"}}); }

TEST_F(Signin, FinishesWhereFusionOpenedItWhenThatIsTheRightProfile) {
  EXPECT_EQ(signin(Json::object({{"auto", false}}))["stage"], Json("click_signin"));
  changes_browser("opens_links", Json::array({"chrome", "Default"}));
  const Json here = signin(Json::object({{"profile", kProfile}}));
  EXPECT_EQ(here["stage"], Json("already_right_profile")) << here;
  EXPECT_EQ(here["signinWall"], Json("credentials"));
  EXPECT_TRUE(here["notifyDelivered"].is_true());
  EXPECT_EQ(typed_into(desktop, here["signinWallHwnd"]), "signin.autodesk.com/as/authorize|alex@example.com||")
      << "not into the address bar";
  EXPECT_FALSE(left_history_behind());
}

TEST_F(Signin, RestartsFusionForAFreshRequestWhenTheLastOneHasExpired) {
  signin();
  sleep_secs(160);
  EXPECT_EQ(signin(Json::object({{"auto", false}}))["stage"], Json("stale"));
  const Json before = fusion_pid();
  EXPECT_EQ(signin(Json::object({{"auto", false}, {"method", "google"}}))["stage"], Json("stale"));
  EXPECT_NE(fusion_pid(), before) << "restarted for a fresh one";
}

TEST_F(Signin, MovesTheRequestFromTheWrongBrowserToTheRightOne) {
  // Edge's profile folder is called "Default", too.
  changes_browser("extension_installed", false);
  const Json opened = signin();
  EXPECT_EQ(opened["stage"], Json("opened")) << opened;
  EXPECT_EQ(opened["signinOpenedVia"], Json("extension_free"));
  EXPECT_EQ(opened["signinWrongBrowser"], Json("edge / Default"));
  EXPECT_EQ(opened["signinWall"], Json("credentials"));
}

TEST_F(Signin, GoesThroughThePageByTheAccountsMethod) {
  const Json asked = signin();
  EXPECT_EQ(asked["stage"], Json("method_required")) << asked;
  EXPECT_EQ(asked["methods"], Json::array({"google", "apple"}));
  const Json password = signin(Json::object({{"method", "password"}}));
  EXPECT_EQ(password["stage"], Json("password_required")) << password;
  EXPECT_TRUE(password["success"].is_false());

  const Json unknown = signin(Json::object({{"method", "okta"}, {"account", "Alex"}}));
  EXPECT_EQ(unknown["ignoredArguments"], Json::array({"account", "method"})) << unknown;

  const Json done = signin(Json::object({{"method", " Google "}, {"account", "Alex@example.com"}}));
  EXPECT_EQ(done["stage"], Json("signed_in")) << done;
  EXPECT_TRUE(done["done"].is_true() && done["openProductClicked"].is_true());
  EXPECT_EQ(load_signin_method(program.context()), "google");
  for (int i = 0; i < 60 && !program.run("readiness")["ready"].is_true(); ++i) sleep_secs(1);
  EXPECT_EQ(signin()["stage"], Json("already"));
}

TEST_F(Signin, GoesOnToTheCloudsSigninWithoutHoldingUpItsAnswer) {
  program.run("aps_set_client_id", Json::object({{"clientId", "sim-client"}}));
  save_signin_method(program.context(), "google", "alex@example.com");
  changes_browser("profiles", Json::array({Json::object({{"profile", kProfile}, {"live", true}})}));
  save_signin_profile(program.context(), kProfile);
  EXPECT_EQ(signin()["stage"], Json("account_choice_required")) << "whose account it is, is asked each time";
  const Json done = signin(Json::object({{"account", "alex@example.com"}}));
  ASSERT_EQ(done["stage"], Json("signed_in")) << done;
  EXPECT_TRUE(done["openProductClicked"].is_true());
  EXPECT_FALSE(done.contains("aps"));
  for (int i = 0; i < 600 && !program.run("aps_status")["data"]["signedIn"].is_true(); ++i) sleep_secs(1);
  EXPECT_TRUE(program.run("aps_status")["data"]["signedIn"].is_true());
}

TEST_F(Signin, AsksForTheProfileAndForWhatTheProviderWantsToKnow) {
  const auto personal = [](const char* name) {
    return Json::object({{"profile", name}, {"email", "someone@gmail.com"}, {"live", true}});
  };
  changes_browser("profiles", Json::array({personal("chrome:one"), Json::object({{"profile", "chrome:two"}})}));
  const Json asked = signin();
  ASSERT_EQ(asked["stage"], Json("ask_profile")) << asked;
  EXPECT_EQ(asked["profileChoices"].size(), 2u);
  EXPECT_EQ(asked["profileChoices"][0]["_ad"], Json("signed-out"));
  EXPECT_TRUE(desktop.asked("agent", "nbrowser_open_window").empty());

  const struct {
    const char *args, *stage;
  } cases[] = {
      {R"({"profile": "chrome:two", "method": "facebook"})", "method_not_on_page"},
      {R"({"method": "apple"})", "click_did_not_advance"},
      {R"({"method": "google"})", "account_choice_required"},
      {R"({"account": "kim@example.com"})", "account_not_listed"},
      {R"({"method": "google"})", "account_choice_required"},
      {R"({"email": "alex@example.com"})", "signed_in"},
  };
  for (const auto& c : cases) {
    const Json reply = signin(*parse_json(c.args));
    EXPECT_EQ(reply["stage"], Json(c.stage)) << c.args << ": " << reply;
    EXPECT_EQ(reply["signinProfile"], Json("chrome:two"));
  }
}

TEST_F(Signin, GoesByThePagesTextsWhenNoScriptCanReadIt) {
  const Json nothing = Json::object({{"success", true}});
  desktop.control("fault",
                  Json::object({{"where", "agent"}, {"command", "nbrowser_eval"}, {"answer", nothing}, {"times", 1}}));
  const Json done = signin();
  ASSERT_EQ(done["stage"], Json("signed_in")) << done;
  std::vector<Json> clicked;
  for (const Json& click : desktop.asked("agent", "nbrowser_click")) clicked.push_back(click["args"]["text"]);
  EXPECT_EQ(Json(clicked), Json::array({"Continue with Google", "alex@example.com", "Open Product"}));
}

TEST_F(Signin, ClicksARestoredWindowWhereItIsNow) {
  HandlerContext context = program.context();
  const Json window = list_desktop_windows(context).windows.at(0);
  const Rect rect = rect_normalize(window["rect"]);
  desktop.control("change_window", Json::object({{"hwnd", window["hwnd"]}, {"minimized", true}}));
  desktop.control("fault", Json::object({{"where", "agent"}, {"command", "desktop_screenshot_window"}}));
  const ClickOutcome outcome = click_fusion_signin(context);
  ASSERT_EQ(outcome.via, "screen-fallback") << outcome.why;
  EXPECT_EQ(desktop.asked("agent", "desktop_click").back()["args"]["x"], Json(rect.left + rect.width / 2));
}

TEST(signin, LeavesAFusionAloneInWhichSomebodyHasBegunToWork) {
  const Simulator desktop(Simulator::Fusion::closed, 8);
  const TemporaryProgram program(desktop);
  desktop.control("start_fusion", Json::object({{"signed_out", true}, {"start_seconds", 0}}));
  ASSERT_TRUE(eventually([&] { return program.run("readiness")["needsSignin"].is_true(); }));
  note_visits(program, {kSigninRequest}, 200);

  // The request has expired, so Fusion is to be restarted, which begins with a question to the add-in.
  desktop.control("fault", *parse_json(R"({"where": "addin", "command": "document_info", "kind": "refuse"})"));
  std::future<Json> reply = std::async(
      std::launch::async, [&] { return program.run("signin", *parse_json(R"({"auto": false, "method": "google"})")); });
  ASSERT_TRUE(eventually([&] { return !desktop.asked("agent", "process_list").empty(); }));
  desktop.control("sign_in");
  open_changed_document(desktop, "preamp");
  desktop.control("clear_faults");
  EXPECT_EQ(reply.get()["stage"], Json("stale"));
  EXPECT_EQ(std::ranges::count(open_documents(desktop), "preamp"), 1);
}

/// The e-mailed code, which goes into the page that waits for it and nowhere else.
class SecondFactor : public testing::Test {
 protected:
  Json post(const Json& code) const { return program.run("signin_2fa", Json::object({{"code", code}})); }

  /// Opens a browser's window; its handle.
  std::int64_t shows(const std::vector<Json>& controls,
                     const char* title = "2-Step Verification - Google Chrome") const {
    const Json window = Json::object({{"title", title}, {"image", "chrome.exe"}, {"controls", controls}});
    return desktop.control("open_window", window)["hwnd"].as_int();
  }
  std::string typed_and_closed(std::int64_t hwnd) const {
    const std::string typed = typed_into(desktop, hwnd);
    desktop.control("close_window", Json::object({{"hwnd", hwnd}}));
    return typed;
  }
  static Json address_bar(const char* address) {
    Json bar = edit("Adress- und Suchleiste");  // as a German browser calls it
    bar.set("value", address);
    return bar;
  }

  const Simulator desktop{Simulator::Fusion::closed};
  const TemporaryProgram program{desktop};
  const Json autodesk = address_bar("signin.autodesk.com/as"), verify = button("Verify");
};

TEST_F(SecondFactor, NeedsACodeAndABrowserThatWaitsForIt) {
  EXPECT_EQ(post("12 a")["errorCode"], Json("bad_code"));
  const Json notes =
      Json::object({{"title", "2-step verification codes.txt"}, {"controls", Json::array({edit("Text")})}});
  desktop.control("open_window", notes);
  EXPECT_EQ(post(123456)["errorCode"], Json("no_2fa_window"));
}

TEST_F(SecondFactor, IsTypedIntoOneFieldOrABoxForEachDigit) {
  std::int64_t hwnd = shows({autodesk, edit("Code"), verify});
  const Json one_field = post("123 456");
  EXPECT_EQ(one_field["steps"],
            Json::array({"typed the code into 'Code' (background UIA)", "submitted via uia_background"}));
  EXPECT_EQ(json_text(one_field).find("123456"), std::string::npos);
  EXPECT_EQ(typed_and_closed(hwnd), "signin.autodesk.com/as|123456||");

  hwnd = shows({autodesk, edit("Digit 1"), edit("Digit 2"), edit("Digit 3"), edit("Digit 4"), verify});
  EXPECT_TRUE(post(9876)["submitted"].is_true());
  EXPECT_EQ(typed_and_closed(hwnd), "signin.autodesk.com/as|9|8|7|6||");
}

TEST_F(SecondFactor, IsTypedAlsoWhereNoButtonSubmitsIt) {
  const std::int64_t hwnd = shows({autodesk, edit("Code")});
  const Json no_button = post(123456);
  EXPECT_TRUE(no_button["success"].is_true() && no_button["submitted"].is_false()) << no_button;
  EXPECT_EQ(typed_and_closed(hwnd), "signin.autodesk.com/as|123456|");
}

TEST_F(SecondFactor, GoesToAutodeskAndItsProvidersAlone) {
  const struct {
    const char* address;
    bool typed;
  } pages[] = {
      {"accounts.google.com/signin/challenge", true},
      {"https://signin.autodesk.com/as/authorize?state=a.b", true},
      {"2-step-verification.example/autodesk.com", false},
      {"signin.autodesk.com.evil.example", false},
      {"http://signin.autodesk.com/as", false},
      {"about:blank", false},
      {"", true},
  };
  for (const auto& page : pages) {
    const std::int64_t hwnd = shows({address_bar(page.address), edit("Code"), verify});
    EXPECT_EQ(post(123456)["success"].is_true(), page.typed) << page.address;
    EXPECT_EQ(typed_and_closed(hwnd), page.address + std::string(page.typed ? "|123456||" : "|||"));
  }
}

TEST_F(SecondFactor, GoesIntoNoFieldThatAsksForSomethingElse) {
  const std::int64_t hwnd = shows({autodesk, edit("Email")}, "Sign in - Autodesk");
  EXPECT_EQ(post(123456)["errorCode"], Json("code_field_not_found"));
  EXPECT_EQ(typed_and_closed(hwnd), "signin.autodesk.com/as||");
}

TEST_F(SecondFactor, NeedsFieldsForACodeWhereNobodyTellsWhosePageItIs) {
  const Json search = edit("Search with Google or enter address");
  const struct {
    std::vector<Json> controls;
    const char* typed;
    Json error_code;
  } pages[] = {
      {{search, edit("Code"), verify}, "|123456||", {}},
      {{search, edit("Box 1"), edit("Box 2"), edit("Box 3"), edit("Box 4"), edit("Box 5"), edit("Box 6"), verify},
       "|1|2|3|4|5|6||",
       {}},
      {{search, edit("Name"), verify}, "|||", "page_unknown"},
  };
  for (const auto& page : pages) {
    const std::int64_t hwnd = shows(page.controls);
    const Json answer = post(123456);
    EXPECT_EQ(answer["errorCode"], page.error_code) << answer;
    EXPECT_EQ(typed_and_closed(hwnd), page.typed);
  }
}

TEST_F(SecondFactor, IsNotCalledTypedWhenTheFieldDidNotTakeIt) {
  shows({autodesk, edit("Code"), verify});
  desktop.control("fault", Json::object({{"where", "agent"}, {"command", "desktop_ui_set"}, {"kind", "error"}}));
  const Json refused = post("123456");
  EXPECT_EQ(refused["errorCode"], Json("code_field_not_found")) << refused;
  EXPECT_EQ(refused["controlsSeen"].size(), 1);
}

/// Whoever the page comes back to gets the user's login.
TEST(recent_fusion_oauth_visits, TakesOnlyFusionsOwnRequests) {
  const std::string request =
      "https://developer.api.autodesk.com/authentication/v2/authorize?client_id=other&state=idmgr";
  const std::string back = "&redirect_uri=", good = back + "https%3A%2F%2Fsignin.autodesk.com%2F";
  const Simulator desktop(Simulator::Fusion::closed, 1);
  const TemporaryProgram program(desktop);
  HandlerContext context = program.context();
  const struct {
    std::string url;
    bool is_fusions;
  } pages[] = {
      {std::string("https://other.example/?") + kSigninRequest, false},
      {request + back + "https%3A%2F%2Fother.example%2Fidmgr", false},
      {request + back + "HTTP%3A%2F%2Fother.example", false},
      {request + back + "https%3A%2F%2Fautodesk.com.other.example%2F", false},
      {request + back + "https%3A%2F%2Fother.example%5C%40signin.autodesk.com%2F", false},
      {request + back + "http%3A%2F%2Flocalhost.other.example%2F", false},
      {request + good + back + "https%3A%2F%2Fother.example%2F", false},
      {request, true},
      {request + good, true},
      {request + back + "http%3A%2F%2F127.0.0.1%3A4711%2Fcallback", true},
      {request + back + "autodesk%3A%2F%2Fsignin", true},
      {kSigninRequest, true},
  };
  for (const auto& page : pages) {
    note_visits(program, {page.url}, 1);
    EXPECT_EQ(recent_fusion_oauth_visits(context).size(), page.is_fusions ? 1 : 0) << page.url;
  }
}

TEST(browser_profile_label, NamesTheAccountOnce) {
  const struct {
    Json profile;
    const char* label;
  } cases[] = {
      {Json::object({{"browser", "EDGE"}, {"displayName", "Ann"}, {"email", "ann.b@example.com"}}),
       "Edge - ann.b@example.com"},
      {Json::object({{"browser", "edge"}, {"displayName", "Work"}, {"email", "ann.b@example.com"}}),
       "Edge - Work (ann.b@example.com)"},
      {Json::object({{"browser", "chrome"}, {"displayName", " Work "}}), "Chrome - Work"},
      {Json::object({{"browser", "brave"}, {"profileDir", "Profile 1"}}), "Brave - Profile 1"},
      {Json::object(), "Browser"},
  };
  for (const auto& c : cases) EXPECT_EQ(browser_profile_label(c.profile), c.label);
}

TEST(best_signed_in_profile, TakesTheOneOfWhichTheAgentIsSurest) {
  const auto profile = [](const char* name, const char* state, const char* confidence, int cookies) {
    return Json::object({{"profile", name}, {"_ad", state}, {"_conf", confidence}, {"_cookies", cookies}});
  };
  const std::vector<Json> profiles = {profile("out", "signed-out", "high", 90),
                                      profile("unsure", "signed-in", "medium", 50),
                                      profile("few", "signed-in", "high", 2), profile("most", "signed-in", "high", 7),
                                      profile("later", "signed-in", "high", 7)};
  EXPECT_EQ((*best_signed_in_profile(profiles))["profile"], Json("most"));
  EXPECT_FALSE(best_signed_in_profile({profiles[0]}));
}

}  // namespace
