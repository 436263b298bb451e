#include "bridge/common/documents_of_files.h"

#include <gtest/gtest.h>

namespace {

struct MatchCase {
  const char *name, *document, *file;
  bool matches;
};

const MatchCase kMatchCases[] = {
    {"in another letter case", "mylib", "MyLib", true},
    {"opened from a copy without blanks", "My_Library", "My Library", true},
    {"a short name", "PROGRA~1", "Program Files", true},
    {"a short name of another file", "PROGRA~x", "Program Files", false},
    {"the name is only a part of it", "preamp", "amp", false},
    {"another one that begins alike", "amp v2", "amp", false},
    {"the other way round", "amp", "amp v2", false},
    {"no document", "", "x", false},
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

TEST(is_named_after, TakesNoOtherNameForIt) {
  for (const MatchCase& c : kMatchCases)
    EXPECT_EQ(is_named_after(Json::object({{"name", c.document}}), c.file), c.matches) << c.name;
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
