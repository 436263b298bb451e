#include "lbr/connects_builder.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "core/base/text.h"
#include "lbr/component.h"
#include "lbr/component_builder.h"
#include "lbr/component_models.h"
#include "lbr/xml.h"
#include "tests/lbr/refusal.h"

using namespace lbr;

namespace {

std::string smd(std::string_view name, std::string_view x, std::string_view y) {
  return fill("<smd name='{}' x='{}' y='{}' dx='0.9' dy='0.9'/>", {name, x, y});
}

/// A package with pads 1 and 2 below and 3 above.
std::string small(std::string_view name, std::string_view half_pitch, std::string_view more = "") {
  return fill("<package name='{}'>{}{}{}{}</package>",
              {name, smd("1", fill("-{}", {half_pitch}), "-1"), smd("2", half_pitch, "-1"), smd("3", "0", "1"), more});
}

std::string device(std::string_view name, std::string_view package, std::string_view gate, std::string_view drain,
                   std::string_view source) {
  return fill(
      "<device name='{}' package='{}'><connects><connect gate='A' pin='D' pad='{}'/><connect gate='A' pin='G' "
      "pad='{}'/><connect gate='A' pin='S' pad='{}' route='any'/></connects></device>",
      {name, package, drain, gate, source});
}

/// A MOSFET whose source is pad 3 on the first footprint and pad 2 on the second.
LbrElement mosfet(std::string_view devices) {
  const std::string packages =
      fill("<package name='DPAK'>{}{}{}</package>", {smd("1", "-2", "-3"), smd("3", "2", "-3"), smd("4", "0", "3")}) +
      small("SOT23", "0.95") + small("COPY", "0.95") + small("NARROW", "0.7") + small("TO220", "2.54") +
      small("COPY_WITH_MORE", "0.95", smd("4", "0", "0")) +
      fill("<package name='RENUMBERED'>{}{}{}</package>",
           {smd("2", "-0.95", "-1"), smd("1", "0.95", "-1"), smd("3", "0", "1")});
  return lbr_parse(
      fill("<eagle><library><packages>{}</packages><symbols><symbol name='Q'><pin name='G'/><pin name='D'/><pin "
           "name='S'/></symbol></symbols><devicesets><deviceset name='FET'><gates><gate name='A' symbol='Q'/></gates>"
           "<devices>{}</devices></deviceset></devicesets></library></eagle>",
           {packages, devices}));
}

const std::string kDpak = device("-DPAK", "DPAK", "1", "4", "3");
const std::string kSot = device("-SOT", "SOT23", "1", "3", "2");

/// The pins of the device on that footprint, in the order of its pads.
std::string pins(const LbrElement& root, std::string_view footprint) {
  std::vector<std::string> found;
  for (const LbrElement* device : lbr_find_all_deep(root, "device"))
    if (lbr_attr_text(device->attributes, "package") == footprint)
      for (const LbrPinmapEntry& entry : lbr_device_pinmap(*device)) found.push_back(entry.pad + entry.pin);
  std::ranges::sort(found);
  return join(found, " ");
}

struct JoinCase {
  const char* name;
  std::string devices;
  const char* footprint;
  const char* pins;  // empty when it is refused
};

const JoinCase kJoins[] = {
    {"a copy", kDpak + kSot, "COPY", "1G 2S 3D"},
    {"a variant whose pads lie on those of the original", kDpak + kSot, "NARROW", "1G 2S 3D"},
    {"another package, which could be numbered like either", kDpak + kSot, "TO220", ""},
    {"the same places with other names", kDpak + kSot, "RENUMBERED", ""},
    {"one more pad", kDpak + kSot, "COPY_WITH_MORE", ""},
    {"another package, when nothing contradicts the numbers", kSot, "TO220", "1G 2S 3D"},
    {"a pad that no footprint has, such as a thermal one", kSot, "COPY_WITH_MORE", ""},
    {"footprints that agree", kSot + device("-N", "NARROW", "1", "3", "2"), "TO220", "1G 2S 3D"},
    {"two variants on the copied footprint", kSot + device("-R", "SOT23", "2", "3", "1"), "COPY", ""},
};

TEST(lbr_build_connects, TakesThePinsOfAFootprintWithTheSamePadsOrRefuses) {
  using Add = void (*)(LbrElement&, const std::string&);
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
      LbrElement root = mosfet(c.devices);
      const std::string refused = refusal([&] { add(root, c.footprint); });
      EXPECT_EQ(refused.empty() ? pins(root, c.footprint) : "", c.pins) << refused;
    }
}

TEST(lbr_build_connects, ListsBothMapsAndTakesTheRightOne) {
  const LbrElement root = mosfet(kDpak + kSot);
  const auto join = [&](const char* pinmap) {
    LbrElement copy = root;
    const std::string refused = refusal([&] { lbr_add_models(copy, "FET", {{"TO220", {}, std::string(pinmap)}}, {}); });
    return refused.empty() ? pins(copy, "TO220") : refused;
  };
  const std::string both = refusal(lbr_to_xml(root), [](LbrElement& each) { lbr_set_model(each, "FET", "TO220"); });
  for (const char* part :
       {"FET-DPAK on DPAK has 4:A.D;1:A.G;3:A.S", "FET-SOT on SOT23 has 3:A.D;1:A.G;2:A.S", "pinmap"})
    EXPECT_TRUE(contains(both, part)) << both;
  EXPECT_EQ(join("2:A.D;1:A.G;3:A.S"), "1G 2D 3S");
  EXPECT_EQ(join("2:A.D;1:A.G"), "pinmap: no pad for A.S (pad:gate.pin;...)");
  EXPECT_EQ(join("2:A.D;1:A.G;7:A.S"), "pinmap: TO220 has no pad 7");
  EXPECT_EQ(join("2:A.D;1:A.G;3:A.X"), "pinmap: FET has no pin A.X");
}

TEST(lbr_build_connects, LeavesFreePadsFreeOnACopy) {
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
