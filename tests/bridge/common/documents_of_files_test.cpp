#include "bridge/common/documents_of_files.h"

#include <gtest/gtest.h>

namespace {

struct MatchCase {
  const char *name, *document, *library;
  bool matches;
};

const MatchCase kMatchCases[] = {
    {"changes are marked", "mylib*", "MyLib", true},
    {"a version from the cloud", "MyLib v3", "mylib", true},
    {"a second copy", "mylib (1)", "MyLib", true},
    {"all marks at once", "mylib v12* (2) ", "MyLib", true},
    {"opened from a copy without blanks", "My_Library", "My Library", true},
    {"a short name", "PROGRA~1", "Program Files", true},
    {"a short name of another file", "PROGRA~x", "Program Files", false},
    {"the library's name is longer", "lib", "library", false},
    {"the name is only a part of it", "preamp", "r", false},
    {"another library that begins alike", "parts old", "parts", false},
    {"a version-like name", "partsv3", "parts", false},
    {"a file with a version in its name", "parts_v2", "parts", false},
    {"that file itself", "parts_v2*", "parts_v2", true},
    {"the other one's version from the cloud", "parts v2", "parts_v2", false},
    {"no document", "", "x", false},
    {"no library", "x", "", false},
};

struct PathCase {
  const char *path, *name;
};

const PathCase kPathCases[] = {
    {"C:\\Libs\\My.Parts.lbr", "my.parts"},
    {"C:/a/b", "c:/a/b"},
    {"D:\\Lib\\Parts.Old.LBR", "parts.old"},
    {"parts.lbr", "parts"},
};

}  // namespace

TEST(document_shows_library, KnowsALibraryByItsDocumentsName) {
  for (const MatchCase& c : kMatchCases) EXPECT_EQ(document_shows_library(c.document, c.library), c.matches) << c.name;
}

TEST(library_document_name, IsTheDocumentsName) {
  for (const PathCase& c : kPathCases) EXPECT_EQ(library_document_name(c.path), c.name);
}

TEST(is_of_another_file, TellsNamesakesApart) {
  const auto opened_from = [](const Json& file) { return Json::object({{"name", "PCB"}, {"openedFrom", file}}); };
  EXPECT_TRUE(is_of_another_file(opened_from("/theirs/PCB.brd"), "/ours/PCB.brd"));
  EXPECT_FALSE(is_of_another_file(opened_from("/ours/PCB.brd"), "/ours/./PCB.brd"));
  EXPECT_FALSE(is_of_another_file(opened_from({}), "/ours/PCB.brd")) << "Fusion doesn't tell";
}
