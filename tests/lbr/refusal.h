// What the library model refuses.
#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

#include "lbr/xml.h"

/// The sentence with which `call` is refused; empty when it isn't.
template <typename Call>
std::string refusal(const Call& call) {
  try {
    call();
  } catch (const std::runtime_error& error) {
    return error.what();
  }
  return "";
}

/// The same for an edit of the library with that text.
template <typename Edit>
std::string refusal(std::string_view library, const Edit& edit) {
  lbr::LbrElement root = lbr::lbr_parse(library);
  return refusal([&] { edit(root); });
}
