/*
 * Takes a request's text, finds the verb it names and returns its answer as JSON. `answer()`
 * parses, `run()` resolves the name and chooses between a handler, the sidecar and a refusal, and
 * `dispatch()` surrounds the handler with its turn at the editor, dialog checks and timing. A
 * `HandlerContext` made for each request carries the state between them; its `verb` has to be set
 * before the catalogue entry is looked up. What a handler throws is turned into a failure in
 * `run()`, so the closing steps apply to it too.
 */
#include "bridge/router.h"

#include <algorithm>
#include <cmath>
#include <exception>
#include <optional>
#include <stdexcept>

#include "bridge/accepted_args.h"
#include "bridge/common/bound_steps.h"
#include "bridge/common/refusal.h"
#include "bridge/finish_reply.h"
#include "bridge/standard_verbs.h"
#include "bridge/verbs.h"
#include "core/answer_due.h"
#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/busy.h"
#include "core/channels/addin_commands.h"
#include "core/channels/sidecar.h"
#include "core/desktop/activity.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/rescued_work.h"
#include "core/desktop/screenshots.h"
#include "core/editor_turn.h"
#include "core/log.h"
#include "core/records/settings.h"
#include "core/records/timings.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace {

// In seconds. The least time a verb waits for its turn, and the guess for the work left when no
// typical duration is known.
constexpr double kLeastPatience = 30;

/// A verb that no handler owns goes to the sidecar when one runs.
Json hand_to_sidecar(std::string_view name, const Json& args, HandlerContext& context) {
  if (!sidecar_is_running(context.program())) return unknown_verb(name);
  return sidecar_forward_long(context.program(), name, args, context.caller());
}

Json bad_request(std::string_view fault) {
  return failure("bad_request", fault, "Post {\"command\": \"fusion_readiness\", \"args\": {}}.");
}

/// Without them a verb would do something else than its caller asked for.
Json unreadable_arguments(std::string_view name) {
  return failure(
      "bad_args", fill("The args of {} are no JSON object.", {name}),
      fill("Post {\"command\": \"{}\", \"args\": {...}}, the object itself and not a text that holds it.", {name}));
}

Json handler_failed(std::string_view verb, const std::exception& error) {
  Json reply = thrown_failure(verb, error);
  // Other codes are refusals that the caller can act on; just the unexpected errors go to the log.
  if (reply["errorCode"] == Json("internal_error")) log_line(fill("a handler failed on {}: {}", {verb, error.what()}));
  return reply;
}

void check_dialogs(const Verb& verb, double began_at, Json& reply, HandlerContext& context) {
  switch (verb.dialogs) {
    case DialogCheck::none: break;
    case DialogCheck::errors: check_error_dialog(reply, context, began_at); break;
    case DialogCheck::report: dialog_report(reply, context, began_at); break;
  }
}

// An answer without `success` counts as a success here, since only an explicit false marks a
// failed run.
void record_duration(const Verb& verb, double seconds, const Json& reply, const HandlerContext& context) {
  if (verb.timed) verb_time_record(context.settings_dir(), verb.name, seconds, !reply["success"].is_false());
  if (!verb.estimate.empty()) timing_record(context.settings_dir(), verb.estimate, seconds);
}

/// The entry of the verb that is being served. Null for one that is promised to nobody, and that only its own callers
/// know.
const VerbSpec* entry_of(const HandlerContext& context) {
  return context.program().catalog->find("fusion_" + context.verb);
}

/// How long the verb waits for others: a quarter of the time within which its caller expects the answer.
double patience(const HandlerContext& context) {
  const VerbSpec* entry = entry_of(context);
  // A timeout of 600 s gives 150 s of waiting; 60 s would give 15, which is raised to 30. A verb
  // without an entry also waits 30 s.
  return std::max(entry ? (*entry)["timeoutSeconds"].as_double() / 4 : 0, kLeastPatience);
}

Json editor_busy(const HandlerContext& context) {
  // The holder may have finished since the turn was refused. Then an unnamed one that began just
  // now stands in for it, and the answer speaks of "Work on a library".
  const EditorHolder holder = editor_holder().value_or(EditorHolder{{}, now_secs()});
  const std::string work = holder.verb.empty() ? "Work on a library" : "fusion_" + holder.verb;
  const double elapsed = std::round(now_secs() - holder.since);
  const auto typical = timing_eta_known(context.settings_dir(), "verb:" + holder.verb);
  // With a typical 120 s and 50 s gone, 70 are left. With a typical 40 s the rest would be -10, so
  // 5 is the least. Without a typical time it is always the 30 s of `kLeastPatience`.
  const double left = std::max(std::round(typical.value_or(elapsed + kLeastPatience) - elapsed), 5.0);
  const std::string seconds = json_text(left);
  return failure("editor_busy", fill("{} has kept Fusion's editor for {} s.", {work, json_text(elapsed)}),
                 fill("Nothing was done. Post this again in some {} s.", {seconds}),
                 {{"busyCommand", work}, {"elapsedSeconds", elapsed}, {"retryAfterSeconds", left}});
}

/// Whether the verb goes to what is in front, since its caller names neither a document nor a file.
bool means_what_is_in_front(const Json& args) {
  // `outputPath` says where a result goes and not what the verb works on, so it doesn't count as a
  // target. Neither does a name whose value is null.
  return std::ranges::none_of(args.members(), [](const Json::Member& member) {
    const std::string_view name = member.first;
    const bool is_file = lower(name).ends_with("path") && name != "outputPath";
    return (is_document_name(name) || is_file) && !member.second.is_null();
  });
}

Json in_its_turn(const Verb& verb, const Json& args, HandlerContext& context) {
  if (verb.turn == Turn::none) return answer_of(verb.handler, args, context);
  // Stays empty for a verb that reads a document it was given by name: that one runs at once,
  // beside whoever holds the editor. Otherwise the turn lasts until the handler has returned.
  std::optional<DesignTurn> turn;
  // Whoever keeps a design may have brought it to the front: who reads what is there waits, like one who changes it.
  if (verb.turn != Turn::reads || means_what_is_in_front(args)) {
    // A reader of what is in front asks for the turn in the same way as a verb that changes a
    // design.
    const DesignUse use = verb.turn == Turn::keeps ? DesignUse::keeps : DesignUse::changes;
    turn.emplace(verb.name, use, patience(context));
    if (!turn->is_taken()) return editor_busy(context);
  }
  // Declared after the turn and so destroyed before it: the steps end while the editor is still
  // held.
  const BoundSteps steps(context, verb.turn == Turn::keeps, args["expectDocument"]);
  return answer_of(verb.handler, args, context);
}

/// Within which the verb has to answer; nothing for long runs, whose answers say how they get on.
std::optional<double> seconds_for_answer(const HandlerContext& context) {
  const VerbSpec* entry = entry_of(context);
  if (!entry || (*entry)["longRunning"].is_true()) return std::nullopt;
  return (*entry)["timeoutSeconds"].as_double();
}

/// Whether the verb is known to leave everything as it is, unless it offers a dryRun.
bool only_reads(const Verb& verb) {
  return verb.only_reads || verb.turn == Turn::reads || addin_command(verb.name).only_reads;
}

/// As the verb's handler reads them.
Json args_by_entry(const Verb& verb, HandlerContext& context, const Json& args) {
  const VerbSpec* entry = entry_of(context);
  if (!entry || !args.is_object()) return args;
  // Arguments that are no object have been returned untouched above; this is for verbs with an
  // entry only.
  Json accepted =
      accepted_args(*entry, without_repeated_names(*entry, args, context), only_reads(verb), verb.takes_any_args);
  const bool changes = verb.turn == Turn::changes || verb.turn == Turn::keeps;
  const std::string_view document = first_name(*entry, "documentId");
  // Concerns verbs that change a design without saying which. As `run()` calls this within its try
  // block, an exception from the check becomes the reply and the handler doesn't start.
  if (changes && accepted[document].is_null() && means_what_is_in_front(accepted)) check_default_target(document);
  return accepted;
}

}  // namespace

// `verbs_` points into `table_`, which therefore must not change once this has run. `emplace`
// would silently drop a second verb of the same name, so a duplicate stops the construction
// instead.
Router::Router(std::shared_ptr<Program> program) : program_(std::move(program)), table_(all_verbs()) {
  for (const Verb& verb : table_)
    if (!verbs_.emplace(verb.name, &verb).second)
      throw std::logic_error("two verbs are called " + std::string(verb.name));
}

std::string Router::answer(std::string_view body, const CallerContext& caller) const {
  std::string problem;
  const std::optional<Json> request = parse_json(without_byte_order_mark(body), &problem);
  if (!request) return json_text(bad_request("The request is no readable JSON: " + problem));
  // Refers into `request`, which outlives the call below. `args` may be absent: `run()` takes null
  // for no arguments.
  const Json& command = (*request)["command"];
  if (!command.is_text()) return json_text(bad_request("The request names no command."));
  return json_text(run(command.as_text(), (*request)["args"], caller));
}

Json Router::run(std::string_view command, const Json& args, const CallerContext& caller) const {
  const ResolvedVerb resolved = resolve_verb(command, args);
  HandlerContext context(program_, caller);
  // Has to precede `seconds_for_answer()`, which finds the verb's entry by this name.
  context.verb = without_prefix(resolved.name);
  std::optional<AnswerDue> due;
  if (const auto seconds = seconds_for_answer(context)) due.emplace(context, *seconds);
  const double began_at = now_secs();
  // Made before the arguments are read and handed to `finish_reply` at the end, so it has to live
  // across the whole try block.
  const IgnoredArguments ignored;
  Json reply;
  try {
    const auto found = verbs_.find(context.verb);
    const Verb* verb = found == verbs_.end() ? nullptr : found->second;
    // Null passes as no arguments. A text or a list is refused, unless the verb takes any
    // arguments.
    const bool are_args = resolved.args.is_object() || resolved.args.is_null();
    if (!are_args && !(verb && verb->takes_any_args))
      reply = unreadable_arguments(resolved.name);
    else if (verb)
      reply = dispatch(*verb, args_by_entry(*verb, context, resolved.args), context);
    else
      reply = hand_to_sidecar(resolved.name, resolved.args, context);
  } catch (const std::exception& error) {
    reply = handler_failed(resolved.name, error);
  } catch (...) {
    reply = handler_failed(resolved.name, std::runtime_error("unknown exception"));
  }
  // Outside the try block, so that failures get these last additions as well.
  tell_of_rescued_work(context, began_at, reply);
  finish_reply(reply, ignored, command, resolved.name);
  return reply;
}

Json Router::dispatch(const Verb& verb, const Json& args, HandlerContext& context) const {
  // Decided before dialogs are noted or time is taken: a run in the sidecar leaves no duration
  // here.
  if (!verb.owner.empty() && owned_by_sidecar(context.settings_dir(), verb.owner))
    return sidecar_forward_long(*program_, "fusion_" + std::string(verb.name), args, context.caller());
  const VerbSpec* entry = entry_of(context);
  // A verb that offers a dryRun isn't marked as reading, whatever else speaks for it, and neither
  // is one without an entry.
  context.only_reads = only_reads(verb) && entry && !(*entry)["input"].contains("dryRun");
  // Only what comes up from now on is the verb's.
  if (verb.dialogs != DialogCheck::none) note_dialogs(context, list_fusion_windows(context));
  // Taken after the dialogs were noted, so that listing the windows isn't charged to the verb.
  const double started = now_secs();
  std::optional<ActivityIndicator> indicator;
  if (verb.timed) indicator.emplace(context);
  Json reply;
  {
    // The inner block ends the long operation before the dialogs are checked and the duration is
    // recorded.
    std::optional<LongOperation> operation;
    if (verb.long_operation) operation.emplace("fusion_" + std::string(verb.name));
    reply = in_its_turn(verb, args, context);
    if (const std::string& warning = context.on_its_way.version_warning; !warning.empty() && reply.is_object())
      reply.set("versionWarning", warning);
    if (!context.on_its_way.panel_warning.empty() && reply.is_object())
      reply.set("panelWarning", context.on_its_way.panel_warning);
  }
  check_dialogs(verb, started, reply, context);
  if (verb.lists_pictures) screenshot_list(reply);
  // Comes after the dialog check, which gets the reply to change, so the success recorded is that
  // of the reply as it then stands.
  record_duration(verb, now_secs() - started, reply, context);
  // A `shell` that the handler set itself is kept.
  if (verb.adds_shell && reply.is_object() && !reply.contains("shell")) reply.set("shell", kShell);
  return reply;
}
