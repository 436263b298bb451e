/*
 * Builds a program and its router for a test, without a server. Alone, its addresses point to a
 * local port with no listener; beside a simulator they stay as make_program() sets them, and names
 * can be looked up among the open documents.
 */
#include "tests/support/temporary_program.h"

#include "bridge/catalog.h"
#include "tests/support/simulator.h"

namespace {

constexpr const char* kDiscardPort = "9";  // where nobody listens

}  // namespace

TemporaryProgram::TemporaryProgram() : program_(make_program()) {
  program_->settings_dir = folder_.path() / "settings";
  program_->addresses.addin = std::string("http://127.0.0.1:") + kDiscardPort;
  program_->addresses.fusion_mcp = std::string("http://127.0.0.1:") + kDiscardPort + "/mcp";
  program_->addresses.cloud.services = program_->addresses.cloud.profiles =
      std::string("http://127.0.0.1:") + kDiscardPort;
  program_->catalog = std::make_shared<const Catalog>();
  router_ = std::make_unique<Router>(program_);
}

TemporaryProgram::TemporaryProgram(const Simulator& fusion) : program_(make_program()), fusion_(&fusion) {
  program_->catalog = std::make_shared<const Catalog>();
  router_ = std::make_unique<Router>(program_);
}

// A name that matches no open document stays as it is, so the verb still gets to see it.
Json TemporaryProgram::run(std::string_view verb, Json args) const {
  if (fusion_ && fusion_->has_company())
    for (const char* named : {"expectDocument", "documentName", "project", "projectPath"})
      if (const Json own = open_document(args[named].as_text()); !own.is_null()) args.set(named, own);
  return router_->run(verb, args);
}

// Needs a simulator for a name that isn't empty. The first match with a tab number wins, and that
// number is the index into the add-in's own list: tab 2 reads the id of documents[2].
Json TemporaryProgram::open_document(std::string_view name, std::string_view product_type) const {
  if (name.empty()) return {};
  const Json documents = fusion_->control("documents")["documents"];
  for (const Json& document : documents.items()) {
    if (document["name"] != Json(name) || !document["tab"].is_number()) continue;
    if (!product_type.empty() && document["productType"] != Json(product_type)) continue;
    return context().addin("get_app_state")["data"]["documents"][document["tab"].as_int()]["documentId"];
  }
  return {};
}
