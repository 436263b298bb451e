#include "tests/support/simulator.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <stdexcept>

#include "core/channels/addin_files.h"
#include "core/cloud/account.h"
#include "core/cloud/tokens.h"
#include "core/system/clock.h"
#include "core/system/http.h"
#include "os-win/os_host.h"

namespace {

constexpr const char* kProgram = SOURCE_FOLDER "/simulator/run.py";

std::string read_line(int fd) {
  std::string line;
  char c = 0;
  while (::read(fd, &c, 1) == 1 && c != '\n') line += c;
  return line;
}

}  // namespace

Simulator::Simulator(Fusion fusion, double speed) {
  const std::string home = home_.path().string(), speed_text = std::to_string(speed);
  int input[2], output[2];
  if (::pipe2(input, O_CLOEXEC) != 0 || ::pipe2(output, O_CLOEXEC) != 0) throw std::runtime_error("no pipe");
  pid_ = ::fork();
  if (pid_ == 0) {
    ::dup2(input[0], STDIN_FILENO);
    ::dup2(output[1], STDOUT_FILENO);
    ::execlp("python3", "python3", kProgram, "--home", home.c_str(), "--speed", speed_text.c_str(), nullptr);
    ::_exit(127);
  }
  ::close(input[0]);
  ::close(output[1]);
  input_ = input[1];
  const auto ready = parse_json(read_line(output[0]));
  ::close(output[0]);
  if (!ready) throw std::runtime_error("the simulator did not start");

  for (const auto& [name, value] : (*ready)["env"].members()) {
    const char* old = std::getenv(name.c_str());
    environment_before_.emplace_back(name, old ? std::optional<std::string>(old) : std::nullopt);
    ::setenv(name.c_str(), value.as_text().c_str(), 1);
  }
  run_clock_at(speed, std::atof((*ready)["env"]["ZURN_CLOCK_START"].as_text().c_str()));
  control_url_ = (*ready)["control"].as_text();
  if (fusion == Fusion::running) {
    sync_addin(*os_host_new());  // as the program does at its start: Fusion loads add-ins only when it starts
    const Json started = control("start_fusion", Json::object({{"start_seconds", 1}, {"wait", 600}}));
    if (!started["ready"].is_true()) throw std::runtime_error("the simulated Fusion's add-in did not answer");
  }
}

Simulator::~Simulator() {
  ::close(input_);
  ::kill(pid_, SIGTERM);
  ::waitpid(pid_, nullptr, 0);
  for (const auto& [name, old] : environment_before_)
    old ? ::setenv(name.c_str(), old->c_str(), 1) : ::unsetenv(name.c_str());
}

Json Simulator::control(std::string_view what, const Json& args) const {
  Json request = Json::object({{"do", what}});
  request.merge(args);
  const HttpAnswer answer = http_post_json(control_url_, json_text(request), 100000);
  const Json reply = parse_json(answer.body).value_or(Json());
  EXPECT_TRUE(reply["success"].is_true()) << what << ": " << answer.problem << answer.body;
  return reply;
}

void Simulator::fault(std::string_view kind, std::string_view command, std::string_view where, const Json& more) const {
  Json fault = Json::object({{"where", where}, {"command", command}, {"kind", kind}});
  control("fault", fault.merge(more));
}

void Simulator::drops_the_connection_on(std::string_view command, std::string_view where) const {
  fault("drop", command, where);
}
void Simulator::is_slow_on(std::string_view command, double seconds, std::string_view where) const {
  fault("slow", command, where, Json::object({{"seconds", seconds}}));
}
void Simulator::answers_nonsense_on(std::string_view command, std::string_view where) const {
  fault("garbage", command, where);
}
void Simulator::is_silent_on(std::string_view command, std::string_view where) const {
  fault("silent", command, where);
}

std::int64_t Simulator::shows_dialog(std::string_view category, const Json& changes) const {
  Json dialog = Json::object({{"category", category}});
  return control("dialog", dialog.merge(changes))["hwnd"].as_int();
}

std::string Simulator::dialog_answers() const {
  std::string lines;
  for (const Json& answer : control("state")["answers"].items())
    lines += answer["category"].as_text() + ": " + text_arg(answer, "answer", "closed") + "\n";
  return lines;
}

void Simulator::signs_in_to_cloud() const {
  const std::string client_id = "sim-client";
  const Json tokens = control("sign_in_to_cloud", Json::object({{"client_id", client_id}}))["tokens"];
  const auto folder = home_.path() / ".zurn" / "fusion-aps";
  EXPECT_EQ(aps_write_json(folder, "config.json", Json::object({{"client_id", client_id}})), "");
  EXPECT_EQ(aps_store_tokens(folder, tokens), "");
}

std::vector<Json> Simulator::asked(std::string_view where, std::string_view command) const {
  return control("asked", Json::object({{"where", where}, {"command", command}}))["asked"].items();
}
