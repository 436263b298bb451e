/*
 * Finds a fabricator's limits for a board in the wiki's files. A fetch turns the vendor's name
 * into a file name, downloads that file and lets fab_record_in choose among its records. The
 * chosen record then leads fab_layer_setup through the index of rule packs to the rules file
 * beside it. Failures to get a record come back as text in `problem`, while a missing layer setup
 * is just null.
 */
#include "bridge/checks/fab_records.h"

#include <algorithm>

#include "bridge/checks/rule_packs.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/system/http.h"
#include "designs/layer_stack.h"

namespace {

// For each download, not for all of them together.
constexpr double kTimeoutSeconds = 30;

/// "Pcb Way!" is pcbway. What is left can't lead to another place of the wiki.
std::string vendor_slug(std::string_view vendor) {
  // Lower case comes first, since the filter below keeps only a to z, digits and hyphens: "JLC-PCB
  // 2" becomes jlc-pcb2.
  std::string slug = ascii_lower(vendor);
  std::erase_if(slug, [](char c) { return !(c >= 'a' && c <= 'z') && !(c >= '0' && c <= '9') && c != '-'; });
  return slug;
}

/// Null when none fits.
const Json* choose_record(const Json& records, std::int64_t copper_layers, const std::optional<std::string>& process) {
  // The pointer leads into `records`, so it lasts only as long as the caller's file.
  const auto first = [&](auto fits) -> const Json* {
    const auto found = std::ranges::find_if(records.items(), fits);
    return found == records.items().end() ? nullptr : &*found;
  };
  const auto of_process = [&](const Json& record) {
    return record.is_object() && (!process || record["process"] == Json(*process));
  };
  // With records for 2 and 4 layers, a 6-layer board gets whichever stands first, and its
  // layerCount still tells which that is. A process that was asked for is never traded for
  // another: then the answer is null.
  const Json* exact =
      first([&](const Json& record) { return of_process(record) && record["layerCount"] == Json(copper_layers); });
  return exact ? exact : first(of_process);
}

}  // namespace

FabRecord fab_record_in(const Json& file, std::string_view vendor, std::int64_t copper_layers,
                        const std::optional<std::string>& process) {
  const Json* found = choose_record(file["records"], copper_layers, process);
  if (!found)
    return {{},
            fill("{} has no record for a {}-layer board{}",
                 {vendor, std::to_string(copper_layers), process ? " (" + *process + ")" : ""})};
  // A copy, because the file is const and the record gets the vendor's name as the file spells it,
  // not as the caller did.
  Json record = *found;
  record.set("vendor", file["vendor"]);
  return {std::move(record), {}};
}

FabRecord fab_record_fetch(HandlerContext& context, std::string_view vendor, std::int64_t copper_layers,
                           const std::optional<std::string>& process) {
  const std::string address = design_rules_address(context, "/rules/records/" + vendor_slug(vendor) + ".json");
  const HttpAnswer answer = http_get(address, kTimeoutSeconds);
  if (answer.status != 200)
    return {{},
            fill("no fab record for {} (HTTP {} from zurn/pcb-design-rules)", {vendor, std::to_string(answer.status)})};

  std::string problem;
  const std::optional<Json> file = parse_json(to_utf8(answer.body), &problem);
  if (!file) return {{}, address + ": " + problem};
  return fab_record_in(*file, vendor, copper_layers, process);
}

Json fab_layer_setup(const HandlerContext& context, std::string_view vendor, const Json& record) {
  const Json index = design_rules_index_fetch(context).index;
  // Compares with the record's layerCount, not the board's, so the setup belongs to the limits in
  // use even where the record is for another number of layers.
  const auto is_beside = [&](const Json& pack) {
    return pack["vendorSlug"] == Json(vendor_slug(vendor)) && pack["process"] == record["process"] &&
           pack["layerCount"] == record["layerCount"] && pack["files"]["fusionEdru"].is_text();
  };
  const auto pack = std::ranges::find_if(index["vendors"].items(), is_beside);
  if (pack == index["vendors"].items().end()) return {};
  const std::string address = design_rules_address(context, "/" + (*pack)["files"]["fusionEdru"].as_text());
  const HttpAnswer rules = http_get(address, kTimeoutSeconds);
  // A failed download and rules without a layerSetup both end as an empty text, and so as null.
  const std::string setup = rules.status == 200 ? designs::design_rule(rules.body, "layerSetup") : "";
  return setup.empty() ? Json() : Json::object({{"value", setup}, {"url", address}});
}
