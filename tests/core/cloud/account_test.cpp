// The promises of the cloud's client: the token stays private, the user is never charged.

#include "core/cloud/account.h"

#include <gtest/gtest.h>

#include "core/cloud/client.h"
#include "core/cloud/tokens.h"
#include "core/context.h"
#include "tests/support/temporary_folder.h"

namespace fs = std::filesystem;

// A sign-in is stored unconditionally. A renewal passes the refresh token it began with, and is
// stored only while that is still the current one.
TEST(aps_store_tokens, KeepsANewerSignInInPlace) {
  const TemporaryFolder folder;
  const Json tokens = Json::object({{"access_token", "a"}, {"refresh_token", "r2"}, {"expires_in", 3599}});
  EXPECT_EQ(aps_store_tokens(folder.path(), tokens), "");
  const Json stored = aps_read_json(folder.path(), "tokens.json");
  // The token counts as expired 60 seconds early: 3599 - 60 = 3539. The second of expires_at
  // itself is no longer live.
  EXPECT_EQ(stored["expires_at"].as_int(), stored["obtained_at"].as_int() + 3539);
  EXPECT_TRUE(aps_token_is_live(stored, stored["expires_at"].as_int() - 1));
  EXPECT_FALSE(aps_token_is_live(stored, stored["expires_at"].as_int()));

  // A renewal that began before the user signed in anew.
  EXPECT_EQ(aps_store_tokens(folder.path(), Json::object({{"access_token", "old"}}), "r1"), "");
  // The renewal began with "r1" but "r2" is stored, so its token is dropped, and that is not
  // reported as an error.
  EXPECT_EQ(aps_read_json(folder.path(), "tokens.json")["access_token"], Json("a"));
}

TEST(aps_path_of, KnowsOnlyAutodesksOwnAddresses) {
  const auto program = std::make_shared<Program>();
  program->addresses.cloud.services = "https://cloud.example";
  const HandlerContext context(program);
  EXPECT_EQ(aps_path_of(context, "/data/v1/x?page=2"), "/data/v1/x");
  EXPECT_EQ(aps_path_of(context, "https://cloud.example/data/v1/x?page=2"), "/data/v1/x");
  // The second and fourth begin with the very text of the configured address, so comparing
  // prefixes would let them through.
  for (const char* target : {"https://elsewhere.example/data/v1/x", "https://cloud.example.org/data/v1/x",
                             "http://cloud.example/data/v1/x", "https://cloud.example@elsewhere.org/data/v1/x"})
    EXPECT_EQ(aps_path_of(context, target), "") << target;
}

TEST(aps_ids, BecomePartsOfPathsAndNothingElse) {
  EXPECT_EQ(aps_id("urn:adsk.wipprod:fs.folder:co.Ab-1_2"), "urn:adsk.wipprod:fs.folder:co.Ab-1_2");
  // A slash, question mark or hash left as it is would end the path's part early.
  EXPECT_EQ(aps_id("a/../b?c#d e"), "a%2F..%2Fb%3Fc%23d%20e");
  const StorageId stored = aps_split_storage_id("urn:adsk.objects:os.object:B/D/F");
  EXPECT_EQ(stored.bucket, "B");
  EXPECT_EQ(stored.object, "D/F");
  // Without a slash the whole id is the bucket.
  EXPECT_EQ(aps_split_storage_id("bare").bucket, "bare");
}
