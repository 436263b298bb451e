/*
 * The steps with which chains list, close and activate documents in Fusion, and the sweep for runs
 * that were cut off. Closing always picks its documents by who opened them, so that a user's
 * document of the same name is left alone. Steps that find the add-in silent do nothing and tell
 * why, and most still report success. The sweep works from the run records and marks there what it
 * has dealt with, so a run is swept once.
 */
#include "bridge/chains/document_steps.h"

#include <algorithm>

#include "bridge/common/documents_of_files.h"
#include "bridge/common/front_document.h"
#include "bridge/common/leftover_documents.h"
#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/desktop/banner.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/opened_by_work.h"
#include "core/editor_turn.h"
#include "core/lifecycle/probes.h"
#include "core/records/ledger.h"
#include "core/records/run_registry.h"

namespace {

constexpr int kCloseSeconds = 60;
constexpr const char* kAddinSilent = "add-in not answering";

/// Without it, the gates around a command would start or restart Fusion only to close something in it.
bool addin_is_there(HandlerContext& context) { return addin_health_wait(context, 3); }

std::vector<std::string> unswept_orphans(OsHost& host) {
  std::vector<std::string> ids;
  // A run keeps this error code after the sweep; scratchSwept is what takes it off the list.
  for (const auto& [id, run] : prove_runs_load(host).members())
    if (run["errorCode"] == Json("bridge_restarted_mid_run") && !run["scratchSwept"].is_true()) ids.push_back(id);
  return ids;
}

std::vector<std::string> close_what_runs_left(HandlerContext& context) {
  const EditorTurn turn;
  return close_leftovers(context, [](const Json& document) {
    // What this program has opened belongs to runs that live, and to callers.
    return is_bridge_made(document) && !is_opened_by_program(document) &&
           document["productType"] == Json("DesignProductType");
  });
}

/// The run's own documents of that name.
std::vector<Json> own_documents_named(HandlerContext& context, const std::string& name) {
  std::vector<Json> named = documents_named_after(front_document(context).documents, name);
  // The name alone isn't enough, since the user may have a document that is called the same.
  std::erase_if(named, [&](const Json& document) { return !is_opened_here(context, document); });
  return named;
}

}  // namespace

Json chain_docs_open(const Json&, HandlerContext& context) {
  const Json answer = addin_post(context, "document_info", Json::object(), 15);
  std::vector<std::string> names;
  for (const Json& document : answer["data"]["openDocuments"].items())
    if (!document["name"].as_text().empty()) names.push_back(document["name"].as_text());
  std::ranges::sort(names);
  Json reply = success({{"documents", names}});
  // Still a success, so `why` is what tells an unanswered question from a Fusion with nothing
  // open.
  if (!answer["success"].is_true()) reply.set("why", kAddinSilent);
  return reply;
}

Json chain_close_docs_since(const Json& args, HandlerContext& context) {
  if (!addin_is_there(context)) return success({{"closed", Json::array()}, {"why", kAddinSilent}});
  const EditorTurn turn;
  const std::vector<std::string> keep = texts_arg(args, "keep");
  const auto is_kept = [&](const Json& document) {
    // Goes by the rule for names after files, not by plain equality. With an empty `keep`,
    // everything opened here is closed.
    return std::ranges::any_of(
        keep, [&](const std::string& name) { return !documents_named_after({document}, name).empty(); });
  };
  return success({{"closed", close_leftovers(context, [&](const Json& document) {
                     return is_opened_here(context, document) && !is_kept(document);
                   })}});
}

Json chain_close_bridge_doc(const Json& args, HandlerContext& context) {
  if (!addin_is_there(context)) return success({{"closed", false}, {"why", kAddinSilent}});
  const std::string name = text_arg(args, "name");
  if (name.empty()) return success({{"closed", false}, {"why", "no name"}});
  const EditorTurn turn;
  // There may be several copies. The first that doesn't close ends the step with its outcome, and
  // the remaining ones stay open.
  for (const Json& copy : own_documents_named(context, name)) {
    const Json outcome = close_documents_when_idle(context, copy, kCloseSeconds, context.addin_call());
    if (!outcome["closed"].is_true()) return success().merge(outcome);
  }
  // Looked up afresh after the closing. A document of that name that is still there isn't this
  // run's and makes the answer false; if there was none to begin with, the answer is true.
  const bool others = !documents_named_after(front_document(context).documents, name).empty();
  return others ? success({{"closed", false}, {"why", "the open document of that name isn't this run's"}})
                : success({{"closed", true}});
}

Json chain_activate_document(const Json& args, HandlerContext& context) {
  if (!addin_is_there(context)) return failure("addin_not_answering", kAddinSilent);
  const std::vector<Json> own = own_documents_named(context, text_arg(args, "name"));
  // By id where this program has opened such a document, as a name could bring up the user's. Of
  // several the last is taken; without any, the request is passed on as it came.
  return context.addin("activate_document", own.empty() ? args : Json::object({{"name", own.back()["documentId"]}}));
}

Json chain_sweep_orphans(const Json&, HandlerContext& context) {
  const std::vector<std::string> orphans = unswept_orphans(context.host());
  if (orphans.empty()) return success({{"swept", 0}});
  // The runs stay unmarked, so that a later sweep finds them again.
  if (!addin_app_state_quick(context)) return success({{"swept", 0}, {"why", kAddinSilent}});

  const std::vector<std::string> closed = close_what_runs_left(context);
  // Marked only after the closing. Each id is looked up again because the records may have changed
  // meanwhile. Every swept run gets the whole list of closed documents, as they aren't told apart
  // by run.
  prove_runs_change(context.host(), [&](Json& runs) {
    for (const std::string& id : orphans)
      if (Json* run = runs.find(id)) run->merge(Json::object({{"scratchSwept", true}, {"scratchSweptDocs", closed}}));
  });
  ledger_append(context.settings_dir(), "orphan_scratch_docs_swept",
                Json::object({{"runs", orphans}, {"closed", closed}}));
  return success({{"swept", closed.size()}, {"closed", closed}});
}

void end_interrupted_runs(const std::shared_ptr<Program>& program) {
  HandlerContext context(program);
  // Without interrupted runs, not a single command goes to the add-in.
  if (unswept_orphans(context.host()).empty()) return;
  // Has to be set before the banner and the sweep, which send their commands through this context.
  context.send_addin_commands_with(ungated_addin(context, 30));  // nothing is started for it
  palette_banner_hide(context);
  chain_sweep_orphans(Json::object(), context);
}
