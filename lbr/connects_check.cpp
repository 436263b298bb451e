#include "lbr/connects_check.h"

#include <algorithm>
#include <set>

#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/xml.h"

namespace lbr {

namespace {

constexpr std::size_t kMaxBadReferences = 8;
constexpr std::size_t kMaxUnconnectedPads = 12;

using Names = std::set<std::string_view>;

std::optional<std::string> optional_attr(const LbrElement& element, std::string_view key) {
  const std::string* value = lbr_attr(element.attributes, key);
  return value ? std::optional(*value) : std::nullopt;
}

void add_reference(std::vector<LbrConnectsReport::Reference>& references, const LbrElement& connect) {
  if (references.size() < kMaxBadReferences)
    references.emplace_back(optional_attr(connect, "pin"), optional_attr(connect, "pad"));
}

Json references_to_json(const std::vector<LbrConnectsReport::Reference>& references) {
  Json list = Json::array();
  for (const auto& [pin, pad] : references) list.push_back(Json::array({pin, pad}));
  return list;
}

}  // namespace

LbrConnectsReport lbr_check_connects(const LbrElement& root) {
  Names pins, pads;
  std::vector<const LbrElement*> connects;
  lbr_visit(root, [&](const LbrElement& element) {
    if (element.tag == "connect") connects.push_back(&element);
    const bool is_pin = element.tag == "pin";
    if (!is_pin && element.tag != "smd" && element.tag != "pad") return;
    if (const std::string* name = lbr_attr(element.attributes, "name")) (is_pin ? pins : pads).insert(*name);
  });

  LbrConnectsReport report;
  report.connects = connects.size();
  std::set<std::string, std::less<>> connected;
  for (const LbrElement* connect : connects) {
    const std::string* pin = lbr_attr(connect->attributes, "pin");
    if (!pin || !pins.contains(*pin)) add_reference(report.bad_pin_refs, *connect);

    const std::vector<std::string> names = split_words(lbr_attr_text(connect->attributes, "pad"));
    if (names.empty() || !std::ranges::all_of(names, [&](const std::string& name) { return pads.contains(name); }))
      add_reference(report.bad_pad_refs, *connect);
    connected.insert(names.begin(), names.end());
  }
  for (const std::string_view pad : pads) {
    if (report.unconnected_pads.size() == kMaxUnconnectedPads) break;
    if (!connected.contains(pad)) report.unconnected_pads.emplace_back(pad);
  }

  if (connects.empty()) {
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
