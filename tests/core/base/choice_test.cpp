#include "core/base/choice.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

const std::vector<std::string> kPads = {"1", "1@1", "2"};

/// The pad that the caller means, of the first `count` that fit; what was refused otherwise.
Json choose(std::size_t count) {
  const auto told = [](const std::string& pad) { return Json::object({{"pad", pad}}); };
  try {
    const std::string* pad = the_one("pad", "1", kPads | std::views::take(count), told, "Pass `pad`.");
    return pad ? Json(*pad) : Json();
  } catch (const Ambiguous& several) {
    return several.answer();
  }
}

}  // namespace

TEST(the_one, IsWhatFitsAlone) {
  EXPECT_EQ(choose(0), Json());
  EXPECT_EQ(choose(1), Json("1"));
  EXPECT_EQ(json_text(choose(2)),
            R"({"success":false,"errorCode":"ambiguous_pad","error":"'1' fits 2 pads.","_hint":"Pass `pad`.",)"
            R"("candidates":[{"pad":"1"},{"pad":"1@1"}]})");
}
