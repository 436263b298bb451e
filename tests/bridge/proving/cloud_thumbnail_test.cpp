// Thumbnails of 3D packages in a simulated cloud.

#include "tests/bridge/proving/proving_lab.h"

namespace {

// Reduces each reply to one short text, so that a test can state its outcome in a line.
class CloudThumbnail : public ProvingLab {
 protected:
  /// "ready SOIC8_3d", or the code of the refusal.
  std::string state(std::initializer_list<Json::Member> args) const {
    const Json reply = run("check_3d_thumbnail", args);
    const Json& thumbnail = reply["thumbnail"];
    // Success is reported exactly when the thumbnail is ready; pending is no success.
    EXPECT_EQ(reply["success"].is_true(), thumbnail["state"] == Json("ready")) << reply;
    // Absent fields read as empty text, and `trim` takes off the space that a refusal leaves.
    return std::string(
        trim(reply["errorCode"].as_text() + thumbnail["state"].as_text() + " " + thumbnail["item"].as_text()));
  }
};

}  // namespace

TEST_F(CloudThumbnail, IsFoundByIdOrByName) {
  thumbnails_render_after(0);
  const std::string soic = saved_design("SOIC8_3d"), dip = saved_design("DIP8_3d", "task");
  // Has to come before the sign-in, as there is no work folder until then.
  EXPECT_EQ(state({{"urn", soic}}), "no_work_folder");
  fusion.signs_in_to_cloud();
  EXPECT_EQ(state({{"libraryPath", "no/such.lbr"}}), "no_3d_reference");
  // The id is cut at the question mark, so it is found without its version.
  EXPECT_EQ(state({{"urn", soic.substr(0, soic.find('?'))}}), "ready SOIC8_3d");
  // Capitals, the hyphen and the missing `_3d` make no difference.
  EXPECT_EQ(state({{"fileName", "soic-8"}}), "ready SOIC8_3d");
  EXPECT_EQ(state({{"fileName", "DIP8"}, {"task", "task"}}), "ready DIP8_3d");
  EXPECT_EQ(state({{"libraryPath", library(package3d("SOIC8", soic) + package3d("DIP8", dip))}}), "ready DIP8_3d");
  // Holds no letter or digit to compare, and must not match every name.
  EXPECT_EQ(state({{"fileName", "--"}}), "not_found");
  EXPECT_EQ(state({{"libraryPath", library(package3d("SOIC8", "urn:adsk.wipprod:fs.file:vf.new?version=1"))}}),
            "not_found")
      << "an older upload of that name";
  EXPECT_EQ(run("check_3d_thumbnail", {{"urn", soic}, {"folderId", "gone"}})["thumbnail"]["http"], Json(404));
}

TEST_F(CloudThumbnail, IsWaitedFor) {
  fusion.signs_in_to_cloud();
  // Null means that the picture never gets rendered, so the 15 seconds run out and the state stays
  // pending.
  thumbnails_render_after(nullptr);
  const std::string urn = saved_design("SOIC8_3d");
  EXPECT_EQ(state({{"urn", urn}, {"waitSeconds", 15}}), "pending SOIC8_3d");
  thumbnails_render_after(90);
  EXPECT_EQ(state({{"urn", urn}, {"waitSeconds", 600}}), "ready SOIC8_3d");
}
