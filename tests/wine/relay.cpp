// A Windows program that stands for a Linux script, and is copied under that script's name. It hands on its arguments,
// runs as long as the script does, and ends as that ended.

#include <fcntl.h>
#include <io.h>

#include <cstdio>
#include <filesystem>
#include <string>
#include <vector>

#include "core/system/win32.h"
#include "tests/wine/linux_side.h"

int wmain(int count, wchar_t** arguments) {
  const std::filesystem::path own = arguments[0];
  std::vector<std::string> command = {(own.parent_path() / kScriptFolder / own.filename()).string()};
  for (int i = 1; i < count; ++i) command.push_back(from_wide(arguments[i]));
  Json request = request_to_run(command);
  request.set("folder", std::filesystem::current_path().string());

  const LinuxSide script(request);
  const std::string printed = script.read_until('\0');
  _setmode(_fileno(stdout), _O_BINARY);
  std::fwrite(printed.data(), 1, printed.size(), stdout);
  const std::string code = script.read_until('\0');
  return code.empty() ? 127 : std::stoi(code);
}
