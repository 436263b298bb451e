#include "bridge/demo/demo_documents.h"

#include "bridge/common/front_document.h"
#include "bridge/demo/demo_run.h"
#include "bridge/packages3d/scratch_documents.h"
#include "core/desktop/own_documents.h"
#include "os-win/os_host.h"

namespace {

bool belongs_to_tour(const DemoRun& run, const Json& document) {
  const std::string& name = document["name"].as_text();
  return is_bridge_made(document) || is_named_like_a_sample(name) ||
         document_name_key(name) == document_name_key(run.state.design);
}

}  // namespace

void demo_note_documents_before(DemoRun& run) {
  if (run.state.documents_before) return;
  const FrontDocument front = front_document(run.context);
  if (!front.is_known) return;
  run.state.documents_before.emplace();
  for (const Json& document : front.documents) run.state.documents_before->push_back(document["name"].as_text());
}

std::vector<std::string> demo_close_documents(DemoRun& run) {
  // Asking a Fusion that the user has quit meanwhile would start it again.
  if (!run.state.documents_before || run.context.host().fusion_pids().empty()) return {};
  std::vector<std::string> others = *run.state.documents_before;
  for (const Json& document : front_document(run.context).documents)
    if (!belongs_to_tour(run, document)) others.push_back(document["name"].as_text());
  return mint_close_scratch_docs(run.context, others, others);
}
