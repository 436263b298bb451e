// Components of a library that get their 3D packages one by one.

#include <algorithm>
#include <filesystem>

#include "bridge/views/part_in_3d.h"
#include "lbr/xml.h"
#include "tests/bridge/packages3d/two_parts.h"
#include "tests/support/fusion_documents.h"

namespace {

// Each test starts from `library` holding the text of kTwoParts: LM358 on the footprint SO8 and
// R/10K on R0603. Replies are checked together with the file itself, because the link written
// there is what a later bind finds.
class BindLibraryTest : public TwoParts {
 protected:
  /// The library's LM358, unless told otherwise.
  Json bind(const Json& more) const {
    // Keys in `more` replace these defaults, so a test names only what differs from binding the
    // chip model to LM358.
    Json args = Json::object({{"libraryPath", library}, {"stepPath", model("chip")}, {"deviceset", "LM358"}});
    return program.run("fusion_bind_library_3d", args.merge(more));
  }
  // The parsed text is dereferenced unchecked, so `more` has to be valid JSON.
  Json bind(const char* more = "{}") const { return bind(*parse_json(more)); }
};

TEST_F(BindLibraryTest, BindsAComponentOnItsOwnFootprint) {
  const std::string near_by = path_text(std::filesystem::proximate(model("chip")));  // Fusion works in another folder
  const Json second = bind(Json::object({{"deviceset", "R/10K"}, {"stepPath", near_by}}));
  ASSERT_TRUE(second["reopened"].is_true()) << second;
  EXPECT_EQ(urn_in(library, "R/10K"), second["wip_urn"].as_text());
  EXPECT_EQ(urn_in(library, "LM358"), "");
  // The file name in the mint command tells which footprint was sent to Fusion. SO8 there would
  // mean that the component's own device was not looked up.
  EXPECT_TRUE(std::ranges::any_of(fusion.asked("addin", "execute_text_command"), [](const Json& asked) {
    const std::string& command = asked["args"]["command"].as_text();
    return command.starts_with("Electron.Create3DPackage") && command.ends_with("/zurn-mint-R0603.lbr");
  })) << "minted on the component's footprint, not on the library's first";
  // The slash of R/10K becomes an underscore in the design's name. The user's Untitled has to
  // outlive the closing of scratch documents.
  EXPECT_EQ(open_documents(fusion), (std::vector<std::string>{"Untitled", "ZURN-R_10K-3D", "parts"}));
  EXPECT_EQ(second["untitledScratchClosed"].as_int(), 0) << "that one is the user's";
}

TEST_F(BindLibraryTest, BindsTheSameModelAnewOnlyWhenItIsForced) {
  // 0600 is narrower than what a new file usually gets, so the last check can tell copied
  // permissions from default ones.
  std::filesystem::permissions(library, std::filesystem::perms(0600));
  // Declarators are evaluated left to right, so R/10K is bound first. Its link is then in the file
  // when LM358 is bound and later forced, and must come through both.
  const Json other = bind(R"({"deviceset":"R/10K"})"), first = bind();
  EXPECT_EQ(first["deviceset"].as_text(), "LM358") << first;
  // The text "false" must count as not forced. Read as true merely for being there, it would mint
  // a second package.
  const Json again = bind(R"({"force":"false"})");
  EXPECT_TRUE(again["alreadyBound"].is_true()) << again;
  EXPECT_EQ(again["wip_urn"], first["wip_urn"]);

  const Json forced = bind(R"({"force":true})");
  EXPECT_EQ(urn_in(library, "LM358"), forced["wip_urn"].as_text());
  // The old URN has to be gone from the whole file, not just from LM358's device.
  EXPECT_FALSE(contains(read_file(library).text, first["wip_urn"].as_text()));
  EXPECT_EQ(urn_in(library, "R/10K"), other["wip_urn"].as_text());
  // Three binds have written the library by now, yet the copy still holds the first text, so later
  // binds must not overwrite it.
  EXPECT_EQ(read_file(library + ".prebind").text, kTwoParts) << "from before the first binding";
  EXPECT_EQ(std::filesystem::status(library + ".prebind").permissions(),
            std::filesystem::status(library).permissions());
}

TEST_F(BindLibraryTest, PassesOnThatThePinsDoNotTellHowTheModelStands) {
  // The mark at (-2, 1.5) lies in the same corner as SO8's pad 1 at (-2, 2), so nothing is left to
  // guess and the reply has no warnings key.
  const Json marked = Json::object({{"stepPath", model("marked", R"({"mark":[-2,1.5]})")}});
  EXPECT_FALSE(bind(marked).contains("warnings"));
  const Json args = Json::object({{"stepPath", model("narrow", R"({"size":[10,2,4]})")}, {"force", true}});
  EXPECT_EQ(bind(args)["warnings"].size(), 1u);
}

// Without force, a bind still mints again when the model or the footprint's pads differ from those
// of the last bind, and leaves the link alone when neither does.
TEST_F(BindLibraryTest, BindsAnewWhatWasCorrectedSince) {
  bind();
  // Compares the URN in the file before and after, as a successful reply alone does not tell a new
  // link from a kept one.
  const auto is_bound_anew = [&](const Json& more) {
    const std::string before = urn_in(library, "LM358");
    const Json reply = bind(more);
    EXPECT_TRUE(reply["success"].is_true()) << reply;
    return urn_in(library, "LM358") != before;
  };
  const Json other = Json::object({{"stepPath", model("corrected", R"({"mark":[-2,1.5]})")}});
  EXPECT_TRUE(is_bound_anew(other)) << "another model";
  EXPECT_FALSE(is_bound_anew(other));
  // Moves pads from x -2 to x -9 while the model stays the same, so only the footprint can cause
  // the new mint.
  const std::string corrected = replace_all(read_file(library).text, R"(x="-2")", R"(x="-9")");
  ASSERT_EQ(write_file(library, corrected), "");
  EXPECT_TRUE(is_bound_anew(other)) << "other pads";
}

TEST_F(BindLibraryTest, AComponentOnABoundFootprintGetsALinkOfItsOwn) {
  // Puts R/10K on SO8 too, so both components share one footprint. A link found for LM358 must not
  // pass for R/10K's.
  ASSERT_EQ(write_file(library, replace_all(kTwoParts, R"(package="R0603")", R"(package="SO8")")), "");
  const Json first = bind(), second = bind(R"({"deviceset":"R/10K"})");
  EXPECT_TRUE(second["bound"].is_true()) << second;
  EXPECT_EQ(urn_in(library, "R/10K"), second["wip_urn"].as_text());
  EXPECT_EQ(urn_in(library, "LM358"), first["wip_urn"].as_text());
}

TEST_F(BindLibraryTest, TakesTheFirstComponentUnlessThatLosesTheBodyOfAnotherModel) {
  // The empty name replaces bind's default of LM358, so the choice is left to the program.
  const Json first = bind(R"({"deviceset":""})");
  EXPECT_EQ(first["deviceset"], Json("LM358")) << first;
  EXPECT_EQ(first["package"], Json("SO8"));
  const std::string bound = read_file(library).text;
  EXPECT_TRUE(bind(R"({"deviceset":""})")["alreadyBound"].is_true());

  // A second model with no component named could be meant for R/10K, and taking LM358 would lose
  // its body. So the reply lists the candidates and the file stays as it was, until force settles
  // it on the first.
  Json other = Json::object({{"deviceset", ""}, {"stepPath", model("other", R"({"mark":[-2,1.5]})")}});
  const Json which = bind(other);
  EXPECT_EQ(which["errorCode"], Json("ambiguous_component")) << which;
  EXPECT_EQ(which["candidates"], *parse_json(R"([{"deviceset":"LM358"},{"deviceset":"R/10K"}])"));
  EXPECT_EQ(read_file(library).text, bound);
  other.set("force", true);
  EXPECT_EQ(bind(other)["deviceset"], Json("LM358"));
}

TEST_F(BindLibraryTest, TakesTheComponentsFirstFootprintUnlessAnotherIsNamed) {
  const std::string two = with_device(kTwoParts, "LM358", R"(<device name="R" package="R0603"/>)");
  ASSERT_EQ(write_file(library, two), "");
  EXPECT_EQ(bind()["package"], Json("R0603"));
  // Writing the text afresh removes the link just made, so the next bind starts from an unbound
  // library.
  ASSERT_EQ(write_file(library, two), "");
  // The footprint is found whatever the case of its letters: so8 finds SO8.
  const Json bound = bind(R"({"footprint":"so8"})");
  const lbr::LbrElement root = lbr::lbr_parse(read_file(library).text);
  EXPECT_EQ(linked_package3d_urn(root, "LM358", "SO8"), bound["wip_urn"].as_text()) << bound;
  EXPECT_EQ(linked_package3d_urn(root, "LM358", "R0603"), "");
}

TEST_F(BindLibraryTest, TakesFusionsEmptyPackageForNoBody) {
  const Json first = bind();
  // The link and its URN stay in the file and only the type changes. Looking for a URN alone would
  // therefore answer alreadyBound for a part without a body.
  ASSERT_EQ(write_file(library, replace_all(read_file(library).text, R"(type="model")", R"(type="empty")")), "");
  EXPECT_EQ(run("show_3d_package", {{"libraryPath", library}, {"name", "SO8"}})["errorCode"],
            Json("no_3d_package_bound"));
  const Json second = bind();
  EXPECT_TRUE(second["bound"].is_true()) << second;
  EXPECT_EQ(urn_in(library, "LM358"), second["wip_urn"].as_text());
}

TEST_F(BindLibraryTest, LeavesTheFileAloneWhenItFails) {
  // Each case is merged over bind's defaults, and the error is only the start of the expected
  // text. The last one fails as late as the mint, and even then neither the library nor a .prebind
  // copy may have been written.
  const struct {
    const char *args, *error;
  } kCases[] = {
      {R"({"stepPath":""})", "libraryPath (.lbr) and stepPath (.step) required"},
      {R"({"libraryPath":"C:\\no.lbr"})", "cannot read C:/no.lbr: "},
      {R"({"deviceset":"LM359"})", "no deviceset LM359 in the library"},
      {R"({"stepPath":"missing.step"})", "mint failed: f3d saveAs did not produce"},
  };
  for (const auto& c : kCases) {
    const Json reply = bind(c.args);
    EXPECT_TRUE(reply["error"].as_text().starts_with(c.error)) << reply;
  }
  EXPECT_EQ(read_file(library).text, kTwoParts);
  EXPECT_FALSE(read_file(library + ".prebind"));
}

TEST_F(BindLibraryTest, MakesNoBodyForALibraryThatCantBeWritten) {
  using std::filesystem::perms;
  std::filesystem::permissions(library, perms::owner_read);
  const Json part = Json::object({{"package", "SO8"}, {"lbrPath", library}, {"modelPath", model("chip")}});
  const Json args = Json::object({{"lbrPath", library}, {"parts", Json::array({part})}, {"async", false}});
  // Both calls run while the list is built, so the single bind and the whole build each meet the
  // read-only file.
  for (const Json& reply : {bind(), program.run("build_library_3d", args)})
    EXPECT_EQ(reply["errorCode"], Json("write_protected")) << reply;
  // Windows does not delete a read-only file, so write access is given back.
  std::filesystem::permissions(library, perms::owner_read | perms::owner_write);
  // Permission has to be checked before minting, or a package would be made that no library can
  // link to.
  EXPECT_TRUE(fusion.asked("addin", "execute_text_command").empty());
}

TEST_F(BindLibraryTest, GivesAnImportedPartItsBody) {
  const Json imported =
      run("fusion_import_part", {{"libraryPath", library}, {"step", model("chip")}},
          R"({"footprintSpec":"META|SOD|small\nPAD|1|-1|0|1|1|rect|0|top|0\nPAD|2|1|0|1|1|rect|0|top|0",
                                "symbolSpec":"META|D1|diode|D\nPIN|0|1|A|-100|0|left|100\nPIN|0|2|K|100|0|right|100"})");
  ASSERT_TRUE(imported["success"].is_true()) << imported;
  // The body is the last step, since it needs the imported component to be in the library already.
  const Json& body = imported["steps"].items().back();
  EXPECT_TRUE(body["add_body"].is_true());
  EXPECT_EQ(urn_in(library, imported["symbol"].as_text()), body["wipUrn"].as_text());
  EXPECT_EQ(urn_in(library, "LM358"), "");
  EXPECT_EQ(imported["warnings"].size(), 1u) << "its one pin can't stand on both pads";
}

}  // namespace
