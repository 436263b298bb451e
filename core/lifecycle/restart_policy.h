// May Fusion be restarted with unsaved work in it? Only under `RestartPolicy::force`. Whatever restarts Fusion asks
// here for the policy, and whether the user has kept restarts for himself; at_stake.h tells what a restart would lose.
#pragma once

#include <filesystem>
#include <initializer_list>
#include <string>

#include "core/base/json.h"

class HandlerContext;

/// As set in ZURN_FUSION_RESTART_POLICY, else in the preference "restartPolicy".
enum class RestartPolicy {
  ask,        // any other text: the user decides, also about a hung Fusion
  automatic,  // "auto", or nothing is set: the program restarts Fusion by itself where nobody loses anything
  force,      // "force": only agents work here, so unsaved work may go
};
RestartPolicy restart_policy(const std::filesystem::path& settings_dir);
/// The same as it was written, in lower case, for answers and records.
std::string restart_policy_text(const std::filesystem::path& settings_dir);

/// Notes that a restart by the program itself was refused, and why. Whoever asks about the add-in is told.
void record_auto_restart_declined(const std::filesystem::path& settings_dir, const Json& why);
/// For half an hour.
bool auto_restart_declined_recently(const std::filesystem::path& settings_dir);

/// The user answered the restart notice with "I'll handle it". Empty on success, else what went wrong.
std::string hold_restarts_for_user(const std::filesystem::path& settings_dir, const std::string& notification);
/// Whether they did so in the last four hours.
bool user_holds_restart(const std::filesystem::path& settings_dir);
/// Whether that still holds: it also ends when the add-in answers, and is forgotten then.
bool user_owns_restart(HandlerContext& context);
/// The refusal to restart Fusion then; `more` comes before its text.
Json restart_owned_by_user(std::initializer_list<Json::Member> more = {});
