// The optional Python sidecar: a process of its own that serves what owner
// preferences hand to it, and verbs that the program doesn't know.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;
struct CallerContext;
struct Program;

struct SidecarState {
  std::mutex mutex;
  std::string state = "absent";  // as of the last look: ask sidecar_state()
  std::uint32_t pid = 0;
  int port = 0;
};

/// Whether a preference or ZURN_FUSION_SIDECAR asks for it.
bool sidecar_wanted(const std::filesystem::path& settings_dir);
/// Finds an interpreter, starts the sidecar and ties it to this program.
void sidecar_start(const std::shared_ptr<Program>& program);
/// "absent", "starting", "running" or "exited", as it is now.
std::string sidecar_state(Program& program);
bool sidecar_is_running(Program& program);

/// Posts {command, args}; the sidecar's answer, or a failure with "sidecar_absent",
/// "sidecar_exited" or "sidecar_unreachable".
Json sidecar_forward(Program& program, std::string_view command, const Json& args, const CallerContext& caller,
                     double timeout_seconds);
/// The same with 600 seconds.
Json sidecar_forward_long(Program& program, std::string_view command, const Json& args, const CallerContext& caller);
