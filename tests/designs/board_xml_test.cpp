/*
 * Checks the helpers that read and move parts of a board's XML: the angle of a part, the space its
 * footprint takes, the footprint that belongs to it, and the shift of a whole tree. Each test
 * parses a small snippet and compares numbers or text.
 */
#include "designs/board_xml.h"

#include <gtest/gtest.h>

#include "lbr/xml.h"

using namespace designs;
using namespace lbr;

namespace {

// Writes the box as its lower left corner followed by its upper right one.
std::string box_text(const LbrBox& box) {
  return num_text(box.low().x) + " " + num_text(box.low().y) + " " + num_text(box.high().x) + " " +
         num_text(box.high().y);
}

}  // namespace

TEST(element_rotation, ReadsTurnedAndMirroredParts) {
  // The angle is the number after the R, whatever letters stand before it. Without an R the answer
  // is 0, even for a bare "90".
  const std::pair<const char*, double> cases[] = {{"R90", 90}, {"MR270", 270}, {"SMR22.5", 22.5}, {"90", 0}, {"M", 0}};
  for (const auto& [text, angle] : cases) EXPECT_EQ(element_rotation({{"rot", text}}), angle) << text;
  EXPECT_EQ(element_rotation({}), 0);
}

TEST(package_extents, CoverPadsAndDrawing) {
  struct Case {
    const char* drawing;
    const char* box;
    const char* rough_box;
  };
  // The second box is the rougher one. It takes half the longer side of a pad in both directions,
  // so a turn makes no difference, and adds the full line width where the first adds half: a wire
  // of 0.2 ends at 3.2 instead of 3.1. A pad without a diameter reaches 0.8 or 0.5 for a drill of
  // 1. Text counts for neither, and where nothing counts a default square is returned, of 1 mm or
  // 6 mm.
  const Case cases[] = {
      {"<smd x='1' y='0' dx='2' dy='1'/>", "0 -0.5 2 0.5", "0 -1 2 1"},
      {"<smd x='1' y='0' dx='2' dy='1' rot='R270'/>", "0.5 -1 1.5 1", "0 -1 2 1"},
      {"<pad x='0' y='0' drill='1'/>", "-0.8 -0.8 0.8 0.8", "-0.5 -0.5 0.5 0.5"},
      {"<pad x='0' y='0' drill='1' diameter='2'/>", "-1 -1 1 1", "-1 -1 1 1"},
      {"<wire x1='0' y1='0' x2='3' y2='0' width='0.2'/>", "-0.1 -0.1 3.1 0.1", "-0.2 -0.2 3.2 0.2"},
      {"<circle x='0' y='0' radius='1' width='0.2'/>", "-1.1 -1.1 1.1 1.1", "-1.2 -1.2 1.2 1.2"},
      {"<rectangle x1='2' y1='1' x2='0' y2='0'/>", "0 0 2 1", "0 0 2 1"},
      {"<polygon><vertex x='0' y='0'/><vertex x='2' y='1'/></polygon>", "-0.5 -0.5 0.5 0.5", "0 0 2 1"},
      {"<text x='9' y='9'>&gt;NAME</text>", "-0.5 -0.5 0.5 0.5", "-3 -3 3 3"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.drawing);
    const LbrElement package = lbr_parse(std::string("<package>") + c.drawing + "</package>");
    EXPECT_EQ(box_text(package_extents(package)), c.box);
    EXPECT_EQ(box_text(footprint_extents(package)), c.rough_box);
  }
  const LbrElement package = lbr_parse("<package><rectangle x1='0' y1='0' x2='2' y2='1'/></package>");
  // A quarter turn takes x,y to -y,x, so 0 to 2 by 0 to 1 becomes -1 to 0 by 0 to 2.
  EXPECT_EQ(box_text(rotated_package_extents(package, 90)), "-1 0 0 2");
}

TEST(package_of_part, IsOfTheLibraryWithThePartsAddress) {
  const LbrElement board = lbr_parse(
      "<board><libraries><library name='ic' urn='urn:1'><packages><package name='A' x='1'/></packages></library>"
      "<library name='ic' urn='urn:2'><packages><package name='A' x='2'/></packages></library></libraries></board>");
  // The `x` of each package tells which library it came from, and 0 stands for no package found.
  const auto found = [&](const char* urn, const char* package) {
    const LbrElement part =
        lbr_element_with_attrs("element", {{"library", "IC"}, {"library_urn", urn}, {"package", package}});
    const LbrElement* own = package_of_part(board, part);
    return own ? lbr_attr_f64(own->attributes, "x") : 0;
  };
  EXPECT_EQ(found("urn:2", "A"), 2);
  EXPECT_EQ(found("urn:1", "a"), 1);
  // Without an address the first library of that name is taken.
  EXPECT_EQ(found("", "A"), 1);
  EXPECT_EQ(found("urn:2", "B"), 0);
}

// Only coordinates move, so width and drill stay. The sum 10.12345 isn't rounded, and a coordinate
// that is no number, such as "far", is left as it is.
TEST(shift_element_tree, MovesWhatIsBelowToo) {
  LbrElement signal = lbr_parse(
      "<signal name='x'><wire x1='1' y1='2' x2='3' y2='4' width='0.1'/><via x='0.12345' y='far' drill='1'/></signal>");
  shift_element_tree(signal, 10, -2);
  std::string text;
  lbr_write_element(signal, text, true);
  EXPECT_EQ(text, R"(<signal name="x"><wire x1="11" y1="0" x2="13" y2="2" width="0.1" />)"
                  R"(<via x="10.12345" y="far" drill="1" /></signal>)");
}
