// A library's component as one part of a document that is written from nothing.
#pragma once

#include <string>
#include <string_view>

#include "designs/deviceset_parts.h"
#include "lbr/drawing.h"

namespace designs {

/// Texts are plain; they are escaped here.
struct DocumentPart {
  const DevicesetParts& component;
  std::string designator;
  std::string_view library;  // as the document calls it
  std::string_view urn3d;    // of its 3D package, if it has one
  std::string_view value;
};

/// `<part>`, `<instance>` at (x, y) of the sheet and `<element>` on the board.
std::string schematic_part(const DocumentPart& part);
std::string schematic_instance(const DocumentPart& part, std::string_view x, std::string_view y);
std::string board_element(const DocumentPart& part, lbr::LbrPoint at);

/// The component's name on the silkscreen, in the middle of `at`.
std::string component_label(const DevicesetParts& component, lbr::LbrPoint at);

}  // namespace designs
