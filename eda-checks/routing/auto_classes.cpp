// auto_classes: net classes and differential pairs, proposed from the nets' names.

#include <algorithm>
#include <map>
#include <set>

#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "eda-checks/base/net_names.h"
#include "eda-checks/checks.h"

namespace eda {
namespace {

// Sorts the board's net names into GND, Power, HighSpeed and Clock by fixed words, and pairs names
// that differ only in a polarity suffix. Each net is classified by itself, while pairing looks
// through the whole list and takes no notice of the classes. The board stays as it is: the answer
// gives the result once as a proposal and once as arguments for the tools that apply it.
constexpr const char* kHint =
    "A proposal from the net names. Check it, then run each applyArgs.net_classes entry through net_classes (Power "
    "gets a width rule, powerWidthMm) and each applyArgs.diff_pairs entry through diff_pairs. Then impedance sizes the "
    "pairs and current_capacity checks the power nets.";

// Names are compared in upper case, so entries here and in the lists below must be upper case as
// well.
constexpr const char* kPowerStarts[] = {"VCC", "VDD", "VBAT", "VIN", "VSYS", "VREF", "PWR", "VCORE", "VOUT"};
constexpr const char* kHighSpeedWords[] = {"USB", "ETH", "RGMII", "RMII", "SGMII",  "HDMI", "PCIE", "DDR", "MIPI",
                                           "CSI", "DSI", "LVDS",  "SATA", "SERDES", "QSPI", "SDIO", "EMMC"};
constexpr const char* kClockWords[] = {"CLK", "XTAL", "OSC"};

struct PairSuffixes {
  std::string_view positive, negative;
};
// The first that finds a partner wins.
constexpr PairSuffixes kPairSuffixes[] = {{"_DP", "_DN"}, {"_DP", "_DM"}, {"DP", "DN"}, {"DP", "DM"},
                                          {"_P", "_N"},   {"+", "-"},     {"P", "N"}};

bool is_digit(char c) { return c >= '0' && c <= '9'; }

bool contains_any(std::string_view text, const auto& words) {
  return std::any_of(std::begin(words), std::end(words), [&](const char* word) { return contains(text, word); });
}

bool starts_with_any(std::string_view text, const auto& words) {
  return std::any_of(std::begin(words), std::end(words), [&](const char* word) { return text.starts_with(word); });
}

/// VBUS, VCC..., V5, 3V3
bool names_power(std::string_view name) {
  if (contains(name, "VBUS") || starts_with_any(name, kPowerStarts)) return true;
  if (name.size() >= 2 && name[0] == 'V' && is_digit(name[1])) return true;
  // 3V3, 12V and 5V_USB start with a digit and have a V somewhere after it.
  return !name.empty() && is_digit(name[0]) && contains(name, "V");
}

/// Of a name with an interface in it: V_USB, VUSB and USB_5V are what feeds it.
bool names_supply(std::string_view name) {
  // Judges the last part of the name: USB_5V gives 5V, which is power. Without a separator the
  // search gives npos, and npos + 1 is 0, so the whole name is tested.
  if (names_power(name.substr(name.find_last_of("_-") + 1))) return true;
  // Skips the V and the separators after it, so V_USB and VUSB both give USB. The caller must have
  // found an interface word in the name: for a plain V there is nothing to find, and substr would
  // throw.
  return name.starts_with('V') && starts_with_any(name.substr(name.find_first_not_of("_-", 1)), kHighSpeedWords);
}

/// Null for a name that tells nothing.
const char* classify_net_name(std::string_view net) {
  const std::string upper_name = ascii_upper(net);
  std::string_view name = upper_name;  // without the signs before it
  // +3V3 becomes 3V3. For a name made only of signs the search gives npos, and min cuts that to
  // the length, which leaves an empty name.
  name.remove_prefix(std::min(name.find_first_not_of("+-/\\"), name.size()));
  // Only the part after the last slash is tested, so PSU/GND is ground. The order of these tests
  // matters, as the first match wins.
  if (is_ground_name(name.substr(name.rfind('/') + 1))) return "GND";
  if (names_power(name)) return "Power";
  // Tested before the clock words, so USB_CLK is HighSpeed and not Clock.
  if (contains_any(name, kHighSpeedWords)) return names_supply(name) ? "Power" : "HighSpeed";
  if (contains_any(name, kClockWords) || name.ends_with("SCK")) return "Clock";
  return nullptr;
}

/// {name, pos, neg} for each net whose name has a partner.
Json find_pairs(const std::vector<std::string>& nets) {
  std::map<std::string, std::string> by_upper_name;
  // Of nets that differ only in case, the later one in the list stays.
  for (const std::string& net : nets) by_upper_name[ascii_upper(net)] = net;
  Json pairs = Json::array();
  std::set<std::string> names;
  for (const auto& [key, net] : by_upper_name) {
    for (const auto& [positive, negative] : kPairSuffixes) {
      // A net called just DP would leave no stem to name a pair by.
      if (!key.ends_with(positive) || key.size() == positive.size()) continue;
      std::string stem = key.substr(0, key.size() - positive.size());
      const auto partner = by_upper_name.find(stem + std::string(negative));
      if (partner == by_upper_name.end()) continue;
      // Cut only after the search, since the partner's name needs the underscores: ETH_TX_+ looks
      // for ETH_TX_- and the pair is then called ETH_TX.
      stem.erase(stem.find_last_not_of('_') + 1);
      // Different pairs can come to one name: AP with AN and A_P with A_N both give A. AP sorts
      // first, so its pair is kept.
      if (names.insert(stem).second) {
        pairs.push_back(Json::object({{"name", stem}, {"pos", net}, {"neg", partner->second}}));
      }
      // Also reached when the name is already taken, so a net is never tried with a further suffix
      // once it has a partner.
      break;
    }
  }
  return pairs;
}

}  // namespace

Json engine_auto_classes(const CheckInput& input) {
  const BoardModel& board = engine_board(input);
  const std::vector<std::string> nets = text_items((*board.json)["nets"]);
  std::map<std::string, std::vector<std::string>> classes;
  std::size_t unclassified = 0;
  for (const std::string& net : nets) {
    if (const char* name = classify_net_name(net)) {
      classes[name].push_back(net);
    } else {
      ++unclassified;
    }
  }
  Json by_name = Json::object(), net_classes = Json::array();
  for (const auto& [name, members] : classes) {
    by_name.set(name, members);
    Json net_class = Json::object({{"name", name}, {"nets", members}});
    // Only Power gets a width, 0.5 mm unless powerWidthMm says otherwise; the other classes are
    // proposed as bare lists of nets.
    if (name == "Power") net_class.set("width", length_arg(input.args(), "powerWidthMm", 0.5));
    net_classes.push_back(std::move(net_class));
  }
  const Json pairs = find_pairs(nets);
  return Json::object(
      {{"success", true},
       {"applied", false},
       {"proposal", Json::object({{"classes", by_name}, {"pairs", pairs}, {"unclassified", unclassified}})},
       {"applyArgs", Json::object({{"net_classes", net_classes}, {"diff_pairs", pairs}})},
       {"_hint", kHint}});
}

}  // namespace eda
