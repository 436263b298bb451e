/*
 * Finds, reads and writes the small JSON files that hold the cloud account, all in one folder
 * below the user's home. Reading doesn't report failure: a file that gives no JSON counts as an
 * empty object, so a look-up in it finds nothing. Writing hands back a text that callers have to
 * look at themselves.
 */
#include "core/cloud/account.h"

#include <algorithm>
#include <chrono>

#include "core/base/text.h"
#include "core/context.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "os-win/os_host.h"

namespace fs = std::filesystem;

fs::path aps_dir(const HandlerContext& context) { return context.host().home_dir() / ".zurn" / "fusion-aps"; }

Json aps_read_json(const fs::path& folder, std::string_view name) {
  return read_json_file(folder / name).value_or(Json::object());
}

std::string aps_write_json(const fs::path& folder, std::string_view name, const Json& value) {
  return write_private_file(folder / name, json_pretty_text(value));
}

std::string aps_client_id(const fs::path& folder) {
  return aps_read_json(folder, "config.json")["client_id"].as_text();
}

// Pairs each port with both host names, so two ports give four addresses.
std::vector<std::string> aps_redirect_uris(const HandlerContext& context) {
  std::vector<std::string> uris;
  for (const int port : context.addresses().cloud.signin_ports)
    for (const char* host : {"localhost", "127.0.0.1"})
      uris.push_back(fill("http://{}:{}/fusion-aps/callback", {host, std::to_string(port)}));
  return uris;
}

std::optional<double> seconds_since_change(const fs::path& path) {
  const std::optional<fs::file_time_type> changed = changed_at(path);
  if (!changed) return std::nullopt;
  // The file system's clock is the real one, also when the program's runs faster.
  const double age = std::chrono::duration<double>(fs::file_time_type::clock::now() - *changed).count();
  // A negative age would pass for younger than a limit, and kept top folders would stay fresh
  // until the clock had caught up.
  return age < 0 ? std::nullopt : std::optional(age);
}
