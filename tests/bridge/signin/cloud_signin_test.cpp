// Signing in to the simulated cloud, and what the token is used for afterwards.

#include <gtest/gtest.h>

#include <fstream>
#include <thread>

#include "core/cloud/account.h"
#include "core/cloud/client.h"
#include "core/cloud/state.h"
#include "core/cloud/tokens.h"
#include "core/cloud/usage.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/http.h"
#include "core/system/sockets.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

class CloudSignin : public testing::Test {
 protected:
  void SetUp() override {
    program.program()->addresses.cloud.signin_ports = {free_port()};
    configure();
  }
  // The callback page lives on for the rest of its ten minutes otherwise.
  void TearDown() override {
    const std::lock_guard lock(program.program()->cloud->mutex);
    program.program()->cloud->signin.reset();
  }

  void configure() const { program.run("aps_set_client_id", Json::object({{"clientId", " sim-client "}})); }

  Json status() const { return program.run("aps_status")["data"]; }

  Json status_when_done() const {
    for (int i = 0; i < 100 && status()["signinPending"].is_true(); ++i) sleep_secs(1);
    return status();
  }

  const Simulator desktop{Simulator::Fusion::closed, 5};  // the sign-in's first look at the page has 8 seconds
  const TemporaryProgram program{desktop};
};

}  // namespace

TEST_F(CloudSignin, StoresTheTokensWhenTheUserApproves) {
  EXPECT_EQ(program.run("aps_search", Json::object({{"query", "x"}}))["errorCode"], Json("aps_not_signed_in"));
  const Json answer = program.run("aps_signin");
  EXPECT_EQ(answer["data"]["openedVia"], Json("os_window_extension_free")) << answer;
  const Json account = status_when_done();
  ASSERT_TRUE(account["signedIn"].is_true()) << account;
  EXPECT_EQ(account["signedInAs"]["email"], Json("alex@example.com"));

  const std::string token = *aps_access_token(program.context());
  for (const Json& reply : {answer, account, program.run("aps_get", Json::object({{"path", "/project/v1/hubs"}}))})
    EXPECT_EQ(json_text(reply).find(token), std::string::npos);
}

TEST_F(CloudSignin, TakesNoCodeButItsOwn) {
  desktop.control("settings", Json::object({{"approves_cloud", false}}));
  const Json answer = program.run("aps_signin");
  const std::string callback = answer["data"]["redirectUri"].as_text();
  const HttpAnswer forged = http_get(callback + "?code=stolen&state=other", 30);
  EXPECT_NE(forged.body.find("sign-in failed"), std::string::npos) << forged.problem;
  EXPECT_TRUE(desktop.asked("cloud", "/authentication/v2/token").empty());
  EXPECT_EQ(http_get(callback + "/", 30).status, 404);
  EXPECT_TRUE(status()["signinPending"].is_true());
}

TEST_F(CloudSignin, CanBeTriedAgainWhileTheFirstPageWaits) {
  desktop.control("settings", Json::object({{"approves_cloud", false}}));
  const std::string first = program.run("aps_signin")["data"]["authUrl"].as_text();
  for (int closed_pages = 0; closed_pages < 3; ++closed_pages)
    EXPECT_EQ(program.run("aps_signin")["data"]["authUrl"], Json(first));
  desktop.control("settings", Json::object({{"approves_cloud", true}}));
  http_get(first, 30);  // the user approves in the first window after all
  EXPECT_TRUE(program.run("aps_signin")["success"].is_true());
  EXPECT_TRUE(status_when_done()["signedIn"].is_true());
}

TEST_F(CloudSignin, RemembersTheBrowserThatItStarted) {
  // Goes where the page sends it, as a browser does.
  const auto browser = write_program(desktop.home() / "browser",
                                     "#!/usr/bin/env python3\n"
                                     "import sys, urllib.request\n"
                                     "assert sys.argv[1:3] == ['--profile-directory=Profile 2', '--new-window']\n"
                                     "urllib.request.urlopen(sys.argv[3]).close()\n");
  const Json answer = program.run(
      "aps_signin", Json::object({{"exe", path_text(browser)}, {"browser", "Mine"}, {"profileDir", "Profile 2"}}));
  EXPECT_EQ(answer["data"]["openedVia"], Json("specified_browser")) << answer;
  EXPECT_TRUE(status_when_done()["signedIn"].is_true());
  EXPECT_EQ(program.run("aps_get_browser")["output"], Json("Remembered: Mine"));
  EXPECT_TRUE(program.run("aps_forget_browser")["data"]["cleared"].is_true());
}

TEST_F(CloudSignin, OpensAWindowOfItsOwnUnlessItIsTold) {
  EXPECT_FALSE(program.run("aps_set_browser", Json::object({{"name", "Edge"}}))["success"].is_true());
  for (const Json& word : {Json("no"), Json(false), Json("yes"), Json("in its own")}) {
    const Json set = program.run("aps_set_browser", Json::object({{"how", "extension"}, {"newWindow", word}}));
    EXPECT_EQ(set["data"]["browser"]["newWindow"], Json(word != Json("no") && !word.is_false())) << word;
  }
}

TEST_F(CloudSignin, TellsWhenTheApplicationLostItsProduct) {
  desktop.control("settings", Json::object({{"cloud_app_has_product", false}}));
  const Json answer = program.run("aps_signin");
  EXPECT_EQ(answer["errorCode"], Json("aps_app_missing_product")) << answer;
  EXPECT_FALSE(status()["signinPending"].is_true());
}

TEST_F(CloudSignin, RenewsAnExpiredTokenOnce) {
  desktop.signs_in_to_cloud();
  desktop.control("expire_cloud_tokens");
  const auto folder = aps_dir(program.context());
  Json tokens = aps_read_json(folder, "tokens.json");
  tokens.set("expires_at", 1);
  ASSERT_EQ(aps_write_json(folder, "tokens.json", tokens), "");
  {
    std::vector<std::jthread> callers;
    for (int i = 0; i < 4; ++i)
      callers.emplace_back([&] { EXPECT_EQ(aps_get(program.context(), "/project/v1/hubs").status, 200); });
  }
  EXPECT_EQ(desktop.asked("cloud", "/authentication/v2/token").size(), 1);
  EXPECT_EQ(aps_usage_calls(folder).calls, 4);

  // A refresh token that the service no longer takes.
  tokens.set("refresh_token", "used");
  ASSERT_EQ(aps_write_json(folder, "tokens.json", tokens), "");
  const Json answer = program.run("aps_status");
  EXPECT_EQ(answer["output"], Json("signed in, token expired")) << answer;
  EXPECT_EQ(aps_read_json(folder, "last_refresh_error.json")["error"], Json("invalid_grant"));
}

TEST_F(CloudSignin, AsksForANewOneWhenTheCloudEndsItEarly) {
  desktop.signs_in_to_cloud();
  desktop.control("expire_cloud_tokens");  // while tokens.json says that they live on
  const Json browsed = program.run("aps_browse");
  EXPECT_TRUE(browsed["success"].is_true()) << browsed;
  EXPECT_EQ(desktop.asked("cloud", "/authentication/v2/token").size(), 1);

  // What the cloud refuses to a new token as well is refused for another reason.
  desktop.control("settings", Json::object({{"cloud_takes_tokens", false}}));
  const Json refused = program.run("aps_get", Json::object({{"path", "/data/v1/projects/other"}}));
  EXPECT_EQ(refused["data"]["httpStatus"], Json(401)) << refused;
  EXPECT_EQ(refused["data"]["body"]["errorCode"], Json("AUTH-006"));
  EXPECT_EQ(desktop.asked("cloud", "/authentication/v2/token").size(), 2);
  desktop.control("settings", Json::object({{"cloud_takes_tokens", true}}));
  EXPECT_TRUE(program.run("aps_browse")["success"].is_true()) << "the user is still signed in";
}

TEST_F(CloudSignin, AsksFreeServicesOfTheCloudOnly) {
  desktop.signs_in_to_cloud();
  for (const char* path : {"/modelderivative/v2/job", "/data/v1/../../modelderivative/v2/job",
                           "/data/v1/%2e%2e/%2e%2e/modelderivative/v2/job", "http://127.0.0.1:9/data/v1/x"}) {
    const Json answer = program.run("aps_get", Json::object({{"path", path}}));
    EXPECT_EQ(answer["data"]["body"]["error"], Json("blocked_non_free_endpoint")) << path << answer;
  }
  EXPECT_EQ(status()["callsThisMonth"], Json(0));
}
