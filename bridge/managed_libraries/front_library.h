// What the verbs on managed libraries ask before they touch the ribbon: is a library in
// front, can its window be found, and is it kept in a Fusion hub.
#pragma once

#include <string>
#include <string_view>

#include "bridge/common/front_document.h"
#include "bridge/managed_libraries/editor_window.h"
#include "core/base/json.h"

class HandlerContext;

/// The answer of verbs that need a library in front.
Json not_a_library_reply(const FrontDocument& front);

/// {"name", "matched", "inHub", "open"?}: `open` are the names of open documents.
Json library_document_probe(HandlerContext& context, const std::string& document, bool with_open);
/// The answer for a library outside the hubs, from that probe. `consequence` ends the sentence.
Json not_in_hub_reply(const Json& probe, const std::string& document, std::string_view consequence,
                      std::string_view hint);

/// An add-in that didn't answer knows of no library: the reply then says why.
Json with_addin_error(Json reply, const Json& error);

struct FrontLibrary {
  std::string name;
  FusionMainWindow window;
};
/// The library in front, in a hub if `check_hub`. Throws the verb's Refusal.
FrontLibrary require_in_hub(HandlerContext& context, bool check_hub);
