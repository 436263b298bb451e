/*
 * Swaps the footprint of one part on small boards and checks both results of swap_footprint: the
 * board, which it changes in place, and the report of what it did. Most tests go through swap(),
 * which parses a fresh library and board per call, so no test sees the changes of another. Nets
 * for the new pads come either from the assigns of the request or, without them, from the pins in
 * the library's components. The last tests cover the choice of the part, the refusals and what has
 * to vanish from the element.
 */
#include "designs/footprint_swap.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/xml.h"
#include "tests/lbr/refusal.h"

using namespace lbr;

namespace {

// Pads 1@1 and 1@2 of SOT23 answer to the one pad name 1. BARE is listed under two 3D packages,
// and the first of them has an empty urn; SOT23 is listed only under the second, once more in
// lower case.
constexpr std::string_view kLibrary =
    "<eagle><drawing><library><packages><package name='SOT23'><smd name='1@1'/><smd name='1@2'/><smd name='2'/>"
    "</package><package name='BARE'><smd name='2'/></package></packages><packages3d><package3d name='old' urn=''>"
    "<packageinstances><packageinstance name='BARE'/></packageinstances></package3d>"
    "<package3d name='new' urn='urn:a' wip_urn='urn:b'><packageinstances><packageinstance name='sot23'/>"
    "<packageinstance name='SOT23'/><packageinstance name='BARE'/></packageinstances></package3d></packages3d>"
    "</library></drawing></eagle>";

/// R1 comes from a library of the cloud, and R2 has a footprint that the library has too.
constexpr std::string_view kBoard =
    "<eagle><drawing><board><libraries><library name='Parts'><packages>"
    "<package name='bare'><smd name='1'/><smd name='2'/></package></packages></library></libraries>"
    "<elements><element name='R1' library='cloud' library_urn='urn:c' package='0603' package3d_urn='urn:d' x='5' y='6' "
    "rot='MR90'/>"
    "<element name='R2' library='Parts' package='bare' x='0' y='0'/></elements>"
    "<signals><signal name='GND'><contactref element='r1' pad='1'/><wire x1='0' y1='0' x2='5' y2='6' width='0.2' "
    "layer='1'/></signal>"
    "<signal name='IN'><contactref element='R2' pad='1'/></signal></signals></board></drawing></eagle>";

// Keeps the changed board beside its report, so that a test can look at both after the swap.
struct Swapped {
  LbrElement board;
  designs::FootprintSwapReport report;

  // Writes the element found for the tag as text. The result of the search is dereferenced
  // unchecked, so the tag has to exist on the board.
  std::string section(std::string_view tag) const {
    std::string text;
    lbr_write_element(*lbr_find_deep(board, tag), text, true);
    return text;
  }
};

// An empty designator leaves the choice of the part to swap_footprint. The library is named
// "parts" here and "Parts" on the board, so each call also relies on names matching without regard
// to case.
Swapped swap(std::string_view footprint, std::optional<std::string> designator,
             std::vector<std::pair<std::string, std::string>> assigns = {}) {
  const LbrElement library = lbr_parse(kLibrary);
  LbrElement board = lbr_parse(kBoard);
  auto report = designs::swap_footprint(board, {.library = library,
                                                .library_name = "parts",
                                                .footprint = std::string(footprint),
                                                .designator = std::move(designator),
                                                .assigns = std::move(assigns)});
  // The swap has to be finished before this move, since it works on the board in place; both moves
  // only hand over the results.
  return {std::move(board), std::move(report)};
}

}  // namespace

TEST(swap_footprint, KeepsThePartsPlaceAndTheCopper) {
  // Pad 1 wires 1@1 and 1@2 to VDD, a signal that the board doesn't have yet, and pad 2 goes to
  // GND: three pads. Pad 9 doesn't exist. The second wish for pad 2 conflicts with GND, which came
  // first, and the one with an empty net is listed with the unknown pads.
  const Swapped done = swap("sot23", "r1", {{"1", "VDD"}, {"9", "IN"}, {"2", "GND"}, {"2", "IN"}, {"2", ""}});
  EXPECT_EQ(
      done.section("elements"),
      R"(<elements><element name="R1" library="Parts" package="SOT23" x="5" y="6" rot="MR90" package3d_urn="urn:b" />)"
      R"(<element name="R2" library="Parts" package="bare" x="0" y="0" /></elements>)");
  // The old contact on pad 1, written as r1, is gone from GND, while the wire stays as it was. The
  // new contact is added behind it.
  EXPECT_EQ(
      done.section("signals"),
      R"(<signals><signal name="GND"><wire x1="0" y1="0" x2="5" y2="6" width="0.2" layer="1" />)"
      R"(<contactref element="R1" pad="2" /></signal><signal name="IN"><contactref element="R2" pad="1" /></signal>)"
      R"(<signal name="VDD"><contactref element="R1" pad="1@1" /><contactref element="R1" pad="1@2" /></signal></signals>)");
  EXPECT_EQ(done.report.from + " " + done.report.to, "0603 SOT23");
  EXPECT_EQ(json_text(done.report.old_nets), R"([{"pad":"1","net":"GND"}])");
  EXPECT_EQ(done.report.pads_wired, 3);
  EXPECT_EQ(json_text(done.report.unknown_pads), R"([{"pad":"9","net":"IN"},{"pad":"2","net":""}])");
  EXPECT_EQ(json_text(done.report.conflicts), R"([{"pad":"2","want":"IN","already":"GND"}])");
  EXPECT_TRUE(done.report.has_3d);
  // Of the library's two 3D packages only the one that the part uses gets onto the board; its
  // wip_urn, not its urn, ends up in the element.
  EXPECT_EQ(lbr_find_all_deep(done.board, "package3d").size(), 1u);
}

TEST(swap_footprint, TakesTheLibrarysVersionOfAFootprint) {
  // No other part uses the board's "bare", so the library's BARE, which has no pad 1, may take its
  // place.
  const Swapped done = swap("bare", "R2", {{"2", "IN"}});
  EXPECT_EQ(done.section("packages"), R"(<packages><package name="BARE"><smd name="2" /></package></packages>)");
  EXPECT_FALSE(done.report.has_3d);  // the first 3D package for it has no address
}

TEST(swap_footprint, LeavesOtherPartsTheirCopper) {
  // R2 still stands on the board's "bare" with pads 1 and 2. Replacing it would take away R2's pad
  // 1, so the differing library version comes in under the free name BARE_2.
  const Swapped done = swap("bare", "R1", {{"2", "GND"}});
  EXPECT_EQ(done.report.to, "BARE_2");
  EXPECT_EQ(done.section("packages"), R"(<packages><package name="bare"><smd name="1" /><smd name="2" /></package>)"
                                      R"(<package name="BARE_2"><smd name="2" /></package></packages>)");
}

// Part numbers belong to the footprint they were bought for, so another footprint drops them,
// while DNP stays.
TEST(swap_footprint, DropsWhatBoughtTheOldFootprint) {
  struct Case {
    const char* footprint;
    std::vector<std::string> kept;
    const char* attributes;
    const char* dropped;
    const char* from = "SMA";
  };
  // The old pads are 4 apart. SOD323 has 2 and loses the numbers, except those named in kept,
  // where "lcsc" matches LCSC. The name "sma" is the old one but for its case, and SMA_CORRECTED
  // keeps the numbers although its pads are 4.4 apart. R0603 has the very distance of the old pads
  // and still drops them, because R0805 was another size.
  const Case cases[] = {
      {"SOD323", {}, "DNP", R"({"LCSC":"C1","Mfr. Part #":"SS14"})"},
      {"SOD323", {"lcsc"}, "LCSC DNP", R"({"Mfr. Part #":"SS14"})"},
      {"sma", {}, "LCSC Mfr. Part # DNP", "{}"},
      {"SMA_CORRECTED", {}, "LCSC Mfr. Part # DNP", "{}"},
      {"R0603", {}, "DNP", R"({"LCSC":"C1","Mfr. Part #":"SS14"})", "R0805"},
  };
  const LbrElement library = lbr_parse(
      "<eagle><library><packages><package name='SOD323'><smd name='1' x='0' y='0'/><smd name='2' x='2' y='0'/>"
      "</package><package name='SMA'/><package name='SMA_CORRECTED'><smd name='1' x='0' y='0'/>"
      "<smd name='2' x='4.4' y='0'/></package><package name='R0603'><smd name='1' x='0' y='0'/>"
      "<smd name='2' x='4' y='0'/></package></packages></library></eagle>");
  for (const Case& c : cases) {
    LbrElement board = lbr_parse(
        fill("<eagle><board><libraries><library name='p'><packages><package name='{}'><smd name='1' x='-2' y='0'/>"
             "<smd name='2' x='2' y='0'/></package></packages></library></libraries>"
             "<elements><element name='D1' library='p' package='{}' value='SS14'>"
             "<attribute name='LCSC' value='C1'/><attribute name='Mfr. Part #' value='SS14'/>"
             "<attribute name='DNP' value='1'/></element></elements></board></eagle>",
             {c.from, c.from}));
    // The request is filled by position: library, its name, footprint, designator, assigns and the
    // attributes to keep. The empty designator picks D1, the only part.
    const auto report = designs::swap_footprint(board, {library, "q", c.footprint, {}, {}, c.kept});
    std::string left;
    for (const LbrElement* attribute : lbr_find_all_deep(board, "attribute"))
      left += (left.empty() ? "" : " ") + lbr_name(*attribute);
    EXPECT_EQ(left, c.attributes);
    EXPECT_EQ(json_text(report.numbers_dropped), c.dropped);
  }
}

TEST(swap_footprint, FollowsThePinsOfTheLibrarysComponents) {
  // Builds a component that has both footprints: on OLD, pin B is on pad 1 and pin E on pad 2; on
  // NEW, the given connects decide. Pins are the link between the pad names of the two.
  const auto component = [](std::string_view name, std::string_view pads) {
    return fill(
        "<deviceset name='{}'><devices><device name='T' package='OLD'><connects><connect gate='G' pin='B' pad='1'/>"
        "<connect gate='G' pin='E' pad='2'/></connects></device><device package='NEW'><connects>{}</connects>"
        "</device></devices></deviceset>",
        {name, pads});
  };
  // Here NEW has B on two pads, so the net IN of old pad 1 goes to 2 and 3, and GND of old pad 2
  // goes to 1 through E.
  const std::string turned =
      component("BC847", "<connect gate='G' pin='B' pad='2 3'/><connect gate='G' pin='E' pad='1'/>");
  const std::string straight =
      component("2N2222", "<connect gate='G' pin='B' pad='1'/><connect gate='G' pin='E' pad='2'/>");
  // With both components and no value, the pin orders contradict each other, so nothing is joined
  // and both connections count as lost, just as without a component. The value settles it: "bc847"
  // matches regardless of case, and "2N2222T" is the component's name followed by that of its
  // device T.
  const struct {
    std::string components;
    const char* value;
    const char* joined;
    std::size_t lost;
  } cases[] = {
      {turned, "", "IN:2 IN:3 GND:1", 0},
      {turned + straight, "", "", 2},
      {turned + straight, "bc847", "IN:2 IN:3 GND:1", 0},
      {turned + straight, "2N2222T", "IN:1 GND:2", 0},
      {"", "", "", 2},
  };
  for (const auto& c : cases) {
    const LbrElement library = lbr_parse(
        "<eagle><library><packages><package name='NEW'><smd name='1'/><smd name='2'/>"
        "<smd name='3'/></package></packages><devicesets>" +
        c.components + "</devicesets></library></eagle>");
    LbrElement board = lbr_parse(
        fill("<eagle><board><libraries/><elements><element name='Q1' library='p' package='OLD' value='{}'/></elements>"
             "<signals><signal name='IN'><contactref element='Q1' pad='1'/></signal>"
             "<signal name='GND'><contactref element='Q1' pad='2'/></signal></signals></board></eagle>",
             {c.value}));
    std::string joined;
    const auto report = designs::swap_footprint(board, {library, "p", "NEW", {}, {}});
    // The old nets are reported in each case, even when none of them could be carried over.
    EXPECT_EQ(json_text(report.old_nets), R"([{"pad":"1","net":"IN"},{"pad":"2","net":"GND"}])");
    for (const LbrElement* signal : lbr_find_all_deep(board, "signal"))
      for (const LbrElement* contact : lbr_find_all_deep(*signal, "contactref"))
        joined += (joined.empty() ? "" : " ") + lbr_name(*signal) + ":" + lbr_attr_text(contact->attributes, "pad");
    EXPECT_EQ(joined, c.joined);
    EXPECT_EQ(report.lost_connections.size(), c.lost);
  }
}

// The empty braces make an optional without a value, not an empty name.
TEST(swap_footprint, TakesTheFirstPartWithoutADesignator) { EXPECT_EQ(swap("SOT23", {}).report.designator, "R1"); }

TEST(swap_footprint, SaysWhyItCant) {
  // Both calls ask for one thing that exists and one that doesn't, so each message has a single
  // possible cause.
  EXPECT_EQ(refusal([] { swap("DIP8", "R1"); }), "footprint DIP8 is not in the library");
  EXPECT_EQ(refusal([] { swap("SOT23", "R9"); }), "no part R9 on the board");
}

TEST(swap_footprint, ForgetsWhatFusionNotedOfTheOldFootprint) {
  const LbrElement library = lbr_parse(
      "<eagle><library><packages><package name='B'><smd name='1' layer='16'/></package></packages></library></eagle>");
  // The board has extendedlayers set and the library hasn't, so the copied pad has to change its
  // layer number from 16 to 304. The override attributes and the pad inside the element describe
  // package A and must not outlive it.
  LbrElement board = lbr_parse(
      "<eagle version='9.7.0'><settings><setting extendedlayers='yes'/></settings><board><libraries/><elements>"
      "<element name='D1' library='p' package='A' override_package3d_urn='urn:old' override_locally_modified='yes'>"
      "<pad name='SH'><annularRing/></pad></element></elements></board></eagle>");
  // Kept apart from the next statement, because inside its braces the board would be moved away
  // before the swap could use it.
  auto report = designs::swap_footprint(board, {library, "p", "B", {}, {}});
  const Swapped swapped{std::move(board), std::move(report)};
  EXPECT_EQ(swapped.section("element"), R"(<element name="D1" library="p" package="B" />)");
  EXPECT_EQ(swapped.section("smd"), R"(<smd name="1" layer="304" />)");
}
