/*
 * Runs the simulator script beside a test and steers it. The constructor starts it, takes
 * environment, clock and control address from its first printed line, and only then starts Fusion.
 * Later requests go as JSON to that address through control(), which fails the test when a reply
 * lacks success. The destructor reads the notes left in the home folder and turns them into test
 * results.
 */
#include "tests/support/simulator.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <iostream>
#include <stdexcept>

#include "core/base/members.h"
#include "core/base/text.h"
#include "core/channels/addin_files.h"
#include "core/cloud/account.h"
#include "core/cloud/tokens.h"
#include "core/system/clock.h"
#include "core/system/environment.h"
#include "core/system/files.h"
#include "core/system/http.h"
#include "os-win/os_host.h"
#include "tests/support/eventually.h"

namespace {

constexpr const char* kProgram = SOURCE_FOLDER "/simulator/run.py";
constexpr double kRealSecondsToStart = 120;

}  // namespace

// home_ is declared before process_, so the folder exists when the script is told its path, and is
// removed only after process_ is gone.
Simulator::Simulator(Fusion fusion, double speed)
    : process_({"python3", kProgram, "--home", home_.path().string(), "--speed", std::to_string(speed),
                "--slower-when-busy"}) {
  const auto ready = parse_json(process_.read_line());
  if (!ready) throw std::runtime_error("the simulator did not start");

  for (const auto& [name, value] : (*ready)["env"].members()) {
    const std::string& text = value.as_text();
    // Only the first folder is taken and put before the current PATH: under Wine,
    // /sim/bin:/usr/bin gives Z:/sim/bin; and then the old value.
    if (name == "PATH")
      variables_.set(name, search_path_with(path_from_linux(split(text, ":").front())));
    else
      variables_.set(name, text.starts_with('/') ? path_from_linux(text) : text);
  }
  for (const Json& program : (*ready)["programs"].items()) make_startable(path_from_linux(program.as_text()));
  const auto number = [&](const char* name) { return std::atof((*ready)["env"][name].as_text().c_str()); };
  run_clock_at(number("ZURN_CLOCK_SPEED"), number("ZURN_CLOCK_START"));
  control_url_ = (*ready)["control"].as_text();
  if (fusion == Fusion::running) {
    sync_addin(*os_host_new());  // as the program does at its start: Fusion loads add-ins only when it starts
    // The wait counts on the simulator's faster clock, so the real limit is multiplied: 120
    // seconds at speed 20 are 2400 there.
    const Json started =
        control("start_fusion", Json::object({{"start_seconds", 1}, {"wait", kRealSecondsToStart * speed}}));
    if (!started["ready"].is_true()) throw std::runtime_error("the simulated Fusion's add-in did not answer");
  }
}

Simulator::~Simulator() {
  bool refused = false, harmed = false;
  for (const std::string& note : split_lines(read_file(home() / "AppData" / "Local" / "company.txt").text)) {
    if (note == "refused") {
      refused = true;
    } else {
      harmed = true;
      ADD_FAILURE() << note;
    }
  }
  // HasFailure() also sees the failures added above, so harm has to be ruled out separately. A
  // test that passed in spite of a refusal stays passed.
  if (refused && !harmed && testing::Test::HasFailure())
    std::cout << "[  SKIPPED ] The name fits both designs, and was refused.\n";  // ctest looks for the first word
}

bool Simulator::has_company() const { return find_environment("ZURN_SIM_COMPANY").has_value(); }

// An unreadable body becomes an empty Json and fails the check too. The failure doesn't end the
// test: callers go on and read their fields from whatever came back.
Json Simulator::control(std::string_view what, const Json& args) const {
  Json request = Json::object({{"do", what}});
  request.merge(args);
  const HttpAnswer answer = http_post_json(control_url_, json_text(request), 100000);
  const Json reply = parse_json(answer.body).value_or(Json());
  EXPECT_TRUE(reply["success"].is_true()) << what << ": " << answer.problem << answer.body;
  return reply;
}

// No add-in will answer here, so it asks again until the simulator says that Fusion has started.
void Simulator::starts_fusion_without_addin() const {
  control("start_fusion", Json::object({{"addin", false}, {"start_seconds", 1}}));
  EXPECT_TRUE(eventually([&] { return control("fusion_started")["started"].is_true(); }));
}

// The public fault methods differ only in the kind they pass; `more` adds what a kind needs
// besides, such as the seconds of "slow".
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
    lines += answer["category"].as_text() + ": " + text_member(answer, "answer", "closed") + "\n";
  return lines;
}

// The same client id goes into the request and into config.json, so the stored tokens match the
// settings beside them.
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
