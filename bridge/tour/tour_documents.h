// Which of Fusion's documents are the tour's to close. The user may have work open
// from before, and may open more while the tour plays: all of that stays.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// Closes the samples and test projects that earlier tours left open; how many.
std::size_t close_stale_tour_documents(HandlerContext& context);

class TourDocuments {
 public:
  /// Notes what is open before the first beat; how many documents that is.
  std::size_t note_before(HandlerContext& context);
  /// The tour has opened the design of that name, whose schematic and boards are named after it.
  void note_opened(const std::string& name);
  /// Closes the tour's documents; their names.
  std::vector<std::string> close(HandlerContext& context) const;

 private:
  std::optional<Json::Array> before_;  // nothing when Fusion didn't tell
  std::vector<std::string> opened_;
};
