#include "core/mech/admission.h"

#include "core/mech/failures.h"
#include "core/mech/replay.h"
#include "core/system/clock.h"

namespace {

constexpr const char* kConflict = "operation_conflict";
constexpr const char* kInvalid = "operation_record_invalid";
constexpr const char* kSessionMismatch = "session_mismatch";

void check_names(const OperationJournal& journal, const Json& request) {
  if (!bounded_string(request["sessionId"]) || !bounded_string(request["operationId"]))
    throw JournalError{kInvalid, "Session and operation IDs must be bounded strings."};
  if (!bounded_string(request["op"]) || !bounded_string(journal.source_version))
    throw JournalError{kInvalid, "Operation name and source version must be bounded strings."};
}

OperationRecord new_record(const OperationJournal& journal, const Json& request, const std::string& digest) {
  const double now = now_secs();
  return Json::object({{"storageVersion", kStorageVersion},
                       {"sessionId", request["sessionId"]},
                       {"operationId", request["operationId"]},
                       {"operation", request["op"]},
                       {"sourceVersion", journal.source_version},
                       {"requestDigest", digest},
                       {"requestedTarget", request["target"]},
                       {"observedDocument", nullptr},
                       {"phase", kAdmitted},
                       {"createdAt", now},
                       {"updatedAt", now},
                       {"events", Json::array({Json::object({{"phase", kAdmitted}, {"at", now}})})},
                       {"dispatchId", nullptr},
                       {"result", nullptr}});
}

struct Admission {
  OperationRecord record;
  bool is_new;
};

Admission find_or_add_record(OperationJournal& journal, const Json& request, const std::string& digest) {
  const OperationKey key = *operation_key(request);
  const std::lock_guard lock(journal.mutex);
  OperationStore store = *journal.opener.open(true);
  // A damaged row may be the very operation that comes back now.
  for (const OperationRow& row : store.load_all()) check_stored_record(row);

  std::optional<OperationRecord> record = load_record(store, key);
  const bool is_new = !record;
  if (is_new) {
    if (store.count() >= journal.record_limit)
      throw JournalError{"operation_capacity", "Durable operation history is full; no records are evicted."};
    record = new_record(journal, request, digest);
    store_record(store, *record);
  } else if (const std::string& existing = (*record)["requestDigest"].as_text(); existing != digest) {
    throw JournalError{kConflict, "operationId was already used with different arguments.", existing};
  }
  std::move(store).commit();
  return {*std::move(record), is_new};
}

Json admission_failed(OperationJournal& journal, const CurrentSession& session, const JournalError& error,
                      const DispatchDescriptor& descriptor) {
  if (error.existing_request_digest) {
    Json reply = failure_reply(journal, session, error, descriptor, {.not_executed = true});
    reply.set("conflict", Json::object({{"scope", "submitted_request"},
                                        {"existingRequestDigest", *error.existing_request_digest}}));
    return reply;
  }
  // The outcome is unknown, not "not executed": an earlier attempt of the same operation may have run.
  const OperationRecord record = record_or_null(journal, descriptor);
  if (record["requestDigest"] == descriptor["requestDigest"]) remember_admission(journal, session, record);
  return failure_reply(journal, session, error, descriptor, {.remember = true});
}

AdmitOutcome answered(Json reply) { return {std::nullopt, std::move(reply)}; }

AdmitOutcome claim_for_dispatch(OperationJournal& journal, const CurrentSession& session,
                                const DispatchDescriptor& descriptor) {
  try {
    const Transition claim = mech_transition(journal, descriptor, kDispatched);
    if (!claim.applied) return answered(mech_replay_admitted(journal, session, claim.record));
    return {descriptor, {}};
  } catch (const JournalError& error) {
    return answered(failure_reply(journal, session, error, descriptor, {.not_executed = true, .remember = true}));
  }
}

}  // namespace

AdmitOutcome mech_admit(OperationJournal& journal, const CurrentSession& session, const Json& request,
                        std::string_view dispatch_id) {
  if (!belongs_to(session, request))
    return answered(operation_failure(
        session, kSessionMismatch,
        "Old-session operation history is readable, but native execution is never replayed across sessions."));
  DispatchDescriptor descriptor = Json::object({{"sessionId", request["sessionId"]},
                                                {"operationId", request["operationId"]},
                                                {"requestDigest", ""},
                                                {"dispatchId", dispatch_id}});
  try {
    const std::string digest = request_digest(request);
    descriptor.set("requestDigest", digest);
    const Json canonical = canonical_request(request);
    check_names(journal, canonical);
    const Admission admission = find_or_add_record(journal, canonical, digest);
    remember_admission(journal, session, admission.record);
    if (!admission.is_new) return answered(mech_replay_admitted(journal, session, admission.record));
  } catch (const JournalError& error) {
    return answered(admission_failed(journal, session, error, descriptor));
  }
  return claim_for_dispatch(journal, session, descriptor);
}

Json mech_record_terminal(OperationJournal& journal, const CurrentSession& session,
                          const DispatchDescriptor& descriptor, const Json& result) {
  try {
    const Transition end =
        mech_transition(journal, descriptor, result["success"].is_true() ? kSucceeded : kFailed, result);
    if (!end.applied)
      throw JournalError{kConflict, "Terminal transition lost its executing claim; outcome requires reconciliation."};
    return recorded_reply(end.record, false);
  } catch (const JournalError& error) {
    return failure_reply(journal, session, error, descriptor, {.observed_result = &result});
  }
}

Json mech_stale_dispatch_guard(OperationJournal& journal, const CurrentSession& session,
                               const DispatchDescriptor& descriptor, const Json& result) {
  if (!belongs_to(session, descriptor)) {
    Json reply =
        operation_failure(session, kSessionMismatch, "A stale dispatch cannot update history from a previous session.");
    reply.set("outcome", "unknown");
    return reply;
  }
  Json evidence = result;  // what is no object becomes one without `success`, which the transition refuses
  evidence.set("sessionId", descriptor["sessionId"]);
  evidence.set("operationId", descriptor["operationId"]);
  evidence.set("nativeExecutionStarted", false);
  try {
    const Transition end = mech_transition(journal, descriptor, kNotExecuted, evidence);
    return end.applied ? recorded_reply(end.record, false) : mech_replay_admitted(journal, session, end.record);
  } catch (const JournalError& error) {
    return failure_reply(journal, session, error, descriptor, {.remember = true});
  }
}
