// Which pixels differ between two renders of the same sheet.
#pragma once

#include <array>
#include <cstddef>
#include <optional>

#include "core/base/picture.h"

struct PictureChanges {
  double percent = 0;  // of all pixels
  /// First column, first row, last column, last row; nothing when nothing changed.
  std::optional<std::array<std::size_t, 4>> box;
  /// The new picture with every changed pixel in red; only when single pixels were compared.
  std::optional<Picture> marked;
};

/// Gives `picture` what the other one, of the same size, shows in that box: left, top, right and bottom, in pixels.
/// Pictures of different sizes stay as they are.
void take_over(Picture& picture, const Picture& other, const std::array<double, 4>& box);

/// Pictures of different sizes have changed as a whole.
PictureChanges compare_pictures(const Picture& before, const Picture& after);
