#include "eda-checks/base/check_input.h"

#include "eda-checks/base/records.h"
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

constexpr std::size_t kNone = 99;

struct ListCase {
  const char* name;
  const char* input;
  std::size_t rules, pours, sheet_parts;  // kNone: absent
};

const ListCase kLists[] = {
    {"missing", "{}", 0, 0, kNone},
    {"bare lists", "{'rules': [1, 2], 'pours': [1], 'sheetParts': []}", 2, 1, 0},
    {"under their member", "{'rules': {'rules': [1, 2]}, 'pours': {'zones': [1]}, 'sheetParts': {'components': [1]}}",
     2, 1, 1},
    {"inside the reply that carried them",
     "{'rules': {'success': true, 'data': {'rules': [1]}}, 'pours': {'data': {'zones': [1, 2]}},"
     " 'sheetParts': {'data': {'components': [1, 2, 3]}}}",
     1, 2, 3},
    {"no lists at all", "{'rules': {'rules': 'x'}, 'pours': 7, 'sheetParts': {'components': {}}}", 0, 0, kNone},
};

TEST(companions, AreFoundHoweverTheyArePassed) {
  for (const ListCase& c : kLists) {
    SCOPED_TRACE(c.name);
    const Json value = json(c.input);
    const CheckInput input(value, kTestTime);
    EXPECT_EQ(engine_rules(input).size(), c.rules);
    EXPECT_EQ(engine_pours(input).size(), c.pours);
    const Json::Array* parts = engine_sheet_parts(input);
    EXPECT_EQ(parts ? parts->size() : kNone, c.sheet_parts);
  }
}

Json answer_without_board(const CheckInput& input) {
  EXPECT_EQ(find_board(input), nullptr);
  try {
    engine_board(input);
  } catch (const CheckEnd& end) {
    return end.answer;
  }
  return "it goes on";
}

TEST(engine_board, HandsAFailedReadOn) {
  const Json failed = json("{'board': {'success': false, 'errorCode': 'no_document', 'error': 'x'}}");
  const CheckInput input(failed, kTestTime);
  EXPECT_EQ(answer_without_board(input), failed["board"]);
}

TEST(engine_board, AsksForAMissingBoard) {
  for (const char* text : {"{}", "{'board': null}"}) {
    const Json value = json(text);
    const CheckInput input(value, kTestTime);
    EXPECT_EQ(json_text(answer_without_board(input)),
              R"({"success":false,"errorCode":"bad_args","error":"the input has no board: )"
              R"(pass the board model (routing_state) as board"})");
  }
}

TEST(engine_board, IsReadOnceForAllArguments) {
  const Json value = json("{'board': {'success': true, 'data': {'pads': [{}]}}, 'args': {'a': 1}}");
  const CheckInput input(value, kTestTime);
  const Json args = json("{'a': 2}");
  const CheckInput other = input.with_args(args);
  EXPECT_EQ(input.args()["a"], Json(1));
  EXPECT_EQ(other.args()["a"], Json(2));
  EXPECT_EQ(&engine_board(input), &engine_board(other));
  EXPECT_EQ(engine_board(input).pads.size(), 1u);
}

TEST(records, ReadLeniently) {
  const Ring points = json_point_list(json("[[1, 2], [3], 'x']"));
  ASSERT_EQ(points.size(), 3u);
  EXPECT_EQ(points[1].x, 3);
  EXPECT_EQ(points[1].y, 0);
  EXPECT_EQ(points[2].x, 0);
  EXPECT_EQ(silk_box(json("[3, 4, 1, 2]"))->x0, 1);
  EXPECT_FALSE(silk_box(json("[3, 4, 1]")));
}

}  // namespace
}  // namespace eda
