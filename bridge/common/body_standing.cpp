/*
 * Keeps the reasons for unclear bodies by URN in a JSON file in the settings folder.
 */
#include "bridge/common/body_standing.h"

#include "core/system/files.h"

namespace {

constexpr const char* kFile = "unclear_bodies.json";  // {urn: why}

}  // namespace

void note_unclear_body(const std::filesystem::path& settings_dir, const std::string& urn, const Json& standing) {
  if (standing["status"].as_text() == "unclear")
    (void)update_json_file(settings_dir / kFile, [&](Json& bodies) { bodies.set(urn, standing["why"]); });
}

std::string why_body_is_unclear(const std::filesystem::path& settings_dir, const std::string& urn) {
  // No file, unreadable JSON and an unknown URN all give the empty text, so "nothing noted" reads
  // as "not unclear".
  return parse_json(read_file(settings_dir / kFile).text).value_or(Json())[urn].as_text();
}
