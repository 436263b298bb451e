#include "tests/support/temporary_program.h"

#include "bridge/catalog.h"

TemporaryProgram::TemporaryProgram() : program_(make_program()) {
  program_->settings_dir = folder_.path() / "settings";
  program_->addresses.addin = "http://127.0.0.1:9";  // the discard port, where nobody listens
  program_->addresses.fusion_mcp = "http://127.0.0.1:9/mcp";
  program_->catalog = std::make_shared<const Catalog>();
  router_ = std::make_unique<Router>(program_);
}
