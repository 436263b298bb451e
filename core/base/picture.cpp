#include "core/base/picture.h"

#include <png.h>

#include <memory>
#include <stdexcept>

namespace {

/// A small file can claim to be a huge picture.
constexpr std::uint64_t kMostPixels = 400'000'000;

struct Freed {
  void operator()(png_image* image) const { png_image_free(image); }
};

png_image new_image() {
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  return image;
}

/// Every pixel's colours become what `colour(value, alpha)` makes of them.
template <typename Colour>
Picture read_pixels(std::string_view data, Colour colour) {
  png_image image = new_image();
  const std::unique_ptr<png_image, Freed> freed(&image);
  if (!png_image_begin_read_from_memory(&image, data.data(), data.size())) throw std::runtime_error(image.message);
  if (std::uint64_t{image.width} * image.height > kMostPixels) throw std::runtime_error("the picture is too large");
  image.format = PNG_FORMAT_RGBA;  // as RGB, transparent pixels would be mixed with a background
  image.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;
  std::vector<std::uint8_t> rgba(PNG_IMAGE_SIZE(image));
  if (!png_image_finish_read(&image, nullptr, rgba.data(), 0, nullptr)) throw std::runtime_error(image.message);

  Picture picture{image.width, image.height, std::vector<std::uint8_t>(rgba.size() / 4 * 3)};
  for (std::size_t i = 0, pixels = rgba.size() / 4; i < pixels; ++i)
    for (std::size_t channel = 0; channel < 3; ++channel)
      picture.rgb[i * 3 + channel] = colour(rgba[i * 4 + channel], rgba[i * 4 + 3]);
  return picture;
}

}  // namespace

Picture read_png(std::string_view data) {
  return read_pixels(data, [](unsigned value, unsigned) { return static_cast<std::uint8_t>(value); });
}

Picture read_png_on_white(std::string_view data) {
  return read_pixels(data, [](unsigned value, unsigned alpha) {
    return static_cast<std::uint8_t>((value * alpha + 255 * (255 - alpha)) / 255);
  });
}

std::string write_png(const Picture& picture) {
  png_image image = new_image();
  image.width = picture.width;
  image.height = picture.height;
  image.format = PNG_FORMAT_RGB;
  const std::unique_ptr<png_image, Freed> freed(&image);
  png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
  std::string data(size, '\0');
  if (!png_image_write_to_memory(&image, data.data(), &size, 0, picture.rgb.data(), 0, nullptr))
    throw std::runtime_error(image.message);
  data.resize(size);
  return data;
}
