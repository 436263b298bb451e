/*
 * Drives the install of a library bundle, zipped or loose, and checks the reply together with what
 * lands on disk. A test stages a zip or a .lbr, posts it through the fixture and reads back the
 * files that the reply names. With capture false the install stops once the files are placed and
 * lists the parts to bind; without it the chain starts in the background, and wait_for_chains has
 * to come before the run's verdict is read. Repeated installs within a test meet in one folder,
 * because the same zip name leads to the same place, and the tests of a second install build on
 * that.
 */
#include "bridge/chains/install_bundle.h"

#include "bridge/chains/create_library.h"
#include "bridge/common/refusal.h"
#include "bridge/packages3d/build_library.h"
#include "core/base/ignored_arguments.h"
#include "core/records/run_registry.h"
#include "lbr/bind_package3d.h"
#include "lbr/listing.h"
#include "tests/bridge/chains/chain_fixtures.h"

namespace {

namespace fs = std::filesystem;

// A and C share package 0603, while B alone has 0805. The counts below rest on this: one model for
// 0603 makes one part to bind, on A, and C is reported as sharing it.
const std::string kLibrary = library_of({{"A", "0603"}, {"B", "0805"}, {"C", "0603"}});

class install_library_bundle : public ChainTest {
 protected:
  // A refusal arrives as an exception that carries its reply. Turning it back into a reply lets a
  // test look at error or errorCode in the same way as at a result; other exceptions still fail
  // the test.
  Json install(const Json& args) {
    try {
      return handle_install_library_bundle(host, args);
    } catch (const Refusal& refusal) {
      return refusal.reply;
    }
  }
  // The zip's name holds two spaces: the library keeps them as "My  Lib", while its folder becomes
  // My_Lib, with one underscore for both. An object given as more replaces the default, so a
  // caller has to repeat capture false if the chain is not to start.
  Json install_zip(const std::vector<Zipped>& files, const Json& more = Json::object({{"capture", false}})) {
    return install(Json::object({{"zipPath", staged("My  Lib.zip", zip_of(files))}}).merge(more));
  }

  const fs::path installed = folders.home() / "Documents/ZurnLibraries/My_Lib";
};

// The entries mix backslashes, capital extensions and a folder "a..b", whose two dots are part of
// a name and no step upwards. All of them have to be accepted.
TEST_F(install_library_bundle, PlacesTheFilesAndSplitsOffThePartsThatHaveAModel) {
  const Json reply = install_zip({{"old\\"},
                                  {"old\\A.lbr", "older"},
                                  {"Lib.LBR", kLibrary},
                                  {"a..b/0603.STEP", "solid"},
                                  {"spare.stp", "another"}});
  // Stops here on a refusal, since the lines below open files by paths taken from the reply.
  ASSERT_EQ(reply["installDir"].as_text(), path_text(installed)) << reply;
  EXPECT_EQ(reply["libraryName"], Json("My  Lib"));
  EXPECT_EQ(read_file(reply["libraryPath"].as_text()).text, kLibrary);
  // Three devicesets end in three places: A is to be bound, C shares A's package, and B stays
  // unbound because nothing is named 0805 or B.
  ASSERT_EQ(reply["partsToBind"], Json(1));
  EXPECT_EQ(read_file(reply["parts"][0]["modelPath"].as_text()).text, "solid");
  // The part is minted on a library cut down to its own package, not on the installed one, which
  // also holds 0805.
  EXPECT_EQ(lbr::lbr_list_library(read_file(reply["parts"][0]["mintedOn"].as_text()).text).packages,
            std::vector<std::string>{"0603"});
  EXPECT_EQ(reply["unbound"][0]["why"], Json("no STEP in the bundle named like the package '0805' or the device 'B'"));
  EXPECT_EQ(json_text(reply["shared"]), R"([{"deviceset":"C","package":"0603","via":"A"}])");
  EXPECT_EQ(reply["modelsUnused"], Json::array({"spare.stp"}));
  EXPECT_EQ(reply["otherLbrsInBundle"], Json::array({"A.lbr"}));
  EXPECT_EQ(reply["started"], Json(false));
}

TEST_F(install_library_bundle, OfTwoDifferentModelsOfOneNameItBindsTheLastAndNamesTheOther) {
  const Json reply = install_zip({{"Lib.lbr", kLibrary},
                                  {"new/0603.step", "solid"},
                                  {"old/0603.step", "other"},
                                  {"new/0805.step", "the same"},
                                  {"old/0805.stp", "the same"}});
  ASSERT_EQ(reply["partsToBind"], Json(2)) << reply;
  EXPECT_EQ(read_file(reply["parts"][0]["modelPath"].as_text()).text, "other");
  // Only 0603 is reported. The two 0805 files differ in folder and extension but hold the same
  // content, so it makes no difference which one is bound.
  ASSERT_EQ(reply["bodiesToLookAt"].size(), 1u) << reply;
  EXPECT_EQ(reply["bodiesToLookAt"][0]["package"], Json("0603"));
  EXPECT_TRUE(contains(reply["bodiesToLookAt"][0]["why"].as_text(), "new/0603.step")) << reply;
}

TEST_F(install_library_bundle, WhatItListsCanBePostedToBindItLater) {
  // C.step is named like the device C, so C gets a part of its own instead of sharing A's 0603.
  // That makes two parts, and B has no model.
  const Json placed = install_zip(
      {{"Lib.lbr", kLibrary}, {"new/0603.step", "solid"}, {"old/0603.step", "other"}, {"C.step", "of C alone"}});
  const Json args = Json::object({{"libraryPath", placed["libraryPath"]}, {"parts", placed["parts"]}});
  // Has to exist before the call, as it gathers the arguments that the handler leaves unread. An
  // empty list shows that create_library knows every key the install writes into parts.
  const IgnoredArguments ignored;
  const Json started = handle_create_library(host, args);
  EXPECT_EQ(started["started"], Json(true)) << started;
  EXPECT_TRUE(ignored.names().empty()) << ignored.names().front();
  wait_for_chains();
  EXPECT_EQ(prove_runs_load(host->os())[started["runId"].as_text()]["verdict"], Json("proven"));
  const std::vector<PartToBuild> built = parts_to_build(host->asked("build_library_3d")[0]);
  ASSERT_EQ(built.size(), 2u);
  EXPECT_EQ(lbr::lbr_list_library(read_file(built[0].library).text).packages, std::vector<std::string>{"0603"});
  EXPECT_EQ(built[1].component, "C");
}

TEST_F(install_library_bundle, RefusesABadZipAndLeavesNothingBehind) {
  // Entry names are judged with either slash, and also by their endings: a step of two dots and a
  // space is refused like a plain one. "./a.step" and "./A.step" clash because they differ in case
  // alone. In the size case 512 << 20 bytes are exactly 512 MB, and the one byte of a.step takes
  // the sum past the cap.
  const std::pair<std::vector<Zipped>, std::string> cases[] = {
      {{{"../a.step"}}, "unsafe zip entry: ../a.step"},
      {{{"ok.step"}, {"a\\..\\..\\b.lbr"}}, "unsafe zip entry: a\\..\\..\\b.lbr"},
      {{{"\\abs.step"}}, "unsafe zip entry: \\abs.step"},
      {{{"C:/evil.lbr"}}, "unsafe zip entry: C:/evil.lbr"},
      {{{"models/a.step:hidden"}}, "unsafe zip entry: models/a.step:hidden"},
      {{{"models/nul.step"}}, "unsafe zip entry: models/nul.step"},
      {{{".. /a.step"}}, "unsafe zip entry: .. /a.step"},
      {{{"a.step."}}, "unsafe zip entry: a.step."},
      {{{"./a.step"}, {"./A.step"}}, "unsafe zip entry: ./A.step"},
      {{{"a.step", "x"}, {"b.step", "x", 512 << 20}}, "bundle unpacks past the 512 MB cap"},
      {{{"liar.step", std::string(1000, 'x'), 10}}, "io error"},
      {{{"folder/"}}, "The bundle zip is empty"},
      {{{"a.step"}}, "No .lbr in the bundle"},
      {{{"a.lbr", "<eagle>"}}, "The .lbr will not open in Fusion"},
  };
  for (const auto& [files, error] : cases) {
    const Json reply = install_zip(files);
    EXPECT_TRUE(contains(reply["error"].as_text(), error)) << error << reply;
    // Some cases fail only after earlier entries were accepted, so whatever was unpacked by then
    // must be gone as well.
    EXPECT_TRUE(fs::is_empty(folders.temporary())) << error;
    EXPECT_FALSE(fs::exists(installed));
  }
}

TEST_F(install_library_bundle, OfSeveralLibrariesItTakesTheFirstUnlessAnotherIsNamed) {
  // With no name given, A.lbr wins although B.lbr comes first in the zip. " b " finds B.lbr
  // without regard to spaces and case. "C" does not reach into the folder old, so the choice falls
  // back to A.lbr.
  const std::pair<const char*, const char*> cases[] = {{"", "A.lbr"}, {" b ", "B.lbr"}, {"C", "A.lbr"}};
  for (const auto& [name, library] : cases) {
    const Json reply = install_zip({{"B.lbr", kLibrary}, {"A.lbr", kLibrary}, {"old/C.lbr", kLibrary}},
                                   Json::object({{"capture", false}, {"libraryName", name}}));
    EXPECT_TRUE(reply["libraryPath"].as_text().ends_with(library)) << reply;
    EXPECT_EQ(reply["otherLbrsInBundle"].size(), 2u) << reply;
  }
  // The library named like the zip goes before the first by name: "My  Lib-old.lbr" would sort
  // ahead, as "-" comes before ".".
  const Json of_zips_name = install_zip({{"My  Lib-old.lbr", kLibrary}, {"My  Lib.lbr", kLibrary}});
  EXPECT_TRUE(of_zips_name["libraryPath"].as_text().ends_with("/My  Lib.lbr")) << of_zips_name;
}

TEST_F(install_library_bundle, RefusesBadArguments) {
  const std::string huge = staged("huge.zip", ""), library = staged("Lib.lbr", kLibrary);
  // Makes the file 268,435,457 bytes long, one more than 256 MB. It is no zip either, so too_large
  // shows that the size is looked at before the content.
  fs::resize_file(huge, (256 << 20) + 1);
  // In the second case the .lbr exists, yet the answer is not_found: a zipPath that is given
  // counts first. 65 letters are too long for a name, and a libraryPath without parts leaves
  // nothing to bind.
  const std::pair<Json, const char*> cases[] = {
      {Json::object(), "no_input"},
      {Json::object({{"zipPath", "/nowhere.zip"}, {"lbrPath", library}}), "not_found"},
      {Json::object({{"zipPath", huge}}), "too_large"},
      {Json::object({{"zipPath", library}}), "bad_bundle"},
      {Json::object({{"lbrPath", library}, {"libraryName", "a/../../b"}}), "bad_name"},
      {Json::object({{"lbrPath", library}, {"libraryName", ".."}}), "bad_name"},
      {Json::object({{"lbrPath", library}, {"libraryName", std::string(65, 'a')}}), "bad_name"},
      {Json::object({{"libraryPath", library}}), "nothing_to_bind"},
  };
  for (const auto& [args, code] : cases) EXPECT_EQ(install(args)["errorCode"], Json(code)) << args;
}

TEST_F(install_library_bundle, ASecondInstallKeepsTheBindingsOfFootprintsThatAreStillThere) {
  const std::string earlier = library_of({{"A", "R&amp;C"}, {"B", "GONE"}});
  // The library text holds the name escaped, as R&amp;C, while bindings go by the plain R&C. A
  // comparison of the raw text would lose this binding at the second install.
  install_zip({{"Lib.lbr", lbr::lbr_bind_package3d_text(earlier, {{"R&C", "urn:1"}, {"GONE", "urn:2"}})}});
  const Json reply = install_zip({{"Lib.lbr", library_of({{"A", "R&amp;C"}, {"N", "NEW"}})}});
  const std::string text = read_file(reply["libraryPath"].as_text()).text;
  EXPECT_EQ(lbr::lbr_list_library(text).packages3d, std::vector<std::string>{"R&C"});
  EXPECT_TRUE(contains(text, R"(package3d_urn="urn:1")") && contains(text, "NEW")) << text;
}

TEST_F(install_library_bundle, ASecondInstallKeepsACopyOfWhatTheUserAdded) {
  const std::string path = install_zip({{"Lib.lbr", kLibrary}})["libraryPath"].as_text();
  const std::string edited = library_of({{"A", "0603"}, {"MINE", "0603"}});
  ASSERT_EQ(write_file(path, edited), "");
  EXPECT_EQ(install_zip({{"Lib.lbr", kLibrary}})["backup"], Json(path + ".bak"));
  EXPECT_EQ(read_file(path + ".bak").text, edited);
}

TEST_F(install_library_bundle, ASecondInstallKeepsTheBodiesOfSingleComponents) {
  // The deviceset 0805 uses package 0603 but bears the name of B's package. Its own body must not
  // be taken for one of that package.
  const std::string library = library_of({{"A", "0603"}, {"0805", "0603"}, {"B", "0805"}});
  const std::string path = install_zip({{"Lib.lbr", library}})["libraryPath"].as_text();
  std::string bound = lbr::lbr_bind_package3d_text(library, {{"0603", "urn:shared"}});
  bound = lbr::lbr_bind_component_text(bound, "0805", {"0603", "urn:own"}).value();
  ASSERT_EQ(write_file(path, bound), "");
  install_zip({{"Lib.lbr", library}});
  // Equal to the last character: both the shared body and the component's own one come back just
  // as they were.
  EXPECT_EQ(read_file(path).text, bound);
}

TEST_F(install_library_bundle, ALibraryInDocumentsGetsNoModelOfAnInstalledOne) {
  // These models land in a folder below Documents. If the search for Mine.lbr went down there,
  // 0805 would find a body too and partsToBind would be 2.
  install_zip({{"Lib.lbr", kLibrary}, {"0603.step", "of another"}, {"0805.step", "of another"}});
  const fs::path documents = folders.home() / "Documents";
  // write_file returns an empty string on success, so the sum is empty only if both writes worked.
  ASSERT_EQ(write_file(documents / "Mine.lbr", kLibrary) + write_file(documents / "0603.step", "mine"), "");
  const Json reply = install(Json::object({{"lbrPath", path_text(documents / "Mine.lbr")}, {"capture", false}}));
  ASSERT_EQ(reply["partsToBind"], Json(1)) << reply;
  EXPECT_EQ(read_file(reply["parts"][0]["modelPath"].as_text()).text, "mine");
  EXPECT_TRUE(reply["otherLbrsInBundle"].empty());
}

TEST_F(install_library_bundle, AnInstalledLibraryCanBeInstalledFromWhereItIs) {
  install_zip({{"Lib.lbr", kLibrary}, {"0603.step", "solid"}});
  // The trimmed name " My Lib " leads to the folder that the library already lies in, so source
  // and target are the same files. Neither may be emptied by being copied onto itself.
  const Json reply = install(
      Json::object({{"lbrPath", path_text(installed / "Lib.lbr")}, {"libraryName", " My Lib "}, {"capture", false}}));
  EXPECT_EQ(reply["partsToBind"], Json(1)) << reply;
  EXPECT_EQ(read_file(installed / "Lib.lbr").text, kLibrary);
  EXPECT_EQ(read_file(installed / "0603.step").text, "solid");
}

TEST_F(install_library_bundle, ACorrectionWaitsUntilTheFirstIsBound) {
  const std::vector<Zipped> bundle = {{"Lib.lbr", kLibrary}, {"0603.step", "old"}};
  const std::string path = install_zip(bundle)["libraryPath"].as_text();
  // Stands for a chain at work on the installed library, written straight into the registry with
  // this program's own mark.
  const Json running = Json::object({{"verb", "create_library"},
                                     {"stage", "binding 3D"},
                                     {"libraryPath", path},
                                     {"program", own_program_mark(host->os())}});
  prove_runs_upsert(host->os(), "first", running);
  const Json refused = install_zip({{"Lib.lbr", kLibrary}, {"0603.step", "corrected"}});
  EXPECT_EQ(refused["errorCode"], Json("library_being_bound")) << refused;
  EXPECT_EQ(refused["runId"], Json("first"));
  // The refusal has to come before any file is replaced, or the first chain would go on with a
  // changed model.
  EXPECT_EQ(read_file(installed / "0603.step").text, "old");
}

TEST_F(install_library_bundle, StartsTheChainOnTheInstalledCopies) {
  // Has to be set before the install, as the reply already tells who decided on the proof. The run
  // then ends as bound_not_proven, where the posted list above ends as proven.
  host->by_ai_thread = true;
  const Json reply = install_zip({{"Lib.lbr", kLibrary}, {"0603.step"}, {"B.step"}}, Json::object());
  EXPECT_EQ(json_text(reply["prove"]),
            R"({"planned":false,"decidedBy":"caller: AI thread, bind only","estimatedSec":0})");
  wait_for_chains();
  const Json run = prove_runs_load(host->os())[reply["runId"].as_text()];
  EXPECT_EQ(run["verdict"], Json("bound_not_proven"));
  EXPECT_TRUE(run["prove"]["decidedBy"].as_text().starts_with("caller: AI thread")) << run["prove"];
  // Part 0 is A with 0603.step; part 1 is B, matched by the name of its device.
  const Json part = host->asked("build_library_3d")[0]["parts"][1];
  EXPECT_EQ(part["modelPath"].as_text(), path_text(installed / "B.step"));
  EXPECT_FALSE(part.contains("orient")) << "the model is turned onto its pads";
  // The small library that the part was minted on is gone once the chain has ended.
  EXPECT_FALSE(fs::exists(part["lbrPath"].as_text()));
  EXPECT_EQ(host->asked("chain_publish_library")[0]["name"], Json("My  Lib"));
}

}  // namespace
