// When the journal can't be written, the caller still learns what is known: whether the operation may have run, and
// what the add-in said of it. Nothing durable holds that, so the last such answer of each operation stays in memory.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/mech/journal.h"

/// What the caller of `failure_reply` knows of the operation.
struct FailureFacts {
  const Json* observed_result = nullptr;  // what the add-in answered, and the journal failed to record
  bool not_executed = false;              // it certainly never began
  bool remember = false;                  // keep the answer for retries; an observed result is always kept
};

Json failure_reply(OperationJournal& journal, const CurrentSession& session, const JournalError& error,
                   const DispatchDescriptor& descriptor, const FailureFacts& facts);

/// Only failures of operations that were noted so are kept. A record of another session isn't noted.
void remember_admission(OperationJournal& journal, const CurrentSession& session, const OperationRecord& record);
/// The last failure answer that was kept for the operation.
std::optional<Json> cached_failure_payload(OperationJournal& journal, const OperationKey& key);

/// The first 4096 characters.
std::string bounded_error_text(std::string_view text);
/// {success: false, sessionId, errorCode, error}: how most failures of mechanical operations begin.
Json operation_failure(const CurrentSession& session, std::string_view code, std::string_view error);
/// Adds to an answer that nothing durable tells the outcome, and that somebody has to find it out.
void require_reconciliation(Json& reply);
