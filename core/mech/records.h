// The record of one mechanical operation, and what must hold of it whenever it is read or written.
//
//   admitted -> dispatched -> executing -> succeeded | failed
//       '-----------'-> not_executed
#pragma once

#include <cstddef>
#include <optional>
#include <string_view>

#include "core/base/json.h"
#include "core/mech/store.h"

/// storageVersion, sessionId, operationId, operation, sourceVersion, requestDigest, requestedTarget,
/// observedDocument, phase, createdAt, updatedAt, events [{phase, at}], dispatchId, result.
using OperationRecord = Json;

inline constexpr std::size_t kRecordByteLimit = 4 << 20;

inline constexpr std::string_view kAdmitted = "admitted";
inline constexpr std::string_view kDispatched = "dispatched";
inline constexpr std::string_view kExecuting = "executing";
inline constexpr std::string_view kSucceeded = "succeeded";
inline constexpr std::string_view kFailed = "failed";
inline constexpr std::string_view kNotExecuted = "not_executed";

inline std::string_view phase_of(const OperationRecord& record) { return record["phase"].as_text(); }
bool mech_phase_is_terminal(std::string_view phase);
/// Null while the operation is open; at its end an object whose `success` says what the phase says.
bool result_fits_phase(const Json& result, std::string_view phase);

/// The row's record; throws `JournalError` when anything about it is wrong.
OperationRecord check_stored_record(const OperationRow& row, std::size_t byte_limit = kRecordByteLimit);
/// `get` and `check_stored_record`; nothing when there is no such row.
std::optional<OperationRecord> load_record(OperationStore& store, const OperationKey& key);
/// Throws `JournalError` instead of writing what couldn't be read back.
void store_record(OperationStore& store, const OperationRecord& record);

/// The answer for an operation that has ended: its result, and that it is recorded.
Json recorded_reply(const OperationRecord& record, bool replayed);
