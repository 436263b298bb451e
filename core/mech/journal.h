// The journal of mechanical operations: what was admitted, and what became of it.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "core/mech/records.h"

inline constexpr std::int64_t kRecordLimit = 10'000;

/// The add-in session that is live now; there may be none.
using CurrentSession = std::optional<std::string>;
/// Whether the `sessionId` of a request, descriptor or record is that session.
bool belongs_to(const CurrentSession& session, const Json& operation);

/// sessionId, operationId, requestDigest, dispatchId: one handing over of one operation to the add-in.
using DispatchDescriptor = Json;

/// What couldn't be written down, kept for as long as the process lives (core/mech/failures.h).
struct PersistenceFailureCache {
  struct Payload {
    Json reply;
    std::size_t bytes = 0;  // of its observed result
  };

  std::mutex mutex;  // never held together with the journal's
  std::map<OperationKey, Payload> payloads;
  std::map<OperationKey, std::string> admitted_digests;
  std::size_t payload_bytes = 0;
};

struct OperationJournal {
  std::string source_version;
  OperationStoreOpener opener;
  std::int64_t record_limit = kRecordLimit;
  std::mutex mutex = {};  // held from each opening of the store to its end
  PersistenceFailureCache failures = {};
};

/// The record, without writing or creating anything; throws `JournalError` when it can't be read.
std::optional<OperationRecord> journal_with_store(OperationJournal& journal, const OperationKey& key);
/// The same for those who have no use for the error: null for no record, and for an unreadable one.
OperationRecord record_or_null(OperationJournal& journal, const Json& operation);

struct Transition {
  OperationRecord record;  // as it is stored now
  bool applied;            // false: the phase can't be entered from the record's, and nothing was written
};

/// Moves the descriptor's operation into the phase `target`, in one committed transaction. `evidence` is the observed
/// document for "executing", and the result for a terminal phase. Throws `JournalError`; the record is unchanged then.
Transition mech_transition(OperationJournal& journal, const DispatchDescriptor& descriptor, std::string_view target,
                           const Json& evidence = {});
