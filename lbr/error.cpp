#include "lbr/error.h"

#include "core/base/text.h"

namespace lbr {

LbrError LbrError::not_a_library(std::string_view detail) {
  return {fill("not an EAGLE library: {}", {detail}), detail};
}

LbrError LbrError::not_carried(std::string_view feature) {
  return {fill("the native library engine does not carry this yet: {}", {feature}), feature};
}

}  // namespace lbr
