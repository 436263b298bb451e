// What the demos say and show as captions, kept in texts.json.
#pragma once

#include <string>
#include <string_view>

/// demo_text("waiting", "hint"); empty when there is no such text.
const std::string& demo_text(std::string_view group, std::string_view key);
