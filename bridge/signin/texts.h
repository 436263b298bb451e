// Long texts of the sign-in's answers and notices, kept in texts.json.
#pragma once

#include <string>
#include <string_view>

#include "core/texts.h"

/// A group of texts, or one text.
Texts signin_texts(std::string_view key);
/// signin_text("opened", "hint")
const std::string& signin_text(std::string_view group, std::string_view key);
