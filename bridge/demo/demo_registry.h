// The progress records of all step-list tours since the program started, by their demoId.
// One lock guards them all; readers get copies. Which tour a caller means, the verbs in bridge/tour/ decide.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

using DemoRecord = Json;

/// Replaces a record of the same id.
void demo_registry_insert(const std::string& demo_id, DemoRecord record);

std::optional<DemoRecord> demo_registry_get(const std::string& demo_id);

/// Lets `change` edit the record under the lock, so it must neither wait nor call
/// anybody. Nothing happens when there is no such record.
void demo_registry_update(const std::string& demo_id, const std::function<void(DemoRecord&)>& change);

/// Whether the record holds true under `key`, which it then loses: a press acts once.
bool demo_registry_take_flag(const std::string& demo_id, std::string_view key);

/// Appends to the array under `key`; anything else there is replaced by an array.
void demo_record_push(DemoRecord& record, std::string_view key, Json value);

/// What the remote panel and fusion_demo_control can ask of a tour.
enum class DemoTransport { pause, resume, next, prev, exit };

/// Sets the flags on which the tour acts between two steps. All but a pause end a pause.
void demo_record_request(DemoRecord& record, DemoTransport request);
