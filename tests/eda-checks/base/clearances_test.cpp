#include "eda-checks/base/clearances.h"

#include "tests/eda-checks/input.h"

namespace eda {
namespace {

struct ClearanceCase {
  const char* name;
  const char* args;
  const char* rules;
  double wires, vias, of_classes;  // of_classes: between tracks of the nets A and B
};

const ClearanceCase kClearances[] = {
    {"no rules", "{}", "[]", 0.3, 0.3, 0.3},
    {"one for all", "{}", "[{'kind': 'clearance', 'clearanceMm': 0.15}]", 0.15, 0.15, 0.15},
    {"each pair its own", "{}",
     "{'rules': [{'kind': 'clearance', 'clearanceMm': 0.5}],"
     " 'clearances': [{'between': ['wire', 'wire'], 'mm': 0.127}, {'between': ['via', 'via'], 'mm': 0.5}]}",
     0.127, 0.5, 0.127},
    {"the caller only raises them", "{'clearance': 0.2}",
     "{'clearances': [{'between': ['wire', 'wire'], 'mm': 0.127}, {'between': ['via', 'via'], 'mm': 0.5}]}", 0.2, 0.5,
     0.2},
    {"net classes", "{}",
     "{'clearances': [{'between': ['wire', 'wire'], 'mm': 0.127}],"
     " 'classes': [{'nets': ['B'], 'apartMm': [0, 0.8]}, {'nets': ['A'], 'apartMm': [0.8, 0.1]}]}",
     0.127, 0.3, 0.8},
};

TEST(clearances, ComeFromTheRules) {
  for (const ClearanceCase& c : kClearances) {
    SCOPED_TRACE(c.name);
    Json value = json("{'board': {'tracks': [{'net': 'A'}, {'net': 'B'}]}}");
    value.set("args", json(c.args));
    value.set("rules", json(c.rules));
    const CheckInput input(value, kTestTime);
    const BoardModel& board = engine_board(input);
    const Clearances clearances(input, board, 0.3);
    EXPECT_EQ(clearances.between(CopperKind::wire, CopperKind::wire), c.wires);
    EXPECT_EQ(clearances.between(CopperKind::via, CopperKind::via), c.vias);
    EXPECT_EQ(clearances.between(CopperKind::wire, board.nets.find("A"), CopperKind::wire, board.nets.find("B")),
              c.of_classes);
    EXPECT_GE(clearances.widest(), c.of_classes);
  }
}

struct EdgeCase {
  const char* args;
  double edge;  // the rules ask for 0.5
};

const EdgeCase kEdges[] = {{"{}", 0.5}, {"{'edgeClearanceMm': 0.2}", 0.5}, {"{'edgeClearanceMm': ' 3.5'}", 3.5}};

TEST(clearances, ACallerRaisesTheDistanceToTheEdge) {
  for (const EdgeCase& c : kEdges) {
    Json value = json("{'rules': {'edgeMm': 0.5}}");
    value.set("args", json(c.args));
    EXPECT_EQ(edge_clearance(CheckInput(value, kTestTime), 0.3), c.edge) << c.args;
  }
}

}  // namespace
}  // namespace eda
