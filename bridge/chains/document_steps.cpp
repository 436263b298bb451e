#include "bridge/chains/document_steps.h"

#include <algorithm>

#include "bridge/common/front_document.h"
#include "bridge/packages3d/scratch_documents.h"
#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/own_documents.h"
#include "core/editor_turn.h"
#include "core/lifecycle/probes.h"
#include "core/records/ledger.h"
#include "core/records/run_registry.h"

namespace {

constexpr int kCloseSeconds = 60;
constexpr std::size_t kMostBlankDocuments = 50;
constexpr const char* kAddinSilent = "add-in not answering";

/// Without it, the gates around a command would start or restart Fusion only to close something in it.
bool addin_is_there(HandlerContext& context) { return addin_health_wait(context, 3); }

std::vector<std::string> unswept_orphans(OsHost& host) {
  std::vector<std::string> ids;
  for (const auto& [id, run] : prove_runs_load(host).members())
    if (run["errorCode"] == Json("bridge_restarted_mid_run") && !run["scratchSwept"].is_true()) ids.push_back(id);
  return ids;
}

std::vector<std::string> close_what_runs_left(HandlerContext& context) {
  const EditorTurn turn;  // a mint that is under way has such documents too
  std::vector<std::string> closed = close_blank_documents(context, kMostBlankDocuments);
  for (const Json& document : front_document(context).documents) {
    if (is_bridge_made(document) && document["productType"] == Json("DesignProductType") &&
        close_documents_when_idle(context, document, kCloseSeconds, context.addin_call())["closed"].is_true())
      closed.push_back(without_change_mark(document["name"].as_text()));
  }
  return closed;
}

}  // namespace

Json chain_docs_open(const Json&, HandlerContext& context) {
  const Json answer = addin_post(context, "document_info", Json::object(), 15);
  std::vector<std::string> names;
  for (const Json& document : answer["data"]["openDocuments"].items())
    if (!document["name"].as_text().empty()) names.push_back(document["name"].as_text());
  std::ranges::sort(names);
  Json reply = success({{"documents", names}});
  if (!answer["success"].is_true()) reply.set("why", kAddinSilent);
  return reply;
}

Json chain_close_docs_since(const Json& args, HandlerContext& context) {
  if (!addin_is_there(context)) return success({{"closed", Json::array()}, {"why", kAddinSilent}});
  const EditorTurn turn;  // what another request is working with is new, too
  return success(
      {{"closed", mint_close_scratch_docs(context, arg_str_list(args, "before"), arg_str_list(args, "keep"))}});
}

Json chain_close_bridge_doc(const Json& args, HandlerContext& context) {
  if (!addin_is_there(context)) return success({{"closed", false}, {"why", kAddinSilent}});
  const std::string name = text_arg(args, "name");
  if (name.empty()) return success({{"closed", false}, {"why", "no name"}});
  const EditorTurn turn;
  // A caller's library: the user may have worked in it meanwhile, or have opened a design of its name.
  const auto is_library = [](const Json& document) { return may_be_library(document["productType"].as_text()); };
  for (const Json& copy : documents_named_after(front_document(context).documents, name)) {
    if (!is_library(copy) || !copy["asOpened"].is_true()) continue;
    const Json outcome = close_documents_when_idle(context, copy, kCloseSeconds, context.addin_call());
    if (outcome["deferred"].is_true()) return success().merge(outcome);
  }
  const FrontDocument after = front_document(context);
  if (after.is_known && std::ranges::none_of(documents_named_after(after.documents, name), is_library))
    return success({{"closed", true}});
  return success({{"closed", false}, {"why", "it may hold changes of the user's"}});
}

Json chain_activate_document(const Json& args, HandlerContext& context) {
  if (!addin_is_there(context)) return failure("addin_not_answering", kAddinSilent);
  return context.addin("activate_document", args);
}

Json chain_sweep_orphans(const Json&, HandlerContext& context) {
  const std::vector<std::string> orphans = unswept_orphans(context.host());
  if (orphans.empty()) return success({{"swept", 0}});
  if (!addin_app_state_quick(context, 1)) return success({{"swept", 0}, {"why", kAddinSilent}});

  const std::vector<std::string> closed = close_what_runs_left(context);
  prove_runs_change(context.host(), [&](Json& runs) {
    for (const std::string& id : orphans)
      if (Json* run = runs.find(id)) run->merge(Json::object({{"scratchSwept", true}, {"scratchSweptDocs", closed}}));
  });
  ledger_append(context.settings_dir(), "orphan_scratch_docs_swept",
                Json::object({{"runs", orphans}, {"closed", closed}}));
  return success({{"swept", closed.size()}, {"closed", closed}});
}
