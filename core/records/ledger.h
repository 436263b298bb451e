// actions.jsonl: one line for every action that the program took by itself.
#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

#include "core/base/json.h"

/// Appends {at, epoch, action, pid, …extra}. A ledger that can't be written is
/// no reason to stop: failures are dropped.
void ledger_append(const std::filesystem::path& settings_dir, std::string_view action,
                   const Json& extra = Json::object());

/// The lines whose `epoch` is at least `since`, oldest first. The file only
/// grows, so just its end is read: `max_bytes` at most.
std::vector<Json> ledger_since(const std::filesystem::path& settings_dir, double since,
                               std::size_t max_bytes = 4 << 20);
