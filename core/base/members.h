// Members of records that come from Fusion, the agent or a file: what has another type reads as missing. What a caller
// asks for is read with core/base/arguments.h, which refuses it.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

std::string text_member(const Json& record, std::string_view key, std::string_view fallback = {});
std::optional<std::string> opt_text_member(const Json& record, std::string_view key);
/// The first of the members that is a text.
std::optional<std::string> opt_text_member(const Json& record, std::initializer_list<std::string_view> keys);
/// The texts of a list, without its other elements.
std::vector<std::string> text_items(const Json& list);
