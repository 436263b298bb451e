// Package bodies made by the generator of a simulated Fusion.

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

namespace fs = std::filesystem;

namespace {

// Each test gets its own simulator and its own program. Nothing is exported unless a test passes
// `step`, because without it `generate` leaves `outputStep` out of the arguments.
class GeneratePackage : public testing::Test {
 protected:
  /// With `more` as JSON text beside the path for the STEP file.
  Json generate(const char* more, const std::string& step = {}) const {
    // `more` has to be valid JSON, since the result of `parse_json` is dereferenced unchecked.
    Json args = step.empty() ? Json::object() : Json::object({{"outputStep", step}});
    return program.run("fusion_generate_package", args.merge(*parse_json(more)));
  }
  // Asks the simulator rather than the program, so a document that the program forgot to close is
  // still counted.
  std::size_t open_documents() const { return fusion.control("documents")["documents"].size(); }

  const Simulator fusion;
  // Has to stay below `fusion`: members are built in the order of their declaration, and this one
  // is built from the simulator.
  const TemporaryProgram program{fusion};
  // The fixture doesn't make the folder `new` itself.
  const std::string step = path_text(fusion.home() / "new" / "r0603.step");
  const std::string manifest = step + ".manifest.json";
};

}  // namespace

TEST_F(GeneratePackage, MakesMarksAndExportsABody) {
  // The type comes with spaces and a capital, and two of the numbers come as text; all of them
  // have to be accepted.
  const Json body = generate(
      R"({"type": " Soic ", "params": {"D": "5", "E1": 4, "DPins": "8"}, "etch": "1001", "etchDepthMm": 0.05})", step);
  ASSERT_TRUE(body["success"].is_true()) << body;
  // Lengths are given in mm and kept in cm, so 5 becomes 0.5 and 4 becomes 0.4. DPins is a count
  // and stays 8.
  EXPECT_EQ(json_text(body["manifest"]["paramsCm"]), R"({"D":0.5,"E1":0.4,"DPins":8})");
  EXPECT_TRUE(contains(read_file(step).text, "Marking4"));
  EXPECT_EQ(*read_json_file(manifest), body["manifest"]);
  const Json& marking = body["manifest"]["marking"];
  EXPECT_EQ(marking["depthMm"].as_double(), 0.05);
  // No height was asked for, so the text has to be fitted to the body in at least one round.
  EXPECT_GT(marking["fitIterations"].as_int(), 0);
}

TEST_F(GeneratePackage, EngravesSeveralLinesAlongTheBody) {
  // With `unitsCm` the 0.39 must stay as it is, not shrink to 0.039. The \n sits in a raw string,
  // so it is JSON's escape and makes two lines of text.
  const Json soic = generate(
      R"({"type": "soic", "params": {"E1": 0.39}, "unitsCm": true, "etch": "LM358\nA", "etchHeightMm": "0.5", "etchStyle": "ENGRAVED"})");
  EXPECT_EQ(soic["manifest"]["paramsCm"]["E1"].as_double(), 0.39) << soic;
  EXPECT_EQ(soic["manifest"]["marking"]["lines"].as_int(), 2);
  // A height given by the caller, even as text, switches the automatic height off.
  EXPECT_TRUE(soic["manifest"]["marking"]["heightAuto"].is_false());
  EXPECT_EQ(soic["manifest"]["marking"]["rotatedDeg"].as_int(), 90);
  EXPECT_TRUE(contains(soic["_hint"].as_text(), "as an engraved cut. NEXT"));
}

TEST_F(GeneratePackage, MakesAMarkingFitOrWarns) {
  // 0.8 mm is too high for two lines on this body. The text is made smaller than 0.3 mm, and that
  // alone is no reason for a warning.
  const Json high = generate(R"({"type": "chip", "etch": "A\nB", "etchHeightMm": 0.8})");
  EXPECT_LT(high["manifest"]["marking"]["textHeightMm"].as_double(), 0.3) << high;
  EXPECT_TRUE(high["warnings"].is_null());

  // 36 characters on one line can't be made to fit, so here the caller is told.
  const Json long_one = generate(R"({"type": "chip", "etch": "RC0603FR-0710KL RC0603FR-0710KL 2026"})");
  EXPECT_TRUE(contains(long_one["warnings"][0].as_text(), "too large")) << long_one;
  EXPECT_EQ(generate(R"({"type": "chip", "etch": "A", "etchDepthMm": -0.05})")["errorCode"].as_text(), "bad_args");
}

TEST_F(GeneratePackage, KeepsWhatSomebodyHasWrittenInItsPlace) {
  // Stands where the manifest will go and isn't the program's own, so it has to be moved to `.bak`
  // and named in the reply instead of being overwritten.
  ASSERT_EQ(write_file(manifest, "his notes"), "");
  const Json body = generate(R"({"type": "chip"})", step);
  EXPECT_EQ(body["keptCopies"], Json::array({manifest + ".bak"})) << body;
}

TEST_F(GeneratePackage, WarnsOfParametersThatTheFamilyDoesNotKnow) {
  // H and pins are the unknown ones, which gives two warnings. The package is still made.
  const Json misnamed = generate(R"({"type": "soic", "params": {"D": 5, "H": 1.75, "pins": 14}})");
  EXPECT_TRUE(misnamed["success"].is_true()) << misnamed;
  EXPECT_EQ(misnamed["warnings"].size(), 2u);
  EXPECT_TRUE(contains(misnamed["warnings"][0].as_text(), "no parameter H"));
}

TEST_F(GeneratePackage, LeavesNothingBehindWhenItFails) {
  // Taken before the failing call, so that a document left open by it shows as one more.
  const std::size_t before = open_documents();
  EXPECT_TRUE(generate(R"({"type": "chip", "params": {"D": "wide"}})")["success"].is_false());
  EXPECT_EQ(open_documents(), before);

  // The path of an existing folder can't be written as a file, so the export itself fails. The
  // temporary file beside it must be gone afterwards too.
  const std::string folder = path_text(fusion.home());
  EXPECT_TRUE(generate(R"({"type": "chip"})", folder)["success"].is_false());
  EXPECT_FALSE(fs::exists(folder + ".zurn-tmp"));
}

TEST_F(GeneratePackage, SaysWhatItCannotMake) {
  const Json unknown = generate(R"({"type": "xyz"})");
  EXPECT_EQ(unknown["error"].as_text(), "Unknown package type: 'xyz'");
  // Goes up or down with each family that is added or removed.
  EXPECT_EQ(unknown["supportedTypes"].size(), 51u);

  // The first call is made only to learn the folder's path; with that folder deleted, the same
  // request has to fail under its own code.
  fs::remove_all(generate(R"({"type": "chip"})")["epgDir"].as_text());
  EXPECT_EQ(generate(R"({"type": "chip"})")["errorCode"].as_text(), "epg_not_found");
}
