// What a test under Wine asks of Linux; run.py answers.
#pragma once

#include <string>
#include <vector>

#include "core/base/json.h"
#include "core/system/sockets.h"

class LinuxSide {
 public:
  explicit LinuxSide(const Json& request);
  /// Hangs up, and waits until the other side has finished.
  ~LinuxSide();
  LinuxSide(const LinuxSide&) = delete;
  LinuxSide& operator=(const LinuxSide&) = delete;

  /// What comes before that byte, or before the answer's end.
  std::string read_until(char end) const;

 private:
  SocketHandle socket_;
};

/// The request to run a program with this one's home and settings.
Json request_to_run(const std::vector<std::string>& command);

/// Where a script lies for which the relay stands: in this folder beside it, under the same name.
inline constexpr const char* kScriptFolder = "on_linux";
