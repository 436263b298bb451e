// What the router costs on top of the HTTP library: a verb that needs no peer
// against a bare "hello", in one run and with a connection for each request.

#include <benchmark/benchmark.h>
#include <httplib.h>

#include <thread>

#include "bridge/server.h"
#include "tests/support/temporary_program.h"

namespace {

constexpr const char* kBody = R"({"command":"fusion_not_supported","args":{"verb":"selection"}})";

void post(benchmark::State& state, int port, const char* path) {
  httplib::Client client("127.0.0.1", port);
  client.set_tcp_nodelay(true);
  for (auto _ : state) {
    const auto answer = client.Post(path, kBody, "application/json");
    if (!answer || answer->status != 200) return state.SkipWithError("no answer");
  }
}

void hello(benchmark::State& state) {
  httplib::Server server;
  server.set_tcp_nodelay(true);
  server.Post("/hello", [](const httplib::Request&, httplib::Response& response) {
    response.set_content("hello", "text/plain");
  });
  const int port = server.bind_to_any_port("127.0.0.1");
  std::thread thread([&] { server.listen_after_bind(); });
  post(state, port, "/hello");
  server.stop();
  thread.join();
}

void verb(benchmark::State& state) {
  const TemporaryProgram program;
  Server server(program.program(), std::make_shared<const Router>(program.program()));
  const int port = server.bind("127.0.0.1", 0);
  std::thread thread([&] { server.run(); });
  post(state, port, "/command");
  server.stop();
  thread.join();
}

}  // namespace

BENCHMARK(hello)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK(verb)->Unit(benchmark::kMicrosecond)->UseRealTime();
