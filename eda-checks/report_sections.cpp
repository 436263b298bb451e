#include "eda-checks/report_sections.h"

#include <algorithm>
#include <limits>

#include "core/base/text.h"
#include "eda-checks/fabrication/bom_records.h"

namespace eda {
namespace {

/// How a value from a check's answer is printed: lists and records without their empty members.
std::string value_text(const Json& value) {
  if (value.is_null()) return {};
  if (value.is_text()) return value.as_text();
  if (!value.is_array() && !value.is_object()) return json_text(value);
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
  std::vector<std::string> texts;
  for (const std::string_view key : keys) {
    if (std::string text = value_text(record[key]); !text.empty()) texts.push_back(std::move(text));
  }
  return join(texts, " ");
}

constexpr std::size_t kMostInLine = 12, kMostAlike = 3;

/// The first ones, and how many more there are.
std::string some_of(const std::vector<std::string>& texts) {
  std::vector<std::string> first = texts;
  first.resize(std::min(texts.size(), kMostInLine));
  const std::size_t more = texts.size() - first.size();
  return join(first, "; ") + (more > 0 ? fill(" and {} more", {std::to_string(more)}) : "");
}

struct RowGroup {
  std::string label;
  std::vector<std::string> values;
};

std::vector<RowGroup> grouped_by_label(const std::vector<Row>& rows) {
  std::vector<RowGroup> groups;
  for (const Row& row : rows) {
    auto group = std::ranges::find(groups, row.label, &RowGroup::label);
    if (group == groups.end()) group = groups.insert(group, {row.label, {}});
    group->values.push_back(row.value);
  }
  return groups;
}

/// Rows with one label are one with their number, where they are many.
std::vector<Row> without_repeats(const std::vector<Row>& rows) {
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
  std::vector<Row> rows;
  for (const Json& record : records.items()) rows.push_back(make_row(record));
  rows = without_repeats(rows);
  const std::size_t more = rows.size() > most ? rows.size() - most : 0;
  rows.resize(rows.size() - more);
  std::ranges::move(rows, std::back_inserter(section.rows));
  if (more > 0) section.rows.push_back({"not listed", fill("{} more", {std::to_string(more)})});
}

/// A finding of a review, which may stand for many.
Row finding_row(const Json& finding, std::string label, std::string value) {
  if (!finding.contains("count")) return {std::move(label), std::move(value)};
  std::vector<std::string> subjects;
  for (const Json& subject : finding["of"].items()) subjects.push_back(value_text(subject));
  return {fill("{}, {} times", {label, value_text(finding["count"])}), some_of(subjects)};
}

constexpr std::size_t kAll = std::numeric_limits<std::size_t>::max(), kMostFindings = 30;

Verdict verdict_of(const Json& flag) {
  return flag.is_true() ? Verdict::pass : flag.is_false() ? Verdict::needs_work : Verdict::info;
}

/// A check that had nothing to look at has proven nothing.
Verdict verdict_on(const Json& looked_at, const Json& flag) {
  return looked_at == Json(0) ? Verdict::info : verdict_of(flag);
}

/// The first of these members that is an integer, or null.
Json first_integer(const Json& answer, std::initializer_list<std::string_view> keys) {
  for (const std::string_view key : keys) {
    if (answer[key].is_integer()) return answer[key];
  }
  return {};
}

ReportSection drc_section(const Json& drc) {
  const Json violations = first_integer(drc, {"errors", "violationCount"});
  const Json unconnected = first_integer(drc, {"unconnected", "airwires", "unrouted"});
  const auto shown = [](const Json& count) { return count.is_null() ? "?" : value_text(count); };
  ReportSection section{"Design rules (the tool's DRC)",
                        fill("{} violations, {} unconnected", {shown(violations), shown(unconnected)})};
  add_rows(section, drc["violations"], kMostFindings, [](const Json& violation) {
    return Row{value_text(violation["rule"]), texts_of(violation, {"objects", "layer", "at"})};
  });
  if (violations.is_null()) return section;
  if (violations.as_int() != 0 || unconnected.as_int() != 0) {
    section.verdict = Verdict::needs_work;
  } else if (!unconnected.is_null()) {
    section.verdict = Verdict::pass;
  }
  return section;
}

std::string fab_title(const Json& answer) {
  for (const Json* name :
       {&answer["outsideLimits"][0]["source"]["name"], &answer["fab"]["vendor"], &answer["fab"]["name"]}) {
    if (name->is_text()) return "Fab limits (" + first_chars(name->as_text(), 40) + ")";
  }
  return "Fab limits";
}

/// Lengths stand under names of their own.
Row limit_row(const Json& limit) {
  const std::string name = value_text(limit["limit"]);
  if (limit.contains("boardMm"))
    return {name, fill("board {} mm, limit {} mm", {value_text(limit["boardMm"]), value_text(limit["limitMm"])})};
  return {name, fill("board {}, limit {}", {value_text(limit["board"]), value_text(limit["limit_"])})};
}

ReportSection fab_section(const Json& answer) {
  const Json& outside = answer["outsideLimits"];
  ReportSection section{fab_title(answer), count_text(outside) + " outside the fab's limits"};
  add_rows(section, outside, kAll, limit_row);
  for (const char* key : {"track", "viaDrill", "padHole", "edgeClearance", "silkText", "boardSize"}) {
    const Json* measured = answer["measured"].find(key);
    if (measured) section.rows.push_back({std::string("measured ") + key, value_text((*measured)["mm"]) + " mm"});
  }
  section.verdict = verdict_of(answer["fits"]);
  return section;
}

ReportSection assembly_section(const Json& answer) {
  const Json& service = answer["service"];
  ReportSection section{"JLCPCB assembly", service.is_null() ? "none passes yet" : "tier: " + value_text(service)};
  for (const std::string tier : {"economic", "standard"}) {
    for (const Json& rule : answer[tier]["rules"].items()) {
      if (rule["ok"].is_false())
        section.rows.push_back({tier + ": " + value_text(rule["rule"]), value_text(rule["detail"])});
    }
  }
  section.verdict = service.is_null() ? Verdict::needs_work : Verdict::pass;
  return section;
}

ReportSection schematic_section(const Json& answer) {
  const Json& counts = answer["counts"];
  ReportSection section{"Schematic review", fill("{} errors, {} warnings, {} pins on {} nets",
                                                 {value_text(counts["error"]), value_text(counts["warning"]),
                                                  value_text(answer["pins"]), value_text(answer["nets"])})};
  add_rows(section, answer["summary"], kMostFindings, [](const Json& finding) {
    const std::string place = texts_of(finding, {"pin", "net", "ics"});
    return finding_row(finding, value_text(finding["check"]), place.empty() ? value_text(finding["message"]) : place);
  });
  section.verdict = verdict_on(answer["pins"], answer["ok"]);
  return section;
}

ReportSection comparison_section(const Json& answer) {
  ReportSection section{"Board against schematic", answer["inStep"].is_false()
                                                       ? "the board isn't what its schematic means"
                                                       : "they mean the same"};
  section.verdict = verdict_of(answer["inStep"]);
  return section;
}

ReportSection pin_pad_section(const Json& answer) {
  ReportSection section{
      "Symbols against footprints",
      fill("{} of {} parts match", {value_text(answer["matching"]), value_text(answer["partsChecked"])})};
  add_rows(section, answer["mismatches"], kAll, [](const Json& part) {
    return Row{value_text(part["ref"]), fill("pins without pad {} / pads without pin {}",
                                             {value_text(part["pinsWithoutPad"]), value_text(part["padsWithoutPin"])})};
  });
  section.verdict = verdict_on(answer["partsChecked"], answer["ok"]);
  return section;
}

ReportSection impedance_section(const Json& answer) {
  ReportSection section{"Controlled impedance (50 ohm, 90 ohm pairs)", "track widths from the stack-up"};
  add_rows(section, answer["layers"], kAll, [](const Json& layer) {
    return Row{value_text(layer["layer"]), fill("{}: 50 ohm {} mm; 90 ohm pair {} / {} mm",
                                                {value_text(layer["model"]), value_text(layer["width"]),
                                                 value_text(layer["diffWidth"]), value_text(layer["diffGap"])})};
  });
  return section;
}

ReportSection return_path_section(const Json& answer) {
  ReportSection section{"Return paths",
                        count_text(answer["nets"]) + " net-layer runs over a gap in the reference copper"};
  add_rows(section, answer["nets"], 20, [](const Json& run) {
    return Row{fill("{} on {}", {value_text(run["net"]), value_text(run["layer"])}),
               fill("{} mm of {} mm ({}%)",
                    {value_text(run["unreferencedMm"]), value_text(run["lengthMm"]), value_text(run["percent"])})};
  });
  section.verdict = verdict_of(answer["ok"]);
  return section;
}

ReportSection balance_section(const Json& answer) {
  ReportSection section{"Copper balance", "copper share per layer; mirrored pairs within 20 points"};
  add_rows(section, answer["layers"], kAll, [](const Json& layer) {
    return Row{value_text(layer["layer"]),
               fill("{}% ({} mm2)", {value_text(layer["percent"]), value_text(layer["copperMm2"])})};
  });
  section.verdict = verdict_of(answer["balanced"]);
  return section;
}

ReportSection heights_section(const Json& answer) {
  if (answer["bodies"] == Json(0)) return {"3D heights and clearance", "not checked: no part has a 3D body"};
  const auto without =
      std::ranges::count_if(answer["noBody"].items(), [](const Json& ref) { return !is_bare_copper(ref.as_text()); });
  ReportSection section{"3D heights and clearance", fill("{} bodies; {} parts without a 3D body",
                                                         {value_text(answer["bodies"]), std::to_string(without)})};
  add_rows(section, answer["heights"], 8, [](const Json& part) {
    return Row{value_text(part["ref"]), fill("{} mm, {}", {value_text(part["heightMm"]), value_text(part["side"])})};
  });
  add_rows(section, answer["collisions"], kAll, [](const Json& collision) {
    return Row{"collision", fill("{} by {} mm", {value_text(collision["parts"]), value_text(collision["overlapMm"])})};
  });
  section.verdict = answer["collisions"].items().empty() ? Verdict::pass : Verdict::needs_work;
  return section;
}

ReportSection review_section(const Json& answer) {
  const Json& counts = answer["counts"];
  ReportSection section{"Design review",
                        fill("{} errors, {} warnings, {} notes",
                             {value_text(counts["error"]), value_text(counts["warning"]), value_text(counts["info"])})};
  add_rows(section, answer["summary"], kMostFindings, [](const Json& finding) {
    return finding_row(finding, fill("{} ({})", {value_text(finding["check"]), value_text(finding["severity"])}),
                       value_text(finding["message"]));
  });
  section.verdict = counts["error"] == Json(0) ? Verdict::pass : Verdict::needs_work;
  return section;
}

struct SectionKind {
  std::string_view check;
  std::string_view title;  // when the check did not run
  ReportSection (*section)(const Json& answer);
};

constexpr SectionKind kSections[] = {
    {"assembly_check", "JLCPCB assembly", assembly_section},
    {"copper_balance", "Copper balance", balance_section},
    {"fab_check", "Fab limits", fab_section},
    {"height_check", "3D heights and clearance", heights_section},
    {"impedance", "Controlled impedance", impedance_section},
    {"pin_pad_check", "Symbols against footprints", pin_pad_section},
    {"return_path", "Return paths", return_path_section},
    {"review_board", "Design review", review_section},
    {"schematic_review", "Schematic review", schematic_section},
    {kComparison, "Board against schematic", comparison_section},
    {kToolsDrc, "Design rules (the tool's DRC)", drc_section},
};

/// What keeps the board from being made comes first, whatever else the check was asked.
void add_faults(const Json& faults, ReportSection& section) {
  std::vector<Row> rows;
  for (const Json& fault : faults.items()) {
    rows.push_back({value_text(fault["check"]), value_text(fault["message"])});
    if (fault["severity"] == Json("error")) section.verdict = Verdict::needs_work;
  }
  section.rows.insert(section.rows.begin(), rows.begin(), rows.end());
}

}  // namespace

ReportSection report_section(std::string_view check, const Json& answer) {
  const SectionKind& kind = *std::ranges::find(kSections, check, &SectionKind::check);
  ReportSection section = answer["success"].is_false()
                              ? ReportSection{std::string(kind.title), "not run: " + value_text(answer["error"])}
                              : kind.section(answer);
  add_faults(answer["faults"], section);
  return section;
}

}  // namespace eda
