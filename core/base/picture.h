// Pictures as 8-bit RGB or RGBA, read from and written as PNG.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct Picture {
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  std::vector<std::uint8_t> rgb;  // row by row from the top, three bytes a pixel

  const std::uint8_t* pixel(std::size_t x, std::size_t y) const { return &rgb[(y * width + x) * 3]; }
  std::uint8_t* pixel(std::size_t x, std::size_t y) { return &rgb[(y * width + x) * 3]; }
};

/// The same with transparency.
struct RgbaPicture {
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  std::vector<std::uint8_t> rgba;  // four bytes a pixel

  const std::uint8_t* pixel(std::size_t x, std::size_t y) const { return &rgba[(y * width + x) * 4]; }
};

struct PictureSize {
  std::uint32_t width = 0;
  std::uint32_t height = 0;
};

/// What the first bytes of a PNG or WebP file tell; nothing for any other.
std::optional<PictureSize> picture_size(std::string_view data);

/// Any PNG; transparency is left out. Throws std::runtime_error with what is wrong.
Picture read_png(std::string_view data);
/// The same with what is transparent laid on white, as on paper.
Picture read_png_on_white(std::string_view data);
RgbaPicture read_rgba_png(std::string_view data);
std::string write_png(const Picture& picture);
std::string write_rgba_png(const RgbaPicture& picture);
