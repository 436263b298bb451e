/*
 * Builds the answers for operations whose journal write failed and keeps the last of them in
 * memory. `remember_admission` must have noted an operation's digest before `failure_reply` keeps
 * anything for it; `cached_failure_payload` then hands the kept answer to later status queries and
 * retries. The three share `journal.failures` and use its maps only under its own mutex.
 */
#include "core/mech/failures.h"

#include "core/base/hashes.h"
#include "core/base/text.h"

namespace {

constexpr std::size_t kLongestErrorText = 4096;
constexpr std::size_t kLargestShownResult = 64 << 10;
constexpr std::size_t kCacheByteLimit = 4 << 20;

Json error_summary(const JournalError& error) {
  return Json::object({{"code", error.code}, {"message", bounded_error_text(error.message)}});
}

// Size decides how much is told. Up to 65536 bytes the caller gets digest, length and, from
// `add_observed_result`, the result itself; up to `kRecordByteLimit` only digest and length. A
// text of 100000 bytes thus gives `bytes` 100000 and `resultOmitted`, but no `observedResult`.
Json observation_of(const std::string& result_text) {
  if (result_text.size() > kRecordByteLimit)
    return Json::object(
        {{"resultOmitted", true}, {"reason", "Observed result exceeds record limits or is not canonical JSON."}});
  Json observation = Json::object({{"sha256", sha256_hex(result_text)}, {"bytes", result_text.size()}});
  if (result_text.size() > kLargestShownResult) observation.set("resultOmitted", true);
  return observation;
}

void add_observed_result(Json& reply, const JournalError& error, const Json& result) {
  const std::string text = canonical_json(result);
  reply.set("errorCode", "operation_reconciliation_required");
  reply.set("nativeExecutionStarted", true);
  reply.set("rollbackClaimed", false);
  reply.set("persistenceError", error_summary(error));
  reply.set("observation", observation_of(text));
  if (text.size() <= kLargestShownResult) reply.set("observedResult", result);
  require_reconciliation(reply);
}

// These two need the cache's lock.

bool was_admitted_here(const PersistenceFailureCache& cache, const OperationKey& key, const Json& digest) {
  const auto admitted = cache.admitted_digests.find(key);
  return admitted != cache.admitted_digests.end() && digest == Json(admitted->second);
}

void keep_payload(PersistenceFailureCache& cache, const OperationKey& key, Json reply) {
  PersistenceFailureCache::Payload& payload = cache.payloads[key];
  // A new entry starts with 0 bytes; an earlier one gives its share back first, so a replaced
  // answer isn't counted twice.
  cache.payload_bytes -= payload.bytes;
  payload.bytes = canonical_json(reply["observedResult"]).size();
  // 64 results of 65536 bytes fill the 4194304 exactly and are kept; the next one loses its result
  // but keeps digest and length in `observation`. Its share is then 0, so replacing it later
  // subtracts nothing.
  if (cache.payload_bytes + payload.bytes > kCacheByteLimit) {
    reply.erase("observedResult");
    if (Json* observation = reply.find("observation")) observation->set("resultOmitted", true);
    payload.bytes = 0;
  }
  cache.payload_bytes += payload.bytes;
  payload.reply = std::move(reply);
}

}  // namespace

Json failure_reply(OperationJournal& journal, const CurrentSession& session, const JournalError& error,
                   const DispatchDescriptor& descriptor, const FailureFacts& facts) {
  Json reply = operation_failure(session, error.code, bounded_error_text(error.message));
  reply.set("outcome", facts.not_executed ? "not_executed" : "unknown");
  // Null stands for not knowing; an observed result turns it into true below.
  reply.set("nativeExecutionStarted", facts.not_executed ? Json(false) : Json());
  reply.set("operationId", descriptor["operationId"]);
  reply.set("requestDigest", descriptor["requestDigest"]);
  if (facts.observed_result) add_observed_result(reply, error, *facts.observed_result);

  PersistenceFailureCache& cache = journal.failures;
  const std::optional<OperationKey> key = operation_key(descriptor);
  const std::lock_guard lock(cache.mutex);
  // The digest must match too: a descriptor that reuses the ids for another request neither
  // overwrites the kept answer nor receives it.
  if (!key || !was_admitted_here(cache, *key, descriptor["requestDigest"])) return reply;
  const auto earlier = cache.payloads.find(*key);
  if (!facts.observed_result && earlier != cache.payloads.end() && !earlier->second.reply["observation"].empty()) {
    // What the add-in once answered is worth more than the news that the journal still fails.
    reply = earlier->second.reply;
    reply.set("laterPersistenceFailure", error_summary(error));
  } else if (!facts.observed_result && !facts.remember) {
    return reply;
  }
  require_reconciliation(reply);
  // The cache gets a copy, so this caller still sees the full result when the limit makes the
  // cache drop it.
  keep_payload(cache, *key, reply);
  return reply;
}

void remember_admission(OperationJournal& journal, const CurrentSession& session, const OperationRecord& record) {
  const std::optional<OperationKey> key = operation_key(record);
  if (!key || !belongs_to(session, record)) return;
  const std::lock_guard lock(journal.failures.mutex);
  // The first digest noted for a key stays; a later call with another one changes nothing.
  journal.failures.admitted_digests.try_emplace(*key, record["requestDigest"].as_text());
}

std::optional<Json> cached_failure_payload(OperationJournal& journal, const OperationKey& key) {
  const std::lock_guard lock(journal.failures.mutex);
  const auto found = journal.failures.payloads.find(key);
  if (found == journal.failures.payloads.end()) return std::nullopt;
  return found->second.reply;
}

std::string bounded_error_text(std::string_view text) { return first_chars(text, kLongestErrorText); }

Json operation_failure(const CurrentSession& session, std::string_view code, std::string_view error) {
  return Json::object({{"success", false}, {"sessionId", session}, {"errorCode", code}, {"error", error}});
}

void require_reconciliation(Json& reply) {
  reply.set("reconciliationRequired", true);
  reply.set("durability", Json::object({{"terminalRecorded", false}}));
}
