/*
 * Checks how a line of the focus log is written: the verb's prefix, the length of the reason and
 * the folder that is made on demand.
 */
#include "core/desktop/foreground.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/temporary_folder.h"

TEST(focus_log_append, CutsReasonsBetweenCharacters) {
  const TemporaryFolder folder;
  std::string reason;
  // Each of these characters takes two bytes in UTF-8, so 250 make 500 bytes, and the cut at 400
  // falls after the 200th.
  for (int i = 0; i < 250; ++i) reason += "\u00b5";
  focus_log_append(folder.path() / "new", "foreground", "foreground", reason);
  focus_log_append(folder.path() / "new", "fusion_open_board", "refused", "");
  const std::vector<std::string> lines = split_lines(read_file(folder.path() / "new" / "focus-events.jsonl").text);
  ASSERT_EQ(lines.size(), 2u);
  // The bare verb gains the prefix fusion_, while one that already has it stays the same.
  EXPECT_EQ((*parse_json(lines[0]))["verb"], Json("fusion_foreground"));
  EXPECT_EQ((*parse_json(lines[0]))["reason"], Json(reason.substr(0, 400)));
  EXPECT_EQ((*parse_json(lines[1]))["verb"], Json("fusion_open_board"));
}
