/*
 * Runs lbr_list_library on short XML texts and compares each name list of the result, then checks
 * the message for a document with another root.
 */
#include "lbr/listing.h"

#include <gtest/gtest.h>

#include "tests/lbr/refusal.h"

using namespace lbr;

using Names = std::vector<std::string>;

TEST(lbr_list_library, NamesWhatTheLibraryHolds) {
  const LbrListing listing = lbr_list_library(R"(
    <eagle><drawing>
      <packages><package name="SOT23"/><package/></packages><packages><package name="SOT23"/></packages>
      <packages3d><package3d urn="u"/><package3d name="BODY"/></packages3d>
      <symbols><symbol name="NPN"/></symbols>
      <deviceset name="Q"><gate symbol="NPN"/><gate/><device package="B"/><device package="A"/><device package="B"/></deviceset>
      <deviceset name="EMPTY"/>
      <deviceset><gate symbol="NPN"/></deviceset>
    </drawing></eagle>)");
  // Repeated names stay: SOT23 stands in two packages containers and is listed twice, while the
  // element without a name adds nothing.
  EXPECT_EQ(listing.packages, (Names{"SOT23", "SOT23"}));
  EXPECT_EQ(listing.packages3d, Names{"BODY"});
  EXPECT_EQ(listing.symbols, Names{"NPN"});
  EXPECT_EQ(listing.devicesets, (Names{"Q", "EMPTY"}));
  EXPECT_EQ(listing.gate_symbols, (LbrListing::NamesByDeviceset{{"EMPTY", {}}, {"Q", {"NPN"}}}));
  // The devices come as B, A, B and compare equal to A, B. EMPTY keeps an entry without names, and
  // the nameless deviceset gets none.
  EXPECT_EQ(listing.device_packages, (LbrListing::NamesByDeviceset{{"EMPTY", {}}, {"Q", {"A", "B"}}}));
}

TEST(lbr_list_library, RefusesOtherRoots) {
  EXPECT_EQ(refusal([] { lbr_list_library("<library/>"); }),
            "not an EAGLE library: root element is <library>, not <eagle>");
}
