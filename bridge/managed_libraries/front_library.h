// What the verbs on managed libraries ask before they touch the ribbon: is a library in
// front, can its window be found, and is it kept in a Fusion hub.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "bridge/common/front_document.h"
#include "bridge/managed_libraries/editor_window.h"
#include "core/base/json.h"

class HandlerContext;

/// Brings the library forward that `expectDocument` names. Without a name the one in front is meant, unless somebody
/// else has brought it there: what these verbs publish or overwrite can't be taken back. Throws the verb's Refusal.
void bring_meant_library(const Json& args, HandlerContext& context);

/// The answer of verbs that need a library in front.
Json not_a_library_reply(const FrontDocument& front);

/// The refusal for a library outside the hubs; nothing for one that is kept there. `consequence` ends the sentence.
std::optional<Json> not_in_hub(const FrontDocument& front, std::string_view consequence, std::string_view hint);

/// Warnings for an answer that it was published: what Fusion has open may lack changes of the file behind it.
Json warnings_of_publishing(const FrontDocument& front);

struct FrontLibrary {
  std::string name;
  FusionMainWindow window;
  Json warnings;  // warnings_of_publishing
};
/// The library in front, in a hub if `check_hub`. Throws the verb's Refusal.
FrontLibrary require_in_hub(HandlerContext& context, bool check_hub);
