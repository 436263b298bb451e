/*
 * Puts an EAGLE library through a row of named checks and gathers the outcomes in one report. Both
 * entry points start with the size and go on to check_text only if that is sane; there the text is
 * parsed, its content checked and its part metadata linted. Each check adds an entry to the
 * report, passed or not. `finished` derives the errors and the verdict from these entries, so it
 * has to run last. The summary and the JSON are then made from the finished report.
 */
#include "lbr/preflight.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <map>
#include <set>

#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "lbr/connects_check.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"

namespace lbr {

namespace {

namespace fs = std::filesystem;

// The least that passes: 200 bytes are accepted, 199 are not.
constexpr std::uintmax_t kSmallestLibraryBytes = 200;
// Limits details whose text comes from the connects check or the parser, which may be long.
constexpr std::size_t kMaxProblemChars = 160;
constexpr std::size_t kMaxNamedDuplicates = 6;

/// What EAGLE accepts for the `align` of a text.
constexpr std::string_view kAnchorNames[] = {"bottom-left",  "bottom-center", "bottom-right", "center-left", "center",
                                             "center-right", "top-left",      "top-center",   "top-right"};

// Gives the last argument of `add` a readable name where it is passed.
constexpr bool kMayComeLater = true;

void add(LbrPreflightReport& report, std::string_view check, bool ok, std::string detail, bool may_come_later = false) {
  report.checks.push_back({std::string(check), ok, std::move(detail), may_come_later});
}

std::string error_text(const LbrCheck& check) { return fill("{}: {}", {check.check, check.detail}); }

// Whoever calls this already has the bytes or their number, so file-readable is passed here. The
// answer tells whether parsing is worth a try.
bool check_size(std::uintmax_t bytes, LbrPreflightReport& report) {
  const std::string size = std::to_string(bytes);
  const bool is_sane = bytes >= kSmallestLibraryBytes;
  add(report, "file-readable", true, size + " bytes");
  add(report, "size-sane", is_sane, size + " bytes - a real EAGLE library is never this small (truncated transfer?)");
  return is_sane;
}

void check_aligns(const LbrElement& root, LbrPreflightReport& report) {
  std::size_t count = 0;
  std::set<std::string> values;
  for (const LbrElement* text : lbr_find_all_deep(root, "text")) {
    const std::string* align = lbr_attr(text->attributes, "align");
    // A text without an align is fine. The comparison is exact, so a value in other letter case
    // counts as wrong.
    if (!align || std::ranges::find(kAnchorNames, *align) != std::end(kAnchorNames)) continue;
    ++count;
    // The set names each wrong value once and in sorted order, while `count` has every element:
    // three texts with two different values give a 3 and two names.
    values.insert(*align);
  }
  if (count == 0) return add(report, "text-align-valid", true, "all <text> align values are EAGLE values");
  std::vector<std::string> quoted;
  for (const std::string& value : values) quoted.push_back(py_str_literal(value));
  add(report, "text-align-valid", false,
      fill("{} <text> element(s) carry a non-EAGLE align value ([{}]); Fusion will list a warning for each on open. "
           "Fix upstream (zurn-lbr group captions).",
           {std::to_string(count), join(quoted, ", ")}));
}

void check_connects(const LbrElement& root, LbrPreflightReport& report) {
  const LbrConnectsReport connects = lbr_check_connects(root);
  // Without a single connect, a failure may only mean that no device has been joined yet. Once
  // there is one, a failure counts in the summary as well.
  const bool may_come_later = connects.connects == 0;
  add(report, "connects-resolve", connects.ok,
      connects.ok ? fill("{} connect(s), all resolving", {std::to_string(connects.connects)})
                  : first_chars(connects.why.value_or("invalid"), kMaxProblemChars),
      may_come_later);
}

/// "SOT23/1 x2" for each pad name that occurs more than once in `package`.
void note_duplicate_pads(const LbrElement& package, std::vector<std::string>& notes) {
  std::vector<std::pair<std::string_view, int>> counts;  // in the order in which names are met
  std::map<std::string_view, std::size_t> places;
  // Both kinds are counted together, so an smd 1 and a pad 1 in one package make "1 x2".
  for (const char* tag : {"smd", "pad"}) {
    for (const LbrElement* pad : lbr_find_all_deep(package, tag)) {
      const std::string* name = lbr_attr(pad->attributes, "name");
      if (!name) continue;
      // Maps a new name to the place that its counter takes on the next line. The names are views
      // into the tree, which outlives this function.
      const auto [place, is_new] = places.try_emplace(*name, counts.size());
      if (is_new) counts.emplace_back(*name, 0);
      ++counts[place->second].second;
    }
  }
  for (const auto& [name, count] : counts)
    if (count > 1) notes.push_back(fill("{}/{} x{}", {lbr_name(package), name, std::to_string(count)}));
}

void check_pads(const std::vector<const LbrElement*>& packages, LbrPreflightReport& report) {
  std::vector<std::string> notes;
  for (const LbrElement* package : packages) note_duplicate_pads(*package, notes);
  if (notes.empty()) return add(report, "pads-unique", true, "all pad names unique per package");
  // Without the min, resize would fill a shorter list up with empty notes. Of eight duplicates the
  // first six are named.
  notes.resize(std::min(notes.size(), kMaxNamedDuplicates));
  add(report, "pads-unique", false,
      fill("duplicate pad names - Fusion's importer refuses the ENTIRE library over these: {}. Rename to e.g. 17, "
           "17@2, 17@3...",
           {join(notes, ", ")}));
}

void check_content(const LbrElement& root, LbrPreflightReport& report) {
  // A wrong root is noted, but the checks below run all the same, so one report shows as many
  // problems as possible.
  add(report, "root-is-eagle", root.tag == "eagle", fill("root is <{}>", {root.tag}));
  const std::vector<const LbrElement*> packages = lbr_find_all_deep(root, "package");
  const std::size_t symbols = lbr_find_all_deep(root, "symbol").size();
  const std::size_t devicesets = lbr_find_all_deep(root, "deviceset").size();

  add(report, "packages-nonempty", !packages.empty(),
      packages.empty() ? "EMPTY <packages> - Fusion opens this to a silent 'No Components' library"
                       : std::to_string(packages.size()) + " package(s)",
      kMayComeLater);
  add(report, "symbols-present", symbols > 0, std::to_string(symbols) + " symbol(s)", kMayComeLater);
  check_aligns(root, report);
  add(report, "devicesets-present", devicesets > 0,
      devicesets > 0 ? std::to_string(devicesets) + " deviceset(s)"
                     : "no <deviceset> - EDIT <name>.dev will raise Fusion's Create-new prompt",
      kMayComeLater);
  // A library that lacks packages or symbols has failed a check above for it, and gets no
  // connects-resolve entry at all.
  if (!packages.empty() && symbols > 0) check_connects(root, report);
  // Needs no condition: without packages there are no notes, and the check passes.
  check_pads(packages, report);
}

void add_metadata(const LbrElement& root, LbrPreflightReport& report) {
  LbrLintReport lint = lbr_lint(root);
  // The metadata fields are filled only here, so they stay unset for a text that was too small or
  // couldn't be parsed.
  report.metadata_ok = lint.ok;
  report.part_totals = lint.totals;
  if (!lint.ok) {
    report.metadata_hint = fill(
        "The library will open, but {} part-metadata warning(s) mean an EE cannot order from it: MPN / "
        "MANUFACTURER / a distributor PN (MOUSER_PN, DIGIKEY_PN, LCSC_PN) are what this bridge's own BOM export "
        "reads, and variants that share geometry are told apart ONLY by these. See fusion_library_parts for the "
        "per-variant breakdown.",
        {std::to_string(lint.findings.size())});
  }
  // Moved last, because the hint above still needs the number of findings.
  report.metadata_warnings = std::move(lint.findings);
}

void check_text(std::string_view text, LbrPreflightReport& report) {
  try {
    const LbrElement root = lbr_parse_to_read(text);
    add(report, "xml-parses", true, "");
    check_content(root, report);
    add_metadata(root, report);
  } catch (const LbrError& error) {
    // A parse error becomes a failed check and not an exception for the caller.
    add(report, "xml-parses", false, first_chars(error.detail(), kMaxProblemChars));
  }
}

LbrPreflightReport finished(LbrPreflightReport report) {
  // Takes the failed checks in their order, including those that may come later: `ok` is the
  // strict verdict, and only the summary is lenient.
  for (const LbrCheck& check : report.checks)
    if (!check.ok) report.errors.push_back(error_text(check));
  report.ok = report.errors.empty();
  return report;
}

}  // namespace

LbrPreflightReport lbr_preflight(const std::string& path) {
  LbrPreflightReport report;
  const fs::path file(path);
  std::error_code problem;
  const fs::file_status status = fs::status(file, problem);
  // Only a regular file is asked for its size. For anything else `problem` keeps what the status
  // call left in it, so the one test below covers both calls.
  const std::uintmax_t bytes = fs::is_regular_file(status) ? fs::file_size(file, problem) : 0;
  if (problem) {
    const bool is_missing = status.type() == fs::file_type::not_found;
    add(report, "file-readable", false,
        fill("[Errno {}] {}: {}", {std::to_string(problem.value()),
                                   is_missing ? "No such file or directory" : "cannot read", py_str_literal(path)}));
  } else if (!fs::is_regular_file(status)) {
    // The path exists, as there was no error, but there is no regular file to read.
    add(report, "file-readable", false, fill("[Errno 21] Is a directory: {}", {py_str_literal(path)}));
  } else if (check_size(bytes, report)) {
    // The content is read only after the size has passed.
    check_text(read_file(file).text, report);
  }
  return finished(std::move(report));
}

// The text's length stands in for the file size, and the report has a file-readable entry here,
// too, so callers can treat both kinds of report alike.
LbrPreflightReport lbr_preflight_text(std::string_view text) {
  LbrPreflightReport report;
  if (check_size(text.size(), report)) check_text(text, report);
  return finished(std::move(report));
}

std::vector<std::string> lbr_preflight_summary(const LbrPreflightReport& report) {
  std::vector<std::string> problems;
  // Goes back to the checks because the strings in `errors` no longer tell which failures may come
  // later.
  for (const LbrCheck& check : report.checks)
    if (!check.ok && !check.may_come_later) problems.push_back(error_text(check));
  return problems;
}

Json preflight_report_to_json(const LbrPreflightReport& report) {
  Json checks = Json::array();
  for (const LbrCheck& check : report.checks)
    checks.push_back(Json::object({{"check", check.check}, {"ok", check.ok}, {"detail", check.detail}}));
  Json json = Json::object({{"ok", report.ok}, {"checks", checks}, {"errors", report.errors}});
  // Tests whether there is a verdict, not what it is: a false one is written as well. Keys without
  // a value are left out, so a missing metadataOk means that the lint gave no result.
  if (report.metadata_ok) json.set("metadataOk", *report.metadata_ok);
  if (report.metadata_warnings) json.set("metadataWarnings", *report.metadata_warnings);
  if (report.part_totals) json.set("partTotals", part_totals_to_json(*report.part_totals));
  if (report.metadata_hint) json.set("_metadataHint", *report.metadata_hint);
  return json;
}

}  // namespace lbr
