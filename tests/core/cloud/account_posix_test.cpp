/*
 * Storing tokens must also narrow a tokens.json that already exists, so the file starts with wider
 * permissions and has to end with the owner's alone.
 */
#include <gtest/gtest.h>

#include "core/cloud/tokens.h"
#include "tests/support/temporary_folder.h"

namespace fs = std::filesystem;

TEST(aps_store_tokens, KeepsThemToThisUser) {
  const TemporaryFolder folder;
  const fs::path file = folder.write("tokens.json", "{}");  // readable by everybody
  EXPECT_EQ(aps_store_tokens(folder.path(), Json::object({{"access_token", "a"}})), "");
  EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
}
