#include "bridge/chains/document_steps.h"

#include <algorithm>

#include "bridge/arguments.h"
#include "bridge/packages3d/scratch_documents.h"
#include "bridge/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/own_documents.h"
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
  for (const auto& [id, run] : prove_runs_load(host).members())
    if (run["errorCode"] == Json("bridge_restarted_mid_run") && !run["scratchSwept"].is_true()) ids.push_back(id);
  return ids;
}

/// The user may have a "Case_3D" too.
bool is_left_by_a_run(const std::filesystem::path& settings_dir, const Json& document) {
  const std::string& name = document["name"].as_text();
  const std::string key = document_name_key(name);
  return (key.starts_with("untitled") && !has_changes(document)) ||
         (key.ends_with("_3d") && bridge_doc_lookup(settings_dir, name));
}

std::vector<std::string> close_what_runs_left(HandlerContext& context) {
  std::vector<std::string> closed;
  const Json::Array open = context.addin("document_info")["data"]["openDocuments"].items();
  for (const Json& document : open) {
    const std::string name = without_change_mark(document["name"].as_text());
    // Documents are closed by name, and the user's new design is "Untitled" too.
    const auto may_go = [&](const Json& other) {
      return document_name_key(other["name"].as_text()) != document_name_key(name) ||
             is_left_by_a_run(context.settings_dir(), other);
    };
    if (!std::ranges::all_of(open, may_go)) continue;
    if (close_documents_when_idle(context, name, kCloseSeconds, context.addin_call())["closed"].is_true())
      closed.push_back(name);
  }
  return closed;
}

}  // namespace

Json chain_docs_open(HandlerContext& context, const Json&) {
  const Json answer = addin_post(context, "document_info", Json::object(), 15);
  std::vector<std::string> names;
  for (const Json& document : answer["data"]["openDocuments"].items())
    if (!document["name"].as_text().empty()) names.push_back(document["name"].as_text());
  std::ranges::sort(names);
  Json reply = success({{"documents", names}});
  if (!answer["success"].is_true()) reply.set("why", kAddinSilent);
  return reply;
}

Json chain_close_docs_since(HandlerContext& context, const Json& args) {
  if (!addin_is_there(context)) return success({{"closed", Json::array()}, {"why", kAddinSilent}});
  return success(
      {{"closed", mint_close_scratch_docs(context, arg_str_list(args, "before"), arg_str_list(args, "keep"))}});
}

Json chain_close_bridge_doc(HandlerContext& context, const Json& args) {
  if (!addin_is_there(context)) return success({{"closed", false}, {"why", kAddinSilent}});
  return success().merge(
      close_documents_when_idle(context, text_arg(args, "name"), kCloseSeconds, context.addin_call()));
}

Json chain_sweep_orphans(HandlerContext& context, const Json&) {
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
