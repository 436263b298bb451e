/*
 * Turns a capture of silkscreen into a near-white texture in which only the alpha varies,
 * following the capture's brightness. An opaque capture that is mostly white is inverted first, so
 * that its dark ink becomes the bright part; then the visible box is found and its pixels are
 * turned into alpha.
 */
#include "bridge/exports/glb/silk_mask.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "core/base/picture.h"

namespace {

constexpr std::uint8_t kSilkWhite = 245;
constexpr std::uint8_t kFaintestAlpha = 8;
// Luminance 150 and below gives no silk, 220 and above full silk, and 185 about half: (185 - 150)
// / 70 = 0.5.
constexpr float kDarkestSilk = 150, kFadeSpan = 70;  // luminances

/// Pixels from the first up to, but without, the last.
struct Box {
  std::uint32_t left, top, right = 0, bottom = 0;
};

Box visible_part(const RgbaPicture& picture) {
  // Starts inside out, so that the first visible pixel sets all four sides; `right` stays 0 when
  // there is none, which silk_mask tests.
  Box box{picture.width, picture.height};
  for (std::uint32_t y = 0; y < picture.height; ++y)
    for (std::uint32_t x = 0; x < picture.width; ++x)
      if (picture.pixel(x, y)[3] > kFaintestAlpha)
        box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x + 1), y + 1};
  return box;
}

std::uint8_t silk_alpha(const std::uint8_t* rgba) {
  const float luminance = 0.299F * rgba[0] + 0.587F * rgba[1] + 0.114F * rgba[2];
  const float cover = std::clamp((luminance - kDarkestSilk) / kFadeSpan, 0.0F, 1.0F);
  return static_cast<std::uint8_t>(std::lround(rgba[3] / 255.0F * cover * 255));
}

/// Fusion's editor draws on a ground without transparency, which the user's palette makes white or black.
bool is_on_white_paper(const RgbaPicture& picture) {
  std::size_t bright = 0;
  for (std::size_t at = 0; at < picture.rgba.size(); at += 4) {
    // A single pixel that isn't fully opaque settles it, so a capture with transparency is never
    // inverted.
    if (picture.rgba[at + 3] != 255) return false;
    bright += silk_alpha(&picture.rgba[at]) == 255;
  }
  return bright * 2 > picture.rgba.size() / 4;
}

void invert_colours(RgbaPicture& picture) {
  for (std::size_t at = 0; at < picture.rgba.size(); ++at)
    if (at % 4 != 3) picture.rgba[at] ^= 255;
}

}  // namespace

std::string silk_mask(const std::string& capture_png) {
  try {
    RgbaPicture capture = read_rgba_png(capture_png);
    if (is_on_white_paper(capture)) invert_colours(capture);
    const Box box = visible_part(capture);
    if (box.right == 0) return capture_png;
    RgbaPicture mask{box.right - box.left, box.bottom - box.top, {}};
    // This fills the alpha bytes too; the loop below overwrites each of them.
    mask.rgba.assign(std::size_t{mask.width} * mask.height * 4, kSilkWhite);
    std::size_t pixel = 0;
    for (std::uint32_t y = box.top; y < box.bottom; ++y)
      for (std::uint32_t x = box.left; x < box.right; ++x) mask.rgba[pixel++ * 4 + 3] = silk_alpha(capture.pixel(x, y));
    return write_rgba_png(mask);
  } catch (const std::runtime_error&) {
    return capture_png;
  }
}
