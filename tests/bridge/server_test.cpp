#include "bridge/server.h"

#include <gtest/gtest.h>
#include <httplib.h>
#include <zlib.h>

#include <atomic>
#include <thread>

#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/system/clock.h"
#include "core/system/http.h"
#include "tests/support/eventually.h"
#include "tests/support/running_server.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace {

/// Sends the bytes on one connection; the statuses of all answers that come back on it.
std::string statuses_for(int port, std::string_view bytes) {
  httplib::Error error;
  const socket_t socket = httplib::detail::create_client_socket("127.0.0.1", "", port, AF_INET, true, nullptr, 30, 0,
                                                                30, 0, 30, 0, "", error);
  std::string answers;
  httplib::detail::process_client_socket(socket, 30, 0, 30, 0, [&](httplib::Stream& stream) {
    char buffer[4096];
    ssize_t count = 0;
    while (!bytes.empty() && (count = stream.write(bytes.data(), std::min<std::size_t>(bytes.size(), 1 << 16))) > 0)
      bytes.remove_prefix(static_cast<std::size_t>(count));
    while ((count = stream.read(buffer, sizeof buffer)) > 0) answers.append(buffer, static_cast<std::size_t>(count));
    return true;
  });
  httplib::detail::close_socket(socket);
  std::vector<std::string> statuses;
  for (std::size_t at = 0; (at = answers.find("HTTP/1.1 ", at)) != std::string::npos; ++at)
    statuses.push_back(answers.substr(at + 9, 3));
  return join(statuses, " ");
}

std::string request_with(const std::string& start, const std::string& headers, const std::string& body) {
  return start + " HTTP/1.1\r\n" + headers + "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

std::string deflated(const std::string& text) {
  uLongf size = compressBound(text.size());
  std::string bytes(size, 0);
  compress2(reinterpret_cast<Bytef*>(bytes.data()), &size, reinterpret_cast<const Bytef*>(text.data()), text.size(), 1);
  return bytes.substr(0, size);
}

}  // namespace

TEST(server, NeverTakesABodyForTheNextRequest) {
  std::string body;
  for (int i = 0; i < 500; ++i) body += request_with("POST /command", "", R"({"command":"fusion_alerts"})");
  const std::string page = "Origin: http://evil.example\r\n";
  const TemporaryProgram program;
  const RunningServer server(program);
  for (const auto& [start, headers, statuses] : std::initializer_list<std::array<std::string, 3>>{
           {"POST /command", page, "403"},
           {"POST /" + std::string(9000, 'x'), page, "414"},
           {"POST /command", "Accept: " + std::string(9000, 'x') + "\r\n" + page, "400"},
           {"POST /nothing", "", "404"},
           {"GET /health", "", "200"},
       })
    EXPECT_EQ(statuses_for(server.port(), request_with(start, headers, body)), statuses) << start.substr(0, 20);
}

TEST(server, TakesNoMoreThanItsLimitInAnyForm) {
  const std::string huge = R"({"command":"fusion_alerts"})" + std::string(std::size_t{65} << 20, ' ');
  const TemporaryProgram program;
  const RunningServer server(program);
  const std::string chunked = "POST /command HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n";
  EXPECT_EQ(statuses_for(server.port(), chunked + "2\r\n{}\r\n0\r\n\r\n"), "200");
  EXPECT_EQ(statuses_for(server.port(), chunked + "4100000\r\n" + huge.substr(0, 0x4100000) + "\r\n0\r\n\r\n"), "413");

  const std::string packed =
      statuses_for(server.port(), request_with("POST /command", "Content-Encoding: deflate\r\n", deflated(huge)));
  EXPECT_TRUE(packed == "413" || packed == "415") << packed;  // a library built without zlib takes none

  std::string headers;
  for (int i = 0; i < 100; ++i) headers += "Accept: " + std::string(8000, 'x') + "\r\n";
  EXPECT_EQ(statuses_for(server.port(), request_with("GET /health", headers, "")), "400");
  EXPECT_EQ(statuses_for(server.port(), "GET /" + std::string(100'000, 'x') + " HTTP/1.1\r\n\r\n"), "");
}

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

/// Windows PowerShell sends a text in ISO-8859-1 unless a charset is named, and reads the answer likewise.
TEST(server, RefusesLettersThatGotLostOnTheWay) {
  const struct {
    const char *name, *user_agent, *content_type, *text;
    bool refused;
  } cases[] = {
      {"µ as ISO-8859-1", "WindowsPowerShell/5.1.19041.1", "application/x-www-form-urlencoded",
       "4,7\xB5"
       "F",
       true},
      {"Ω, which it lacks", "WindowsPowerShell/5.1.19041.1", "application/x-www-form-urlencoded", "4k7?", true},
      {"with its charset", "WindowsPowerShell/5.1.19041.1", "application/json; charset=utf-8", "4,7µF?", false},
      {"ASCII alone", "WindowsPowerShell/5.1.19041.1", "application/x-www-form-urlencoded", "4k7", false},
      {"any other client", "curl/7.88.1", "application/x-www-form-urlencoded", "4,7µF?", false},
  };
  const TemporaryProgram program;
  const RunningServer server(program);
  for (const auto& c : cases) {
    HttpRequest request;
    request.url = server.url() + "/command";
    request.method = "POST";
    request.headers = {{"User-Agent", c.user_agent}, {"Content-Type", c.content_type}};
    request.body = fill(R"({"command": "fusion_describe", "args": {"verb": "{}"}})", {c.text});
    const HttpAnswer answer = http_request(request);
    EXPECT_EQ(answer.status, 200) << "or its reason wouldn't be shown";
    EXPECT_EQ(answer.header("Content-Type"), "application/json; charset=utf-8");
    const Json reply = parse_json(answer.body).value_or(Json());
    EXPECT_EQ(reply["errorCode"] == Json("not_utf8"), c.refused) << c.name << reply;
  }
}

TEST(server, SaysWhoHasItsPort) {
  const TemporaryProgram program;
  const RunningServer first(program);
  httplib::Server stranger;
  const int taken = stranger.bind_to_any_port("127.0.0.1");
  const auto problem = [&](int port) -> std::string {
    try {
      Server(program.program(), std::make_shared<const Router>(program.program())).bind("127.0.0.1", port);
    } catch (const std::exception& error) {
      return error.what();
    }
    return "bound";
  };
  EXPECT_TRUE(contains(problem(first.port()), "this program runs there already")) << problem(first.port());
  for (const int port : {first.port(), taken}) EXPECT_TRUE(contains(problem(port), "--port")) << problem(port);
}

TEST(server, AnswersHugeAndUnknownRequests) {
  const TemporaryProgram program;
  const RunningServer server(program);
  EXPECT_EQ(server.ask("/nothing", {}).body, R"({"error":"not found"})");
  // Not with curl, which under Wine isn't told that a full socket has room again, and waits a second each time.
  EXPECT_EQ(statuses_for(server.port(), request_with("POST /command", "", std::string(std::size_t{70} << 20, ' '))),
            "413");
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
  constexpr std::size_t kVerbs = 300;
  const Simulator fusion(Simulator::Fusion::running, 1);  // the first verb must still wait when the last has arrived
  const TemporaryProgram program(fusion);
  const RunningServer server(program);
  fusion.is_silent_on("run_modeling_script");  // which may last for minutes: Wine is slow with so many connections
  std::atomic<bool> one_gave_up = false;
  std::vector<std::jthread> callers;
  for (std::size_t i = 0; i < kVerbs; ++i)
    callers.emplace_back([&] {
      server.post(R"({"command":"fusion_run_modeling_script","args":{"script":"result = 1"}})");
      one_gave_up = true;
    });
  const auto while_they_wait = [&](const std::function<bool()>& condition) {
    return eventually([&] { return condition() || one_gave_up; }) && !one_gave_up;
  };

  EXPECT_TRUE(while_they_wait([&] {
    const std::lock_guard lock(program.program()->addin->mutex);
    return program.program()->addin->in_flight.size() == kVerbs;
  })) << "some verbs had to wait for others";
  // A busy machine holds up one answer or another; a server that is taken up by the verbs holds up all.
  EXPECT_TRUE(while_they_wait([&] {
    const double asked = now_secs();
    return server.ask("/health", {}).status == 200 && now_secs() - asked < 0.25;
  }));
  fusion.control("kill_fusion");  // which ends the waiting
}
