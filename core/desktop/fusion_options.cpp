#include "core/desktop/fusion_options.h"

#include <re2/re2.h>

#include "core/system/files.h"
#include "os-win/os_host.h"

std::optional<std::string> modeling_orientation(OsHost& host, const std::string& user_id) {
  // The id comes from Fusion and becomes a folder's name.
  if (user_id.empty() || user_id == "." || user_id == ".." || user_id.find_first_of("/\\:") != std::string::npos)
    return std::nullopt;
  const auto options =
      host.roaming_dir() / "Autodesk" / "Neutron Platform" / "Options" / user_id / "NGlobalOptions.xml";
  std::string digit;
  if (!RE2::PartialMatch(read_file(options).text, R"re(sceneUpOptionId[^>]*Value="(\d)")re", &digit))
    return std::nullopt;
  if (digit == "0") return "yup";
  if (digit == "1") return "zup";
  return std::nullopt;
}
