// From a posted JSON text to the JSON answer.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>

#include "bridge/verb_table.h"

class Router {
 public:
  explicit Router(std::shared_ptr<Program> program);

  /// Serves one "/command" body. Never throws.
  std::string answer(std::string_view body, const CallerContext& caller) const;
  /// The same for a verb that the program posts to itself or a test posts.
  Json run(std::string_view command, const Json& args, const CallerContext& caller = {}) const;

 private:
  Json dispatch(const Verb& verb, const Json& args, HandlerContext& context) const;

  std::shared_ptr<Program> program_;
  VerbTable table_;
  std::unordered_map<std::string_view, const Verb*> verbs_;
};
