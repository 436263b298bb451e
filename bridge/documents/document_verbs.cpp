// Verbs about whole documents that are served by Python inside Fusion.

#include "bridge/reply.h"
#include "bridge/verbs.h"
#include "core/channels/scripts.h"

namespace {

Json save_document(const Json& args, HandlerContext& context) {
  return run_module(context, "documents/save_document.py", "save_document", args);
}

Json electronics_query(const Json& args, HandlerContext& context) {
  return run_module(context, "documents/electronics_query.py", "electronics_query", args);
}

}  // namespace

VerbTable document_verbs() {
  return {
      {.name = "electronics_query", .handler = electronics_query},
      {.name = "save_document", .handler = save_document},
  };
}
