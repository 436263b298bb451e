/*
 * Reads and writes PNG with libpng's simplified interface, and finds the size of PNG and WebP data
 * from the header without decoding it. All reading of pixels goes through read_rgba_png; the two
 * RGB readers then make three bytes of each four, with their own rule for alpha. Both writers end
 * in write_pixels. A failure in libpng is thrown with its message, and a guard frees the library's
 * state on the way out.
 */
#include "core/base/picture.h"

#include <png.h>

#include <memory>
#include <stdexcept>

namespace {

/// A small file can claim to be a huge picture.
constexpr std::uint64_t kMostPixels = 400'000'000;

// Frees what libpng hangs on the struct, not the struct itself, which lives on the stack. The
// guard is declared after the image, so it runs while the image still exists.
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
  const auto [width, height, rgba] = read_rgba_png(data);
  Picture picture{width, height, std::vector<std::uint8_t>(rgba.size() / 4 * 3)};
  for (std::size_t i = 0, pixels = rgba.size() / 4; i < pixels; ++i)
    for (std::size_t channel = 0; channel < 3; ++channel)
      picture.rgb[i * 3 + channel] = colour(rgba[i * 4 + channel], rgba[i * 4 + 3]);
  return picture;
}

// `bytes` must hold width * height pixels in `format`, row after row without gaps; nothing here
// checks that.
std::string write_pixels(PictureSize pixels, png_uint_32 format, const std::uint8_t* bytes) {
  png_image image = new_image();
  image.width = pixels.width;
  image.height = pixels.height;
  image.format = format;
  const std::unique_ptr<png_image, Freed> freed(&image);
  // An upper bound, so one call is enough; that call then sets `size` to the bytes really written.
  png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
  std::string data(size, '\0');
  if (!png_image_write_to_memory(&image, data.data(), &size, 0, bytes, 0, nullptr))
    throw std::runtime_error(image.message);
  data.resize(size);
  return data;
}

std::uint32_t little_endian(std::string_view bytes) {
  std::uint32_t number = 0;
  // Starts at the last byte, the highest one: 01 02 gives 0x0201, which is 513.
  for (std::size_t i = bytes.size(); i-- > 0;) number = number << 8 | static_cast<unsigned char>(bytes[i]);
  return number;
}

/// WebP has three forms, each with a header of its own.
std::optional<PictureSize> webp_size(std::string_view data) {
  constexpr std::uint32_t k14Bits = 0x3FFF;
  const auto number = [&](std::size_t at, std::size_t bytes) { return little_endian(data.substr(at, bytes)); };
  const std::string_view form = data.substr(12, 4);
  // This form and the next store each side less one, so 640 is kept as 639.
  if (form == "VP8X") return PictureSize{number(24, 3) + 1, number(27, 3) + 1};
  if (form == "VP8L") return PictureSize{(number(21, 4) & k14Bits) + 1, (number(21, 4) >> 14 & k14Bits) + 1};
  // Stores the sides as they are; the mask removes two scaling bits above each.
  if (form == "VP8 ") return PictureSize{number(26, 2) & k14Bits, number(28, 2) & k14Bits};
  return std::nullopt;
}

}  // namespace

std::optional<PictureSize> picture_size(std::string_view data) {
  // 30 bytes cover the furthest read in webp_size, two bytes at 28, and the PNG fields, which end
  // at 24.
  if (data.size() < 30) return std::nullopt;
  if (data.starts_with("RIFF") && data.substr(8, 4) == "WEBP") return webp_size(data);
  const auto* bytes = reinterpret_cast<png_const_bytep>(data.data());
  if (png_sig_cmp(bytes, 0, 8) != 0) return std::nullopt;
  return PictureSize{png_get_uint_32(bytes + 16), png_get_uint_32(bytes + 20)};
}

RgbaPicture read_rgba_png(std::string_view data) {
  png_image image = new_image();
  const std::unique_ptr<png_image, Freed> freed(&image);
  if (!png_image_begin_read_from_memory(&image, data.data(), data.size())) throw std::runtime_error(image.message);
  // Multiplied in 64 bits, since the product of two 32-bit sides could wrap. The check stands
  // before the buffer is allocated.
  if (std::uint64_t{image.width} * image.height > kMostPixels) throw std::runtime_error("the picture is too large");
  image.format = PNG_FORMAT_RGBA;  // as RGB, transparent pixels would be mixed with a background
  // Without this flag, libpng takes 16-bit samples of a file that doesn't state its encoding for
  // linear light and converts them.
  image.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;
  // The size depends on `format`, so that must be set first.
  std::vector<std::uint8_t> rgba(PNG_IMAGE_SIZE(image));
  if (!png_image_finish_read(&image, nullptr, rgba.data(), 0, nullptr)) throw std::runtime_error(image.message);
  return {image.width, image.height, std::move(rgba)};
}

Picture read_png(std::string_view data) {
  // Drops alpha, so a transparent pixel shows whatever colour is stored beneath it.
  return read_pixels(data, [](unsigned value, unsigned) { return static_cast<std::uint8_t>(value); });
}

Picture read_png_on_white(std::string_view data) {
  return read_pixels(data, [](unsigned value, unsigned alpha) {
    // Black with alpha 128 gives 255 * 127 / 255 = 127; alpha 0 gives white.
    return static_cast<std::uint8_t>((value * alpha + 255 * (255 - alpha)) / 255);
  });
}

std::string write_png(const Picture& picture) {
  return write_pixels({picture.width, picture.height}, PNG_FORMAT_RGB, picture.rgb.data());
}

std::string write_rgba_png(const RgbaPicture& picture) {
  return write_pixels({picture.width, picture.height}, PNG_FORMAT_RGBA, picture.rgba.data());
}
