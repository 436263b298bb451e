#include "bridge/show/placed_parts.h"

#include <gtest/gtest.h>

#include "tests/bridge/open_design.h"

using PlacedParts = OpenDesign;

TEST_F(PlacedParts, AreListedWithTheirPlaces) {
  HandlerContext context = program.context();
  const Json document = context.addin("get_app_state")["data"]["documentId"];
  const std::vector<TourPart> parts = list_design_parts(context, document, "Element");
  ASSERT_EQ(parts.size(), 6u);
  EXPECT_EQ(std::tie(parts[0].name, parts[0].value, parts[0].x_mm, parts[0].y_mm), std::tuple("U1", "AMP", 20, 15));

  fusion.drops_the_connection_on("run_modeling_script");
  EXPECT_TRUE(list_design_parts(context, document, "Element").empty());
}
