#include "core/log.h"

#include <cstdio>
#include <string>

#include "core/base/text.h"

void log_line(std::string_view message) {
  // One write, so that lines of several threads don't mix; one line, whatever the message holds.
  std::string line = "[velquin] " + replace_all(replace_all(message, "\r", " "), "\n", " ") + "\n";
  std::fwrite(line.data(), 1, line.size(), stderr);
  std::fflush(stderr);
}
