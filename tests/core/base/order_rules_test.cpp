/*
 * Checks the rules that classify attributes by name: whose order number one holds, which unit a
 * rating has, and whether one names the manufacturer. Case, separators and trailing numbers vary
 * between the names that are recognised.
 */
#include "core/base/order_rules.h"

#include <gtest/gtest.h>

TEST(order_number_source, TellsWhoseNumberAnAttributeHolds) {
  const struct {
    const char* attribute;
    const char* source;
  } cases[] = {
      {"MPN", "MAKER"},
      {"Mfr. Part #", "MAKER"},
      {"MANUFACTURER_PART_NUMBER_1", "MAKER"},
      {"MANU_PART", "MAKER"},
      {"MP", ""},  // SnapEDA's, which is often that of another part
      {"JLC_PN", "LCSC"},
      {"jlcpcb part #", "LCSC"},
      {"DIGI-KEY_PART_NUMBER_2", "DIGIKEY2"},
      {"PROD_ID", "STORE"},
      {"MANUFACTURER", ""},
      {"PART_STATUS", ""},
      {"VALUE", ""},
      {"", ""},
  };
  // An empty source means that the attribute holds no usable order number. A trailing 2 is carried
  // into `DIGIKEY2`, while the trailing 1 of the maker's number is dropped.
  for (const auto& c : cases) EXPECT_EQ(order_number_source(c.attribute), c.source) << c.attribute;
}

TEST(rating_unit, KnowsTheManyNamesOfARating) {
  EXPECT_EQ(rating_unit("Voltage - Rated"), "V");
  EXPECT_EQ(rating_unit("TOL"), "%");
  // An empty unit marks a known rating that has none; nullopt marks a name that is no rating, as
  // with `VIN`.
  EXPECT_EQ(rating_unit("Dielectric"), "");
  EXPECT_EQ(rating_unit("VIN"), std::nullopt);
}

TEST(names_manufacturer, KnowsWhatABillReads) {
  for (const char* name : {"MANUFACTURER", "Manufacturer_Name", "manufacturer 1", "MFR"})
    EXPECT_TRUE(names_manufacturer(name)) << name;
  for (const char* name : {"MANUFACTURER_PART_NUMBER", "MF", ""}) EXPECT_FALSE(names_manufacturer(name)) << name;
}
