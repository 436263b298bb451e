// The names that a library offers.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "lbr/element.h"

namespace lbr {

/// Names in document order, repeats included; those of a board's or schematic's
/// embedded libraries count too.
struct LbrListing {
  /// By the deviceset's name: sorted and without repeats.
  using NamesByDeviceset = std::map<std::string, std::vector<std::string>>;

  std::vector<std::string> symbols;
  std::vector<std::string> packages;
  std::vector<std::string> devicesets;
  std::vector<std::string> packages3d;
  NamesByDeviceset gate_symbols;
  NamesByDeviceset device_packages;
};

/// Throws LbrError when the root isn't `<eagle>`.
LbrListing lbr_list_library(const LbrElement& root);
/// The same for a text. Throws LbrError when it can't be read.
LbrListing lbr_list_library(std::string_view text);

}  // namespace lbr
