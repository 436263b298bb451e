// Captures of the silkscreen as textures.

#include "bridge/exports/glb/silk_mask.h"

#include <gtest/gtest.h>

#include "core/base/picture.h"

TEST(silk_mask, KeepsWhatIsBrightWithinWhatIsVisible) {
  // An alpha of 8 counts as invisible and 9 as visible, so the crop starts at the middle pixel and
  // leaves 2 by 2. Brightness becomes alpha: 255 stays opaque, 164 gives 51 and 150 gives 0, while
  // the ink is 245 throughout.
  const RgbaPicture capture{3, 3, {255, 255, 255, 8, 0,   0,   0,   0,   0,   0,   0,   0,    //
                                   0,   0,   0,   0, 255, 255, 255, 255, 150, 150, 150, 255,  //
                                   0,   0,   0,   0, 164, 164, 164, 255, 255, 255, 255, 9}};
  const RgbaPicture mask = read_rgba_png(silk_mask(write_rgba_png(capture)));
  EXPECT_EQ(mask.width, 2U);
  EXPECT_EQ(mask.rgba, (std::vector<std::uint8_t>{245, 245, 245, 255, 245, 245, 245, 0,  //
                                                  245, 245, 245, 51, 245, 245, 245, 9}));
}

TEST(silk_mask, TakesTheInkWhateverTheEditorsGround) {
  // The middle pixel has the opposite colour of the ground, and black on white must give the same
  // mask as white on black.
  for (const std::uint8_t ground : {0, 255}) {
    Picture capture{3, 1, std::vector<std::uint8_t>(9, ground)};
    std::fill_n(capture.pixel(1, 0), 3, 255 - ground);
    EXPECT_EQ(read_rgba_png(silk_mask(write_png(capture))).rgba,
              (std::vector<std::uint8_t>{245, 245, 245, 0, 245, 245, 245, 255, 245, 245, 245, 0}));
  }
}

TEST(silk_mask, LeavesAloneWhatItCannotUse) {
  // The second picture is a valid PNG, but its only pixel has an alpha of 8, so nothing visible is
  // left to crop to.
  for (const std::string& capture : {std::string("no PNG"), write_rgba_png({1, 1, {255, 255, 255, 8}})})
    EXPECT_EQ(silk_mask(capture), capture);
}
