// What a library's file says about the part that is to be proved, before Fusion is asked.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"
#include "lbr/element.h"
#include "lbr/listing.h"

struct PartToProve {
  lbr::LbrElement library;
  lbr::LbrListing names;
  std::string name;
  /// Whose links to 3D packages count: `name`, or for a name that is no component's, one on its footprint.
  std::string component;
  /// What the symbol editor is asked to show.
  std::string symbol;
  /// Never empty: it holds one entry without a name when no footprint can be named.
  std::vector<std::optional<std::string>> packages;
  /// Set when the footprint was taken because it is the library's only one.
  std::string package_note;
  /// {"symbol", "footprint", "package3d", "deviceset", "connects"}
  Json artifacts;
  /// What the file lacks for a proof.
  std::vector<std::string> missing;
  /// What looks like a fault, and may be meant: it stands in no proof's way.
  std::vector<std::string> notes;
};

/// Without a name it is the first component; a footprint's name stands for a component on it. Nothing when the file is
/// no library, or an empty one.
std::optional<PartToProve> read_part_to_prove(const std::string& library_path, std::string_view name);
