/*
 * Answers a repeated request from what is already known, in order of weight: the recorded result,
 * then the failure answer kept in memory, then the phase of the open record.
 */
#include "core/mech/replay.h"

#include "core/mech/failures.h"

Json mech_replay_admitted(OperationJournal& journal, const CurrentSession& session, const OperationRecord& record) {
  if (mech_phase_is_terminal(phase_of(record))) return recorded_reply(record, true);
  if (const std::optional<OperationKey> key = operation_key(record))
    if (std::optional<Json> payload = cached_failure_payload(journal, *key)) return *std::move(payload);

  Json reply = Json::object({{"success", false}, {"sessionId", session}, {"operationId", record["operationId"]}});
  // An admission without a dispatch claim can't be reported as in progress, so its outcome is
  // unknown, not pending.
  if (phase_of(record) == kAdmitted) {
    reply.set("errorCode", "operation_reconciliation_required");
    reply.set("outcome", "unknown");
    require_reconciliation(reply);
    reply.set("error", "Admission has no durable dispatch claim. Query status; automatic redispatch is disabled.");
  } else {
    reply.set("errorCode", "operation_in_progress");
    reply.set("error", "Operation is admitted; query its recorded status. No duplicate dispatch occurred.");
    reply.set("phase", record["phase"]);
    reply.set("outcome", "pending");
  }
  return reply;
}
