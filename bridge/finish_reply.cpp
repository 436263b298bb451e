/*
 * Completes an answer in place after its verb has run. It lists ignored arguments, turns a Python
 * exception into an error code with advice, names the verb that really ran, and gives failures the
 * text on contributing. An errorCode or _contribute that the answer already has is left alone, so
 * a verb's own words win over the general ones.
 */
#include "bridge/finish_reply.h"

#include "core/base/members.h"
#include "core/base/text.h"
#include "core/log.h"

namespace {

/// For AI agents. The command zurn-wiki and the skill are theirs, and not in this repository.
constexpr const char* kContribute =
    "If this is a bridge defect or a gap, the source is open: zurn-wiki repo clone zurn/velquin (the "
    "wiki page is the repo; a GitHub mirror is linked from the page). File it with this reply JSON "
    "(zurn-wiki issue create zurn/velquin) or fix it and send a PR (zurn-wiki pr create). The "
    "fusion-contributing skill has the steps, including trying your build on your own box behind a dev "
    "pin.";

/// The add-in's report of a Python exception, which a verb has passed on.
void explain_exception(Json& reply, std::string_view verb) {
  // When the verb has set an errorCode, its error and hint stay too. Otherwise the new hint goes
  // in front of the old one, and trim removes the space that is left when there was none.
  const auto explain = [&](const char* code, const std::string& error, const char* hint) {
    if (!reply["errorCode"].is_null()) return;
    reply.set("errorCode", code);
    reply.set("error", error);
    reply.set("_hint", trim(fill("{} {}", {hint, reply["_hint"].as_text()})));
  };
  const std::string error = text_member(reply, "error");
  // The traceback stays in this reply, because it points into the caller's own script. ends_with
  // also matches the verb with a prefix, such as fusion_run_modeling_script.
  if (verb.ends_with("run_modeling_script"))
    return explain("script_failed", error, "traceback names the script's line. What it did before that stays done.");
  // Logged before it is erased; after that the reply no longer has it.
  log_line(fill("{} raised in Fusion: {}", {verb, json_text(reply["traceback"])}));
  reply.erase("traceback");
  if (reply["exception"] == Json("RuntimeError"))
    explain("fusion_refused", error, "fusion_state shows what is open and in front; check that before you call again.");
  else
    explain("fusion_exception", fill("{} failed inside Fusion: {}", {verb, error}),
            "Hold the arguments against fusion_describe. A part of the work may have been done: look before you call "
            "again.");
}

}  // namespace

void finish_reply(Json& reply, const IgnoredArguments& ignored, std::string_view posted_name,
                  std::string_view effective_verb) {
  // Only an object can take members, so any other answer passes unchanged.
  if (!reply.is_object()) return;
  if (!ignored.names().empty()) reply.set("ignoredArguments", ignored.names());
  if (reply["success"].is_false() && reply["exception"].is_text()) explain_exception(reply, effective_verb);
  if (effective_verb != posted_name) reply.set("aliasOf", effective_verb);
  if (reply["success"].is_false() && reply["_contribute"].is_null()) reply.set("_contribute", kContribute);
}
