// What the operations that change a library return.
#pragma once

#include <string>

#include "core/base/json.h"

namespace lbr {

/// An operation that can't be done throws LbrError instead.
struct LbrEdit {
  std::string text;  // the whole new library
  Json data;         // what was done, for the caller of the verb
};

}  // namespace lbr
