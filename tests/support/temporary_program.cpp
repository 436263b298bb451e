#include "tests/support/temporary_program.h"

#include "bridge/catalog.h"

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

TemporaryProgram::TemporaryProgram(const Simulator&) : program_(make_program()) {
  program_->catalog = std::make_shared<const Catalog>();
  router_ = std::make_unique<Router>(program_);
}
