// The components of a library side by side, to be looked at: no nets, just the parts.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "designs/deviceset_parts.h"

namespace designs {

struct Showcase {
  std::string schematic;
  std::string board;
  std::vector<std::string> designators;  // of the parts, in their order
  double width = 0;                      // the board's, in millimetres
  double height = 0;
};

/// `parts` all come from `library`, which both documents embed whole.
Showcase showcase_documents(const lbr::LbrElement& library, std::string_view library_name,
                            const std::vector<DevicesetParts>& parts, bool silk_labels);

}  // namespace designs
