/*
 * Builds boards from a small library and a list of placed parts, then compares the resulting XML
 * and the report word for word. A build either starts a new board or adds to the one given as
 * text. What can't be done for a single pin is reported and the build goes on, while a wrong part
 * or a document without a board stops it with an exception. Names are compared without regard to
 * case, and the spelling already in use wins.
 */
#include "designs/board_builder.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "designs/board_outline.h"
#include "designs/board_xml.h"
#include "lbr/xml.h"
#include "tests/lbr/refusal.h"

using namespace designs;
using namespace lbr;

namespace {

// Of the three 3D packages only the last has both an address and a link to DOT. The first has no
// address and the second lists no footprint, so neither may be chosen for DOT.
const LbrElement kLibrary = lbr_parse(
    "<eagle><library><packages>"
    "<package name='R0603'><smd name='1' x='-1' y='0' dx='1' dy='1' layer='1'/>"
    "<smd name='2' x='1' y='0' dx='1' dy='1' layer='1'/></package>"
    "<package name='DOT'><smd name='1' x='0' y='0' dx='1' dy='1' layer='1'/><polygon layer='21'><vertex x='0' y='0'/>"
    "</polygon></package></packages>"
    "<packages3d><package3d name='old' wip_urn=''><packageinstances><packageinstance name='DOT' /></packageinstances>"
    "</package3d><package3d name='ball' wip_urn='' urn='urn:x'><packageinstances/></package3d>"
    "<package3d name='ball' urn='urn:ball'><packageinstances><packageinstance name='DOT' /></packageinstances>"
    "</package3d></packages3d></library></eagle>");

/// A board of 10 by 10 mm with R1 in the middle, pad 1 on GND.
constexpr std::string_view kBoard =
    "<eagle><drawing><board><plain><wire x1='0' y1='0' x2='10' y2='0' width='0.3' layer='20'/>"
    "<wire x1='10' y1='0' x2='10' y2='10' layer='20'/><wire x1='10' y1='10' x2='0' y2='10' layer='20'/>"
    "<wire x1='0' y1='10' x2='0' y2='0' layer='20'/></plain><libraries><library name='Parts'><packages>"
    "<package name='r0603'><smd name='1' x='-1' y='0' dx='1' dy='1' layer='1'/>"
    "<smd name='2' x='1' y='0' dx='1' dy='1' layer='1'/></package></packages></library></libraries>"
    "<elements><element name='R1' library='Parts' package='r0603' x='5' y='5' rot='R90'/></elements>"
    "<signals><signal name='GND'><contactref element='R1' pad='1'/></signal></signals></board></drawing></eagle>";

// The result of one build, with the parts and the signals also as text, so that a test can compare
// them in full.
struct Built {
  BoardBuildReport report;
  std::string elements;
  std::string signals;
  LbrElement board;
};

// Without `on` the build starts from no board and has to fill `board` itself, which is why it can
// be read afterwards in either case. The texts are written before the board is moved away.
Built build(const BoardBuildInput& input, std::string_view on = {}) {
  std::optional<LbrElement> board;
  if (!on.empty()) board = lbr_parse(on);
  Built built{board_document_build(board, input), {}, {}, {}};
  lbr_write_element(*lbr_find_deep(*board, "elements"), built.elements, true);
  lbr_write_element(*lbr_find_deep(*board, "signals"), built.signals, true);
  built.board = std::move(*board);
  return built;
}

// The outline of 9 by 9 mm serves new boards only; a board that exists keeps its own. Nets and
// stubs start empty and are set by the test that needs them.
BoardBuildInput input(std::vector<PlacedPart> parts) {
  return {kLibrary, "parts", std::move(parts), {}, {}, "(1*16)", outline_wires(*parse_json(R"({"rect":[0,0,9,9]})"))};
}

}  // namespace

TEST(board_document_build, StartsANewBoard) {
  // A turn of 360 is the same as none and writes no `rot`, while -90 becomes R270.
  BoardBuildInput wanted = input({{"D1", "dot", "a\"b", {2, 3}, 360}, {"R1", "r0603", "10k", {5, 5}, -90}});
  // R1.1 is asked for by GND first, so VCC gets a conflict. The other pins of VCC don't exist,
  // which leaves that net without a contact, and no signal is written for it.
  wanted.assigns = {
      {"GND", {{"r1", "1"}, {"D1", "1"}}}, {"VCC", {{"R1", "1"}, {"R1", "9"}, {"X1", "1"}}}, {"", {{"R1", "2"}}}};
  // A stub ends at the part's position plus the offset, which isn't turned with the part. Pad 2 of
  // R1 lies at 1,0 and the turn by 270 puts it at 5,4, so the offset 1,0 gives a wire from 5,4 to
  // 6,5. D1.1 is on GND, so its stub joins that signal. R1.2 has no net, so both its stubs share a
  // new signal `STUB_R1_2`.
  wanted.stubs = {{"D1", "1", {0, -1}}, {"R1", "2", {1, 0}}, {"R1", "2", {0, 4}}, {"R1", "3", {0, 0}}};
  const Built built = build(wanted);
  EXPECT_EQ(
      built.elements,
      R"(<elements><element name="D1" library="parts" package="DOT" value="a&quot;b" x="2" y="3" package3d_urn="urn:ball" />)"
      R"(<element name="R1" library="parts" package="R0603" value="10k" x="5" y="5" rot="R270" /></elements>)");
  EXPECT_EQ(built.signals,
            R"(<signals><signal name="GND"><contactref element="R1" pad="1" /><contactref element="D1" pad="1" />)"
            R"(<wire x1="2" y1="3" x2="2" y2="2" width="0.2" layer="1" /></signal>)"
            R"(<signal name="STUB_R1_2"><contactref element="R1" pad="2" />)"
            R"(<wire x1="5" y1="4" x2="6" y2="5" width="0.2" layer="1" />)"
            R"(<wire x1="5" y1="4" x2="5" y2="9" width="0.2" layer="1" /></signal></signals>)");
  EXPECT_EQ(json_text(built.report.conflicts), R"([{"pin":"R1.1","want":"VCC","already":"GND"}])");
  EXPECT_EQ(json_text(built.report.unknown_pins),
            R"([{"pin":"R1.2","net":"","why":"the net has no name"},)"
            R"({"pin":"R1.9","net":"VCC","why":"the footprint has no pad of that name"},)"
            R"({"pin":"X1.1","net":"VCC","why":"no such part on the board"},)"
            R"({"pin":"R1.3","why":"stub: the footprint has no pad of that name"}])");
  EXPECT_EQ(json_text(built.report.packages_added), R"(["DOT","R0603"])");
  // Only the 3D package in use is copied to the board, not the library's whole list.
  EXPECT_EQ(lbr_find_all_deep(built.board, "package3d").size(), 1u);
}

// The board has the footprint as `r0603` in `Parts`, so the new part refers to those names and
// nothing is copied. Spelling alone doesn't count as a difference.
TEST(board_document_build, AddsToABoardUnderItsOwnNames) {
  const Built built = build(input({{"R2", "R0603", "", {14, 5}, 0}}), kBoard);
  EXPECT_TRUE(contains(built.elements, R"(name="R2" library="Parts" package="r0603")")) << built.elements;
  EXPECT_TRUE(built.report.packages_added.empty());
  EXPECT_TRUE(built.report.packages_differ.empty());
  // The pads of R2 reach 1.5 mm from its middle, to 14 + 1.5 = 15.5. With 2 mm of margin the right
  // edge moves to 17.5. The other edges already leave enough room and stay.
  EXPECT_EQ(json_text(built.report.outline_grown), R"({"fromMm":[0.0,0.0,10.0,10.0],"toMm":[0.0,0.0,17.5,10.0]})");
  std::string plain;
  lbr_write_element(*lbr_find_deep(built.board, "plain"), plain, true);
  // The edge is stretched in place: its end moves from 10 to 17.5 and its width stays.
  EXPECT_TRUE(plain.starts_with(R"(<plain><wire x1="0" y1="0" x2="17.5" y2="0" width="0.3" layer="20" />)")) << plain;
}

// A footprint on the board isn't replaced when the library's differs, only named in the report.
// Both a narrower pad and a moved polygon corner count as differences.
TEST(board_document_build, SaysWhatDiffersFromTheLibrary) {
  const std::string older = replace_all(kBoard, "dx='1' dy='1'", "dx='0.9' dy='1'");
  EXPECT_EQ(json_text(build(input({{"R2", "R0603", "", {5, 5}, 0}}), older).report.packages_differ), R"(["R0603"])");
  const std::string other_polygon = replace_all(
      kBoard, "</packages>",
      "<package name='DOT'><smd name='1' x='0' y='0' dx='1' dy='1' layer='1'/><polygon layer='21'><vertex x='1' y='0'/>"
      "</polygon></package></packages>");
  EXPECT_EQ(json_text(build(input({{"D1", "DOT", "", {5, 5}, 0}}), other_polygon).report.packages_differ),
            R"(["DOT"])");
  // Only the right edge starts at 10,0, so it alone becomes curved. Such an outline isn't
  // stretched. R2 at 14,5 is reported as outside instead, while R3 at 5,5 is inside and goes
  // unmentioned.
  const std::string round_corner = replace_all(kBoard, "x1='10' y1='0'", "curve='45' x1='10' y1='0'");
  const Built built = build(input({{"R2", "R0603", "", {14, 5}, 0}, {"R3", "DOT", "", {5, 5}, 0}}), round_corner);
  EXPECT_EQ(json_text(built.report.outside_outline), R"(["R2"])");
  EXPECT_TRUE(built.report.outline_grown.is_null());
}

// Libraries may share a name, so the new part also carries the address of the one it belongs to.
TEST(board_document_build, NamesTheAddressOfALibraryFromTheCloud) {
  const std::string board = replace_all(kBoard, "<library name='Parts'", "<library name='Parts' urn='urn:lib:7'");
  const std::string elements = build(input({{"R2", "R0603", "", {5, 5}, 0}}), board).elements;
  EXPECT_TRUE(contains(elements, R"(library_urn="urn:lib:7")")) << elements;
}

TEST(board_document_build, RefusesWhatIsNoBoard) {
  // Gives the text of the exception that the build ends with.
  const auto refused = [](std::vector<PlacedPart> parts, std::string_view on) {
    return refusal([&] { build(input(std::move(parts)), on); });
  };
  EXPECT_EQ(refused({{"r1", "DOT", "", {}, 0}}, kBoard), "r1 is already on the board");
  // Parts of the same request are checked against each other too, and the message uses the
  // spelling of the later one.
  EXPECT_EQ(refused({{"D1", "DOT", "", {}, 0}, {"d1", "DOT", "", {}, 0}}, {}), "d1 is already on the board");
  EXPECT_EQ(refused({{"D1", "dip8", "", {}, 0}}, {}), "footprint dip8 is not in the library");
  EXPECT_EQ(refused({}, "<eagle/>"), "not a board: no <board>");
}
