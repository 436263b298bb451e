// Measuring and changing boards that are held as element trees. Lengths are
// millimetres, angles degrees counter-clockwise.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "lbr/drawing.h"
#include "lbr/element.h"

namespace designs {

/// EAGLE's layer for a board's outline, as attributes name it.
inline constexpr std::string_view kOutlineLayer = "20";

/// A coordinate or an angle as edited boards hold it. Libraries write the same.
inline std::string num_text(double value) { return lbr::lbr_fmt_num(value); }

/// What "R90" and "MR270" turn by; 0 for anything else, a bare "90" included.
double element_rotation(const lbr::LbrAttributes& attributes);

struct PadPlace {
  std::string name;
  lbr::LbrPoint at;
};
/// Where a package's named pads lie.
std::vector<PadPlace> package_pads(const lbr::LbrElement& package);

/// The box around a package's pads and drawing, turned by `rotation`. A package
/// without any has a box of 1 mm.
lbr::LbrBox package_extents(const lbr::LbrElement& package);
lbr::LbrBox rotated_package_extents(const lbr::LbrElement& package, double rotation);

/// A rougher box, for documents that are written from nothing: smds count as squares, lines
/// by their whole width, polygons too. A drawing (a package or a symbol) without any shape
/// has a box of 6 mm.
lbr::LbrBox footprint_extents(const lbr::LbrElement& drawing);

/// The point of a part that lies at `origin` and is turned by `rotation`.
lbr::LbrPoint on_board(lbr::LbrPoint in_package, lbr::LbrPoint origin, double rotation);

/// Moves the element and everything below it.
void shift_element_tree(lbr::LbrElement& element, double dx, double dy);
/// Adds the places that the element and everything below it name.
void add_places(lbr::LbrBox& box, const lbr::LbrElement& element);

bool reaches_beyond(const lbr::LbrBox& inner, const lbr::LbrBox& outer);

void remove_attribute(lbr::LbrElement& element, std::string_view key);

/// The wires among a board's `plain` that draw its outline.
std::vector<lbr::LbrElement*> outline_wires_of(lbr::LbrElement& plain);

/// The element that holds the library's packages. Throws LbrError when there is none.
const lbr::LbrElement& library_packages(const lbr::LbrElement& library_root);

/// Whether a `package3d` is the body of that package.
bool is_body_of(const lbr::LbrElement& package3d, std::string_view package);
/// A `package3d`'s address in the cloud; empty when it has none.
const std::string& package3d_link(const lbr::LbrElement& package3d);

/// The board's section with that tag; a missing one is made at its end.
lbr::LbrElement& board_section(lbr::LbrElement& board, std::string_view tag);

/// The document's board. Throws LbrError when it holds none.
lbr::LbrElement& board_of(lbr::LbrElement& document);

/// The footprint of a part (an `element`) as the board's own libraries have it. Null when they lack it.
const lbr::LbrElement* package_of_part(const lbr::LbrElement& board, const lbr::LbrElement& part);

/// The signal of exactly that name; a missing one is made. Throws LbrError where another differs in letter case only.
lbr::LbrElement& signal_named(lbr::LbrElement& signals, const std::string& name);

}  // namespace designs
