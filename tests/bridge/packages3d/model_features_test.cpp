/*
 * Feeds `features_of_bodies` a list of body names and `step_feature_story` small STEP texts, and
 * compares the whole sentence each one returns.
 */
#include "bridge/packages3d/model_features.h"

#include <gtest/gtest.h>

#include "core/system/files.h"
#include "tests/support/temporary_folder.h"

TEST(features_of_bodies, TellsWhatIsThereBesideTheChip) {
  // The part after the last slash counts: two HeatsinkVias make 2 barrels, `Zurn.Pads/Body1` adds
  // nothing, and the number 5 is passed over.
  EXPECT_EQ(features_of_bodies(Json::array({"C/Zurn.Chip", "V/Zurn.HeatsinkVias", "V/Zurn.HeatsinkVias", "Zurn.Board",
                                            5, "/Zurn.Lid", "Zurn.Pads/Body1"})),
            "unlike the chip-only model, this one carries 1 board stock and 2 heatsink via barrels under the exposed "
            "pad and 1 Lid, all left visible");
  const TemporaryFolder folder;
  EXPECT_EQ(step_feature_story(path_text(folder.write("a.step", "'Zurn.Pads' 'Zurn.SolderBalls'"))),
            "unlike the chip-only model this STEP carries solder-ball hemispheres on every pad and rendered pads, kept "
            "visible");
  // A file that names the chip alone reads like no body list at all.
  EXPECT_EQ(step_feature_story(path_text(folder.write("b.step", "'Zurn.Chip'"))), features_of_bodies(Json()));
}
