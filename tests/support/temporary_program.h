// The program without its server: a settings folder of its own, and the router
// to post verbs to. Alone it meets nobody at any outside address.
#pragma once

#include <filesystem>
#include <memory>
#include <string_view>

#include "bridge/router.h"
#include "core/context.h"
#include "tests/support/temporary_folder.h"

class Simulator;

class TemporaryProgram {
 public:
  TemporaryProgram();
  /// Beside a simulated Fusion.
  explicit TemporaryProgram(const Simulator& fusion);

  /// Where each name fits two designs (Simulator::has_company), names in `args` are replaced by the ids of the test's.
  Json run(std::string_view verb, Json args = Json::object()) const;
  /// The documentId of what the test has open under that name, or null.
  Json open_document(std::string_view name, std::string_view product_type = {}) const;
  const Router& router() const { return *router_; }
  const std::shared_ptr<Program>& program() const { return program_; }
  /// The record that handlers get.
  HandlerContext context() const { return HandlerContext(program_); }
  const std::filesystem::path& settings_dir() const { return program_->settings_dir; }

 private:
  TemporaryFolder folder_;
  std::shared_ptr<Program> program_;
  const Simulator* fusion_ = nullptr;
  std::unique_ptr<Router> router_;
};
