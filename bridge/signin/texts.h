// Long texts of the sign-in's answers and notices, kept in texts.json.
#pragma once

#include <string>
#include <string_view>

#include "core/base/json.h"

/// A group of texts, or one text.
const Json& signin_texts(std::string_view key);
/// signin_text("opened", "hint")
const std::string& signin_text(std::string_view group, std::string_view key);
