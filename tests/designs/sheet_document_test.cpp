#include "designs/sheet_document.h"

#include <gtest/gtest.h>

#include "lbr/error.h"
#include "tests/support/zips.h"

using namespace designs;

namespace {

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
  EXPECT_EQ(read(zip_of({{"a/b.sch", "<eagle/>"}, {"c.SCH", "H"}})), "<eagle/>");
  EXPECT_EQ(read(zip_of({{"a.sch", "1"}, {"sub/b.sch", "2"}})), "x.sch holds 2 schematic files, expected one");
  EXPECT_EQ(read(zip_of({{"a.sch", "\xFF"}})), "stream did not contain valid UTF-8");
  EXPECT_EQ(read(zip_of({{"a.sch", std::string(50'000'001, ' ')}})), "a.sch is too large to be read");
  EXPECT_TRUE(read("PK, the planet").starts_with("x.sch is a zip but not a readable Fusion container: "));
}
