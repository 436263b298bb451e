#include "core/desktop/fusion_options.h"

#include <re2/re2.h>

#include "core/base/members.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "os-win/os_host.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* kDisplayRisk =
    "Fusion Electronics may crash with an unrecoverable D3D12 error (SkiaWindowContextDx12), on any monitor";
constexpr const char* kDisplayFix =
    "Unplug the DisplayLink (USB) display adapters and restart Fusion; Fusion re-detects at launch.";
constexpr const char* kDisplaySource = "Fusion's NMachineSpecificOptions.xml: IndirectDisplayAdapterDetected=1";
constexpr const char* kDisplayHint =
    "DisplayLink detected: Fusion Electronics may crash with an unrecoverable D3D12 error. Unplug the DisplayLink "
    "adapters and restart Fusion before a tour or an Electronics import.";

fs::path options_folder(OsHost& host) { return host.roaming_dir() / "Autodesk" / "Neutron Platform" / "Options"; }

/// UTF-16 with the lower byte first; a last odd byte is dropped.
std::string from_utf16(std::string_view bytes) {
  const auto unit = [&](std::size_t at) {
    const auto byte = [&](std::size_t i) { return static_cast<char32_t>(static_cast<unsigned char>(bytes[i])); };
    return at + 1 < bytes.size() ? byte(at) | byte(at + 1) << 8 : 0;
  };
  std::string text;
  for (std::size_t at = 0; at + 1 < bytes.size(); at += 2) {
    const char32_t first = unit(at), second = unit(at + 2);
    if (first < 0xD800 || first > 0xDFFF) {
      append_utf8(text, first);
    } else if (first < 0xDC00 && second >= 0xDC00 && second <= 0xDFFF) {
      append_utf8(text, 0x10000 + ((first - 0xD800) << 10) + (second - 0xDC00));
      at += 2;
    } else {
      append_utf8(text, 0xFFFD);
    }
  }
  return text;
}

/// Fusion writes its options as UTF-8 or as UTF-16 with a byte-order mark.
std::string read_options(const fs::path& path) {
  const std::string bytes = read_file(path).text;
  return bytes.starts_with("\xFF\xFE") ? from_utf16(std::string_view(bytes).substr(2)) : to_utf8(bytes);
}

std::optional<std::string> xml_option_value(const std::string& options, const char* name) {
  std::string value;
  const std::string pattern = fill(R"re(<{}\b[^>]*\bValue="([^"]*)")re", {name});
  return RE2::PartialMatch(options, pattern, &value) ? std::optional(value) : std::nullopt;
}

}  // namespace

std::optional<std::string> modeling_orientation(OsHost& host, const std::string& user_id) {
  // The id comes from Fusion and becomes a folder's name.
  if (user_id.empty() || user_id == "." || user_id == ".." || user_id.find_first_of("/\\:") != std::string::npos)
    return std::nullopt;
  const std::string options = read_options(options_folder(host) / user_id / "NGlobalOptions.xml");
  std::string digit;
  if (!RE2::PartialMatch(options, R"re(sceneUpOptionId[^>]*Value="(\d)")re", &digit)) return std::nullopt;
  if (digit == "0") return "yup";
  if (digit == "1") return "zup";
  return std::nullopt;
}

std::optional<Json> display_adapter_warning(OsHost& host) {
  const std::string options = read_options(options_folder(host) / "NMachineSpecificOptions.xml");
  if (xml_option_value(options, "IndirectDisplayAdapterDetected") != "1") return std::nullopt;
  return Json::object({{"indirectDisplayAdapter", true},
                       {"graphicsDriver", xml_option_value(options, "driverOptionId")},
                       {"risk", kDisplayRisk},
                       {"fix", kDisplayFix},
                       {"source", kDisplaySource}});
}

Json add_display_warning(OsHost& host, Json reply) {
  if (!reply.is_object()) return reply;
  const std::optional<Json> warning = display_adapter_warning(host);
  if (!warning) return reply;
  reply.set("displayWarning", *warning);
  reply.set("_hint", trim(std::string(kDisplayHint) + " " + text_member(reply, "_hint")));
  return reply;
}
