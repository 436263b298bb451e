/*
 * Runs one table of texts through three functions that make names: a single word, a file stem and
 * a local file name. They differ in what they keep, such as dots, spaces and letters outside
 * ASCII.
 */
#include "core/base/names.h"

#include <gtest/gtest.h>

TEST(names, BecomeNamesOfFiles) {
  struct NameCase {
    const char* text;
    const char* word;
    const char* stem;
    const char* local;
  };
  // Windows reserves names such as `COM1` and `Aux` even before an extension, hence the leading
  // underscore; `CON2` and `COM10` aren't reserved and stay. Windows also drops a final dot or
  // space, so `local_file_name` replaces them.
  const NameCase cases[] = {
      {"my parts.rev", "my_parts_rev", "my_parts.rev", "my parts.rev"},
      {"Größe", "Gr__e", "Gr__e", "Größe"},
      {"电源板 ü", "电源板_ü", "电源板_ü", "电源板 ü"},
      {"电源板 2", "____2", "____2", "电源板 2"},
      {"../a:b", "___a_b", ".._a_b", ".._a_b"},
      {"..", "__", "_..", "__"},
      {"amp. ", "amp__", "amp._", "amp__"},
      {"Aux.rev2", "Aux_rev2", "_Aux.rev2", "_Aux.rev2"},
      {"nul .txt", "nul__txt", "nul_.txt", "_nul .txt"},
      {"COM1", "COM1", "_COM1", "_COM1"},
      {"CON2", "CON2", "CON2", "CON2"},
      {"COM10", "COM10", "COM10", "COM10"},
      {"", "", "", ""},
  };
  for (const NameCase& c : cases) {
    EXPECT_EQ(file_word(c.text), c.word);
    EXPECT_EQ(safe_file_stem(c.text), c.stem);
    EXPECT_EQ(local_file_name(c.text), c.local);
  }
}
