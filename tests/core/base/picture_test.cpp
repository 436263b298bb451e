/*
 * Checks writing and reading of PNG pictures: a round trip, exceptions for bad input, and the
 * laying of transparent pixels on white for several PNG colour types.
 */
#include "core/base/picture.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "core/base/hashes.h"

TEST(picture, SurvivesAsPng) {
  // The data holds three bytes for each pixel, row by row, so 2 by 1 pixels need 6 bytes.
  const Picture picture{2, 1, {255, 0, 0, 1, 2, 3}};
  const Picture read = read_png(write_png(picture));
  EXPECT_EQ(read.width, 2u);
  EXPECT_EQ(read.height, 1u);
  EXPECT_EQ(read.rgb, picture.rgb);
}

TEST(picture, WhatIsNoPngIsSaid) {
  EXPECT_THROW(read_png("GIF89a"), std::runtime_error);
  // Half of a real PNG still has the right signature, so this reaches the reading of the data,
  // unlike the GIF text above, which fails at its first bytes.
  const std::string png = write_png(Picture{64, 64, std::vector<std::uint8_t>(std::size_t{64} * 64 * 3, 200)});
  EXPECT_THROW(read_png(png.substr(0, png.size() / 2)), std::runtime_error);
}

TEST(picture, TransparentPixelsLieOnWhite) {
  struct PngCase {
    const char* name;
    const char* png;
    std::vector<std::uint8_t> on_white;
  };
  // Half-transparent black leaves 127 of white's 255, a clear pixel becomes 255 whatever its own
  // colour, and an opaque one keeps its values. Colours of 16 bits come out as 8 bits.
  const PngCase cases[] = {
      {"half black, clear, opaque",
       "iVBORw0KGgoAAAANSUhEUgAAAAMAAAABCAYAAAAb4BS0AAAAE0lEQVR42mNgYGBo4BKRYwDi/wAHvAH4LrizcQAAAABJRU5ErkJggg==",
       {127, 127, 127, 255, 255, 255, 10, 20, 30}},
      {"grey with transparency",
       "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNgaAAAAIMAgRRrm0MAAAAASUVORK5CYII=",
       {127, 127, 127}},
      {"a palette whose first colour is clear",
       "iVBORw0KGgoAAAANSUhEUgAAAAIAAAABAQMAAADO7O3JAAAABlBMVEUBAgMJCAdfIrLAAAAAAXRSTlMAQObYZgAA"
       "AApJREFUeNpjcAAAAEIAQYS/jmIAAAAASUVORK5CYII=",
       {255, 255, 255, 9, 8, 7}},
      {"16 bits a colour",
       "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABEAIAAADA54+dAAAAD0lEQVR42mPgYhBhkGMAAADPAD1JkywMAAAAAElFTkSuQmCC",
       {10, 20, 30}},
  };
  for (const PngCase& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(read_png_on_white(*base64_decode(c.png)).rgb, c.on_white);
  }
}
