#include "bridge/server.h"

#include <gtest/gtest.h>

#include <thread>

#include "core/channels/addin_client.h"
#include "core/system/clock.h"
#include "core/system/http.h"
#include "tests/support/running_server.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

TEST(server, RefusesRequestsOfWebPages) {
  struct Case {
    const char* header;
    const char* value;
    int status;
  };
  const Case cases[] = {
      {"Origin", "http://evil.example", 403},
      {"Origin", "null", 403},
      {"Origin", "http://127.0.0.1.evil.example", 403},
      {"Origin", "http://localhost:3000", 200},
      {"Origin", "http://[::1]:3000", 200},
      {"Host", "evil.example:8773", 403},
      {"Host", "localhost:8773", 200},
      {"Host", "192.168.7.3:8773", 200},
      {"Accept", "*/*", 200},
  };
  const TemporaryProgram program;
  const RunningServer server(program);
  for (const Case& c : cases)
    for (const char* path : {"/health", "/status"})
      EXPECT_EQ(server.ask(path, {{c.header, c.value}}).status, c.status) << c.header << " " << c.value;
}

TEST(server, AnswersHugeAndUnknownRequests) {
  const TemporaryProgram program;
  const RunningServer server(program);
  EXPECT_EQ(server.ask("/nothing", {}).body, R"({"error":"not found"})");
  const HttpAnswer huge = server.post(std::string(std::size_t{70} << 20, ' '));
  EXPECT_TRUE(huge.status == 413 || huge.status == 0)
      << huge.status;  // the connection may close while the body is on its way
  EXPECT_EQ(server.ask("/health", {}).status, 200);
}

TEST(server, TakesLongRequestsFromCurl) {
  const TemporaryProgram program;
  const RunningServer server(program);
  HttpRequest request;
  request.url = server.url() + "/command";
  request.method = "POST";
  request.headers = {{"Content-Type", "application/x-www-form-urlencoded"}, {"Connection", "close"}};
  request.body = R"({"command":"fusion_alerts","args":{"note":")" + std::string(100'000, 'x') + R"("}})";
  const HttpAnswer answer = http_request(request);
  EXPECT_EQ(answer.status, 200);
  EXPECT_NE(answer.body.find("alerts"), std::string::npos) << answer.body;
}

TEST(server, StaysQuickWhileManyVerbsWaitForFusion) {
  constexpr int kVerbs = 300;
  const Simulator fusion;
  const TemporaryProgram program(fusion);
  const RunningServer server(program);
  fusion.is_silent_on("get_app_state");
  std::vector<std::thread> callers;
  for (int i = 0; i < kVerbs; ++i) callers.emplace_back([&] { server.post(R"({"command":"fusion_get_app_state"})"); });

  const auto waiting = [&] {
    const std::lock_guard lock(program.program()->addin->mutex);
    return program.program()->addin->in_flight.size();
  };
  std::size_t most = 0;
  for (int i = 0; i < 200 && most < kVerbs; ++i) {
    most = std::max(most, waiting());
    sleep_secs(0.2);
  }
  const double asked = now_secs();
  EXPECT_EQ(server.ask("/health", {}).status, 200);
  EXPECT_LT(real_seconds(now_secs() - asked), 0.25);
  EXPECT_EQ(most, std::size_t{kVerbs}) << "some verbs had to wait for others";
  for (std::thread& caller : callers) caller.join();
}
