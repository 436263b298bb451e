// Typed operations on 3D designs. Reads go straight to the add-in; a write runs exactly once, however often it is
// posted, and its outcome can be asked for later.

#include <algorithm>

#include "bridge/mechanical/dispatch.h"
#include "bridge/mechanical/dispatch_files.h"
#include "bridge/verbs.h"
#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/mech/failures.h"
#include "core/mech/history.h"
#include "core/mech/schemas.h"
#include "core/mech/validate.h"
#include "os-win/os_host.h"

namespace {

constexpr const char* kNoSessionHint =
    "No add-in session: Fusion is not running, its add-in is still loading, or the add-in predates 1.12.0-dev.10. "
    "Reads work; writes need the sessionId this verb returns once fusion_readiness is ready.";
constexpr const char* kSpentIdHint =
    "This write never ran, and its operationId will always answer so: to try again, post it with a new operationId.";

// Reads the session file anew on each call, so two calls within one request can differ if the
// add-in starts in between.
std::optional<AddinSession> addin_session(HandlerContext& context) {
  return mech_session_read(context.host().mech_journal_dir(), context.fusion_pids());
}

CurrentSession id_of(const std::optional<AddinSession>& session) {
  return session ? CurrentSession(session->id) : std::nullopt;
}

/// Leaves in `request` what makes the operation; answers what is for the add-in only.
Json take_extras(Json& request) {
  Json extras = Json::object();
  // These two are copied before the next loop erases them; `caller` and `_callerBudgetMs` are
  // dropped for good. This has to come before validation and the canonical form, so that a retry
  // which differs only in these four is still the same request.
  for (const char* key : {"foreground", "foregroundReason"})
    if (request.contains(key)) extras.set(key, request[key]);
  for (const char* key : {"foreground", "foregroundReason", "caller", "_callerBudgetMs"}) request.erase(key);
  return extras;
}

std::optional<ValidationFailure> check_request(const Json& request, const Json& schema, const CurrentSession& session) {
  if (!request.is_object()) return {{"invalid_input", "Arguments must be an object."}};
  if (schema.is_null())
    return {{"unsupported_operation", "Discover supported operations with fusion_mech_capabilities."}};
  // The arguments are checked for reads and writes alike, and the first failure found is the one
  // reported.
  if (auto wrong = mech_validate_args(request, schema, "args")) return wrong;
  if (std::vector<std::string> unknown = mech_unknown_field(request, schema); !unknown.empty()) {
    // Sorted, so that the same mistake gives the same message whatever order the names were found
    // in.
    std::ranges::sort(unknown);
    return {{"invalid_input", fill("Unknown operation arguments: {}", {join(unknown, ", ")})}};
  }
  // Reads end here: they need neither a session nor an operationId.
  if (!mech_is_write(request, schema)) return std::nullopt;
  if (!belongs_to(session, request))
    return {{"session_mismatch",
             "Old-session history is readable, but native execution requires the current add-in session."}};
  if (!bounded_string(request["operationId"]))
    return {
        {"operation_id_required", "Every write needs a unique operationId; retries must preserve the exact request."}};
  return std::nullopt;
}

Json mechanical(const Json& args, HandlerContext& context) {
  const CurrentSession session = id_of(addin_session(context));
  Json request = args;
  const Json extras = take_extras(request);
  const Json& schema = mechanical_schemas()[request["op"].as_text()];
  if (const auto wrong = check_request(request, schema, session))
    return operation_failure(session, wrong->code, wrong->message);
  try {
    // Comes after the checks, so only a request that fits its schema is brought into canonical
    // form. From here on this form is what gets admitted, digested and sent.
    request = canonical_request(request);
  } catch (const JournalError& error) {
    return operation_failure(session, error.code, error.message);
  }
  // A read bypasses the journal, so nothing is remembered of it and posting it again asks the
  // add-in again.
  if (!mech_is_write(request, schema)) return context.addin("mechanical", request.merge(extras));

  const std::filesystem::path folder = context.host().mech_journal_dir();
  // Settles what earlier requests left open before this one is admitted. If it repeats an
  // operation whose answer was lost, the admission can then find the outcome in the journal.
  mech_sweep_dispatches(folder, session);
  Json reply = mech_dispatch_write(folder, session, request, extras, context.addin_call());
  // The refusal's own advice is often to send the same again, which would only replay it.
  if (reply["durability"]["phase"] == Json(kNotExecuted))
    reply.set("_hint", trim(fill("{} {}", {text_member(reply, "_hint"), kSpentIdHint})));
  return reply;
}

Json mech_operation_status(const Json& args, HandlerContext& context) {
  const CurrentSession session = id_of(addin_session(context));
  const std::filesystem::path folder = context.host().mech_journal_dir();
  OperationJournal& journal = mech_journal_open(folder);
  // Has to come before the handler, which then reads a journal in which a dispatch that was left
  // open may already be settled. Asking for the status can thus record a result or fence a
  // dispatch, but it never sends anything to the add-in.
  mech_dispatch_phase(folder, session, record_or_null(journal, args));
  return handle_mech_operation_status(journal, session, args);
}

Json transactions_of(const std::optional<AddinSession>& session) {
  // The values for when there is no session, or its `transactions` is no object. Otherwise the
  // add-in's own object replaces this one as a whole; the two aren't merged.
  Json typed = Json::object({{"verified", false},
                             {"backend", "PTransaction"},
                             {"evidence", nullptr},
                             {"scope", "one active Fusion Design; no document lifecycle, files or cloud effects"}});
  if (session && session->transactions.is_object()) typed = session->transactions;
  return Json::object({{"genericAtomicBatch", false},
                       {"typedModelOperations", typed},
                       {"parameterRecovery", "compensating expression restore with semantic readback"},
                       {"newDesignRecovery", "discard only the new unsaved document"},
                       {"externalEffects", "exports publish atomically; model recovery does not undo files"}});
}

Json idempotency() {
  // The limits come from the constants themselves, so what callers are told changes along with
  // them.
  return Json::object(
      {{"scope", "durable history keyed by add-in session and operation ID"},
       {"capacity", kRecordLimit},
       {"storageVersion", kStorageVersion},
       {"databaseByteLimit", kDatabaseByteLimit},
       {"recordByteLimit", kRecordByteLimit},
       {"admission", "FULL SQLite commit before native dispatch"},
       {"restartBehavior", "old-session history is readable; native execution never replays across sessions"}});
}

Json mech_capabilities(const Json&, HandlerContext& context) {
  std::optional<AddinSession> session = addin_session(context);
  if (!session) {
    // The answer itself is ignored; the call is made for its waiting. The pids are forgotten only
    // afterwards, because a Fusion that came up meanwhile would be missing from the old list, and
    // mech_session_read would turn its session file down.
    context.addin("get_app_state");  // waits for an add-in that is on its way up
    context.forget_fusion_pids();
    session = addin_session(context);
  }
  Json reply =
      success({{"sessionId", id_of(session)},
               {"schemaVersion", 1},
               {"units",
                Json::object({{"length", "mm"}, {"angle", "deg"}, {"mass", "kg"}, {"area", "mm2"}, {"volume", "mm3"}})},
               {"operations", mechanical_schemas()},
               {"transactions", transactions_of(session)},
               {"idempotency", idempotency()}});
  // The reply is a success even without a session, as the list of operations holds either way; the
  // hint tells why writes must wait.
  if (!session) reply.set("_hint", kNoSessionHint);
  return reply;
}

}  // namespace

VerbTable mechanical_verbs() {
  // Only mech_capabilities is marked as reading. mech_operation_status isn't, since it may settle
  // an open dispatch and so change the journal and its files.
  return {
      {.name = "mech_capabilities", .handler = mech_capabilities, .takes_any_args = true, .only_reads = true},
      {.name = "mech_operation_status", .handler = mech_operation_status, .takes_any_args = true},
      {.name = "mechanical", .handler = mechanical, .takes_any_args = true},
  };
}
