#include "bridge/demo/demo_documents.h"

#include "bridge/demo/demo_run.h"
#include "bridge/packages3d/scratch_documents.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/opened_documents.h"
#include "core/desktop/own_documents.h"
#include "os-win/os_host.h"

void demo_note_documents_before(DemoRun& run) {
  if (!run.state.documents_before) run.state.documents_before = list_open_documents(run.context.addin_call());
}

std::vector<std::string> demo_close_documents(DemoRun& run) {
  // Asking a Fusion that the user has quit meanwhile would start it again.
  if (!run.state.documents_before || run.context.host().fusion_pids().empty()) return {};
  return close_leftovers(run.context, [&](const Json& document) {
    // Fusion makes the views of the tour's design when they are shown.
    const bool is_of_design = document_name_key(document["name"].as_text()) == document_name_key(run.state.design) &&
                              !is_among(*run.state.documents_before, document);
    return is_opened_here(document) || is_of_design;
  });
}
