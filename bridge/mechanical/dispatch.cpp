/*
 * Takes a write from admission through the add-in call to an outcome in the journal, and later
 * settles dispatches left open. mech_dispatch_write admits the request and calls the add-in. It
 * goes on to mech_reconcile if the add-in says for this very dispatch that execution began, and
 * otherwise to arbitrate, where the claim file decides. mech_dispatch_phase and
 * mech_sweep_dispatches draw on the same files once no request waits. The process-wide set of
 * in-flight ids keeps them off dispatches whose request is still at work, so an id has to be in
 * that set before the journal names it.
 */
#include "bridge/mechanical/dispatch.h"

#include <chrono>
#include <set>

#include "bridge/mechanical/dispatch_files.h"
#include "core/base/hashes.h"
#include "core/base/reply.h"
#include "core/mech/admission.h"
#include "core/mech/failures.h"
#include "core/mech/replay.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "version.h"

namespace fs = std::filesystem;

namespace {

using enum ClaimState::Kind;

constexpr double kStaleSeconds = 24 * 3600 + 1;  // more than a day

// The first two mutexes each guard the member declared after them. `settling` guards no member but
// a stretch of mech_dispatch_phase, which takes journals_mutex while holding it; taking the two
// the other way round could deadlock.
struct ProcessState {
  std::mutex journals_mutex;
  std::map<fs::path, std::unique_ptr<OperationJournal>> journals;
  std::mutex in_flight_mutex;
  std::set<std::string> in_flight;
  std::mutex settling;  // a second thread would take the first one's half-written fence for the add-in's claim
};

ProcessState& process_state() {
  static ProcessState* const state = new ProcessState;  // requests may outlive main()
  return *state;
}

/// A new dispatch id, which nobody else settles for as long as this lives.
class DispatchInFlight {
 public:
  // `id` is declared further down but has its initializer, so it is complete before this body
  // runs.
  DispatchInFlight() {
    const std::lock_guard lock(process_state().in_flight_mutex);
    process_state().in_flight.insert(id);
  }
  ~DispatchInFlight() {
    const std::lock_guard lock(process_state().in_flight_mutex);
    process_state().in_flight.erase(id);
  }
  // A copy would carry the same id, and the first of the two to be destroyed would take it out of
  // the set while the other still relies on it.
  DispatchInFlight(const DispatchInFlight&) = delete;
  DispatchInFlight& operator=(const DispatchInFlight&) = delete;

  const std::string id = random_hex_id();
};

bool is_in_flight(const std::string& dispatch_id) {
  const std::lock_guard lock(process_state().in_flight_mutex);
  return process_state().in_flight.contains(dispatch_id);
}

/// The add-in's own answer to this dispatch, and not a report on why there is none.
bool answers(const Json& addin_answer, const DispatchDescriptor& descriptor) {
  return addin_answer["dispatchId"] == descriptor["dispatchId"];
}

// Reads the record afresh, so the reply shows what the journal holds now and not what the caller
// last saw.
Json replay_as_stored(OperationJournal& journal, const CurrentSession& session, const DispatchDescriptor& descriptor) {
  return mech_replay_admitted(journal, session, record_or_null(journal, descriptor));
}

Json record_result(const fs::path& folder, const CurrentSession& session, const DispatchDescriptor& descriptor,
                   const Json& result) {
  Json reply = mech_record_terminal(mech_journal_open(folder), session, descriptor, result);
  // The files go only once the journal confirms that it holds the outcome. Until then the result
  // file is kept, and a later sweep can record it from there.
  if (reply["durability"]["terminalRecorded"].is_true())
    mech_dispatch_cleanup(folder, descriptor["dispatchId"].as_text());
  return reply;
}

// While the request waits

bool describes(const DispatchDescriptor& descriptor, const Json& request) {
  // The same key isn't enough: the digest must match too, so other arguments under a reused
  // operationId don't pass for this operation.
  return operation_key(descriptor) == operation_key(request) &&
         descriptor["requestDigest"] == Json(request_digest(request));
}

Json record_execution(const fs::path& folder, const CurrentSession& session, const DispatchDescriptor& descriptor,
                      const Json& request, const Json& observed_document, const Json& addin_answer) {
  OperationJournal& journal = mech_journal_open(folder);
  try {
    if (!belongs_to(session, descriptor) || !describes(descriptor, request))
      return operation_failure(session, "operation_conflict",
                               "Dispatch identity does not match this session and canonical operation.");
    // The record moves to executing before any result is looked for. If the transition isn't
    // applied, the record it returns is replayed and the result at hand is left alone.
    const Transition start = mech_transition(journal, descriptor, kExecuting, observed_document);
    if (!start.applied) return mech_replay_admitted(journal, session, start.record);
  } catch (const JournalError& error) {
    return failure_reply(journal, session, error, descriptor, {.remember = true});
  }
  // The result file comes first; the answer's own result counts only if it is an object and the
  // answer belongs to this dispatch. With neither, the record stays as it is and so do the files,
  // so that a result written later can still be picked up.
  std::optional<Json> result = mech_result_read(folder, descriptor["dispatchId"].as_text());
  if (!result && answers(addin_answer, descriptor) && addin_answer["result"].is_object())
    result = addin_answer["result"];
  return result ? record_result(folder, session, descriptor, *result) : replay_as_stored(journal, session, descriptor);
}

/// The add-in didn't say that it began. Whether it did, or still may, is decided by the claim.
Json arbitrate(const fs::path& folder, const CurrentSession& session, const DispatchDescriptor& descriptor,
               const Json& request, const Json& addin_answer) {
  OperationJournal& journal = mech_journal_open(folder);
  const std::string& dispatch_id = descriptor["dispatchId"].as_text();
  // This call tries to put down the fence itself, so asking and deciding are one step. After it
  // the add-in either has the claim already or can't get it any more, unless the file system
  // failed.
  const ClaimState claim = mech_claim_expire(folder, dispatch_id);
  if (claim.kind == claimed)
    return mech_reconcile(folder, session, descriptor, request, claim.observed_document, addin_answer);
  // Nothing is decided here, so the journal isn't touched: the reply is the stored record along
  // with the reason.
  if (claim.kind == unavailable) {
    Json reply = replay_as_stored(journal, session, descriptor);
    reply.set("dispatchArbitration", claim.problem);
    return reply;
  }
  if (!answers(addin_answer, descriptor)) return mech_stale_dispatch_guard(journal, session, descriptor, addin_answer);
  // The add-in itself answered for this dispatch without having claimed it, so its result goes
  // into the guard and the fence can go. On the line before, with no such answer, the fence stays.
  Json reply = mech_stale_dispatch_guard(journal, session, descriptor, addin_answer["result"]);
  mech_dispatch_cleanup(folder, dispatch_id);
  return mech_merge_record(std::move(reply), addin_answer);
}

// Afterwards

Json lost_before_claim() {
  return failure("request_expired_before_execution",
                 "The bridge lost this dispatch before the add-in claimed it; it never ran.");
}

void settle_claimed(const fs::path& folder, const CurrentSession& session, const DispatchDescriptor& descriptor,
                    std::string_view phase, const Json& observed_document) {
  try {
    // A record that is already executing has made this transition, so only a dispatched one needs
    // it before its result is recorded.
    if (phase == kDispatched) mech_transition(mech_journal_open(folder), descriptor, kExecuting, observed_document);
  } catch (const JournalError&) {
    // Recording the result fails too then, and keeps it for the caller to see.
  }
  // Without a result file the record stays executing, and a later pass looks again.
  if (const auto result = mech_result_read(folder, descriptor["dispatchId"].as_text()))
    record_result(folder, session, descriptor, *result);
}

bool is_stale(const fs::path& claim) {
  // A claim that is gone, or whose time can't be read, doesn't count as stale.
  const std::optional<fs::file_time_type> changed = changed_at(claim);
  if (!changed) return false;
  // The file clock may count from another epoch than the system clock, so the time is converted
  // before the subtraction. A claim written at second 1000000 is kept at 1086400, when it is 86400
  // seconds old, and is stale from 1086401 on.
  const auto written = std::chrono::file_clock::to_sys(*changed);
  return now_secs() - std::chrono::duration<double>(written.time_since_epoch()).count() >= kStaleSeconds;
}

/// Throws when the journal can't tell whether it has one.
std::optional<OperationRecord> record_of_dispatch(const fs::path& folder, const std::string& dispatch_id) {
  // A file name holds only the dispatch id, while the journal is searched by operation key. The
  // key is taken from the result file, or from the claim if there is no result. Without a key
  // there is no record, and the caller goes by the claim's age.
  std::optional<Json> names = mech_result_read(folder, dispatch_id);
  if (!names) names = read_json_file(mech_claim_path(folder, dispatch_id));
  const std::optional<OperationKey> key = operation_key(names);
  return key ? journal_with_store(mech_journal_open(folder), *key) : std::nullopt;
}

/// The add-in may have started anew since the request read `session`. Without its claim, an open dispatch of that
/// newer session would pass for one that never ran.
bool is_of_ended_session(const fs::path& folder, const CurrentSession& session, const OperationRecord& record) {
  return !belongs_to(session, record) && !belongs_to(mech_last_session_id(folder), record);
}

void sweep_dispatch(const fs::path& folder, const CurrentSession& session, const std::string& dispatch_id) {
  const std::optional<OperationRecord> record = record_of_dispatch(folder, dispatch_id);
  // The key leads to the operation's record, which may name another dispatch. mech_dispatch_phase
  // works on the id in the record, so it is called only when that is the one being swept.
  if (record && (*record)["dispatchId"] == Json(dispatch_id)) mech_dispatch_phase(folder, session, *record);
  // The phase is judged from the record as read before the settling above. Age counts only where
  // no record was found.
  const bool done_with =
      record ? mech_phase_is_terminal(phase_of(*record)) || is_of_ended_session(folder, session, *record)
             : is_stale(mech_claim_path(folder, dispatch_id));
  if (done_with) mech_dispatch_cleanup(folder, dispatch_id);
}

}  // namespace

OperationJournal& mech_journal_open(const fs::path& folder) {
  const std::lock_guard lock(process_state().journals_mutex);
  // The map holds pointers, so a returned reference stays valid when other folders are added. The
  // lock covers lookup and creation, not the use of the journal afterwards.
  std::unique_ptr<OperationJournal>& journal = process_state().journals[folder];
  if (!journal) journal.reset(new OperationJournal{.source_version = kVersion, .opener = {folder}});
  return *journal;
}

Json mech_dispatch_write(const fs::path& folder, const CurrentSession& session, const Json& request, const Json& extras,
                         const AddinCall& addin) {
  const DispatchInFlight dispatch;  // before the record names it, or a status request could fence it in between
  AdmitOutcome admission = mech_admit(mech_journal_open(folder), session, request, dispatch.id);
  // Without a dispatch the admission has its reply ready, and the add-in isn't called.
  if (!admission.dispatch) return std::move(admission.reply);
  const DispatchDescriptor& descriptor = *admission.dispatch;

  // The extras go into a copy, because record_execution later compares the digest of `request`
  // with the admitted one.
  Json command = request;
  command.merge(extras).set("_dispatch", Json::object({{"dispatchId", dispatch.id}}));
  const Json answer = addin("mechanical", command);
  if (answers(answer, descriptor) && answer["nativeExecutionStarted"].is_true())
    return mech_reconcile(folder, session, descriptor, request, answer["observedDocument"], answer);
  return arbitrate(folder, session, descriptor, request, answer);
}

Json mech_reconcile(const fs::path& folder, const CurrentSession& session, const DispatchDescriptor& descriptor,
                    const Json& request, const Json& observed_document, const Json& addin_answer) {
  Json reply = record_execution(folder, session, descriptor, request, observed_document, addin_answer);
  // An operation that succeeded has no error, and its caller no use for the advice to try again.
  if (reply["success"].is_true() && !answers(addin_answer, descriptor)) return reply;
  return mech_merge_record(std::move(reply), addin_answer);
}

void mech_dispatch_phase(const fs::path& folder, const CurrentSession& session, const OperationRecord& record) {
  const std::string_view phase = phase_of(record);
  const std::string& dispatch_id = record["dispatchId"].as_text();
  if (phase != kDispatched && phase != kExecuting) return;
  // A dispatch in flight is left to the request that waits for it, and one of another session is
  // left alone.
  if (dispatch_id.empty() || !belongs_to(session, record) || is_in_flight(dispatch_id)) return;
  DispatchDescriptor descriptor;
  for (const char* key : {"sessionId", "operationId", "requestDigest", "dispatchId"}) descriptor.set(key, record[key]);

  const std::lock_guard lock(process_state().settling);
  // Read under the lock, so that a fence written by another thread is complete by now. Only where
  // no claim can be read does this try to create one.
  std::optional<ClaimState> claim = mech_claim_read(folder, dispatch_id);
  if (!claim) claim = mech_claim_expire(folder, dispatch_id);
  // A claimed dispatch may have run, so its result is sought; a fenced or expired one is closed as
  // never run. If the claim is unavailable, the record stays open.
  if (claim->kind == claimed)
    settle_claimed(folder, session, descriptor, phase, claim->observed_document);
  else if (claim->kind != unavailable)
    mech_stale_dispatch_guard(mech_journal_open(folder), session, descriptor, lost_before_claim());
}

void mech_sweep_dispatches(const fs::path& folder, const CurrentSession& session) {
  // The ids are collected before the loop starts, so deleting files in it doesn't disturb the
  // directory listing.
  for (const std::string& dispatch_id : mech_claimed_dispatches(folder)) {
    try {
      // The check stands here as well as in mech_dispatch_phase because sweep_dispatch may also
      // delete files that a waiting request still needs. Errors are caught for each id, so one
      // failure doesn't stop the rest.
      if (!is_in_flight(dispatch_id)) sweep_dispatch(folder, session, dispatch_id);
    } catch (const JournalError&) {
      // The files may be all that tells that the operation ran.
    }
  }
}
