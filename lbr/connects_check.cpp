/*
 * Looks up the pin and the pad that connects name, and notes those that aren't there along with
 * the pads left free. A text is parsed and then takes the same path as a parsed tree: the
 * devicesets are walked device by device, and each device adds to one shared report and one shared
 * set of free pads. The verdict comes after that walk, because it rests on the totals.
 */
#include "lbr/connects_check.h"

#include <algorithm>
#include <set>

#include "core/base/text.h"
#include "lbr/component.h"
#include "lbr/error.h"
#include "lbr/pin_pads.h"
#include "lbr/xml.h"

namespace lbr {

namespace {

constexpr std::size_t kMaxBadReferences = 8;
constexpr std::size_t kMaxUnconnectedPads = 12;

using Pins = std::set<std::pair<std::string, std::string>>;  // gate and name

std::optional<std::string> optional_attr(const LbrElement& element, std::string_view key) {
  const std::string* value = lbr_attr(element.attributes, key);
  return value ? std::optional(*value) : std::nullopt;
}

// A reference past the limit is dropped, yet its connect is still counted and the list stays
// non-empty, which is all that the verdict asks.
void add_reference(std::vector<LbrConnectsReport::Reference>& references, const LbrElement& connect) {
  if (references.size() < kMaxBadReferences)
    references.emplace_back(optional_attr(connect, "pin"), optional_attr(connect, "pad"));
}

/// Adds the pads that no connect uses to `free_pads`.
void check_device(const LbrElement& library, const LbrElement& device, const Pins& pins,
                  std::set<std::string>& free_pads, LbrConnectsReport& report) {
  // A device whose package isn't in the library gets an empty set of pads, so each of its connects
  // counts as a bad pad reference.
  const LbrElement* package =
      lbr_find_named(lbr_contents(library, "packages"), "package", lbr_attr_text(device.attributes, "package"));
  const std::vector<std::string> names = package ? lbr_pad_names(*package) : std::vector<std::string>();
  const std::set<std::string> pads(names.begin(), names.end());
  std::set<std::string> unused = pads;
  for (const LbrElement& connect : lbr_contents(device, "connects")) {
    ++report.connects;
    if (!pins.contains({lbr_attr_text(connect.attributes, "gate"), lbr_attr_text(connect.attributes, "pin")}))
      add_reference(report.bad_pin_refs, connect);
    // One connect may join several pads: "2 4" is two names, and a single unknown one makes the
    // connect a bad reference. An empty list needs its own test, since all_of is true for it.
    const std::vector<std::string> joined = split_words(lbr_attr_text(connect.attributes, "pad"));
    if (joined.empty() || !std::ranges::all_of(joined, [&](const std::string& pad) { return pads.contains(pad); }))
      add_reference(report.bad_pad_refs, connect);
    for (const std::string& pad : joined) unused.erase(pad);
  }
  // Pads are merged by name alone: a pad 3 that one device uses and another leaves free is still
  // listed, and only once.
  free_pads.merge(unused);
}

Json references_to_json(const std::vector<LbrConnectsReport::Reference>& references) {
  Json list = Json::array();
  for (const auto& [pin, pad] : references) list.push_back(Json::array({pin, pad}));
  return list;
}

}  // namespace

LbrConnectsReport lbr_check_connects(const LbrElement& root, std::string_view component) {
  LbrConnectsReport report;
  std::set<std::string> free_pads;
  // A whole library is expected to have connects, but a single component only if it has pins.
  bool has_pins = component.empty();
  const LbrElement* library = lbr_find_deep(root, "library");
  // Must outlive `library`, which may point to it.
  const LbrElement nothing = lbr_element_new("library");
  if (!library) library = &nothing;
  for (const LbrElement& deviceset : lbr_contents(*library, "devicesets")) {
    if (!component.empty() && lbr_name(deviceset) != component) continue;
    const auto pins = lbr_component_pins(*library, deviceset);
    has_pins |= !pins.empty();
    for (const LbrElement& device : lbr_contents(deviceset, "devices"))
      check_device(*library, device, {pins.begin(), pins.end()}, free_pads, report);
  }
  for (const std::string& pad : free_pads)
    if (report.unconnected_pads.size() < kMaxUnconnectedPads) report.unconnected_pads.push_back(pad);

  // Only one reason is given: bad pins hide bad pads.
  if (report.connects == 0 && has_pins) {
    report.why = "no connects at all";
  } else if (!report.bad_pin_refs.empty()) {
    report.why = "connects reference missing pins";
  } else if (!report.bad_pad_refs.empty()) {
    report.why = "connects reference missing pads";
  }
  report.ok = !report.why;
  return report;
}

LbrConnectsReport lbr_check_connects(std::string_view text) {
  try {
    return lbr_check_connects(lbr_parse(text));
  } catch (const LbrError&) {
    LbrConnectsReport report;
    report.why = "library unreadable";
    return report;
  }
}

Json connects_report_to_json(const LbrConnectsReport& report) {
  return Json::object({{"ok", report.ok},
                       {"connects", report.connects},
                       {"badPinRefs", references_to_json(report.bad_pin_refs)},
                       {"badPadRefs", references_to_json(report.bad_pad_refs)},
                       {"unconnectedPads", report.unconnected_pads},
                       {"why", report.why}});
}

}  // namespace lbr
