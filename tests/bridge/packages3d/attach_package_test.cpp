// Models attached and shown in the 3D package environment of a simulated Fusion.

#include <algorithm>

#include "bridge/packages3d/attach_package.h"
#include "bridge/packages3d/make_package.h"
#include "core/channels/scripts.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/windows.h"
#include "lbr/bind_package3d.h"
#include "tests/bridge/packages3d/two_parts.h"
#include "tests/support/fusion_documents.h"

namespace {

class AttachPackageTest : public TwoParts {
 protected:
  bool save_dialog_is_up() const {
    HandlerContext context = program.context();
    const std::vector<Json> windows = list_fusion_windows(context).windows;
    return std::ranges::any_of(windows, [](const Json& window) { return window["title"].as_text() == "Save"; });
  }
};

TEST_F(AttachPackageTest, EndsWithTheSaveDialog) {
  const std::string step = model("chip", R"({"size":[10,2,4],"groups":["Zurn.Board","Lid"]})");
  const Json attached = run("fusion_attach_3d_package", {{"filePath", library}, {"modelPath", step}},
                            R"({"packageName":"SO8","layersOff":["Zurn.Board","Lid"]})");
  ASSERT_TRUE(attached["savePending"].is_true()) << attached;
  EXPECT_EQ(attached["data"]["steps"][2].as_text(), "import+orient: ok ([10.0, 2.0, 4.0])");
  EXPECT_EQ(attached["data"]["steps"][3].as_text(),
            "bodies: ['/Body', 'Zurn.Board/Body1', '/Body1']; layers hidden: ['Zurn.Board/Body1']");
  EXPECT_TRUE(save_dialog_is_up());
}

TEST_F(AttachPackageTest, SaysHowFarItGot) {
  const Json other =
      run("attach_3d_package", {{"filePath", library}, {"modelPath", "a.step"}, {"packageName", "r0603"}});
  EXPECT_EQ(other["errorCode"].as_text(), "wrong_footprint_loaded") << other;
  EXPECT_EQ(open_documents(fusion).size(), 1u);

  const Json missing = run("attach_3d_package", {{"filePath", library}, {"modelPath", "a.step"}});
  EXPECT_TRUE(missing["error"].as_text().starts_with("import/orient failed: ")) << missing;
  EXPECT_EQ(missing["data"]["steps"].size(), 2u);
  EXPECT_FALSE(save_dialog_is_up());
}

TEST_F(AttachPackageTest, WorksInTheGeneratorWhileTheUserIsInADesignOfItsName) {
  HandlerContext user = program.context(), context = program.context();
  run_script(user, "app.documents.add(0).name = 'SO8'");
  const Json his = user.addin("get_app_state")["data"]["documentId"];
  context.send_addin_commands_with([&](std::string_view command, const Json& args) {
    const Json answer = user.addin(command, args);
    if (args["command"].as_text().starts_with("Electron.Create3DPackage"))
      user.addin("activate_document", Json::object({{"name", his}}));
    return answer;
  });
  for (const auto verb : {handle_make_3d_package, handle_attach_3d_package}) {
    const Json reply = verb(Json::object({{"filePath", library}, {"modelPath", model("chip")}}), context);
    EXPECT_TRUE(reply["success"].is_true()) << reply;
  }
  const Json::Array open = list_open_documents(user.addin_call()).value();
  const auto design = std::ranges::find(open, his, [](const Json& row) { return row["documentId"]; });
  ASSERT_NE(design, open.end());
  EXPECT_TRUE((*design)["isModified"].is_false() && (*design)["isSaved"].is_false()) << *design;
}

TEST_F(AttachPackageTest, LeavesTheUsersDraftOfTheLibrarysNameAloneWhenTheCopyIsClosed) {
  const std::string draft = path_text(fusion.home() / "drafts/parts.lbr");
  ASSERT_EQ(write_file(draft, kTwoParts), "");
  fusion.control("open_document", Json::object({{"path", draft}, {"modified", true}}));
  HandlerContext user = program.context(), context = program.context();
  const Json his = user.addin("get_app_state")["data"]["documentId"];
  // As soon as the verb has opened its copy and looks what is in front, that copy is closed.
  Json copy, generated_from;
  bool is_closed = false;
  context.send_addin_commands_with([&](std::string_view command, const Json& args) {
    if (command == "get_app_state" && copy.is_text() && !is_closed) {
      user.addin("close_document", Json::object({{"documentId", copy}}));
      is_closed = true;
    }
    const Json answer = user.addin(command, args);
    const std::string& typed = args["command"].as_text();
    if (typed.starts_with("Document.newDesignFromLocal") && copy.is_null()) copy = answer["data"]["openedId"];
    if (typed.starts_with("Electron.Create3DPackage")) generated_from = args["documentId"];
    return answer;
  });
  const Json reply =
      handle_attach_3d_package(Json::object({{"filePath", library}, {"modelPath", model("chip")}}), context);
  EXPECT_TRUE(reply["success"].is_true()) << reply;
  EXPECT_TRUE(generated_from.is_text() && generated_from != his) << "it was the draft";
}

TEST_F(AttachPackageTest, ShowsOnlyALibraryThatHasA3dPackage) {
  const auto show = [&](const char* more) { return run("fusion_show_3d_chip", {{"libraryPath", library}}, more); };
  EXPECT_TRUE(show(R"({"name":" ","stepPath":"chip"})")["error"].as_text().starts_with("name required"));
  EXPECT_TRUE(show(R"({"name":"SO8","libraryPath":""})")["error"].as_text().starts_with("Need a footprint"));
  EXPECT_EQ(show(R"({"name":"SO8"})")["errorCode"].as_text(), "no_3d_package_bound");
  EXPECT_EQ(open_documents(fusion).back(), "parts");

  ASSERT_EQ(write_file(library, lbr::lbr_bind_package3d_text(kTwoParts, {{"SO8", "urn:1"}})), "");
  const Json shown = show(R"({"name":" SO8 ","capture":true})");
  EXPECT_EQ(shown["view"].as_text(), "3d-package") << shown;
  EXPECT_TRUE(read_file(shown["screenshot"].as_text()));
  EXPECT_TRUE(shown["shot"]["image"].is_text());
  EXPECT_EQ(open_documents(fusion).back(), "SO8");
}

TEST_F(AttachPackageTest, ShowsTheFootprintThatWasAskedFor) {
  const auto show = [&](const char* name) {
    return run("show_3d_package", {{"libraryPath", library}, {"name", name}});
  };
  ASSERT_EQ(write_file(library, lbr::lbr_bind_package3d_text(kTwoParts, {{"R0603", "urn:1"}})), "");
  EXPECT_EQ(show("SO8")["errorCode"].as_text(), "no_3d_package_bound");
  const Json shown = show("r0603");
  EXPECT_EQ(shown["libraryPath"].as_text(), library) << shown;
  EXPECT_EQ(open_documents(fusion).back(), "R0603");
}

TEST_F(AttachPackageTest, KnowsAComponentOfSeveralFootprints) {
  const std::string parts = replace_all(with_device(kTwoParts, "R/10K", R"(<device name="L" package="R0805"/>)"),
                                        "</packages>", R"(<package name="R0805"/></packages>)");
  const auto bind = [&](const char* footprint) {
    ASSERT_EQ(write_file(library, lbr::lbr_bind_package3d_text(parts, {{footprint, "urn:1"}})), "");
  };
  const auto show = [&](const char* name) {
    return run("show_3d_package", {{"libraryPath", library}, {"name", name}});
  };
  bind("SO8");
  const Json other = run("attach_3d_package", {{"filePath", library}, {"modelPath", "a"}, {"packageName", "R/10K"}});
  EXPECT_EQ(other["errorCode"].as_text(), "wrong_footprint_loaded") << other;
  EXPECT_TRUE(contains(show("R/10K")["error"].as_text(), "R0603 or R0805 has no 3D package"));

  bind("R0805");  // not the first in the library, which still has its Placeholder
  for (const char* name : {"R/10K", "some label"}) {
    const Json shown = show(name);
    EXPECT_EQ(shown["footprint"], Json("R0805")) << shown;
    EXPECT_EQ(shown.contains("warnings"), name == std::string("some label")) << shown;
    EXPECT_EQ(open_documents(fusion).back(), "R0805") << name;
  }
}

TEST_F(AttachPackageTest, PutsAModelAloneOnACarrier) {
  const Json missing = run("show_3d_package", {{"stepPath", "missing.step"}});
  EXPECT_EQ(missing["errorCode"].as_text(), "3d_attach_failed") << missing;
  EXPECT_TRUE(missing["attachError"].as_text().starts_with("import/orient failed: "));

  const Json shown = run("show_3d_package", {{"stepPath", model("QFN 32", R"({"size":[12,12,1]})")}});
  EXPECT_TRUE(shown["success"].is_true() && shown["savePending"].is_true()) << shown;
  EXPECT_EQ(shown["view"].as_text(), "3d-package");
  EXPECT_TRUE(contains(read_file(shown["wrappedLibrary"].as_text()).text, R"(<package name="QFN_32">)"));
  EXPECT_TRUE(save_dialog_is_up());
}

}  // namespace
