/*
 * Answers whether Fusion may be restarted, from a policy word and two small notes kept in the
 * settings folder. Each note is a JSON file that stores the time it was written under "at", so it
 * runs out by age and outlives this process. The note of a refused automatic restart ends by age
 * alone, while the user's hold also ends when the add-in answers, and the check that notices this
 * deletes the file.
 */
#include "core/lifecycle/restart_policy.h"

#include "core/base/text.h"
#include "core/context.h"
#include "core/lifecycle/probes.h"
#include "core/records/ledger.h"
#include "core/records/settings.h"
#include "core/system/clock.h"
#include "core/system/environment.h"
#include "core/system/files.h"
#include "core/system/paths.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* kHoldFile = "user_restart_hold.json";
constexpr double kHoldSeconds = 4 * 3600;
constexpr const char* kDeclinedFile = "auto_restart_declined.json";
constexpr double kDeclinedSeconds = 1800;

constexpr const char* kHeldError =
    "Fusion is running without its add-in, and the user chose 'I'll handle it' on the restart notice - so the bridge "
    "will NOT restart Fusion. The user owns that restart now.";
constexpr const char* kHeldHint =
    "Do not call fusion_start or fusion_restart_for_addin. Wait for the user to restart Fusion themselves (the hold "
    "releases the moment the add-in answers), or ask them again with fusion_restart_for_addin only if THEY change "
    "their mind.";

}  // namespace

RestartPolicy restart_policy(const fs::path& settings_dir) {
  const std::string text = restart_policy_text(settings_dir);
  if (text == "force") return RestartPolicy::force;
  return text == "auto" ? RestartPolicy::automatic : RestartPolicy::ask;
}

std::string restart_policy_text(const fs::path& settings_dir) {
  const std::string variable = environment("ZURN_FUSION_RESTART_POLICY");
  // A variable that isn't valid UTF-8, or holds nothing but blanks, counts as unset, and the
  // preference decides.
  const std::string_view wanted = is_utf8(variable) ? trim(variable) : "";
  if (!wanted.empty()) return lower(wanted);
  const Json preference = prefs_get(settings_dir, "restartPolicy").value_or(Json());
  // The preference isn't trimmed as the variable is: " auto" with a leading blank, or empty text,
  // matches no known word and ends up as ask in restart_policy.
  return preference.is_text() ? lower(preference.as_text()) : "auto";
}

void record_auto_restart_declined(const fs::path& settings_dir, const Json& why) {
  // Without the record, the next automatic restart refuses for the same reason.
  (void)write_file(settings_dir / kDeclinedFile, json_text(Json::object({{"at", now_secs()}, {"why", why}})));
  ledger_append(settings_dir, "auto_restart_declined", Json::object({{"why", why}}));
}

bool auto_restart_declined_recently(const fs::path& settings_dir) {
  // Without a readable note there is no number under "at", which counts as not declined.
  const Json at = read_json_file(settings_dir / kDeclinedFile).value_or(Json())["at"];
  return at.is_number() && now_secs() - at.as_double() < kDeclinedSeconds;
}

std::string hold_restarts_for_user(const fs::path& settings_dir, const std::string& notification) {
  return write_file(settings_dir / kHoldFile,
                    json_text(Json::object({{"at", now_secs()}, {"notification", notification}})));
}

bool user_holds_restart(const fs::path& settings_dir) {
  const std::optional<Json> hold = read_json_file(settings_dir / kHoldFile);
  // The limit itself still counts: a hold 14400 seconds old stands, one of 14401 doesn't.
  return hold && now_secs() - (*hold)["at"].as_double() <= kHoldSeconds;
}

bool user_owns_restart(HandlerContext& context) {
  // The add-in is asked only while a hold stands. Past this line the hold has run out, was never
  // there, or the add-in has answered. Deleting the file then keeps an old hold from coming back
  // into force if the add-in falls silent again within the four hours.
  if (user_holds_restart(context.settings_dir()) && !addin_app_state_quick(context)) return true;
  remove_entry(context.settings_dir() / kHoldFile);
  return false;
}

Json restart_owned_by_user(std::initializer_list<Json::Member> more) {
  Json reply = Json::object({{"success", false}, {"errorCode", "user_owns_restart"}});
  reply.merge(Json::object(more));
  return reply.merge(Json::object({{"error", kHeldError}, {"_hint", kHeldHint}}));
}
