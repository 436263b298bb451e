// Gives a part of a board another footprint, without Fusion.
#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"

namespace designs {

struct FootprintSwap {
  const lbr::LbrElement& library;         // the whole document that the footprint comes from
  std::string library_name;               // what the board calls it
  std::string footprint;                  // letter case may differ
  std::optional<std::string> designator;  // the first part without it
  /// Pads and the nets to join them to. "1" also means the pads "1@1" and "1@2". Without any, nets follow the pins of
  /// the library's component that the part is called by, else of all that have both footprints; other pads are left
  /// open.
  std::vector<std::pair<std::string, std::string>> assigns;
  std::vector<std::string> kept_attributes = {};  // of those that say what to order
};

struct FootprintSwapReport {
  std::string designator, from, to;  // as the board writes them
  int pads_wired = 0;
  Json unknown_pads = Json::array();      // {pad, net}
  Json conflicts = Json::array();         // {pad, want, already}: a pad can have one net only
  Json old_nets = Json::array();          // {pad, net}: what the old footprint was joined to
  Json lost_connections = Json::array();  // those of `old_nets` that found no pad without `assigns`
  Json numbers_dropped = Json::object();  // {name: value}: what the old one was ordered by
  bool has_3d = false;
};

/// The part stays where it is, and its pads leave all nets but those of `assigns`, or of their pins. Throws
/// LbrError when it can't be done; `board_document` is of no use then.
FootprintSwapReport swap_footprint(lbr::LbrElement& board_document, const FootprintSwap& swap);

}  // namespace designs
