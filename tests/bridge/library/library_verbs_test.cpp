// Searching libraries, and reading whole ones.

#include "core/base/text.h"
#include "tests/bridge/library/library_on_disk.h"

namespace {

// Searches folders of small libraries for components and footprints, and reads or lints a single
// library as a whole. The search tests build their files with this helper, which gives a library
// the named components and one footprint LM-PACK. A folder also gets files that are no libraries,
// and the counts in the replies show which of them were looked at. The later tests use one library
// with a footprint and no component, and at last overwrite it with plain text.
std::string library_of(std::initializer_list<const char*> components) {
  std::string names;
  for (const char* name : components) names += fill("<deviceset name=\"{}\"/>", {name});
  return "<eagle><library><packages><package name=\"LM-PACK\"/></packages><devicesets>" + names +
         "</devicesets></library></eagle>";
}

// One search in the shared folder. `found` is the matches in the order of the reply, joined by
// blanks, and `best` is picked from them separately.
struct SearchCase {
  const char* name;
  const char* args;  // besides the folder
  const char* found;
  const char* best;
  int searched;
};

// Matches come file by file, a.lbr before b.LBR, and not by quality: LM358N is first for "358",
// though the shorter LM358 is best. Letter case doesn't matter, for Greek letters either.
const SearchCase kSearchCases[] = {
    {"shortest name is best", R"({"query":"358"})", "LM358N LM358 lm358", "LM358", 4},
    {"exact name is best", R"({"query":"lm358n"})", "LM358N", "LM358N", 4},
    {"footprints", R"({"query":"pack","kind":"footprint"})", "LM-PACK LM-PACK", "LM-PACK", 4},
    {"letter case beyond ASCII", R"({"query":"ω"})", "Ω", "Ω", 4},
};

TEST(find_symbol, SearchesAFolder) {
  const TemporaryProgram program;
  const TemporaryFolder folder;
  folder.write("b.LBR", library_of({"LM358", "lm358", "Ω"}));
  folder.write("a.lbr", library_of({"LM358N"}));
  folder.write("c.lbr", "no library");
  folder.write("d.lbr", "<eagle/>");
  folder.write("e.lbr", "\xFF");
  // The text file lacks the suffix, and a file called just `.lbr` has none by the rules of
  // std::filesystem. Had they been read, LM-PACK would be found more than twice.
  folder.write("f.txt", library_of({"LM358"}));
  folder.write(".lbr", library_of({"LM358"}));
  for (const SearchCase& c : kSearchCases) {
    SCOPED_TRACE(c.name);
    Json args = *parse_json(c.args);
    args.set("folder", path_text(folder.path()));
    const Json reply = program.run("fusion_find_symbol", args);
    std::vector<std::string> names;
    for (const Json& match : reply["matches"].items()) names.push_back(match["name"].as_text());
    EXPECT_EQ(join(names, " "), c.found);
    EXPECT_EQ(reply["best"]["name"].as_text(), c.best);
    EXPECT_EQ(reply["searched"].as_int(), c.searched);
  }
}

TEST(find_symbol, FindsAComponentByItsProduct) {
  const TemporaryProgram program;
  const TemporaryFolder folder;
  // Gives both components the technologies 05 and 12. The star is the place where EAGLE puts them,
  // so the products are 7805, 7812, 7405 and 7412, and the query fits one of them.
  folder.write("a.lbr", replace_all(library_of({"78*", "74*"}), R"(*"/>)",
                                    R"(*"><devices><device name="T"><technologies><technology name="05"/>
                                       <technology name="12"/></technologies></device></devices></deviceset>)"));
  const Json args = Json::object({{"query", "7812"}, {"folder", path_text(folder.path())}});
  const Json reply = program.run("find_symbol", args);
  EXPECT_EQ(reply["matches"].size(), 1) << reply;
  EXPECT_EQ(reply["best"]["name"].as_text(), "78*");
}

TEST(find_symbol, NeedsSomethingToSearch) {
  const TemporaryProgram program;
  EXPECT_EQ(program.run("find_symbol")["error"].as_text(), "query is required");
  // An empty list of libraries counts like none given, rather than as a search that finds nothing.
  const Json args = *parse_json(R"({"query":"x","libraries":[]})");
  EXPECT_TRUE(program.run("find_symbol", args)["error"].as_text().starts_with("libraries [paths] or folder"));
}

class LibraryVerbs : public LibraryOnDisk {
 protected:
  LibraryVerbs()
      : LibraryOnDisk(R"(<eagle version="9.6.2"><drawing><layers/><library><packages><package name="P">
            <smd name="1" x="0" y="0" dx="1" dy="1" layer="1"/></package></packages></library></drawing></eagle>)") {}
};

TEST_F(LibraryVerbs, TellWhatIsInALibrary) {
  EXPECT_EQ(json_text(run("list_library")["footprints"]), R"(["P"])");
  // The default of -1 keeps a missing total from passing for 0.
  EXPECT_EQ(run("library_parts")["totals"]["variants"].as_int(-1), 0);
  EXPECT_TRUE(run("preflight_lbr")["preflight"]["ok"].is_false()) << "it has no component";
}

TEST_F(LibraryVerbs, LintTheWholeLibraryOrTheNamesGiven) {
  const Json all = run("lint_library");
  EXPECT_EQ(all["findings"][0]["rule"].as_text(), "no_courtyard") << all;
  EXPECT_EQ(all["libraryPath"].as_text(), path);
  // A name that isn't in the library gives no findings, where the whole library has at least the
  // missing courtyard of P.
  EXPECT_TRUE(run("lint_library", R"({"names": ["other"]})")["findings"].empty());
}

TEST_F(LibraryVerbs, NameAFileThatIsNoLibrary) {
  // Replaces the fixture's own file, so `path` now leads to something that exists and can be read
  // but isn't a library.
  folder.write("parts.lbr", "hello");
  for (const char* verb : {"list_library", "library_parts", "lint_library"})
    EXPECT_EQ(run(verb)["errorCode"].as_text(), "library_unreadable") << verb;
}

}  // namespace
