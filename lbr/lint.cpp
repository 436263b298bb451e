/*
 * Gathers advice on a library into one report. The devicesets are checked for what a buyer needs,
 * first each one as a whole, then its variants one by one, then the variants against each other;
 * the findings about the drawings follow. The checks append to one list, and the report is only ok
 * when that list stays empty.
 */
#include "lbr/lint.h"

#include <map>

#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"

namespace lbr {

namespace {

constexpr std::size_t kMaxNamedDuplicates = 3;

void check_variants(const LbrPartsDeviceset& deviceset, std::vector<LbrFinding>& findings) {
  const std::size_t variants = deviceset.variants.size();
  // A single variant can't be mistaken for another one.
  if (variants < 2) return;

  std::map<std::string, int> uses;  // by MPN
  std::size_t with_mpn = 0;
  for (const LbrVariant& variant : deviceset.variants) {
    if (!variant.mpn()) continue;
    ++with_mpn;
    ++uses[*variant.mpn()];
  }
  const auto add = [&](std::string_view code, std::string_view detail) {
    findings.push_back(Json::object({{"code", code}, {"deviceset", deviceset.name}, {"detail", detail}}));
  };
  // With 3 variants of which 2 have an MPN, this is the one finding: the return below leaves out
  // the search for duplicates, which would tell little while numbers are missing.
  if (with_mpn < variants) {
    add("variants_indistinguishable",
        fill("{} variants but only {} carry an MPN. Variants that share a symbol, footprint and 3D body are "
             "distinguishable ONLY by metadata - an automotive grade part and a baseline one look identical here.",
             {std::to_string(variants), std::to_string(with_mpn)}));
    return;
  }
  std::vector<std::string> duplicates;
  // The map is sorted, so the message names the first three repeated numbers in alphabetical
  // order, however many there are.
  for (const auto& [mpn, count] : uses)
    if (count > 1 && duplicates.size() < kMaxNamedDuplicates) duplicates.push_back(mpn);
  if (duplicates.empty()) return;
  add("duplicate_variant_mpn", fill("Two or more variants share the same MPN ({}), so they are not actually different "
                                    "parts - or one MPN is wrong.",
                                    {join(duplicates, ", ")}));
}

void check_deviceset(const LbrPartsDeviceset& deviceset, std::vector<LbrFinding>& findings) {
  if (deviceset.description.empty()) {
    findings.push_back(Json::object(
        {{"code", "deviceset_no_description"},
         {"deviceset", deviceset.name},
         {"detail",
          "No <description>. Fusion's Content Manager shows this to whoever places the part; without it they are "
          "picking on a symbol outline alone."}}));
  }
  // Each incomplete variant gets its own finding, with the missing names as a list for programs
  // and in the sentence for people.
  for (const LbrVariant& variant : deviceset.variants) {
    if (variant.missing.empty()) continue;
    findings.push_back(Json::object({{"code", "variant_missing_part_numbers"},
                                     {"deviceset", deviceset.name},
                                     {"variant", variant.full_name},
                                     {"missing", variant.missing},
                                     {"detail", fill("Missing {}. This bridge's own BOM export reads these exact "
                                                     "attribute names, so the BOM comes out blank for this part.",
                                                     {join(variant.missing, ", ")})}}));
  }
  check_variants(deviceset, findings);
}

}  // namespace

LbrLintReport lbr_lint(const LbrElement& root) {
  const LbrLibraryParts parts = lbr_library_parts(root);
  LbrLintReport report;
  report.totals = parts.totals;
  for (const LbrPartsDeviceset& deviceset : parts.devicesets) check_deviceset(deviceset, report.findings);
  for (LbrFinding& finding : lbr_geometry_findings(root)) report.findings.push_back(std::move(finding));
  // This has to come after both kinds of findings have been added.
  report.ok = report.findings.empty();
  return report;
}

LbrLintReport lbr_lint(std::string_view text) {
  try {
    return lbr_lint(lbr_parse_to_read(text));
  } catch (const LbrError& error) {
    // In this report `ok` stays false and the totals stay unset, which tells an unreadable library
    // from one with findings.
    LbrLintReport report;
    report.error = error.what();
    return report;
  }
}

}  // namespace lbr
