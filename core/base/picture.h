// Pictures as 8-bit RGB, read from and written as PNG.
#pragma once

#include <cstddef>
#include <cstdint>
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

/// Any PNG; transparency is left out. Throws std::runtime_error with what is wrong.
Picture read_png(std::string_view data);
/// The same with what is transparent laid on white, as on paper.
Picture read_png_on_white(std::string_view data);
std::string write_png(const Picture& picture);
