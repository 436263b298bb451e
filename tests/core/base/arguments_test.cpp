/*
 * Exercises the functions that read call arguments from a JSON object, all against the one
 * constant object `kArgs`. A value that doesn't suit its reader is either converted, ignored with
 * its name recorded, or refused by throwing `BadArgument`. The first test covers conversions and
 * defaults. The second runs a table whose rows pair a read with the sentence that `refusal`
 * returns and with the names that an `IgnoredArguments` object gathered during that read.
 */
#include "core/base/arguments.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

// Built before the tests run, and dereferenced unchecked, so the text must stay valid JSON. The
// raw string leaves `\\` to the JSON parser, which makes it one backslash; the path is thus
// `C:\libs/my.lbr`.
const Json kArgs = *parse_json(R"({
  "none": null, "text": "C:\\libs/my.lbr", "empty": "", "five": 5, "quoted": " 0.9 ", "comma": "0,95", "unit": "0.6mm",
  "whole": 3.0, "half": 3.5, "less": -1, "flag": "true", "list": ["a", 1], "odd": ["a", null], "at": ["1.5", 2],
  "short": [1], "rows": [{"x": 1}, {"x": "one"}], "points": [[1, 2], [3]], "side": "Top", "pad": {"widht": 1}})");

// Gives "read" when the lambda returns normally. A failed EXPECT inside the lambda doesn't throw,
// so it is reported by itself and the result is still "read". Exceptions other than `BadArgument`
// pass through to the test.
std::string refusal(const std::function<void(const Json&)>& read) {
  try {
    read(kArgs);
    return "read";
  } catch (const BadArgument& fault) {
    return fault.what();
  }
}

TEST(arguments, ReadWhatIsMeant) {
  EXPECT_EQ(number_arg(kArgs, "quoted"), 0.9);
  // A null member counts as absent, so the default applies and nothing is refused.
  EXPECT_EQ(number_arg(kArgs, "none", 7), 7);
  EXPECT_EQ(int_arg(kArgs, "whole"), 3);
  EXPECT_EQ(text_arg(kArgs, "five"), "5") << "a pad, a net or a sheet of that name";
  // The first name that holds a text wins, even an empty one: "missing" and "none" are passed
  // over, "empty" ends the search and "text" isn't reached. `path_arg` below passes over the empty
  // text as well.
  EXPECT_EQ(arg_str(kArgs, {"missing", "none", "empty", "text"}), "");
  EXPECT_EQ(arg_path(kArgs, "text"), "C:/libs/my.lbr");
  EXPECT_EQ(path_arg(kArgs, {"missing", "empty", "text"}), "C:/libs/my.lbr");
  EXPECT_EQ(texts_arg(kArgs, "list"), (std::vector<std::string>{"a", "1"}));
  EXPECT_EQ(arg_numbers(kArgs, "at", 2), (std::vector<double>{1.5, 2}));
  // Case is ignored in the comparison, and the result is the spelling from the list, not the
  // caller's "Top".
  EXPECT_EQ(word_arg(kArgs, "side", {"top", "bottom"}), "top");
  EXPECT_TRUE(flag_arg(kArgs, "flag"));
  EXPECT_TRUE(flag_arg(kArgs, "none", true));
}

struct Case {
  std::function<void(const Json&)> read;
  const char* sentence;  // of the refusal, or "read"
  // The JSON text of an empty list, so rows that ignore nothing can leave it out.
  const char* ignored = "[]";
};

// Texts such as "0,95" and "0.6mm" are refused by `number_arg`, while "Top" or a list is ignored
// in favour of the default. The `exact_` readers refuse where their lenient namesakes ignore.
// Names of nested values carry their path, as in `odd[1]` or `rows[1].x`.
const Case kCases[] = {
    {[](const Json& args) { number_arg(args, "comma"); }, R"(comma must be a number, not "0,95")"},
    {[](const Json& args) { number_arg(args, "unit"); }, R"(unit must be a number, not "0.6mm")"},
    {[](const Json& args) { int_arg(args, "unit"); }, R"(unit must be a whole number, not "0.6mm")"},
    {[](const Json& args) { EXPECT_EQ(number_arg(args, "list", 7), 7); }, "read", R"(["list"])"},
    {[](const Json& args) { EXPECT_EQ(number_arg(args, "side", 7), 7); }, "read", R"(["side"])"},
    {[](const Json& args) { exact_number(args, "side"); }, R"(side must be a number, not "Top")"},
    {[](const Json& args) { EXPECT_TRUE(flag_arg(args, "five", true)); }, "read", R"(["five"])"},
    {[](const Json& args) { EXPECT_EQ(int_arg(args, "half", 2), 2); }, "read", R"(["half"])"},
    {[](const Json& args) { EXPECT_EQ(count_arg(args, "less", 9), 9); }, "read", R"(["less"])"},
    {[](const Json& args) { EXPECT_FALSE(arg_path(args, "list")); }, "read", R"(["list"])"},
    {[](const Json& args) { EXPECT_EQ(texts_arg(args, "odd").size(), 1U); }, "read", R"(["odd[1]"])"},
    {[](const Json& args) { EXPECT_FALSE(arg_texts(args, "text")); }, "read", R"(["text"])"},
    {[](const Json& args) { rows_arg(args, "text"); }, R"(text must be a list, not "C:\\libs/my.lbr")"},
    {[](const Json& args) { arg_numbers(args, "short", 2); }, "short must be a list of 2 numbers, not [1]"},
    {[](const Json& args) { number_rows_arg(args, "points", 2); }, "points[1] must be a list of 2 numbers, not [3]"},
    {[](const Json& args) {
       EXPECT_EQ(word_arg(args, "five", {"top", "bottom"}, "top"), "top");
     },
     "read", R"(["five"])"},
    {[](const Json& args) {
       exact_word(args, "five", {"top", "bottom"});
     },
     "five must be one of top, bottom, not 5"},
    {[](const Json& args) { for_each_row(args, "rows", [](const Json& row) { exact_number(row, "x"); }); },
     R"(rows[1].x must be a number, not "one")"},
    {[](const Json& args) { for_each_row(args, "rows", [](const Json& row) { number_arg(row, "x"); }); }, "read",
     R"(["rows[1].x"])"},
    {[](const Json& args) { for_each_row(args, "rows", [](const Json& row) {
                              // The member `x` resembles neither allowed name, so it is ignored in
                              // each row; `widht` in the next case is close to `width` and is
                              // refused with a suggestion.
                              check_members(row, {"at", "to"});
                            }); },
     "read", R"(["rows[0].x","rows[1].x"])"},
    {[](const Json& args) {
       check_members(args["pad"], {"width", "at"});
     },
     "widht isn't known here. Did you mean width?"},
    {[](const Json& args) {
       EXPECT_TRUE(text_arg(args, "list").empty());
       check_default_target("symbolName");
     },
     "read", R"(["list"])"},
    {[](const Json& args) {
       ignore_argument("description", args["side"]);
       check_default_target("symbolName");
     },
     "read", R"(["description"])"},
    {[](const Json& args) {
       // The entry that `list_arg` leaves for `side` makes the check after it refuse, whereas the
       // entries in the two cases above let it pass. The order matters, as the check looks at what
       // was recorded before it. The name stays recorded despite the refusal.
       list_arg(args, "side");
       check_default_target("symbolName");
     },
     "symbolName is required here, since side isn't known and may have named it", R"(["side"])"},
};

TEST(arguments, IgnoreOrRefuseWhatCantBeReadByItsName) {
  for (const Case& c : kCases) {
    // Must exist before the read, which reports to it without being handed it. A new one for each
    // row keeps the names of earlier rows out.
    const IgnoredArguments ignored;
    EXPECT_EQ(refusal(c.read), c.sentence);
    EXPECT_EQ(json_text(ignored.names()), c.ignored) << c.sentence;
  }
}

}  // namespace
