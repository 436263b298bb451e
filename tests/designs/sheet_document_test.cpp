#include "designs/sheet_document.h"

#include <gtest/gtest.h>

#include "core/base/hashes.h"
#include "lbr/error.h"
#include "tests/support/zips.h"

using namespace designs;

namespace {

// Archives as Fusion writes them, in base64.
constexpr const char* kOneSchematic =  // a/b.sch and c.SCH
    "UEsDBBQAAAAIAAAAIVwN6eVqCgAAAAgAAAAHAAAAYS9iLnNjaLNJTUzPSdW3AwBQSwMEFAAAAAgAAAAhXIMW3IwDAAAAAQAAAAUAAABjLlNDSKsAAF"
    "BLAQIUAxQAAAAIAAAAIVwN6eVqCgAAAAgAAAAHAAAAAAAAAAAAAACAAQAAAABhL2Iuc2NoUEsBAhQDFAAAAAgAAAAhXIMW3IwDAAAAAQAAAAUAAAAA"
    "AAAAAAAAAIABLwAAAGMuU0NIUEsFBgAAAAACAAIAaAAAAFUAAAAAAA==";
constexpr const char* kTwoSchematics =  // a.sch and sub/b.sch
    "UEsDBBQAAAAIAAAAIVy379yDAwAAAAEAAAAFAAAAYS5zY2gzBABQSwMEFAAAAAgAAAAhXA2+"
    "1RoDAAAAAQAAAAkAAABzdWIvYi5zY2gzAgBQSwECFAMUAAAACAAAACFct+/"
    "cgwMAAAABAAAABQAAAAAAAAAAAAAAgAEAAAAAYS5zY2hQSwECFAMUAAAACAAAACFcDb7VGgMAAAABAAAACQAAAAAAAAAAAAAAgAEmAAAAc3ViL2Iuc"
    "2NoUEsFBgAAAAACAAIAagAAAFAAAAAAAA==";
constexpr const char* kOtherBytes =  // a.sch that isn't UTF-8
    "UEsDBBQAAAAIAAAAIVwAAAD/AwAAAAEAAAAFAAAAYS5zY2j7DwBQSwECFAMUAAAACAAAACFcAAAA/"
    "wMAAAABAAAABQAAAAAAAAAAAAAAgAEAAAAAYS5zY2hQSwUGAAAAAAEAAQAzAAAAJgAAAAAA";

std::string read(const std::string& bytes) {
  try {
    return sheet_document_text("x.sch", bytes);
  } catch (const lbr::LbrError& error) {
    return error.what();
  }
}

}  // namespace

TEST(sheet_document_text, GoesByTheContent) {
  EXPECT_EQ(read("no XML, but a text"), "no XML, but a text");
  EXPECT_EQ(read("\xFF\xFE<"), "x.sch is not an EAGLE XML schematic");
  EXPECT_EQ(read(*base64_decode(kOneSchematic)), "<eagle/>");
  EXPECT_EQ(read(*base64_decode(kTwoSchematics)), "x.sch holds 2 schematic files, expected one");
  EXPECT_EQ(read(*base64_decode(kOtherBytes)), "stream did not contain valid UTF-8");
  EXPECT_EQ(read(zip_of({{"a.sch", std::string(50'000'001, ' ')}})), "a.sch is too large to be read");
  EXPECT_TRUE(read("PK, the planet").starts_with("x.sch is a zip but not a readable Fusion container: "));
}
