// Which of Fusion's documents are the tour's to close. The user may have work open
// from before, and may open more while the tour plays: all of that stays.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

class HandlerContext;

/// Closes the samples and test projects that earlier tours left open; how many.
std::size_t close_stale_tour_documents(HandlerContext& context);

class TourDocuments {
 public:
  /// Notes what is open before the first beat; how many documents that is.
  std::size_t note_before(HandlerContext& context);
  /// The tour has opened the design of that name, whose schematic and boards are named after it.
  void note_opened(const std::string& name);
  /// A mint makes a design named after the package, and can't take it away once a stop has cut it short.
  void note_mint(const std::string& package);
  /// Closes the tour's documents; their names.
  std::vector<std::string> close(HandlerContext& context) const;

 private:
  std::vector<std::string> before_;  // empty when Fusion didn't tell
  std::vector<std::string> opened_;
};
