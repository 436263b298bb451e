/*
 * Builds the error for text that is no EAGLE library, keeping the bare detail beside the sentence.
 */
#include "lbr/error.h"

#include "core/base/text.h"

namespace lbr {

LbrError LbrError::not_a_library(std::string_view detail) {
  return {fill("not an EAGLE library: {}", {detail}), detail};
}

}  // namespace lbr
