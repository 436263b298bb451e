/*
 * Turns a request that fits several candidates into an exception that carries both a sentence for
 * what() and the finished JSON failure.
 */
#include "core/base/choice.h"

#include "core/base/reply.h"
#include "core/base/text.h"

namespace {

std::string question(const std::string& kind, std::string_view asked, std::size_t count) {
  return asked.empty() ? fill("Which {} is meant? {} fit.", {kind, std::to_string(count)})
                       : fill("'{}' fits {} {}s.", {asked, std::to_string(count), kind});
}

}  // namespace

// An underscore in the kind becomes a space in the sentence, but stays in the errorCode.
Ambiguous::Ambiguous(std::string_view kind, std::string_view asked, Json::Array candidates, std::string_view hint)
    : std::runtime_error(question(replace_all(kind, "_", " "), asked, candidates.size())),
      answer_(failure(fill("ambiguous_{}", {kind}), what(), hint, {{"candidates", std::move(candidates)}})) {}
