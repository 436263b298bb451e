// Components through their verbs, from an empty folder to a part with a symbol and a footprint.

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/temporary_program.h"

namespace {

class ComponentVerbs : public testing::Test {
 protected:
  Json run(std::string_view verb, std::string_view args) const { return run(verb, args, path); }
  Json run(std::string_view verb, std::string_view args, const std::string& library) const {
    Json all = *parse_json(args);
    all.set("libraryPath", library);
    return program.run(verb, all);
  }
  /// The `data` of a verb that has to succeed.
  std::string data(std::string_view verb, std::string_view args) const {
    const Json reply = run(verb, args);
    EXPECT_TRUE(reply["success"].is_true()) << verb << reply;
    return json_text(reply["data"]);
  }
  /// D1 on SOT23, with the number BAT54.
  void make_diode() const {
    data("create_footprint", R"({"name": "SOT23", "pads": "1,-37,-40,24,28,rect;2,37,-40,24,28,rect"})");
    data("create_symbol", R"({"name": "D1", "pins": "1,A,left,100;2,K,right,100"})");
    data("add_models", R"({"symbolName": "D1", "models": [{"name": "SOT23"}], "params": {"MPN": "BAT54"}})");
  }

  const TemporaryProgram program;
  const TemporaryFolder folder;
  const std::string path = path_text(folder.path() / "new.lbr");
};

TEST_F(ComponentVerbs, MakeAPartFromNothing) {
  EXPECT_EQ(data("create_footprint", R"({"name": "SOT23", "pads": "1,-37,-40,24,28,rect;2,37,-40,24,28,rect"})"),
            R"({"footprints":[{"footprint":"SOT23","pads":2}],"libraryState":"created"})");
  EXPECT_EQ(data("create_symbol", R"({"name": "D1", "pins": "1,A,left,100;2,K,right,100"})"),
            R"({"symbols":[{"symbol":"D1","pins":2,"parts":1,"symbols":1}],"libraryState":"opened"})");
  EXPECT_EQ(data("add_models", R"({"symbolName": "d1", "models": [{"name": "SOT23"}], "comment": "c"})"),
            R"({"libref":"D1","models":1,"added":["SOT23"],"alreadyAttached":[],"params":1,)"
            R"("joined":[{"footprint":"SOT23","pinmap":"1:G$1.A;2:G$1.K","as":"the pin numbers"}]})");
}

TEST_F(ComponentVerbs, ReadAPart) {
  make_diode();
  const Json part = run("read_symbol", R"({"symbolName": "D1"})");
  EXPECT_EQ(part["pins"][1]["des"], Json("2"));
  EXPECT_EQ(part["models"][0]["name"], Json("SOT23"));
  EXPECT_EQ(part["params"].size(), 1u);
  EXPECT_EQ(part["libraryPath"], Json(path));
  const Json drawing = run("symbol_prims", R"({"name": "D1"})");
  EXPECT_EQ(drawing["lines"], Json(4));
  EXPECT_TRUE(drawing["mutated"].is_false());
}

TEST_F(ComponentVerbs, SetAParameterOfTheOnlyComponent) {
  make_diode();
  EXPECT_EQ(data("set_params", R"({"params": {"mpn": "BAT54"}})"),
            R"({"component":"D1","paramsSet":1,"footprint":null})");
}

TEST_F(ComponentVerbs, LeaveAPartOneFootprint) {
  make_diode();
  EXPECT_EQ(data("set_models", R"({"symbolName": "D1", "footprint": "sot23"})"),
            R"({"component":"D1","footprint":"SOT23","removed":1})");
}

TEST_F(ComponentVerbs, CloneRenameAndRemoveAPart) {
  make_diode();
  EXPECT_EQ(data("clone_symbol", R"({"from": "D1", "to": "D2"})"),
            R"({"from":"D1","to":"D2","primitives":8,"displayModeCount":1,"numbersDropped":{"MPN":"BAT54"}})");
  EXPECT_EQ(data("rename_symbol", R"({"from": "D1", "to": "D3"})"), R"({"renamed":"D3","from":"D1"})");
  EXPECT_EQ(data("remove_symbol", R"({"name": "D3"})"), R"({"removed":"D3","symbolsRemoved":["D1"]})");
  EXPECT_EQ(json_text(run("list_library", "{}")["components"]), R"(["D2"])");
}

TEST_F(ComponentVerbs, CopyAModelFromAnotherLibrary) {
  run("create_symbol", R"({"name": "D1", "pins": "1,A,left,100"})");
  const std::string other = path_text(folder.path() / "other.lbr");
  run("create_footprint", R"({"name": "F", "pads": "1,0,0,9,9,rect"})", other);
  const auto add = [&](const std::string& from) {
    return run("add_models", fill(R"({"symbolName": "D1", "models": [{"name": "F", "pcblib": "{}"}]})", {from}));
  };
  EXPECT_EQ(add(path)["error"], Json("no footprint F in this library (give the model's library)"));
  EXPECT_EQ(add(other + "x")["error"], Json(fill("cannot read {}x: No such file or directory", {other})));
  EXPECT_EQ(add(other)["data"]["models"], Json(1));
}

TEST_F(ComponentVerbs, SayWhichComponentsThereAre) {
  run("create_symbol", R"({"name": "D1", "pins": "1,A,left,100"})");
  const Json reply = run("read_symbol", R"({"symbolName": "D2"})");
  EXPECT_EQ(reply["errorCode"], Json("symbol_not_found"));
  EXPECT_EQ(reply["error"], Json("no symbol D2; the library has D1"));
  EXPECT_EQ(run("read_symbol", "{}")["_hint"], Json("Pass symbolName, the component to read."));
}

}  // namespace
