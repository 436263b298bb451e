// Whether a text is one of several.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <string_view>

/// `texts` are words in braces, an array or a vector.
template <typename Texts = std::initializer_list<std::string_view>>
bool is_one_of(std::string_view text, const Texts& texts) {
  return std::find(std::begin(texts), std::end(texts), text) != std::end(texts);
}
