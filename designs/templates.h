// What the EAGLE documents that are written from nothing have in common. They are
// put together as text: whatever goes into a template is XML already.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "lbr/element.h"

namespace designs {

/// A whole file around a schematic or a board. `layers` is its `<layers>` block.
std::string eagle_document(std::string_view layers, std::string_view drawing);

/// The `<layers>` block of a schematic, and of a board, which has those layers too.
std::string schematic_layers_block();
std::string board_layers_block();

/// EAGLE's text for a stack of so many copper layers: "(1+2*15+16)" for 4. Fusion
/// has 2, 4, 6 and 8.
std::optional<std::string_view> layer_setup(long long copper_layers);

/// A schematic with nothing but global attributes (`<attribute>` elements), and a
/// board with nothing on it.
std::string empty_schematic(std::string_view attributes);
std::string empty_board(std::string_view layer_setup);

/// A schematic of one sheet, and a board, from the elements of their sections.
struct SchematicPieces {
  std::string libraries;
  std::string parts;
  std::string plain;
  std::string instances;
  std::string nets;
};
std::string schematic_document(std::string_view layers, const SchematicPieces& pieces);

struct BoardPieces {
  std::string plain;
  std::string libraries;
  std::string elements;
  std::string signals;
};
std::string board_document(std::string_view layers, const BoardPieces& pieces);

/// A number as documents written from nothing hold it: 3.0, 12.5, never an exponent.
/// Boards that are edited as trees write theirs with num_text (board_xml.h).
std::string xml_number(double value);

/// The outline of a board that reaches from the origin to (width, height).
std::string outline_rect_wires(double width, double height);

/// The block that gives `package` its 3D package in Fusion's cloud; empty without an address.
std::string packages3d_block(std::string_view name, std::string_view urn, std::string_view package);

/// An element of a library as text.
std::string element_text(const lbr::LbrElement& element);

}  // namespace designs
