#include "bridge/signin/signin_profile.h"

#include "core/context.h"
#include "core/system/files.h"
#include "os-win/os_host.h"

std::optional<std::string> load_signin_profile(const HandlerContext& context) {
  const Json record =
      read_json_file(context.host().home_dir() / ".zurn" / "fusion-signin" / "profile.json").value_or(Json());
  const std::string& profile = record["profile"].as_text();
  return profile.empty() ? std::nullopt : std::optional(profile);
}
