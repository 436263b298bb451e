#include "bridge/show/editors.h"

#include <gtest/gtest.h>

#include "tests/bridge/open_design.h"

using ShowEditors = OpenDesign;

TEST_F(ShowEditors, SwitchOnlyWhenAnotherIsOnScreen) {
  HandlerContext context = program.context();
  const Json stays = ensure_editor(context, "Board", "SwitchPcbDocCmd");
  EXPECT_TRUE(stays["ok"].is_true() && stays["switched"].is_false()) << stays;
  EXPECT_TRUE(fusion.asked("addin", "execute_text_command").empty());

  const Json in_vain = ensure_editor(context, "Schematic", "NoSuchCmd");
  EXPECT_TRUE(in_vain["ok"].is_false() && in_vain["switched"].is_true()) << in_vain;

  const Json switched = ensure_editor(context, "Schematic", "SwitchSchDocCmd");
  EXPECT_TRUE(switched["ok"].is_true() && switched["switched"].is_true()) << switched;
  EXPECT_EQ(switched["productType"], stays["productType"]);
  EXPECT_EQ(switched["productTypeAfter"], Json("SchematicProductType"));
}

TEST_F(ShowEditors, ListThePlacedParts) {
  HandlerContext context = program.context();
  const std::vector<TourPart> parts = list_design_parts(context, "Element");
  ASSERT_EQ(parts.size(), 6u);
  EXPECT_EQ(std::tie(parts[0].name, parts[0].value, parts[0].x_mm, parts[0].y_mm), std::tuple("U1", "AMP", 20, 15));

  fusion.drops_the_connection_on("run_modeling_script");
  EXPECT_TRUE(list_design_parts(context, "Element").empty());
}
