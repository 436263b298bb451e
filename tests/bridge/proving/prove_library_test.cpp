// Proofs of library parts in a simulated Fusion.

#include "bridge/proving/prove_library.h"
#include "bridge/common/background_steps.h"
#include "core/channels/addin_client.h"
#include "core/desktop/windows.h"
#include "core/records/run_registry.h"
#include "tests/bridge/proving/proving_lab.h"
#include "tests/support/fusion_documents.h"

namespace {

// Fixture for proofs of one library file. A test composes the 3D packages first, since `bound` and
// `saved_design` put designs into the cloud and return the text or URN that `library` then writes
// into the file. Simulator and program are new for each test, so no run, document or design
// carries over from another.
class ProveLibrary : public ProvingLab {
 protected:
  // `more` must be a valid JSON object, because the parse result is dereferenced at once. Options
  // such as `_skipSteps` reach the verb through it.
  Json prove(const std::string& path, std::string_view name, std::string_view more = "{}") const {
    return program.run("prove_library", Json::object({{"libraryPath", path}, {"name", name}}).merge(*parse_json(more)));
  }
  /// Of R's footprint.
  void move_first_pad(const std::string& path, double x) const {
    // Pad 1 of 0603 is drawn at 0, 0, and `set` gives an absolute place. A second call therefore
    // replaces the first move and doesn't add to it. The assertion below ends only this helper,
    // not the test that calls it.
    const Json set = Json::object({{"at", Json::array({x, 0})}});
    const Json pads = Json::array({Json::object({{"number", "1"}, {"set", set}})});
    const Json edited = run("edit_footprint", {{"libraryPath", path}, {"name", "0603"}, {"pads", pads}});
    ASSERT_TRUE(edited["success"].is_true()) << edited;
  }
  /// What the 3D step alone finds missing.
  std::string missing_in_3d(const std::string& packages3d) const {
    // With the other three steps skipped, the first missing entry is what the 3D step reports. If
    // nothing is missing the result is an empty text, which LeavesTheUsersDesignOpen relies on.
    return prove(library(packages3d), "R", R"({"_skipSteps": ["symbol", "footprint", "ganged"]})")["missing"][0]
        .as_text();
  }
};

/// "symbol, footprint SOIC8, package3d SOIC8 rejected"
std::string frames(const Json::Array& evidence) {
  // Symbol and ganged frames carry no package, so just their step is named. A frame {"step":
  // "footprint", "package": "DIP8", "ok": true} becomes "footprint DIP8"; without a true `ok` it
  // gets " rejected" behind it.
  std::vector<std::string> frames;
  for (const Json& frame : evidence)
    frames.push_back(frame["step"].as_text() + (frame["package"].is_text() ? " " + frame["package"].as_text() : "") +
                     (frame["ok"].is_true() ? "" : " rejected"));
  return join(frames, ", ");
}

}  // namespace

// AMP has the devices SOIC8 and DIP8, so one symbol, two footprints, two 3D packages and one
// ganged frame make six images. The 0603 entry has a URN that leads nowhere, and the proof must
// succeed without it.
TEST_F(ProveLibrary, PhotographsEveryPackageOfAPartAndLeavesNothingOpen) {
  fusion.signs_in_to_cloud();
  // Another part's 3D package is last in the file, and nowhere in the cloud.
  const std::string path =
      library(bound("SOIC8") + bound("DIP8") + package3d("0603", "urn:adsk.wipprod:fs.file:vf.none"), "my.parts.lbr");
  open_changed_document(fusion, "my");
  // Taken after the changed document is opened, so the comparison at the end shows both that no
  // scratch document stays and that the user's unsaved one is still there.
  const std::vector<std::string> before = open_documents(fusion);

  // The blanks around the name are deliberate: AMP has to be found all the same.
  const Json proof = prove(path, " AMP ");
  EXPECT_TRUE(proof["proven"].is_true() && proof["success"].is_true()) << proof["error"];
  // Packages come in order of name, DIP8 before SOIC8, although the library lists SOIC8 first.
  EXPECT_EQ(frames(proof["evidence"].items()),
            "symbol, footprint DIP8, footprint SOIC8, package3d DIP8, package3d SOIC8, ganged");
  EXPECT_EQ(proof["imagesCaptured"], Json(6));
  // One of each frame, and one of each 3D design that opens.
  EXPECT_EQ(fusion.asked("agent", "desktop_screenshot_window").size(), 8u);
  EXPECT_EQ(proof["artifacts"]["package3d"]["thumbnail"], Json("ready"));
  // Frame 3 is the 3D package of DIP8. Its body is the box that `saved_design` writes, 4 x 2 x 1,
  // hence 8.
  EXPECT_EQ(proof["evidence"][3]["bboxMm3"], Json(8.0));
  // Two equal pictures would mean that the view had not changed between the symbol and the
  // footprint.
  EXPECT_NE(proof["evidence"][0]["thumbnailDataUrl"], proof["evidence"][1]["thumbnailDataUrl"]);
  EXPECT_TRUE(proof["scratchDocClosed"].is_true());
  EXPECT_EQ(open_documents(fusion), before);
}

// The library starts without any 3D package, so what is proven here comes from `bind_library_3d`
// alone. Moving a pad afterwards shows that the proof measures the footprint anew and doesn't
// trust the earlier binding.
TEST_F(ProveLibrary, ProvesWhatWasJustBound) {
  fusion.signs_in_to_cloud();
  const std::string path = library(""), step = path_text(fusion.home() / "r.step");
  fusion.control("write_step", Json::object({{"path", step}, {"size", Json::array({1.6, 0.8, 0.5})}}));
  const Json bound = run("bind_library_3d", {{"libraryPath", path}, {"stepPath", step}, {"deviceset", "R"}});
  ASSERT_TRUE(bound["success"].is_true()) << bound;
  const Json proof = prove(path, "R");
  EXPECT_TRUE(proof["proven"].is_true()) << proof["error"];
  EXPECT_EQ(proof["artifacts"]["package3d"]["thumbnail"], Json("ready"));

  // The pad is 1 wide. At 0.1 it covers -0.4 to 0.6, which the proof still tolerates; at 2 it
  // covers 1.5 to 2.5, too far from where it was when the body was bound.
  const std::pair<double, bool> cases[] = {{0.1, true}, {2, false}};
  for (const auto& [x, still_proven] : cases) {
    move_first_pad(path, x);
    const Json again = prove(path, "R");
    EXPECT_EQ(again["proven"].is_true(), still_proven) << x << again["error"];
  }
}

TEST_F(ProveLibrary, ABodyThatWasLeftAsDrawnIsNoProof) {
  fusion.signs_in_to_cloud();
  const std::string path = library(""), step = path_text(fusion.home() / "r.step");
  // The pad moves before the binding here, not after it. The binding still reports success, and it
  // is the proof that has to say that the body doesn't stand on the footprint.
  move_first_pad(path, 5);
  fusion.control("write_step", Json::object({{"path", step}, {"size", Json::array({1.6, 0.8, 0.5})}}));
  const Json bound = run("bind_library_3d", {{"libraryPath", path}, {"stepPath", step}, {"deviceset", "R"}});
  ASSERT_TRUE(bound["success"].is_true()) << bound;
  EXPECT_TRUE(prove(path, "R")["missing"][0].as_text().starts_with("standing(0603: whichever way")) << bound;
}

// Without a 3D package the other three frames are still taken, and the error gives both the
// missing artifacts and the count, 3 of 4. An unknown name yields four rejected frames, with a
// hint that lists the library's packages in the order of the file.
TEST_F(ProveLibrary, NamesWhatIsMissing) {
  const std::string path = library("");
  const Json flat = prove(path, "R");
  EXPECT_EQ(flat["errorCode"], Json("library_not_proven"));
  EXPECT_EQ(flat["error"].as_text(),
            "NOT proven - missing artifacts: package3d, frame:package3d(\"No package3d bound - the 3D editor would "
            "only show Fusion's grey Placeholder, which is not evidence.\"); only 3 of 4 evidence frames captured");

  const Json unknown = run("prove_library", {{"name", "NE555"}});  // of the library from before
  EXPECT_EQ(frames(unknown["evidence"].items()),
            "symbol rejected, footprint rejected, package3d rejected, ganged rejected");
  EXPECT_TRUE(contains(unknown["evidence"][1]["_hint"].as_text(), "packages ['SOIC8', 'DIP8', '0603']."));
}

// Skipped steps are reported in the order in which steps run, not as the caller listed them. There
// is no cloud login in this test, so the thumbnail can't be checked; the reply says so and the
// proof still holds.
TEST_F(ProveLibrary, SkipsStepsButNeverAllEvidence) {
  const std::string path = library(bound("0603"));
  const Json shared = prove(path, "R", R"({"_skipSteps": ["package3d", "footprint"], "_sharedWith": "C"})");
  EXPECT_TRUE(shared["proven"].is_true()) << shared["error"];
  EXPECT_EQ(frames(shared["evidence"].items()), "symbol, ganged");
  EXPECT_EQ(shared["stepsSkipped"], Json::array({"footprint", "package3d"}));
  EXPECT_EQ(shared["sharedPackageProof"], Json("C"));
  EXPECT_EQ(shared["thumbnailUnverified"], Json("aps_unavailable"));
  EXPECT_FALSE(contains(shared["_hint"].as_text(), "FOUR"));

  // With every step skipped nothing has been seen, so the result must not be "proven" even though
  // no artifact is named as missing.
  const char* nothing = R"({"_skipSteps": ["symbol", "footprint", "package3d", "ganged"]})";
  EXPECT_EQ(prove(path, "R", nothing)["error"], Json("NOT proven - only 0 of 4 evidence frames captured"));
  // Connects are checked from the library itself, whatever steps are skipped. LOOSE has a device
  // on 0603 but no connects, so its pin A reaches no pad.
  EXPECT_EQ(prove(path, "LOOSE", nothing)["missing"],
            Json::array({"connects(no connects at all)", "pin_without_pad(LOOSE: pin A has no pad on 0603)"}));
}

// A linked design must have a body and must be the one that belongs to the footprint. LED0603 ends
// in 0603 but is another package, so R's device stays unlinked.
TEST_F(ProveLibrary, TakesNoOtherModelForThePartsOwn) {
  EXPECT_TRUE(contains(missing_in_3d(package3d("0603", saved_design("0603_3d", "", false))), "NO bodies"));
  EXPECT_TRUE(contains(missing_in_3d(package3d("0603", saved_design("DIP8_3d"))), "wrong_document_captured"));
  EXPECT_EQ(missing_in_3d(bound("LED0603")), "package3d(R on 0603 is linked to none)");

  // Earlier cases have opened designs too, so the calls are counted from here. A URN that can't be
  // opened is asked for three times before the step gives up.
  const std::size_t opens = fusion.asked("addin", "open_by_urn").size();
  EXPECT_TRUE(contains(missing_in_3d(package3d("0603", "urn:adsk.wipprod:fs.file:vf.deleted-long-ago?version=1")),
                       "Could not open the bound f3d (:vf.deleted-long-ago?version=1): Cloud file"));
  EXPECT_EQ(fusion.asked("addin", "open_by_urn").size(), opens + 3);
}

// The 3D package named after the footprint is in the file throughout. What counts is the link of
// R's device: first it leads to a design of R's own, then there is none.
TEST_F(ProveLibrary, GoesByTheLinkOfTheDevice) {
  const std::string of_footprint = bound("0603"), path = library(of_footprint), linked = read_file(path).text;
  const char* only_3d = R"({"_skipSteps": ["symbol", "footprint", "ganged"]})";
  const std::string own = saved_design("ZURN-R-3D");
  // `write_file` returns the error as a text, so an empty one means success.
  ASSERT_EQ(write_file(path, lbr::lbr_bind_component_text(linked, "R", {"0603", own}).value()), "");
  EXPECT_TRUE(prove(path, "R", only_3d)["proven"].is_true());
  EXPECT_EQ(fusion.asked("addin", "open_by_urn").back()["args"]["urn"], Json(own));

  // The same library written without `lbr_bind_package3d_text`: a 3D package for 0603 exists, but
  // no device refers to it. The missing link is reported by the 3D step and also when that step is
  // skipped.
  ASSERT_EQ(write_file(path, fill(kLibraryToProve, {of_footprint})), "");
  for (const char* steps : {only_3d, R"({"_skipSteps": ["footprint", "package3d"]})"})
    EXPECT_EQ(prove(path, "R", steps)["missing"][0], Json("package3d(R on 0603 is linked to none)"));
}

// Renaming changes the library but not the designs in the cloud. The body is still called 0603_3d
// while the footprint is RESC1608, and later ZURN-R-3D while the part is RES; neither may be taken
// for a wrong document.
TEST_F(ProveLibrary, KnowsTheBodyOfWhatWasRenamed) {
  const std::string path = library(bound("0603"));
  const auto rename = [&](const char* verb, const char* from, const char* to) {
    EXPECT_TRUE(run(verb, {{"libraryPath", path}, {"from", from}, {"to", to}})["success"].is_true());
  };
  const char* only_3d = R"({"_skipSteps": ["symbol", "footprint", "ganged"]})";
  rename("rename_footprint", "0603", "RESC1608");
  EXPECT_EQ(prove(path, "R", only_3d)["missing"], Json::array());

  const std::string own = saved_design("ZURN-R-3D");
  ASSERT_EQ(write_file(path, lbr::lbr_bind_component_text(read_file(path).text, "R", {"RESC1608", own}).value()), "");
  rename("rename_symbol", "R", "RES");
  EXPECT_EQ(prove(path, "RES", only_3d)["missing"], Json::array());
}

// DIP8 is a package and not a deviceset. AMP is chosen because one of its devices has it, and
// AMP's other package SOIC8 stays out of the evidence.
TEST_F(ProveLibrary, ProvesAFootprintThroughAComponentThatHasIt) {
  const Json proof = prove(library(bound("DIP8")), "DIP8");
  EXPECT_TRUE(proof["proven"].is_true()) << proof["error"];
  EXPECT_EQ(proof["deviceset"], Json("AMP"));
  EXPECT_EQ(frames(proof["evidence"].items()), "symbol, footprint DIP8, package3d DIP8, ganged");
}

TEST_F(ProveLibrary, LeavesItsFramesAndItsOutcomeToWhoeverFollowsIt) {
  const std::string path = library(""), before = read_file(path).text;
  const auto evidence = [&](const std::string& sink) {
    // Two steps remain, symbol and package3d. The library has no 3D package, so the second frame
    // is a rejected one, and it reaches the sink as well.
    const Json args = Json::object({{"_frameSink", sink}, {"_skipSteps", Json::array({"footprint", "ganged"})}});
    return prove(path, "R", json_text(args))["evidence"].items();
  };
  const std::string sink = path_text(fusion.home() / "frames.jsonl");
  const Json::Array frames = evidence(sink);
  ASSERT_EQ(frames.size(), 2u);
  const std::vector<std::string> lines = split_lines(read_file(sink).text);
  ASSERT_EQ(lines.size(), 2u);
  // One line of JSON for each frame, in the order of the evidence, so a reader can follow the file
  // while the run goes on.
  for (const std::size_t i : {0, 1}) EXPECT_EQ(parse_json(lines[i]), frames[i]);
  EXPECT_EQ(read_json_file(prove_last_path(*program.program()->host)).value()["deviceset"], Json("R"));

  // The library itself serves as the sink. It holds no frames, so nothing may be appended to it or
  // written over it.
  evidence(path);
  EXPECT_EQ(read_file(path).text, before) << "a file that holds something else is left alone";
}

// The library is fully bound, so only the empty canvas can keep the images from counting.
TEST_F(ProveLibrary, TakesNoBlankCanvasForEvidence) {
  fusion.control("blank_canvas");
  const Json proof = prove(library(bound("0603")), "R");
  EXPECT_EQ(proof["imagesCaptured"], Json(0));
  EXPECT_TRUE(contains(proof["error"].as_text(), "frame:symbol('blank_capture")) << proof["error"];
}

TEST_F(ProveLibrary, TakesAFrameAnewWhenSomebodyElseShowsAnotherDocumentMeanwhile) {
  const std::string path = library(bound("0603"));
  open_changed_document(fusion, "mine");
  int looks = 0;
  // The gate stands around calls to the add-in. It lets the call through first and then brings
  // "mine" to the front, so the view is already set up when the document changes under it.
  program.program()->gates.around = [&](HandlerContext& context, const std::string&, const Json& args,
                                        const std::function<Json()>& send) {
    Json answer = send();
    const bool takes_picture = contains(args["command"].as_text(), "ActiveWorkspace");
    if (!takes_picture) return answer;
    ++looks;
    // Odd looks are disturbed and even ones left alone, so each of the four frames needs exactly
    // one repeat: 4 x 2 = 8.
    const bool is_first_look = looks % 2 == 1;
    if (is_first_look)
      EXPECT_TRUE(addin_post(context, "activate_document", Json::object({{"name", "mine"}}), 60)["success"].is_true());
    return answer;
  };
  const Json proof = prove(path, "R");
  EXPECT_EQ(frames(proof["evidence"].items()), "symbol, footprint 0603, package3d 0603, ganged") << proof["error"];
  EXPECT_EQ(looks, 8);
}

TEST_F(ProveLibrary, GivesTheUsersTabBackBetweenTwoViews) {
  const std::string path = library(bound("0603"));
  open_changed_document(fusion, "his");
  HandlerContext context = program.context();
  // The simulated user is at work in Fusion's main window, which is what makes handing the tab
  // back matter.
  fusion.control("user", Json::object({{"works_on", true}, {"focus", *fusion_windows(context).main}}));
  Json in_front = "his";
  int returns = 0;
  program.program()->gates.around = [&](HandlerContext& own, const std::string&, const Json&,
                                        const std::function<Json()>& send) {
    Json answer = send();
    const Json now = addin_post(own, "get_app_state", Json::object(), 60)["data"]["activeDocument"];
    // Only a change back to "his" counts. The sequence his, scratch, scratch, his is one return,
    // however many calls lie between.
    if (now == Json("his") && in_front != now) ++returns;
    in_front = now;
    return answer;
  };
  const BackgroundSteps steps(context);  // as in a library's run
  // The handler is called directly so that it shares the context that `steps` was made with; going
  // through the router would not.
  const Json proof = handle_prove_library(Json::object({{"libraryPath", path}, {"name", "R"}}), context);
  EXPECT_EQ(proof["imagesCaptured"], Json(4)) << proof["error"];
  EXPECT_EQ(returns, 4);
}

// The design is already open when the proof needs it. The proof may look at it but must close only
// what it opened itself.
TEST_F(ProveLibrary, LeavesTheUsersDesignOpen) {
  const std::string urn = saved_design("0603_3d");
  ASSERT_TRUE(program.context().addin("open_by_urn", Json::object({{"urn", urn}}))["success"].is_true());
  const std::vector<std::string> before = open_documents(fusion);
  EXPECT_EQ(missing_in_3d(package3d("0603", urn)), "");
  EXPECT_EQ(open_documents(fusion), before);
}

TEST_F(ProveLibrary, WaitsInVainForAThumbnail) {
  fusion.signs_in_to_cloud();
  // Null means that the thumbnail never renders. The login before it is needed, since without one
  // the thumbnail would be unverified and not pending.
  thumbnails_render_after(nullptr);
  EXPECT_EQ(missing_in_3d(bound("0603")), "thumbnail(pending)");
}

// No simulator is needed: each of these is refused before Fusion is asked. A null path counts as
// none given, while a file that doesn't exist and one whose library is empty get the same code.
TEST(prove_library, RefusesWhatItCannotOpen) {
  const TemporaryProgram program;
  const auto code = [&](const Json& path) {
    return program.run("prove_library", Json::object({{"filePath", path}}))["errorCode"].as_text();
  };
  EXPECT_EQ(code(nullptr), "library_path_required");
  const std::string path = path_text(program.settings_dir() / "parts.lbr");
  EXPECT_EQ(code(path), "library_unreadable");
  ASSERT_EQ(write_file(path, "<eagle><drawing><library/></drawing></eagle>"), "");
  EXPECT_EQ(code(path), "library_unreadable");
}
