// A small circuit around one component, to see it work from schematic to board.
#pragma once

#include <optional>
#include <string>

#include "designs/deviceset_parts.h"

namespace designs {

/// A component, the library that it is put into, and its 3D package's address, if it has one.
struct ProjectPart {
  DevicesetParts parts;
  const lbr::LbrElement& library;  // where the parts come from
  std::string library_name;
  std::string urn3d;
};

struct TestProject {
  std::string schematic;
  std::string board;
};

/// The component alone or, with a resistor, between nets: VCC - R1 - N1 - the component - GND.
TestProject test_project_documents(const ProjectPart& part, const std::optional<ProjectPart>& resistor,
                                   bool silk_label);

/// A library with a resistor, "ZURNR", for callers that have none.
const lbr::LbrElement& generated_resistor_library();

}  // namespace designs
