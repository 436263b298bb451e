#include "lbr/error.h"

#include "core/base/text.h"

namespace lbr {

LbrError LbrError::not_a_library(std::string_view detail) {
  return LbrError(fill("not an EAGLE library: {}", {detail}));
}

LbrError LbrError::not_carried(std::string_view feature) {
  return LbrError(fill("the native library engine does not carry this yet: {}", {feature}));
}

}  // namespace lbr
