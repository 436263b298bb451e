/*
 * Guards the form of operation records on their way into and out of the store.
 * `check_stored_record` is the common gate: `load_record` passes the row it finds through it, and
 * `store_record` does the same with the row it is about to put, so a record that couldn't be read
 * back is refused before it replaces a good one.
 */
#include "core/mech/records.h"

#include "core/base/hashes.h"
#include "core/base/text.h"

namespace {

constexpr const char* kCorrupt = "operation_storage_corrupt";
constexpr std::size_t kDigestLength = 64;
// Each transition adds one event, and the longest path has three of them after admission.
constexpr std::size_t kMostEvents = 6;

JournalError malformed() { return {kCorrupt, "Operation record is malformed."}; }

const Json& required(const Json& record, std::string_view key) {
  const Json* value = record.find(key);
  if (!value) throw malformed();
  return *value;
}

bool is_phase(std::string_view text) {
  return text == kAdmitted || text == kDispatched || text == kExecuting || mech_phase_is_terminal(text);
}

/// Throws for a missing member, as far as it gets.
bool header_is_valid(const Json& record, const OperationKey& key) {
  // Looked up first, so that a missing member is reported as malformed before any value is
  // compared.
  for (const char* name : {"phase", "events", "requestDigest", "storageVersion"}) required(record, name);
  const std::size_t events = record["events"].items().size();
  const bool valid =
      json_equal(record["storageVersion"], kStorageVersion) && required(record, "sessionId") == Json(key.first) &&
      required(record, "operationId") == Json(key.second) && is_phase(phase_of(record)) &&
      char_count(record["requestDigest"].as_text()) == kDigestLength && events >= 1 && events <= kMostEvents;
  if (!valid) return false;
  for (const char* name : {"createdAt", "updatedAt"})
    if (!record[name].is_number() && !record[name].is_bool()) throw malformed();
  return true;
}

}  // namespace

bool mech_phase_is_terminal(std::string_view phase) {
  return phase == kSucceeded || phase == kFailed || phase == kNotExecuted;
}

bool result_fits_phase(const Json& result, std::string_view phase) {
  // For "succeeded" `success` must be true, for "failed" and "not_executed" false; an open phase
  // takes no result at all.
  return mech_phase_is_terminal(phase) ? result["success"] == Json(phase == kSucceeded) : result.is_null();
}

OperationRecord check_stored_record(const OperationRow& row, std::size_t byte_limit) {
  // Size comes first, so an oversized text is neither hashed nor parsed.
  if (row.record_json.size() > byte_limit || sha256_hex(row.record_json) != row.record_digest)
    throw JournalError{kCorrupt, "Operation record digest or size is invalid."};
  std::optional<Json> record = parse_json(row.record_json);
  if (!record) throw malformed();
  // The ids inside the record must equal the row's key, so a record stored under another
  // operation's key is refused.
  const bool valid = header_is_valid(*record, row.key);
  const Json& result = required(*record, "result");
  // Encoding the parsed record again must give the stored bytes: text that parses but isn't in
  // canonical form fails here even when its digest fits.
  if (!valid || !result_fits_phase(result, phase_of(*record)) ||
      mech_record_size_check(*record, byte_limit) != row.record_json)
    throw JournalError{kCorrupt, "Operation record identity, phase or canonical encoding is invalid."};
  return *std::move(record);
}

std::optional<OperationRecord> load_record(OperationStore& store, const OperationKey& key) {
  const std::optional<OperationRow> row = store.get(key);
  if (!row) return std::nullopt;
  return check_stored_record(*row);
}

void store_record(OperationStore& store, const OperationRecord& record) {
  OperationRow row;
  row.key = {record["sessionId"].as_text(), record["operationId"].as_text()};
  row.record_json = mech_record_size_check(record, kRecordByteLimit);
  row.record_digest = sha256_hex(row.record_json);
  check_stored_record(row);
  store.put(row);
}

Json recorded_reply(const OperationRecord& record, bool replayed) {
  // Meant for a terminal phase, which callers check first; the result of an open record is null.
  Json reply = record["result"];
  reply.set("durability", Json::object({{"terminalRecorded", true},
                                        {"storageVersion", kStorageVersion},
                                        {"recordedSessionId", record["sessionId"]},
                                        {"phase", record["phase"]}}));
  if (replayed) reply.set("replayed", true);
  return reply;
}
