/*
 * Reads and changes the settings object. Each read loads the file anew, so a change by another
 * process shows at the next call. Writers hand their edit to `update_json_file` and pass on its
 * answer. The switches at the end build on `prefs_get` and differ in what a missing key means.
 */
#include "core/records/settings.h"

#include "core/system/files.h"

namespace {

constexpr const char* kFile = "prefs.json";

bool is_off(const std::filesystem::path& settings_dir, std::string_view key) {
  // An empty optional equals no value, so a missing key leaves the switch on.
  return prefs_get(settings_dir, key) == Json(false);
}

}  // namespace

Json prefs_all(const std::filesystem::path& settings_dir) {
  const auto prefs = read_json_file(settings_dir / kFile);
  return prefs && prefs->is_object() ? *prefs : Json::object();
}

std::optional<Json> prefs_get(const std::filesystem::path& settings_dir, std::string_view key) {
  const Json prefs = prefs_all(settings_dir);
  // Points into the local `prefs`, so the value is copied out on return. A key that holds null
  // gives a null value, which is not the same as nothing.
  const Json* value = prefs.find(key);
  return value ? std::optional(*value) : std::nullopt;
}

std::string prefs_set(const std::filesystem::path& settings_dir, std::string_view key, const Json& value) {
  return prefs_change(settings_dir, key, [&](Json& stored) { stored = value; });
}

std::string prefs_change(const std::filesystem::path& settings_dir, std::string_view key,
                         const std::function<void(Json&)>& change) {
  return update_json_file(settings_dir / kFile, [&](Json& prefs) { change(prefs.member(key)); });
}

std::string prefs_merge(const std::filesystem::path& settings_dir, const Json& members) {
  // Counts as success, and the file isn't touched or made.
  if (members.empty()) return {};
  return update_json_file(settings_dir / kFile, [&](Json& prefs) { prefs.merge(members); });
}

bool auto_update_is_on(const std::filesystem::path& settings_dir) { return !is_off(settings_dir, "autoUpdateFusion"); }
bool driving_badge_is_on(const std::filesystem::path& settings_dir) {
  return !is_off(settings_dir, "showDrivingBadge");
}
bool window_sizing_is_on(const std::filesystem::path& settings_dir) {
  return !is_off(settings_dir, "sizeFusionWindow");
}

bool notices_go_to_all_computers(const std::filesystem::path& settings_dir) {
  // A missing key becomes null, which leaves the broadcast off.
  return json_truthy(prefs_get(settings_dir, "notifyBroadcast").value_or(Json()));
}

bool owned_by_sidecar(const std::filesystem::path& settings_dir, std::string_view owner_key) {
  // Only this exact text hands over; a missing key or another value doesn't.
  return prefs_get(settings_dir, owner_key) == Json("sidecar");
}
