/*
 * Checks how a component gets its pads when it is put on a further footprint: from an equal
 * footprint it already uses, from its own pad numbers, or from a map the caller gives, and
 * otherwise by refusal. The helpers write packages, devices and whole libraries as XML text, the
 * test calls a builder on the parsed tree, and pins() reads the result back as short words such as
 * 1G, pad 1 on pin G. Builders change the tree they are given, so most checks start from a fresh
 * library or a copy.
 */
#include "lbr/connects_builder.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "core/base/text.h"
#include "lbr/component.h"
#include "lbr/component_builder.h"
#include "lbr/component_footprints.h"
#include "lbr/xml.h"
#include "tests/lbr/refusal.h"

using namespace lbr;

namespace {

std::string smd(std::string_view name, std::string_view x, std::string_view y) {
  return fill("<smd name='{}' x='{}' y='{}' dx='0.9' dy='0.9'/>", {name, x, y});
}

/// A package with pads 1 and 2 below and 3 above.
std::string small(std::string_view name, std::string_view half_pitch, std::string_view more = "") {
  // The half pitch is pasted behind a minus sign to place pad 1, so it must be given as a positive
  // number.
  return fill("<package name='{}'>{}{}{}{}</package>",
              {name, smd("1", fill("-{}", {half_pitch}), "-1"), smd("2", half_pitch, "-1"), smd("3", "0", "1"), more});
}

std::string device(std::string_view name, std::string_view package, std::string_view gate, std::string_view drain,
                   std::string_view source) {
  // The pads go in as drain, gate, source to match the order of the connects, while the parameters
  // run gate, drain, source. Swapping either order alone would silently exchange pins.
  return fill(
      "<device name='{}' package='{}'><connects><connect gate='A' pin='D' pad='{}'/>"
      "<connect gate='A' pin='G' pad='{}'/><connect gate='A' pin='S' pad='{}' route='any'/></connects></device>",
      {name, package, drain, gate, source});
}

/// A MOSFET, and perhaps other components.
LbrElement mosfet(std::string_view devices, std::string_view others = "") {
  // COPY has the pads of SOT23 at the same places. NARROW and TO220 keep its pad names but move
  // the pads, RENUMBERED keeps the places but exchanges names 1 and 2, and COPY_WITH_MORE adds a
  // pad 4. DPAK has no pad 2 at all.
  const std::string packages =
      fill("<package name='DPAK'>{}{}{}</package>", {smd("1", "-2", "-3"), smd("3", "2", "-3"), smd("4", "0", "3")}) +
      small("SOT23", "0.95") + small("COPY", "0.95") + small("NARROW", "0.7") + small("TO220", "2.54") +
      small("COPY_WITH_MORE", "0.95", smd("4", "0", "0")) +
      fill("<package name='RENUMBERED'>{}{}{}</package>",
           {smd("2", "-0.95", "-1"), smd("1", "0.95", "-1"), smd("3", "0", "1")});
  // Symbol T has a pin E where Q has S, so a component drawn with T cannot lend its pads to the
  // FET pin for pin.
  return lbr_parse(fill(
      "<eagle><library><packages>{}</packages><symbols><symbol name='Q'><pin name='G'/><pin name='D'/><pin name='S'/>"
      "</symbol><symbol name='T'><pin name='G'/><pin name='D'/><pin name='E'/></symbol></symbols><devicesets>"
      "<deviceset name='FET'><gates><gate name='A' symbol='Q'/></gates><devices>{}</devices></deviceset>{}</devicesets>"
      "</library></eagle>",
      {packages, devices, others}));
}

// The two maps disagree about the drain: pad 4 on the DPAK, pad 3 on the SOT23.
const std::string kDpak = device("-DPAK", "DPAK", "1", "4", "3");
const std::string kSot = device("-SOT", "SOT23", "1", "3", "2");

/// The pins of the device on that footprint, in the order of its pads.
std::string pins(const LbrElement& root, std::string_view footprint) {
  // Every device on the footprint below root is gathered, so a caller that wants one component
  // must pass that component and not the whole library.
  std::vector<std::string> found;
  for (const LbrElement* device : lbr_find_all_deep(root, "device"))
    if (lbr_attr_text(device->attributes, "package") == footprint)
      for (const LbrPinmapEntry& entry : lbr_device_pinmap(*device)) found.push_back(entry.pad + entry.pin);
  // This sorts as text, not by number: P@1V comes before PV because the at sign sorts before
  // letters. Expected strings must follow that order.
  std::ranges::sort(found);
  return join(found, " ");
}

/// Another component on the TO220, with its pads for gate, drain and source.
std::string other(std::string_view name, std::string_view symbol, std::string_view gate, std::string_view drain,
                  std::string_view source) {
  // The gate is renamed to B so that it differs from the FET's gate A, and a match between
  // components cannot rest on equal gate names.
  return fill("<deviceset name='{}'><gates><gate name='B' symbol='{}'/></gates><devices>{}</devices></deviceset>",
              {name, symbol, replace_all(device("", "TO220", gate, drain, source), "gate='A'", "gate='B'")});
}

// One attempt to put the FET on a footprint, with the FET's own devices and any further components
// kept apart.
struct JoinCase {
  const char* name;
  std::string devices, others;
  const char* footprint;
  const char* pins;  // empty when it is refused
};

// Of these, just the exact copies of a footprint get pads without a question. Equal pad numbers
// are not enough: on the SOT23 the FET has 1G 2S 3D, but other transistors here have 1G 2D 3S on
// the TO220. A copy is refused too when two variants, or another component on it, disagree about
// the pins.
const JoinCase kJoins[] = {
    {"a copy", kDpak + kSot, "", "COPY", "1G 2S 3D"},
    {"the same pads elsewhere", kSot, "", "NARROW", ""},
    {"another package with equal numbers", kSot, "", "TO220", ""},
    {"the same places with other names", kSot, "", "RENUMBERED", ""},
    {"one more pad", kSot, "", "COPY_WITH_MORE", ""},
    {"two variants on the copied footprint", kSot + device("-R", "SOT23", "2", "3", "1"), "", "COPY", ""},
    {"a copy, when equal pads elsewhere are other pins", kSot + device("-T", "TO220", "1", "2", "3"), "", "COPY",
     "1G 2S 3D"},
    {"a copy on which another component has other pins", kSot,
     replace_all(other("IRF540", "Q", "1", "2", "3"), "TO220", "COPY"), "COPY", ""},
    {"a component with the same pins on that footprint", kSot, other("IRF540", "Q", "1", "2", "3"), "TO220", ""},
    {"one that leaves a pin without a pad", kSot,
     replace_all(other("IRF540", "Q", "1", "2", "3"), "<connect gate='B' pin='D' pad='2'/>", ""), "TO220", ""},
    {"one with other pins there", kSot, other("IGBT", "T", "1", "2", "3"), "TO220", ""},
    {"two that differ there", kSot, other("IRF540", "Q", "1", "2", "3") + other("ODD", "Q", "2", "1", "3"), "TO220",
     ""},
};

// Each case runs through three builders, which must agree, since all of them can put a component
// on a new footprint.
TEST(lbr_join_footprint, TakesWhatIsKnownOfTheFootprintOrRefuses) {
  using Add = void (*)(LbrElement&, const std::string&);
  // The lambdas capture nothing, so they convert to the plain function pointer Add and fit in one
  // array.
  const std::pair<const char*, Add> ways[] = {
      {"add_models",
       [](LbrElement& root, const std::string& to) {
         lbr_add_models(root, "FET", {{to, {}}}, {});
       }},
      {"set_models", [](LbrElement& root, const std::string& to) { lbr_set_model(root, "FET", to); }},
      {"set_params",
       [](LbrElement& root, const std::string& to) {
         lbr_create_component(root, {"FET", {}, {}, to});
       }},
  };
  for (const JoinCase& c : kJoins)
    for (const auto& [way, add] : ways) {
      SCOPED_TRACE(fill("{}: {}", {way, c.name}));
      // The library is parsed anew for each way, so that a footprint joined by one builder is not
      // already there for the next.
      LbrElement root = mosfet(c.devices, c.others);
      const std::string refused = refusal([&] { add(root, c.footprint); });
      // Only the first deviceset, the FET, is read. In several cases another component sits on the
      // same footprint, and its pins would otherwise be mixed in.
      EXPECT_EQ(refused.empty() ? pins(lbr_contents(lbr_library_elem(root), "devicesets").front(), c.footprint) : "",
                c.pins)
          << refused;
    }
}

// Without a map the refusal proposes one that the caller can correct and send back. A given map is
// checked before it is used: each pin needs a pad, and each pad and pin named must exist.
TEST(lbr_join_footprint, ProposesMapsAndTakesTheRightOne) {
  const LbrElement root = mosfet(kDpak + kSot);
  const auto join = [&](const char* pinmap) {
    // Each attempt changes its own copy, so the maps are tried independently and in any order.
    LbrElement copy = root;
    const std::string refused = refusal([&] { lbr_add_models(copy, "FET", {{"TO220", {}, std::string(pinmap)}}, {}); });
    return refused.empty() ? pins(copy, "TO220") : refused;
  };
  // With the SOT23 as the one known device, its map is offered as a starting point, along with
  // where it came from. The caller still has to confirm or correct it.
  const std::string unknown =
      refusal(lbr_to_xml(mosfet(kSot)), [](LbrElement& each) { lbr_set_model(each, "FET", "TO220"); });
  EXPECT_TRUE(unknown.ends_with("from the datasheet: 1:A.G;2:A.S;3:A.D (as FET-SOT on SOT23), or another")) << unknown;
  // With the DPAK variant present as well, the drain is on pad 4, which the TO220 lacks, so the
  // refusal names that pad.
  EXPECT_EQ(refusal(lbr_to_xml(root), [](LbrElement& each) { lbr_set_model(each, "FET", "TO220"); }),
            "TO220 has no pad 4");
  EXPECT_EQ(join("2:A.D;1:A.G;3:A.S"), "1G 2D 3S");
  // The gate may be left out, as in 2:D, where the component has one gate and the pin name is
  // enough.
  EXPECT_EQ(join("2:D;1:G;3:A.S"), "1G 2D 3S");
  EXPECT_EQ(join("2:A.D;1:A.G"), "pinmap: no pad for A.S (pad:gate.pin;...)");
  EXPECT_EQ(join("2:A.D;1:A.G;7:A.S"), "pinmap: TO220 has no pad 7");
  EXPECT_EQ(join("2:A.D;1:A.G;3:A.X"), "pinmap: FET has no pin A.X");
}

/// Pads 1, 2 and so on beside each other.
std::string row(std::size_t pads, std::size_t pitch) {
  std::string text;
  // Pad i lies at i times the pitch on the line y = 0. Rows of a different pitch therefore have
  // equal names at different places, which keeps them from passing as copies.
  for (std::size_t i = 1; i <= pads; ++i) text += smd(std::to_string(i), std::to_string(i * pitch), "0");
  return text;
}

/// The pins of a component on the footprint NEW, "asked" or why it is refused. It has these pins on the pads 1, 2 and
/// so on of another footprint, and perhaps `more` devices.
std::string joined_by_number(const std::vector<std::string>& names, const std::string& new_pads,
                             const std::string& more = "") {
  // The symbol's pins and the connects are built in one loop, so the pin at index i is drawn and
  // also sits on pad i + 1 of OLD.
  std::string drawn, connects;
  for (std::size_t i = 0; i < names.size(); ++i) {
    drawn += fill("<pin name='{}'/>", {names[i]});
    connects += fill("<connect gate='G' pin='{}' pad='{}'/>", {names[i], std::to_string(i + 1)});
  }
  LbrElement root = lbr_parse(
      fill("<library><packages><package name='OLD'>{}</package><package name='NEW'>{}</package></packages><symbols>"
           "<symbol name='S'>{}</symbol></symbols><devicesets><deviceset name='C'><gates><gate name='G' symbol='S'/>"
           "</gates><devices><device name='' package='OLD'><connects>{}</connects></device>{}</devices></deviceset>"
           "</devicesets></library>",
           {row(names.size(), 1), new_pads, drawn, connects, more}));
  const std::string refused = refusal([&] { lbr_add_models(root, "C", {{"NEW", {}}}, {}); });
  if (refused.empty()) return pins(root, "NEW");
  // A refusal that mentions a pinmap is a request for one and is shortened to "asked". Other
  // refusals are returned whole, so that their wording can be compared.
  return contains(refused, "pinmap") ? "asked" : refused;
}

// Carrying the numbers over is accepted for two pins, or where pins are themselves numbers, and
// for four named pins even with one spare pad. Three named pins, or two spare pads, need a map. A
// second device with A and K exchanged also leads to a question, because the component's own
// numbers then contradict each other.
TEST(lbr_join_footprint, GoesByTheComponentsOwnNumbers) {
  const std::string other_way =
      "<device name='B' package='OTHER'><connects><connect gate='G' pin='A' pad='2'/>"
      "<connect gate='G' pin='K' pad='1'/></connects></device>";
  EXPECT_EQ(joined_by_number({"1", "2"}, row(2, 2)), "11 22");  // R0603 and R0805
  EXPECT_EQ(joined_by_number({"A", "K"}, row(2, 2)), "1A 2K");  // an LED
  EXPECT_EQ(joined_by_number({"A", "K"}, row(2, 2), other_way), "asked");
  EXPECT_EQ(joined_by_number({"1", "2", "3"}, row(3, 2)), "11 22 33");          // a plug
  EXPECT_EQ(joined_by_number({"IN", "GND", "OUT"}, row(3, 2)), "asked");        // a regulator
  EXPECT_EQ(joined_by_number({"A", "B", "C", "D"}, row(5, 2)), "1A 2B 3C 4D");  // with a heat-sink
  EXPECT_EQ(joined_by_number({"A", "B", "C", "D"}, row(6, 2)), "asked");
  EXPECT_EQ(joined_by_number({"A", "B"}, row(1, 2)), "NEW has no pad 2");
}

// The map comes from the attribute of a device without a package. A diode whose numbers run
// against those of another on the same footprint is still joined, but the result carries a warning
// that names the other one.
TEST(lbr_join_footprint, TellsWhenAnotherDiodeHasThePadsTheOtherWayRound) {
  const auto diode = [](const char* name, const char* numbers) {
    return fill(
        "<deviceset name='{}'><gates><gate name='G' symbol='KA'/></gates><devices><device name=''><technologies>"
        "<technology name=''><attribute name='ZURN_PINMAP' value='{}'/></technology></technologies></device></devices>"
        "</deviceset>",
        {name, numbers});
  };
  LbrElement root = lbr_parse(
      fill("<library><packages><package name='SMA'>{}</package></packages><symbols><symbol name='KA'><pin name='K'/>"
           "<pin name='A'/></symbol></symbols><devicesets>{}{}{}</devicesets></library>",
           {row(2, 4), diode("M7", "1:G.K;2:G.A"), diode("SS14", "1:G.K;2:G.A"), diode("SS34", "1:G.A;2:G.K")}));
  // The tree is captured by reference and keeps each join, so the order of the calls matters: M7
  // must be on the SMA before SS34 can be compared with it.
  const auto warning = [&](const char* name) { return lbr_set_model(root, name, "SMA")["joined"]["warning"]; };
  EXPECT_EQ(warning("M7"), Json());
  EXPECT_EQ(warning("SS14"), Json());
  EXPECT_TRUE(contains(warning("SS34").as_text(), "M7 on SMA has 1:G.K;2:G.A")) << warning("SS34");
}

// Pads 1B to 3B lie behind 1 to 3 at the same x, and each goes to the pin of the pad in front.
// They are written in reverse order, so the pairing cannot come from their sequence.
TEST(lbr_join_footprint, JoinsTheSecondRowOfAConnector) {
  const std::string behind = smd("3B", "3", "2") + smd("2B", "2", "2") + smd("1B", "1", "2");
  EXPECT_EQ(joined_by_number({"1", "2", "3"}, row(3, 1) + behind), "11 1B1 22 2B2 33 3B3");
  // Six pads in a single row have nothing behind one another, so pads 4 to 6 stay free. The
  // two-pin and one-pin parts below also leave their further pads free.
  EXPECT_EQ(joined_by_number({"1", "2", "3"}, row(6, 1)), "11 22 33");
  EXPECT_EQ(joined_by_number({"A", "B", "C"}, row(3, 1) + behind), "asked");
  EXPECT_EQ(joined_by_number({"1", "2"}, row(2, 1) + smd("3", "1", "2") + smd("4", "2", "2")), "11 22");  // a crystal
  EXPECT_EQ(joined_by_number({"ANT"}, row(1, 1) + smd("2", "1", "2")), "1ANT");  // a chip antenna
}

// A map that names pad P leaves P@1 as the existing device has it, joined or free. If there is no
// device yet, P@1 is joined along with P, since it has the same name before the at sign.
TEST(lbr_join_footprint, LeavesFreePadsFreeWhenAMapIsPostedBack) {
  const std::string jack =
      "<library><packages><package name='J'><smd name='P' x='0'/><smd name='P@1' x='3'/></package></packages><symbols>"
      "<symbol name='S'><pin name='V'/></symbol></symbols><devicesets><deviceset name='C'><gates>"
      "<gate name='A' symbol='S'/></gates><devices>{}</devices></deviceset></devicesets></library>";
  const std::pair<const char*, const char*> cases[] = {
      {"<device name='' package='J'><connects><connect gate='A' pin='V' pad='P'/></connects></device>", "PV"},
      {"<device name='' package='J'><connects><connect gate='A' pin='V' pad='P P@1' route='any'/></connects></device>",
       "P@1V PV"},
      {"", "P@1V PV"},
  };
  for (const auto& [device, joined] : cases) {
    LbrElement root = lbr_parse(fill(jack, {device}));
    lbr_create_component(root, {"C", {}, {}, "J", "P:A.V"});
    EXPECT_EQ(pins(root, "J"), joined) << device;
    // The route attribute must survive where it was present and must not appear where it was not.
    EXPECT_EQ(contains(lbr_to_xml(root), "route"), contains(device, "route"));
  }
}

// J2 has exactly the pads of J, one of them unconnected. The copy takes over that gap too, so the
// result is pad P on pin P and nothing for P@1.
TEST(lbr_join_footprint, LeavesFreePadsFreeOnACopy) {
  const std::string jack = "<smd name='P' x='0' y='0' dx='1' dy='1'/><pad name='P@1' x='3' y='0' drill='1'/>";
  LbrElement root = lbr_parse(
      fill("<library><packages><package name='J'>{}</package><package name='J2'>{}</package></packages><devicesets>"
           "<deviceset name='C'><devices><device name='' package='J'><connects><connect gate='A' pin='P' pad='P'/>"
           "</connects></device></devices></deviceset></devicesets></library>",
           {jack, jack}));
  lbr_add_models(root, "C", {{"J2", {}}}, {});
  EXPECT_EQ(pins(root, "J2"), "PP");
}

}  // namespace
