// Puts parts of a library onto a board, new or existing, without Fusion.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "core/base/json.h"
#include "lbr/drawing.h"
#include "lbr/element.h"

namespace designs {

struct PlacedPart {
  std::string name;
  std::string footprint;  // a package of the library; letter case may differ
  std::string value;
  lbr::LbrPoint at;
  double rotation = 0;
};

/// A short piece of top copper from a pad to a point, counted from the part's origin.
struct PadStub {
  std::string element;
  std::string pad;
  lbr::LbrPoint to;
};

/// A signal's name and the pads to join to it: the element's name and the pad's.
using PadAssigns = std::map<std::string, std::vector<std::pair<std::string, std::string>>>;

struct BoardBuildInput {
  const lbr::LbrElement& library;  // the whole document that the footprints come from
  std::string library_name;        // what the board calls it
  std::vector<PlacedPart> parts;
  PadAssigns assigns;
  std::vector<PadStub> stubs;
  std::string layer_setup;   // of a new board
  lbr::LbrElements outline;  // of a new board
};

/// What could not be done as asked, and what had to change for it.
struct BoardBuildReport {
  Json unknown_pins = Json::array();     // {pin, net, why}
  Json conflicts = Json::array();        // {pin, want, already}: pads that another signal has
  Json packages_added = Json::array();   // names
  Json packages_differ = Json::array();  // names: the board keeps its own, other than the library's
  Json outline_grown;                    // {fromMm, toMm} or null
  Json outside_outline = Json::array();  // parts that reach beyond an outline that didn't grow
};

/// Adds the parts to `board`, a whole document, or to a new one when there is none.
/// Throws LbrError when that can't be done; `board` is of no use then.
BoardBuildReport board_document_build(std::optional<lbr::LbrElement>& board, const BoardBuildInput& input);

}  // namespace designs
