// The parts of a saved schematic with their places, pins and attributes.
#pragma once

#include "core/base/json.h"
#include "lbr/element.h"

namespace designs {

struct SheetPartsOptions {
  bool pins = true;
  bool params = false;
};

struct SheetParts {
  Json components = Json::array();
  Json unknown_devicesets = Json::array();  // designators
  std::size_t sheets = 0;
  std::size_t modules = 0;  // whose own parts aren't listed
};

SheetParts read_sheet_parts(const lbr::LbrElement& schematic, const SheetPartsOptions& options);

}  // namespace designs
