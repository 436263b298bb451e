// The verbs that make a part from nothing, one after the other on one library.

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/temporary_program.h"

namespace {

class ComponentVerbsTest : public testing::Test {
 protected:
  Json run(std::string_view verb, std::string_view args) const { return run(verb, args, path); }
  Json run(std::string_view verb, std::string_view args, const std::string& library) const {
    Json all = *parse_json(args);
    all.set("libraryPath", library);
    return program.run(verb, all);
  }
  std::string data(std::string_view verb, std::string_view args) const {
    const Json reply = run(verb, args);
    return json_text(reply["success"].is_true() ? reply["data"] : reply);
  }

  TemporaryProgram program;
  TemporaryFolder folder;
  const std::string path = path_text(folder.path() / "new.lbr");
};

TEST_F(ComponentVerbsTest, MakeAPartFromNothing) {
  EXPECT_EQ(data("fusion_create_footprint", R"({"name": "SOT23", "pads": "1,-37,-40,24,28,rect;2,37,-40,24,28,rect"})"),
            R"({"footprints":[{"footprint":"SOT23","pads":2}],"libraryState":"created"})");
  EXPECT_EQ(data("fusion_create_symbol", R"({"name": "D1", "pins": "1,A,left,100;2,K,right,100"})"),
            R"({"symbols":[{"symbol":"D1","pins":2,"parts":1,"symbols":1}],"libraryState":"opened"})");
  EXPECT_EQ(data("fusion_add_models", R"({"symbolName": "d1", "models": [{"name": "SOT23"}], "comment": "c"})"),
            R"({"libref":"D1","models":1,"added":["SOT23"],"alreadyAttached":[],"params":1,)"
            R"("joined":[{"footprint":"SOT23","pinmap":"1:G$1.A;2:G$1.K","as":"the pin numbers"}]})");
  EXPECT_EQ(data("fusion_set_params", R"({"params": {"mpn": "BAT54"}})"),
            R"({"component":"D1","paramsSet":1,"footprint":null})");
  EXPECT_EQ(data("fusion_set_models", R"({"symbolName": "D1", "footprint": "sot23"})"),
            R"({"component":"D1","footprint":"SOT23","removed":1})");
  EXPECT_EQ(data("fusion_clone_symbol", R"({"from": "D1", "to": "D2"})"),
            R"({"from":"D1","to":"D2","primitives":8,"displayModeCount":1,"numbersDropped":{"MPN":"BAT54"}})");
  EXPECT_EQ(data("fusion_rename_symbol", R"({"from": "D1", "to": "D3"})"), R"({"renamed":"D3","from":"D1"})");
  EXPECT_EQ(data("fusion_remove_symbol", R"({"name": "D3"})"), R"({"removed":"D3","symbolsRemoved":["D1"]})");

  const Json read = run("fusion_read_symbol", R"({"symbolName": "D2"})");
  EXPECT_EQ(read["pins"][1]["des"], Json("2"));
  EXPECT_EQ(read["models"][0]["name"], Json("SOT23"));
  EXPECT_EQ(read["params"].size(), 1u);
  EXPECT_EQ(read["libraryPath"], Json(path));
  const Json prims = run("fusion_symbol_prims", R"({"name": "D2"})");
  EXPECT_EQ(prims["lines"], Json(4));
  EXPECT_TRUE(prims["mutated"].is_false());
}

TEST_F(ComponentVerbsTest, CopyAModelFromAnotherLibrary) {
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

TEST_F(ComponentVerbsTest, SayWhichComponentsThereAre) {
  run("create_symbol", R"({"name": "D1", "pins": "1,A,left,100"})");
  const Json reply = run("fusion_read_symbol", R"({"symbolName": "D2"})");
  EXPECT_EQ(reply["errorCode"], Json("symbol_not_found"));
  EXPECT_EQ(reply["error"], Json("no symbol D2; the library has D1"));
  EXPECT_EQ(run("fusion_read_symbol", "{}")["_hint"], Json("Pass symbolName, the component to read."));
}

}  // namespace
