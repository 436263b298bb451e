// Which pictures count as evidence.

#include "bridge/proving/evidence_frame.h"

#include <gtest/gtest.h>

#include "core/base/picture.h"
#include "core/system/files.h"
#include "tests/support/temporary_folder.h"

namespace {

using namespace std::string_literals;

/// A black canvas with a single dot on it.
std::string png(std::uint32_t width, std::uint32_t height) {
  // Three bytes for each pixel, all zero. The dot at 201, 151 needs a canvas of at least 202 x
  // 152.
  Picture picture{width, height, std::vector<std::uint8_t>(std::size_t{width} * height * 3)};
  *picture.pixel(201, 151) = 255;
  return write_png(picture);
}

// `chunk` begins with its four-letter tag. The zeros behind it keep the header from ending at the
// size fields.
std::string webp(const std::string& chunk) { return "RIFF....WEBP" + chunk + std::string(8, '\0'); }

// Judges a shot saved as `name`, with `told` as further fields of the reply. An empty image writes
// no file, so `savedTo` then names one that doesn't exist.
Json frame_of(const std::string& image, const std::string& workspace, const Json& told = {},
              const char* name = "a.png") {
  const TemporaryFolder folder;
  if (!image.empty()) EXPECT_EQ(write_file(folder.path() / name, image), "");
  const Json shot = Json::object({{"success", true}, {"savedTo", path_text(folder.path() / name)}}).merge(told);
  return judge_evidence_frame(kSymbolStep, workspace, shot);
}

}  // namespace

TEST(judge_evidence_frame, AcceptsOnlyTheWholeWindowInTheRightWorkspace) {
  const Json full = Json::object({{"fullWidth", 1920}, {"fullHeight", 1080}});
  // `error` is the beginning of the expected message, and empty for an accepted frame. The narrow
  // row is in the wrong workspace as well, which shows that the size is judged first. Where the
  // image gives no size, the reply's full size is used. Extended and lossless WebP store each side
  // less one, lossy WebP the side itself, so the three rows differ in bytes but all give 800 x
  // 600. Their `s` suffix keeps the zero bytes, at which a plain literal would end.
  const struct {
    const char* name;
    Json frame;
    const char *size, *error;
  } cases[] = {
      {"smallest", frame_of(png(400, 300), "electronics library"), "[400,300]", ""},
      {"narrow", frame_of(png(399, 300), "Design"), "[399,300]", "wrong_window_captured: 399x300"},
      {"low", frame_of(png(400, 299), ""), "[400,299]", "wrong_window_captured: 400x299"},
      {"other editor", frame_of(png(400, 300), "Design"), "[400,300]", "wrong_workspace"},
      {"no workspace", frame_of("a JPEG", "", full), "[1920,1080]", ""},
      {"no size", frame_of(std::string(64, 'J'), "", Json::object({{"fullWidth", 800}})), "[800,null]",
       "frame could not"},
      {"no file", frame_of("", "", full), "[1920,1080]", "frame could not"},
      {"extended WebP", frame_of(webp("VP8X........\x1F\x03\0\x57\x02\0"s), ""), "[800,600]", ""},
      {"lossless WebP", frame_of(webp("VP8L..../\x1F\xC3\x95\x00"s), ""), "[800,600]", ""},
      {"lossy WebP", frame_of(webp("VP8 ..........\x20\x43\x58\x02"s), ""), "[800,600]", ""},
  };
  for (const auto& [name, frame, size, error] : cases) {
    SCOPED_TRACE(name);
    EXPECT_EQ(json_text(Json::array({frame["width"], frame["height"]})), size);
    // `*error == 0` is true for an empty text. This check carries the accepted rows, since any
    // message starts with an empty one.
    EXPECT_EQ(is_captured(frame), *error == 0);
    EXPECT_TRUE(frame["error"].as_text().starts_with(error)) << frame["error"];
  }
  // A failed shot has no path and no size at all.
  EXPECT_FALSE(is_captured(judge_evidence_frame(kSymbolStep, "", Json::object({{"success", false}}))));
}

TEST(judge_evidence_frame, CarriesASmallPictureWithIt) {
  // 300000 bytes is the largest picture that is carried along, and one more leaves it out. The
  // type comes from the file's ending, whatever its capitals; YWFh is base64 for `aaa`.
  const Json small = frame_of(std::string(300000, 'a'), "", {}, "a.WEBP");
  EXPECT_TRUE(small["thumbnailDataUrl"].as_text().starts_with("data:image/webp;base64,YWFh"));
  EXPECT_FALSE(frame_of(std::string(300001, 'a'), "").contains("thumbnailDataUrl"));
}
