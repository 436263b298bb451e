// What the demos say and show as captions, kept in texts.json.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/texts.h"

Texts demo_texts(std::string_view group);
/// demo_text("waiting", "hint")
const std::string& demo_text(std::string_view group, std::string_view key);

/// "a, b and c", with `before_last` in place of " and ". Two items are always "a and b".
std::string spoken_list(std::vector<std::string> items, std::string_view before_last);
