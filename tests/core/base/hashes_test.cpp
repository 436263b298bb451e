/*
 * Compares the hashes with fixed results and checks base64 by round trip, padding and refusal.
 */
#include "core/base/hashes.h"

#include <gtest/gtest.h>

TEST(hashes, MatchKnownValues) {
  EXPECT_EQ(siphash13("a\xFF"), 8186225505942432243u);
  EXPECT_EQ(siphash13("0123456789abcdef\xFF"), 4385730782170763467u);
  EXPECT_EQ(sha256_hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  // Lengths 0 to 4 cover the three cases of padding; the last text isn't valid UTF-8.
  for (const char* text : {"", "a", "ab", "abc", "\xFF\xFE\xFD\xFC"})
    EXPECT_EQ(base64_decode(base64_encode(text)), text);
  EXPECT_EQ(base64_encode("ab"), "YWI=");
  EXPECT_FALSE(base64_decode("a*=="));
  EXPECT_EQ(random_hex_id().size(), 32u);
}
