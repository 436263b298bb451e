/*
 * Checks how auto_classes sorts nets by their names alone. One table feeds a single net at a time
 * and compares the class proposed for it; the other feeds small boards and compares the
 * differential pairs offered in applyArgs. The last test pins the whole net_classes text.
 */
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

Json classes_of(const std::vector<std::string>& nets) {
  const Json board = Json::object({{"nets", nets}});
  return run("auto_classes", Json::object({{"board", board}}));
}

struct NameCase {
  const char* net;
  const char* net_class;  // "" for none
};

// Near misses stand beside hits: USB_5V is Power but USB_PWR_EN is HighSpeed, and SPI_SCK is Clock
// while SCK_A gets no class.
const NameCase kNames[] = {
    {"+3V3", "Power"},
    {"-12V", "Power"},
    {"V5", "Power"},
    {"usb_vbus", "Power"},
    {"V_USB", "Power"},
    {"VUSB", "Power"},
    {"USB_5V", "Power"},
    {"USB_PWR_EN", "HighSpeed"},
    {"VIDEO_CSI_D0", "HighSpeed"},
    {"VEE", ""},
    {"VSS", "GND"},
    {"AGND", "GND"},
    {"-GNDREF", "GND"},
    {"GND1/3V3", ""},
    {"ADDR7", "HighSpeed"},
    {"USB_CLK", "HighSpeed"},
    {"SPI_SCK", "Clock"},
    {"SCK_A", ""},
    {"osc_in", "Clock"},
    {"+", ""},
    {"", ""},
};

TEST(auto_classes, ReadsTheNetsNames) {
  for (const NameCase& c : kNames) {
    const Json answer = classes_of({c.net});
    const Json& classes = answer["proposal"]["classes"];
    EXPECT_EQ(classes.empty() ? "" : classes.members().front().first, c.net_class) << c.net;
    // The bool counts as 0 or 1, so a lone net without a class, even one with an empty name, must
    // be counted once.
    EXPECT_EQ(answer["proposal"]["unclassified"].as_int(), classes.empty()) << c.net;
  }
}

struct PairCase {
  const char* name;
  std::vector<std::string> nets;
  const char* pairs;
};

// CLK_P/CLK_N and CLKP/CLKN both leave the name CLK, and just one of the two pairs may carry it.
const PairCase kPairs[] = {
    {"letter case is ignored", {"usb_dp", "USB_DN"}, "USB usb_dp USB_DN"},
    {"DN before DM", {"USB_DP", "USB_DM", "USB_DN"}, "USB USB_DP USB_DN"},
    {"signs", {"D+", "D-"}, "D D+ D-"},
    {"nothing before the ending", {"P", "N"}, ""},
    {"one pair for a name", {"CLK_P", "CLK_N", "CLKP", "CLKN"}, "CLK CLKP CLKN"},
};

TEST(auto_classes, FindsPairsByTheirEndings) {
  for (const PairCase& c : kPairs) {
    std::vector<std::string> pairs;
    for (const Json& pair : classes_of(c.nets)["applyArgs"]["diff_pairs"].items()) {
      pairs.push_back(pair["name"].as_text() + " " + pair["pos"].as_text() + " " + pair["neg"].as_text());
    }
    EXPECT_EQ(join(pairs, ", "), c.pairs) << c.name;
  }
}

TEST(auto_classes, GivesOnlyPowerAWidth) {
  // The number 7 is dropped, the repeated VCC stays twice, and GND comes out first although VCC
  // leads the input.
  const Json input = json("{'args': {'powerWidthMm': 0.6}, 'board': {'nets': ['VCC', 'GND', 7, 'VCC']}}");
  EXPECT_EQ(json_text(run("auto_classes", input)["applyArgs"]["net_classes"]),
            R"([{"name":"GND","nets":["GND"]},{"name":"Power","nets":["VCC","VCC"],"width":0.6}])");
}

}  // namespace
}  // namespace eda
