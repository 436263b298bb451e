/*
 * Reads operation records and moves them from phase to phase. `mech_transition` loads the record,
 * compares the request digest, asks `may_enter` and `check_generation`, changes the record in
 * `enter_phase`, then stores and commits it. An exception before the commit closes the store,
 * which rolls the change back. The store is opened and used under `journal.mutex`.
 */
#include "core/mech/journal.h"

#include "core/system/clock.h"

namespace {

constexpr const char* kConflict = "operation_conflict";
constexpr const char* kInvalid = "operation_record_invalid";

// False is an ordinary answer, for a move that comes too early or too late. Only an unsupported
// target throws, and "admitted" is one, as no transition leads there.
bool may_enter(std::string_view target, std::string_view from) {
  if (target == kDispatched) return from == kAdmitted;
  if (target == kExecuting) return from == kDispatched;
  if (target == kNotExecuted) return from == kAdmitted || from == kDispatched;
  if (target == kSucceeded || target == kFailed) return from == kExecuting;
  throw JournalError{kInvalid, "Unsupported operation phase transition."};
}

/// Once a dispatch has claimed an operation, only that dispatch may move it on.
void check_generation(const OperationRecord& record, const Json& dispatch_id) {
  // An admitted record has no claim yet, so no dispatch ID is compared for it.
  if (phase_of(record) != kAdmitted && (dispatch_id.as_text().empty() || dispatch_id != record["dispatchId"]))
    throw JournalError{kConflict, "Dispatch generation does not match the durable record."};
}

void enter_phase(OperationRecord& record, std::string_view target, const Json& dispatch_id, const Json& evidence) {
  if (target == kDispatched) {
    if (!bounded_string(dispatch_id)) throw JournalError{kInvalid, "Dispatch ID is required."};
    record.set("dispatchId", dispatch_id);
  } else if (target == kExecuting) {
    record.set("observedDocument", evidence);
  } else {
    if (!result_fits_phase(evidence, target)) throw JournalError{kInvalid, "Terminal phase contradicts its result."};
    record.set("result", evidence);
  }
  // One reading of the clock serves both, so `updatedAt` equals the time of the last event.
  const double now = now_secs();
  record.set("phase", target);
  record.set("updatedAt", now);
  record.member("events").push_back(Json::object({{"phase", target}, {"at", now}}));
}

}  // namespace

bool belongs_to(const CurrentSession& session, const Json& operation) {
  return session && operation["sessionId"] == Json(*session);
}

std::optional<OperationRecord> journal_with_store(OperationJournal& journal, const OperationKey& key) {
  // Declared before the store, so it is released only after the store has closed.
  const std::lock_guard lock(journal.mutex);
  std::optional<OperationStore> store = journal.opener.open(false);
  if (!store) return std::nullopt;
  return load_record(*store, key);
}

OperationRecord record_or_null(OperationJournal& journal, const Json& operation) {
  const std::optional<OperationKey> key = operation_key(operation);
  try {
    return key ? journal_with_store(journal, *key).value_or(Json()) : Json();
  } catch (const JournalError&) {
    return {};
  }
}

Transition mech_transition(OperationJournal& journal, const DispatchDescriptor& descriptor, std::string_view target,
                           const Json& evidence) {
  const std::lock_guard lock(journal.mutex);
  OperationStore store = *journal.opener.open(true);
  std::optional<OperationRecord> record =
      load_record(store, {descriptor["sessionId"].as_text(), descriptor["operationId"].as_text()});
  // The same ids with another digest mean another request, which must not move this record.
  if (!record || (*record)["requestDigest"] != descriptor["requestDigest"])
    throw JournalError{kConflict, "Operation claim does not match its durable admission."};
  // A second "dispatched" finds the phase already "dispatched", so `applies` is false and the
  // caller learns that the claim was taken.
  const bool applies = may_enter(target, phase_of(*record));
  if (applies) {
    check_generation(*record, descriptor["dispatchId"]);
    enter_phase(*record, target, descriptor["dispatchId"], evidence);
    store_record(store, *record);
  }
  // Also ends the transaction that `open(true)` began when nothing was stored.
  std::move(store).commit();
  return {*std::move(record), applies};
}
