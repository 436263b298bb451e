#include "bridge/common/arguments.h"

#include <gtest/gtest.h>

TEST(arguments, ReadPathsWithSlashes) {
  const Json args =
      *parse_json(R"({"a":"","b":"C:\\libs/my.lbr","c":7,"d":"\\\\server\\x","list":["a",1,"",null,"b"]})");
  EXPECT_EQ(arg_first_path(args, {"missing", "a", "c", "b", "d"}), "C:/libs/my.lbr");
  EXPECT_EQ(arg_first_path(args, {"a", "c"}), "");
  EXPECT_EQ(arg_path(args, "d"), "//server/x");
  EXPECT_EQ(arg_path(args, "a"), std::nullopt);
  EXPECT_EQ(arg_str(args, {"c", "a", "b"}), "");
  EXPECT_EQ(arg_str(args, "c"), std::nullopt);
  EXPECT_EQ(arg_str_list(args, "list"), (std::vector<std::string>{"a", "", "b"}));
  EXPECT_TRUE(arg_str_list(args, "b").empty());
}
