/*
 * Answers what became of an operation by reading its durable record first and the in-memory
 * failure cache second. `status_of` handles a record that was read, `unreadable` a journal that
 * failed, and a missing record gives an unknown outcome. The answers for valid input all start
 * from `status_head`.
 */
#include "core/mech/history.h"

#include "core/base/reply.h"
#include "core/mech/failures.h"

namespace {

// `dispatchId` and `result` are left out; the result reaches the answer through `recorded_reply`
// instead.
constexpr const char* kHistoryKeys[] = {"storageVersion", "sessionId",     "operationId",     "operation",
                                        "sourceVersion",  "requestDigest", "requestedTarget", "observedDocument",
                                        "phase",          "createdAt",     "updatedAt",       "events"};

struct Standing {
  const char* state;
  Json outcome;
  bool needs_reconciliation;
};

/// `payload` is the failure answer that was kept for the operation, or null.
Standing standing_of(std::string_view phase, bool historical, const Json& payload) {
  // The order of these cases decides. A terminal phase wins even for a record of an earlier
  // session, since its outcome is written down. An "executing" record of another session is
  // "interrupted"; in the live session it is "reconciliation_required" with a kept failure answer
  // and "running" without one.
  if (mech_phase_is_terminal(phase)) return {phase == kSucceeded ? "succeeded" : "failed", "recorded", false};
  if (historical) return {"interrupted", "unknown", true};
  if (!payload.is_null()) return {"reconciliation_required", payload["outcome"], true};
  // Admitted doesn't count as running, because no dispatch has claimed the operation yet.
  if (phase == kAdmitted) return {"reconciliation_required", "unknown", true};
  return {"running", "pending", false};
}

// The session that was asked about and the live one can differ, so both are named.
Json status_head(bool success, const OperationKey& key, const CurrentSession& session) {
  return Json::object(
      {{"success", success}, {"sessionId", key.first}, {"currentSessionId", session}, {"operationId", key.second}});
}

Json outcome_unknown(const OperationKey& key, const CurrentSession& session, const JournalError& why) {
  Json reply = status_head(false, key, session);
  return reply.merge(Json::object({{"errorCode", why.code}, {"error", why.message}, {"outcome", "unknown"}}));
}

Json unreadable(OperationJournal& journal, const OperationKey& key, const CurrentSession& session,
                const JournalError& error) {
  // With the journal unreadable, the kept answer is the one source left; without it
  // `persistenceFailure` and `observedResult` are null.
  const Json payload = cached_failure_payload(journal, key);
  return outcome_unknown(key, session, error)
      .merge(Json::object({{"reconciliationRequired", true},
                           {"persistenceFailure", payload},
                           {"durability", Json::object({{"terminalRecorded", false}})},
                           {"observedResult", payload["observedResult"]}}));
}

Json status_of(OperationJournal& journal, const OperationKey& key, const CurrentSession& session,
               const OperationRecord& record) {
  const bool terminal = mech_phase_is_terminal(phase_of(record));
  // Without a live session every record is historical.
  const bool historical = !belongs_to(session, record);
  // Once the end is recorded, the durable result decides and a failure answer kept earlier is left
  // aside.
  const Json payload = terminal ? Json() : Json(cached_failure_payload(journal, key));
  const Standing standing = standing_of(phase_of(record), historical, payload);
  Json history = Json::object();
  for (const char* name : kHistoryKeys) history.set(name, record[name]);
  return status_head(true, key, session)
      .merge(Json::object({{"state", standing.state},
                           {"phase", record["phase"]},
                           {"historical", historical},
                           {"history", history},
                           {"outcome", standing.outcome},
                           {"nativeExecutionStarted", historical ? Json() : payload["nativeExecutionStarted"]},
                           {"reconciliationRequired", standing.needs_reconciliation},
                           {"result", terminal ? recorded_reply(record, false) : Json()},
                           {"observedResult", payload["observedResult"]},
                           {"persistenceFailure", payload}}));
}

}  // namespace

Json handle_mech_operation_status(OperationJournal& journal, const CurrentSession& session, const Json& args) {
  if (!bounded_string(args["sessionId"]) || !bounded_string(args["operationId"]))
    return failure("invalid_input", "Bounded sessionId and operationId strings are required.");
  // The dereference has no check of its own and relies on both strings having passed above.
  const OperationKey key = *operation_key(args);
  try {
    if (const auto record = journal_with_store(journal, key)) return status_of(journal, key, session, *record);
  } catch (const JournalError& error) {
    return unreadable(journal, key, session, error);
  }
  return outcome_unknown(
      key, session,
      {"operation_unknown", "No durable record identifies this operation; no execution inference is made."});
}
