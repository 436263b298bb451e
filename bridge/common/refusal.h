// For verbs of many steps, each of which may end the verb: a step throws the reply, which the router answers.
#pragma once

#include <string_view>
#include <utility>

#include "bridge/verb_table.h"
#include "core/base/reply.h"
#include "lbr/error.h"

struct Refusal {
  Json reply;
};

[[noreturn]] inline void refuse(std::string_view code, std::string_view error, std::string_view hint = {}) {
  throw Refusal{failure(code, error, hint)};
}

[[noreturn]] inline void refuse_plainly(const Json& error, std::initializer_list<Json::Member> more = {}) {
  throw Refusal{plain_failure(error, more)};
}

/// Runs a step on an EAGLE document; why it can't be done becomes the reply's error.
template <typename Step>
auto or_refuse(std::string_view code, const Step& step) {
  try {
    return step();
  } catch (const lbr::LbrError& error) {
    throw Refusal{failure(code, error.what())};
  }
}

/// What a step answers, be it returned or thrown.
template <typename Step>
Json answer_of(const Step& step) {
  try {
    return step();
  } catch (Refusal& refusal) {
    return std::move(refusal.reply);
  }
}
inline Json answer_of(VerbHandler verb, const Json& args, HandlerContext& context) {
  return answer_of([&] { return verb(args, context); });
}

/// The same as a handler, for whoever calls a verb as a step of another, or changes its answer.
template <VerbHandler verb>
Json refuses(const Json& args, HandlerContext& context) {
  return answer_of(verb, args, context);
}
