/*
 * Checks how a name that somebody typed is matched with the names in a library, and what a refusal
 * tells them. One small library serves most of the tests, and a table of wanted and resolved names
 * marks the border between a slip, which is forgiven, and another part, which is refused. The last
 * test looks at the command that is then built from a name.
 */
#include "bridge/common/part_names.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/temporary_folder.h"

namespace {

// R1 and r1 differ in letter case alone. Both gates of LM358 use the symbol OPAMP, so that
// component leads to one symbol, while LM324 leads to two, OPAMP and PWR.
constexpr const char* kLibrary = R"(<eagle><drawing><library>
<packages><package name="R0603"/><package name="R0805"/><package name="SOT23-5"/><package name="r1"/></packages>
<symbols><symbol name="R1"/><symbol name="r1"/><symbol name="OPAMP"/><symbol name="CAPACITOR"/>
<symbol name="CAPACITOR-POL"/><symbol name="PWR"/></symbols>
<devicesets>
<deviceset name="LM358"><gates><gate name="A" symbol="OPAMP"/><gate name="B" symbol="OPAMP"/></gates>
<devices><device name="" package="SOT23-5"/></devices></deviceset>
<deviceset name="LM324"><gates><gate name="A" symbol="OPAMP"/><gate name="P" symbol="PWR"/></gates></deviceset>
</devicesets></library></drawing></eagle>)";

struct NameCase {
  const char *name, *wanted, *view, *resolved;  // empty: refused
};

// Digits weigh more than letters: LM358N finds LM358, but LM338 is one digit away from it and is
// refused. CAP begins two symbols and is refused, while CAPACITOR-POLARISED-BIG begins with both
// CAPACITOR and CAPACITOR-POL and gets the longer.
const NameCase kNameCases[] = {
    {"exact before another case", "R1", "sym", "R1"},
    {"other letter case", "opamp", "sym", "OPAMP"},
    {"a component with one symbol", "LM358", "sym", "OPAMP"},
    {"a component with one footprint", "LM358", "pac", "SOT23-5"},
    {"a component with two symbols", "LM324", "sym", ""},
    {"a letter more", "LM358N", "dev", "LM358"},
    {"a prefix that the library leaves out", "R-US_0805", "pac", "R0805"},
    {"a number alike is another part", "LM338", "dev", ""},
    {"another size", "R0604", "pac", ""},
    {"another pin count", "SOT23-6", "pac", ""},
    {"two that begin so", "CAP", "sym", ""},
    {"one that begins so", "CAPACITOR-POLARISED-BIG", "sym", "CAPACITOR-POL"},
    {"nothing like it", "xyz", "sym", ""},
};

}  // namespace

TEST(resolve_library_name, ForgivesSlipsButNoOtherPart) {
  const TemporaryFolder folder;
  const std::string path = path_text(folder.write("parts.lbr", kLibrary));
  for (const NameCase& c : kNameCases) {
    const ResolvedName found = resolve_library_name(c.wanted, c.view, path);
    EXPECT_EQ(found.name, c.resolved) << c.name << ": " << found.refusal;
    // The result converts to true exactly when it holds a name, so callers may test either.
    EXPECT_EQ(bool(found), !found.name.empty()) << c.name;
  }
}

TEST(resolve_library_name, TellsWhatThereIs) {
  const TemporaryFolder folder;
  const Json refusal = resolve_library_name("R'06", "pac", path_text(folder.write("parts.lbr", kLibrary))).refusal;
  EXPECT_EQ(refusal["error"], Json("No footprint named \"R'06\" in that library, so the EDIT was NOT issued."));
  EXPECT_EQ(refusal["available"], Json::array({"R0603", "R0805", "SOT23-5", "r1"}));

  // The component exists but has two symbols, so those two are offered as the closest matches
  // instead of names that are spelled alike.
  EXPECT_EQ(resolve_library_name("LM324", "sym", path_text(folder.path() / "parts.lbr")).refusal["closestMatches"],
            Json::array({"OPAMP", "PWR"}));

  std::string many;
  // 55 symbols, of which a refusal lists no more than 40.
  for (int i = 0; i < 55; ++i) many += fill("<symbol name=\"S{}\"/>", {std::to_string(i)});
  const std::string path =
      path_text(folder.write("many.lbr", "<eagle><library><symbols>" + many + "</symbols></library></eagle>"));
  EXPECT_EQ(resolve_library_name("Q", "sym", path).refusal["available"].size(), 40u);
  // This library has symbols but no packages, and 3d is no list of names in it; both give an error
  // about the library, not an empty list of names.
  for (const char* view : {"pac", "3d"})
    EXPECT_EQ(resolve_library_name("Q", view, path).refusal["errorCode"], Json("library_unreadable")) << view;
  EXPECT_EQ(resolve_library_name("Q", "sym", "/no/such.lbr").refusal["errorCode"], Json("library_unreadable"));
}

TEST(resolve_library_name, AnswersAHugeNameAtOnce) {
  const TemporaryFolder folder;
  const std::string path = path_text(folder.write("parts.lbr", kLibrary));
  // No time is measured: a comparison whose cost grows steeply with the length of the name would
  // show as a test that hardly ends.
  EXPECT_FALSE(resolve_library_name(std::string(2'000'000, 'R'), "sym", path));
}

TEST(edit_command, CanHoldNothingButTheName) {
  // The quote inside the name is doubled, so it doesn't end the quoted text. The semicolon and
  // DELETE stay part of the name and can't become a command of their own.
  EXPECT_EQ(edit_command("R1';DELETE (0 0)", "sym")["command"], Json("EDIT 'R1'';DELETE (0 0).sym'"));
}
