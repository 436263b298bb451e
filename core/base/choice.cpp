#include "core/base/choice.h"

#include "core/base/reply.h"
#include "core/base/text.h"

Ambiguous::Ambiguous(std::string_view kind, std::string_view asked, Json::Array candidates, std::string_view hint)
    : std::runtime_error(
          fill("'{}' fits {} {}s.", {asked, std::to_string(candidates.size()), replace_all(kind, "_", " ")})),
      answer_(failure(fill("ambiguous_{}", {kind}), what(), hint, {{"candidates", std::move(candidates)}})) {}
