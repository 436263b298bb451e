/*
 * Turns the JSON answers of the checks into report sections with a title, a summary line, labelled
 * rows and a verdict. A constant table ties each check to the companions it needs and to the
 * function that tells its answer; the report's builder walks that table and passes each answer to
 * report_section. A failed answer becomes a 'not run' summary, any other goes to its tell
 * function, and faults are put in front last of all, so that they can overrule the verdict. The
 * tell functions share helpers that print JSON values, merge rows with the same label and cut long
 * lists. Nothing is kept between calls.
 */
#include "eda-checks/report_sections.h"

#include <algorithm>
#include <limits>

#include "core/base/text.h"
#include "eda-checks/fabrication/bom_records.h"

namespace eda {
namespace {

/// How a value from a check's answer is printed: lists and records without their empty members.
std::string value_text(const Json& value) {
  // An empty text means "nothing to say"; the callers here that build lists leave it out.
  if (value.is_null()) return {};
  if (value.is_text()) return value.as_text();
  if (!value.is_array() && !value.is_object()) return json_text(value);
  // Calls itself for nested values. An object with x 1, y null and z [2, 3] is printed as "x 1, z
  // 2, 3".
  std::vector<std::string> texts;
  for (const auto& [name, member] : value.members())
    if (const std::string text = value_text(member); !text.empty()) texts.push_back(fill("{} {}", {name, text}));
  for (const Json& item : value.items()) {
    if (std::string text = value_text(item); !text.empty()) texts.push_back(std::move(text));
  }
  return join(texts, ", ");
}

std::string count_text(const Json& list) { return std::to_string(list.items().size()); }

/// The members that say something, with a blank between them.
std::string texts_of(const Json& record, std::initializer_list<std::string_view> keys) {
  // Absent members leave no gap. For the keys objects, layer and at, a record with objects [R1,
  // C2] and layer Top gives "R1, C2 Top".
  std::vector<std::string> texts;
  for (const std::string_view key : keys) {
    if (std::string text = value_text(record[key]); !text.empty()) texts.push_back(std::move(text));
  }
  return join(texts, " ");
}

// A merged row shows up to 12 values, and a label may stand on up to 3 rows before they are
// merged.
constexpr std::size_t kMostInLine = 12, kMostAlike = 3;

/// The first ones, and how many more there are.
std::string some_of(const std::vector<std::string>& texts) {
  // 14 texts give the first 12 and then "and 2 more".
  std::vector<std::string> first = texts;
  first.resize(std::min(texts.size(), kMostInLine));
  const std::size_t more = texts.size() - first.size();
  return join(first, "; ") + (more > 0 ? fill(" and {} more", {std::to_string(more)}) : "");
}

// The values of all rows that share this label, in their original order.
struct RowGroup {
  std::string label;
  std::vector<std::string> values;
};

std::vector<RowGroup> grouped_by_label(const std::vector<Row>& rows) {
  std::vector<RowGroup> groups;
  for (const Row& row : rows) {
    // A linear search that keeps the groups in the order in which their labels first appear, so
    // the rows stay in the order of the answer.
    auto group = std::ranges::find(groups, row.label, &RowGroup::label);
    // insert returns an iterator to the new group, which stays usable even if the vector had to
    // move its elements.
    if (group == groups.end()) group = groups.insert(group, {row.label, {}});
    group->values.push_back(row.value);
  }
  return groups;
}

/// Rows with one label are one with their number, where they are many.
std::vector<Row> without_repeats(const std::vector<Row>& rows) {
  // Three rows with one label stay three rows; four become a single row labelled "..., 4 times".
  // Rows with equal labels also end up next to each other: A, B, A becomes A, A, B.
  std::vector<Row> lines;
  for (const auto& [label, values] : grouped_by_label(rows)) {
    if (values.size() > kMostAlike)
      lines.push_back({fill("{}, {} times", {label, std::to_string(values.size())}), some_of(values)});
    else
      for (const std::string& value : values) lines.push_back({label, value});
  }
  return lines;
}

/// A row for each record, `most` at most. What is left out is counted.
template <typename MakeRow>
void add_rows(ReportSection& section, const Json& records, std::size_t most, MakeRow make_row) {
  // Rows are merged before they are cut, so 40 violations of one rule use up one row of the limit
  // and not 40.
  std::vector<Row> rows;
  for (const Json& record : records.items()) rows.push_back(make_row(record));
  rows = without_repeats(rows);
  // The comparison guards the unsigned subtraction, which would wrap around for a short list.
  const std::size_t more = rows.size() > most ? rows.size() - most : 0;
  rows.resize(rows.size() - more);
  std::ranges::move(rows, std::back_inserter(section.rows));
  // Counts rows after merging, not records: 35 rows with a limit of 30 give 30 rows and "5 more".
  if (more > 0) section.rows.push_back({"not listed", fill("{} more", {std::to_string(more)})});
}

/// A finding of a review, which may stand for many.
Row finding_row(const Json& finding, std::string label, std::string value) {
  // A finding without a count stands for itself and keeps the label and value it was given.
  if (!finding.contains("count")) return {std::move(label), std::move(value)};
  // For a counted finding the value passed in is dropped in favour of its subjects: count 5 of
  // [U1, U2] gives "..., 5 times" with "U1; U2".
  std::vector<std::string> subjects;
  for (const Json& subject : finding["of"].items()) subjects.push_back(value_text(subject));
  return {fill("{}, {} times", {label, value_text(finding["count"])}), some_of(subjects)};
}

// No list is longer than kAll, so add_rows never cuts one with it.
constexpr std::size_t kAll = std::numeric_limits<std::size_t>::max(), kMostFindings = 30;

// Three outcomes: a flag that is absent or no boolean gives info and neither a pass nor a fail.
Verdict verdict_of(const Json& flag) {
  return flag.is_true() ? Verdict::pass : flag.is_false() ? Verdict::needs_work : Verdict::info;
}

/// A check that had nothing to look at has proven nothing.
Verdict verdict_on(const Json& looked_at, const Json& flag) {
  // With 0 pins looked at, an ok of true still gives info.
  return looked_at == Json(0) ? Verdict::info : verdict_of(flag);
}

/// The first of these members that is an integer, or null.
Json first_integer(const Json& answer, std::initializer_list<std::string_view> keys) {
  // The keys are in order of preference. Asking for an integer passes over a member of that name
  // that holds something else, such as a list.
  for (const std::string_view key : keys) {
    if (answer[key].is_integer()) return answer[key];
  }
  return {};
}

// The reply comes from a board tool or the caller, not from a check here, so its counts are looked
// for under several names.
void tell_drc(const Json& drc, ReportSection& section) {
  const Json violations = first_integer(drc, {"errors", "violationCount"});
  const Json unconnected = first_integer(drc, {"unconnected", "airwires", "unrouted"});
  // An unknown count is shown as "?", so that nobody reads it as zero.
  const auto shown = [](const Json& count) { return count.is_null() ? "?" : value_text(count); };
  section.summary = fill("{} violations, {} unconnected", {shown(violations), shown(unconnected)});
  add_rows(section, drc["violations"], kMostFindings, [](const Json& violation) {
    return Row{value_text(violation["rule"]), texts_of(violation, {"objects", "layer", "at"})};
  });
  // Without a count of violations there is no basis for a verdict, so it is left as it was.
  if (violations.is_null()) return;
  // A pass needs both counts to be known and zero.
  if (violations.as_int() != 0 || unconnected.as_int() != 0) {
    section.verdict = Verdict::needs_work;
  } else if (!unconnected.is_null()) {
    section.verdict = Verdict::pass;
  }
}

/// Lengths stand under names of their own.
Row limit_row(const Json& limit) {
  // The member named limit holds the limit's name, which is why the value beside it stands under
  // limit_ with an underscore.
  const std::string name = value_text(limit["limit"]);
  if (limit.contains("boardMm"))
    return {name, fill("board {} mm, limit {} mm", {value_text(limit["boardMm"]), value_text(limit["limitMm"])})};
  return {name, fill("board {}, limit {}", {value_text(limit["board"]), value_text(limit["limit_"])})};
}

void tell_fab(const Json& answer, ReportSection& section) {
  const Json &outside = answer["outsideLimits"], &fab = answer["fab"];
  // The later ones say more.
  for (const Json* name : {&fab["name"], &fab["vendor"], &outside[0]["source"]["name"]})
    if (name->is_text()) section.title = "Fab limits (" + first_chars(name->as_text(), 40) + ")";
  section.summary = count_text(outside) + " outside the fab's limits";
  add_rows(section, outside, kAll, limit_row);
  // Only what was measured gets a row; find gives a null pointer for the rest. These rows follow
  // those for the exceeded limits.
  for (const char* key : {"track", "viaDrill", "padHole", "edgeClearance", "silkText", "boardSize"}) {
    const Json* measured = answer["measured"].find(key);
    if (measured) section.rows.push_back({std::string("measured ") + key, value_text((*measured)["mm"]) + " mm"});
  }
  // Stays info if the answer has no fits.
  section.verdict = verdict_of(answer["fits"]);
}

void tell_assembly(const Json& answer, ReportSection& section) {
  const Json& service = answer["service"];
  section.summary = service.is_null() ? "none passes yet" : "tier: " + value_text(service);
  // Both tiers are gone through even when one passes, so a section with a pass can still list what
  // rules out the other tier.
  for (const std::string tier : {"economic", "standard"}) {
    for (const Json& rule : answer[tier]["rules"].items()) {
      if (rule["ok"].is_false())
        section.rows.push_back({tier + ": " + value_text(rule["rule"]), value_text(rule["detail"])});
    }
  }
  // service names the tier that the board qualifies for; null means that neither does.
  section.verdict = service.is_null() ? Verdict::needs_work : Verdict::pass;
}

void tell_schematic(const Json& answer, ReportSection& section) {
  const Json& counts = answer["counts"];
  section.summary =
      fill("{} errors, {} warnings, {} pins on {} nets", {value_text(counts["error"]), value_text(counts["warning"]),
                                                          value_text(answer["pins"]), value_text(answer["nets"])});
  add_rows(section, answer["summary"], kMostFindings, [](const Json& finding) {
    // The pin, net or parts say where to look and are preferred to the message, which is used only
    // when all three are empty.
    const std::string place = texts_of(finding, {"pin", "net", "ics"});
    return finding_row(finding, value_text(finding["check"]), place.empty() ? value_text(finding["message"]) : place);
  });
  section.verdict = verdict_on(answer["pins"], answer["ok"]);
}

void tell_comparison(const Json& answer, ReportSection& section) {
  section.summary = answer["inStep"].is_false() ? "the board isn't what its schematic means" : "they mean the same";
  section.verdict = verdict_of(answer["inStep"]);
}

void tell_pins_and_pads(const Json& answer, ReportSection& section) {
  section.summary = fill("{} of {} parts match", {value_text(answer["matching"]), value_text(answer["partsChecked"])});
  add_rows(section, answer["mismatches"], kAll, [](const Json& part) {
    return Row{value_text(part["ref"]), fill("pins without pad {} / pads without pin {}",
                                             {value_text(part["pinsWithoutPad"]), value_text(part["padsWithoutPin"])})};
  });
  section.verdict = verdict_on(answer["partsChecked"], answer["ok"]);
}

// Sets no verdict, since the rows give widths to aim for and judge nothing. The title replaces the
// one from the table and states the targets that section_args passes.
void tell_impedance(const Json& answer, ReportSection& section) {
  section.title = "Controlled impedance (50 ohm, 90 ohm pairs)";
  section.summary = "track widths from the stack-up";
  add_rows(section, answer["layers"], kAll, [](const Json& layer) {
    return Row{value_text(layer["layer"]), fill("{}: 50 ohm {} mm; 90 ohm pair {} / {} mm",
                                                {value_text(layer["model"]), value_text(layer["width"]),
                                                 value_text(layer["diffWidth"]), value_text(layer["diffGap"])})};
  });
}

void tell_return_path(const Json& answer, ReportSection& section) {
  section.summary = count_text(answer["nets"]) + " net-layer runs over a gap in the reference copper";
  // The limit of 20 applies to rows after merging; the summary above counts all the runs.
  add_rows(section, answer["nets"], 20, [](const Json& run) {
    return Row{fill("{} on {}", {value_text(run["net"]), value_text(run["layer"])}),
               fill("{} mm of {} mm ({}%)",
                    {value_text(run["unreferencedMm"]), value_text(run["lengthMm"]), value_text(run["percent"])})};
  });
  section.verdict = verdict_of(answer["ok"]);
}

void tell_balance(const Json& answer, ReportSection& section) {
  // The 20 points are only words here. The judgement comes from the answer's balanced flag, so the
  // text has to follow the check's limit.
  section.summary = "copper share per layer; mirrored pairs within 20 points";
  add_rows(section, answer["layers"], kAll, [](const Json& layer) {
    return Row{value_text(layer["layer"]),
               fill("{}% ({} mm2)", {value_text(layer["percent"]), value_text(layer["copperMm2"])})};
  });
  section.verdict = verdict_of(answer["balanced"]);
}

void tell_heights(const Json& answer, ReportSection& section) {
  // Returns before the verdict is set. Without this, a board with no bodies would have no
  // collisions either and would count as a pass.
  if (answer["bodies"] == Json(0)) {
    section.summary = "not checked: no part has a 3D body";
    return;
  }
  // Designators that are bare copper have no body to miss and are left out of the count.
  const auto without =
      std::ranges::count_if(answer["noBody"].items(), [](const Json& ref) { return !is_bare_copper(ref.as_text()); });
  section.summary =
      fill("{} bodies; {} parts without a 3D body", {value_text(answer["bodies"]), std::to_string(without)});
  add_rows(section, answer["heights"], 8, [](const Json& part) {
    return Row{value_text(part["ref"]), fill("{} mm, {}", {value_text(part["heightMm"]), value_text(part["side"])})};
  });
  // All these rows share one label, so four or more collisions become a single row that lists at
  // most 12 of them.
  add_rows(section, answer["collisions"], kAll, [](const Json& collision) {
    return Row{"collision", fill("{} by {} mm", {value_text(collision["parts"]), value_text(collision["overlapMm"])})};
  });
  section.verdict = answer["collisions"].items().empty() ? Verdict::pass : Verdict::needs_work;
}

void tell_review(const Json& answer, ReportSection& section) {
  const Json& counts = answer["counts"];
  section.summary = fill("{} errors, {} warnings, {} notes",
                         {value_text(counts["error"]), value_text(counts["warning"]), value_text(counts["info"])});
  add_rows(section, answer["summary"], kMostFindings, [](const Json& finding) {
    return finding_row(finding, fill("{} ({})", {value_text(finding["check"]), value_text(finding["severity"])}),
                       value_text(finding["message"]));
  });
  // Only errors decide: a review with warnings and notes but 0 errors still passes.
  section.verdict = counts["error"] == Json(0) ? Verdict::pass : Verdict::needs_work;
}

// Shared by the three sections that need the stack-up, so that they ask for it in the same words.
constexpr Companion kStack{"stack", "the stack-up"};
constexpr Companion kSheetParts{"sheetParts", "the sheets' parts"};

// The order here is the order of the report. A row whose first companion has the check's own name,
// as drc and comparison do, is answered by that companion and runs no check. Each check name
// should stand once, since the lookup in report_section takes the first match.
constexpr SectionKind kSections[] = {
    {"drc", "Design rules (the tool's DRC)", tell_drc, {{"drc", "the tool's DRC reply (run_drc)"}}},
    {"fab_check", "Fab limits", tell_fab, {{"fab", "a pcb-design-rules record"}}},
    {"assembly_check", "JLCPCB assembly", tell_assembly},
    {"schematic_review", "Schematic review", tell_schematic, {kSheetParts, {"netlist", "the compiled netlist"}}},
    {"pin_pad_check", "Symbols against footprints", tell_pins_and_pads, {kSheetParts}},
    {"impedance", "Controlled impedance", tell_impedance, {kStack}},
    {"return_path", "Return paths", tell_return_path, {kStack}},
    {"copper_balance", "Copper balance", tell_balance, {kStack}},
    {"height_check", "3D heights and clearance", tell_heights, {{"bodies", "the 3D bodies"}}},
    {"review_board", "Design review", tell_review},
    {"comparison", "Board against schematic", tell_comparison, {{"comparison", "the comparison with the schematic"}}},
};

/// What keeps the board from being made comes first, whatever else the check was asked.
void add_faults(const Json& faults, ReportSection& section) {
  // Fault rows don't go through add_rows, so they are neither merged nor cut.
  std::vector<Row> rows;
  for (const Json& fault : faults.items()) {
    rows.push_back({value_text(fault["check"]), value_text(fault["message"])});
    // An error overrules whatever verdict the section has, even a pass. Milder faults add a row
    // and leave the verdict alone.
    if (fault["severity"] == Json("error")) section.verdict = Verdict::needs_work;
  }
  section.rows.insert(section.rows.begin(), rows.begin(), rows.end());
}

}  // namespace

// The view is of a constant table that lasts as long as the program, so callers may keep it.
std::span<const SectionKind> section_kinds() { return kSections; }

ReportSection report_section(std::string_view check, const Json& answer) {
  // The check must be one of those in kSections: the result of the search is dereferenced at once.
  const SectionKind& kind = *std::ranges::find(kSections, check, &SectionKind::check);
  ReportSection section{std::string(kind.title), ""};
  // Only an explicit false counts as a failure. An answer without a success member, as a tool's
  // own reply may be, is told like any other.
  if (answer["success"].is_false())
    section.summary = "not run: " + value_text(answer["error"]);
  else
    kind.tell(answer, section);
  // Comes after the tell function, which would otherwise overwrite the verdict set here. It also
  // runs for a section that was not run: fab_check without its companion still brings the board's
  // faults.
  add_faults(answer["faults"], section);
  return section;
}

}  // namespace eda
