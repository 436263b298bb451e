// Who may restart Fusion, and what the user has said about it.
#pragma once

#include <filesystem>
#include <initializer_list>
#include <string>

#include "core/base/json.h"

class HandlerContext;

/// From ZURN_FUSION_RESTART_POLICY, else the preference "restartPolicy". "force":
/// only agents work here, so unsaved work may go. "auto": the program restarts
/// Fusion by itself where nobody loses anything. Other texts mean neither.
std::string restart_policy(const std::filesystem::path& settings_dir);

/// Notes that an automatic restart refused, so that it isn't tried again at once.
void record_auto_restart_declined(const std::filesystem::path& settings_dir, const Json& why);
/// For half an hour.
bool auto_restart_declined_recently(const std::filesystem::path& settings_dir);

/// The user answered the restart notice with "I'll handle it". Empty on success, else what went wrong.
std::string hold_restarts_for_user(const std::filesystem::path& settings_dir, const std::string& notification);
/// Whether they did so in the last four hours.
bool user_holds_restart(const std::filesystem::path& settings_dir);
/// Whether that still holds: it also ends when the add-in answers.
bool user_owns_restart(HandlerContext& context);
/// The refusal to restart Fusion then; `more` comes before its text.
Json restart_owned_by_user(std::initializer_list<Json::Member> more = {});
