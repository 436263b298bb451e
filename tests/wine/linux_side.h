// A test under Wine can't start or see Linux programs itself: it asks run.py, which runs on Linux beside it.
#pragma once

#include <string>
#include <vector>

#include "core/base/json.h"
#include "core/system/sockets.h"

/// One request and its answer.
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

/// Windows can't start a Linux script, so relay.exe is copied to where it was, under its name. The script itself lies
/// in this subfolder.
inline constexpr const char* kScriptFolder = "on_linux";
