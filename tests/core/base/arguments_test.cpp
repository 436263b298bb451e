#include "core/base/arguments.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

const Json kArgs = *parse_json(R"({
  "none": null, "text": "C:\\libs/my.lbr", "empty": "", "five": 5, "quoted": " 0.9 ", "comma": "0,95", "unit": "0.6mm",
  "whole": 3.0, "half": 3.5, "less": -1, "flag": "true", "list": ["a", 1], "odd": ["a", null], "at": ["1.5", 2],
  "short": [1], "rows": [{"x": 1}, {"x": "one"}], "points": [[1, 2], [3]], "side": "Top"})");

std::string refusal(const std::function<void(const Json&)>& read) {
  try {
    read(kArgs);
    return "read";
  } catch (const BadArgument& fault) {
    return fault.what();
  }
}

}  // namespace

TEST(arguments, ReadWhatIsMeant) {
  EXPECT_EQ(number_arg(kArgs, "quoted"), 0.9);
  EXPECT_EQ(number_arg(kArgs, "none", 7), 7);
  EXPECT_EQ(int_arg(kArgs, "whole"), 3);
  EXPECT_EQ(text_arg(kArgs, "five"), "5") << "a pad, a net or a sheet of that name";
  EXPECT_EQ(arg_str(kArgs, {"missing", "none", "empty", "text"}), "");
  EXPECT_EQ(arg_path(kArgs, "text"), "C:/libs/my.lbr");
  EXPECT_EQ(path_arg(kArgs, {"missing", "empty", "text"}), "C:/libs/my.lbr");
  EXPECT_EQ(texts_arg(kArgs, "list"), (std::vector<std::string>{"a", "1"}));
  EXPECT_EQ(arg_numbers(kArgs, "at", 2), (std::vector<double>{1.5, 2}));
  EXPECT_EQ(word_arg(kArgs, "side", {"top", "bottom"}), "top");
  EXPECT_TRUE(flag_arg(kArgs, "flag"));
  EXPECT_TRUE(flag_arg(kArgs, "none", true));
}

struct RefusalCase {
  std::function<void(const Json&)> read;
  const char* sentence;
};

const RefusalCase kRefusals[] = {
    {[](const Json& args) { number_arg(args, "comma"); }, R"(comma must be a number, not "0,95")"},
    {[](const Json& args) { number_arg(args, "unit"); }, R"(unit must be a number, not "0.6mm")"},
    {[](const Json& args) { number_arg(args, "list"); }, R"(list must be a number, not ["a",1])"},
    {[](const Json& args) { flag_arg(args, "five"); }, "five must be true or false, not 5"},
    {[](const Json& args) { int_arg(args, "half"); }, "half must be a whole number, not 3.5"},
    {[](const Json& args) { count_arg(args, "less", 9); }, "less must be a whole number of 0 or more, not -1"},
    {[](const Json& args) { arg_path(args, "list"); }, R"(list must be a text, not ["a",1])"},
    {[](const Json& args) { texts_arg(args, "odd"); }, "odd[1] must be a text, not null"},
    {[](const Json& args) { list_arg(args, "text"); }, R"(text must be a list, not "C:\\libs/my.lbr")"},
    {[](const Json& args) { arg_numbers(args, "short", 2); }, "short must be a list of 2 numbers, not [1]"},
    {[](const Json& args) { number_rows_arg(args, "points", 2); }, "points[1] must be a list of 2 numbers, not [3]"},
    {[](const Json& args) {
       word_arg(args, "text", {"top", "bottom"});
     },
     R"(text must be one of top, bottom, not "C:\\libs/my.lbr")"},
    {[](const Json& args) { for_each_row(args, "rows", [](const Json& row) { number_arg(row, "x"); }); },
     R"(rows[1].x must be a number, not "one")"},
    {[](const Json& args) { for_each_row(args, "rows", [](const Json& row) {
                              check_members(row, {"at", "to"});
                            }); },
     "rows[0].x isn't known here: it takes at, to"},
};

TEST(arguments, RefuseWhatCantBeReadByItsName) {
  for (const RefusalCase& c : kRefusals) EXPECT_EQ(refusal(c.read), c.sentence);
}
