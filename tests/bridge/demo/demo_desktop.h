// A simulated desktop with the program on it as its callers meet it: over HTTP, and with all that it does around every
// command to Fusion.
#pragma once

#include <gtest/gtest.h>

#include "core/channels/addin_files.h"
#include "core/lifecycle/addin_gates.h"
#include "core/system/clock.h"
#include "tests/support/running_server.h"
#include "tests/support/simulator.h"

class DemoDesktop {
 public:
  explicit DemoDesktop(Simulator::Fusion state) : fusion(state) {
    program.program()->gates = addin_gates();
    sync_addin(program.context().host());
  }

  Json post(std::string_view verb, const Json& args = Json::object()) const {
    return parse_json(server_.post(json_text(Json::object({{"command", verb}, {"args", args}}))).body).value_or(Json());
  }
  Json post(std::string_view verb, const char* args) const { return post(verb, parse_json(args).value()); }

  /// Puts a design of that name into the user's cloud; it isn't open then.
  void make_cloud_design(const std::string& name) const {
    EXPECT_TRUE(post("fusion_schematic", R"({"action": "create"})")["success"].is_true());
    EXPECT_TRUE(post("fusion_show_2d_board", R"({"make": true})")["success"].is_true());
    EXPECT_TRUE(post("fusion_save_to_cloud", Json::object({{"name", name}}))["success"].is_true());
    EXPECT_TRUE(post("fusion_close_all_documents")["success"].is_true());
  }

  const Simulator fusion;
  const TemporaryProgram program{fusion};

 private:
  const RunningServer server_{program};
};
