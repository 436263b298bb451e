// One self-contained HTML page about the board: a section for each check that
// tells something about it, with a verdict, and a JSON summary beside it.

#include <string>

#include "core/base/arguments.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "eda-checks/checks.h"
#include "eda-checks/engine.h"
#include "eda-checks/report_sections.h"

namespace eda {
namespace {

// Its {} stand for the title, the date, how many sections pass and need work, the engine, the picture, the sections.
constexpr std::string_view kPage =
    R"html(<!doctype html><html lang="en"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width,initial-scale=1">
<meta name="color-scheme" content="dark"><title>Board report</title><style>
:root{--bg:#101418;--panel:#182028;--ink:#e6edf3;--dim:#9aa7b4;--line:#2a3542;--ok:#3fb950;--no:#f0883e;--info:#58a6ff}
body{margin:0;background:var(--bg);color:var(--ink);font:15px/1.5 system-ui,-apple-system,Segoe UI,sans-serif}
main{max-width:960px;margin:0 auto;padding:24px 16px} h1{font-size:24px;margin:0 0 4px} .meta{color:var(--dim);margin:0 0 16px}
img{width:100%;border:1px solid var(--line);border-radius:8px;margin:8px 0 16px}
section{background:var(--panel);border:1px solid var(--line);border-radius:8px;padding:12px 16px;margin:12px 0}
h2{font-size:17px;margin:0;display:flex;gap:8px;align-items:center} .sum{color:var(--dim);margin:4px 0 8px}
.b{font-size:12px;border-radius:999px;padding:1px 8px;border:1px solid} .ok{color:var(--ok)} .no{color:var(--no)} .info{color:var(--info)}
table{width:100%;border-collapse:collapse;font-size:13px} th,td{text-align:left;padding:4px 6px;border-top:1px solid var(--line);vertical-align:top;overflow-wrap:anywhere} th{width:34%;color:var(--dim);font-weight:500}
</style></head><body><main><h1>{}</h1><p class="meta">{} &middot; {} pass, {} need work &middot; {}</p>{}{}</main></body></html>)html";

// Returned as _hint beside the page. The words 'not run' in it are those that report_section puts
// in the summary.
constexpr std::string_view kHint =
    "text is a single self-contained HTML page: the bridge writes it beside the project and opens or sends it. Each "
    "section's verdict comes from the engine check named in it: run that check for the full reply. A section marked "
    "'not run' names the companion to pass.";

/// The arguments that a section's check gets: some of the report's own.
Json section_args(std::string_view check, const Json& report) {
  // The report's lists of missing parts and bill faults matter to this check alone and are handed
  // on unchanged.
  if (check == "assembly_check")
    return Json::object(
        {{"lcscMissing", report["lcscMissing"]}, {"billFaults", report["billFaults"]}, {"panelMm", report["panelMm"]}});
  // Fixed targets in ohms. The title and row texts in tell_impedance name 50 and 90 as well, so
  // the two places have to change together.
  if (check == "impedance") return Json::object({{"z0", 50}, {"diff", 90}});
  if (check == "review_board")
    return Json::object({{"gridMm", report["gridMm"]}, {"alwaysChecked", report["alwaysChecked"]}});
  // The remaining checks get no arguments, so they run with their defaults whatever the report was
  // asked.
  return Json::object();
}

/// The check's answer, or a failure that names the companion to pass.
Json run_section(const SectionKind& kind, const CheckInput& input) {
  // Stops at the first companion that is absent and names only that one. Entries with an empty
  // member ask for nothing and are passed over.
  for (const Companion& companion : kind.needs) {
    if (!companion.member.empty() && engine_companion(input, companion.member).is_null()) {
      // Shaped like the failure of a check, so that report_section prints the error as 'not run'.
      Json missing = Json::object(
          {{"success", false}, {"error", fill("pass {} as {}", {companion.description, companion.member})}});
      // What is wrong with the board itself needs no limits to be seen.
      if (kind.check == "fab_check") missing.set("faults", run_check(kind.check, input)["faults"]);
      return missing;
    }
  }
  // True for drc and comparison, whose first companion bears the name of the check itself. That
  // companion is the finished answer, and no check is run.
  const bool is_answered = kind.check == kind.needs[0].member;  // by the board's own program, or the caller
  if (is_answered) return engine_companion(input, kind.check);
  const Json args = section_args(kind.check, input.args());
  // The check sees the arguments chosen for it in place of the report's own.
  return run_check(kind.check, input.with_args(args));
}

// The class names ok, no and info are those that the style sheet in kPage colours.
std::string badge(Verdict verdict) {
  switch (verdict) {
    case Verdict::needs_work: return R"(<span class="b no">needs work</span>)";
    case Verdict::pass: return R"(<span class="b ok">pass</span>)";
    case Verdict::info: break;
  }
  return R"(<span class="b info">info</span>)";
}

// Title, summary and rows can carry text from the board or the caller, so each is escaped. The
// badge is markup made here and goes in as it is.
std::string section_html(const ReportSection& section) {
  std::string html = fill(R"(<section><h2>{} {}</h2><p class="sum">{}</p>)",
                          {html_escape(section.title), badge(section.verdict), html_escape(section.summary)});
  // A section without rows gets no table element at all.
  if (!section.rows.empty()) {
    html += "<table>";
    for (const Row& row : section.rows) {
      html += fill("<tr><th>{}</th><td>{}</td></tr>", {html_escape(row.label), html_escape(row.value)});
    }
    html += "</table>";
  }
  return html + "</section>";
}

// A date given as text is printed as it stands. Otherwise the engine's own time is used, with a
// blank for the T and " UTC" for the Z.
std::string report_date(const CheckInput& input) {
  const Json& date = input.args()["date"];
  if (date.is_text()) return date.as_text();
  return replace_all(replace_all(report_utc_date(input.now()), "T", " "), "Z", " UTC");
}

// Null stands for a section without a judgement, so that a reader of the summary can tell it from
// a failed one.
Json verdict_json(Verdict verdict) { return verdict == Verdict::info ? Json() : Json(verdict == Verdict::pass); }

}  // namespace

Json engine_board_report(const CheckInput& input) {
  engine_board(input);  // without one there is nothing to report
  std::string sections_html;
  Json sections = Json::array();
  int passes = 0, needs_work = 0;
  // The order of the table is the order of the sections, both on the page and in the JSON list.
  for (const SectionKind& kind : section_kinds()) {
    // A check that can't run still yields a section, so one absent companion doesn't stop the
    // report.
    const ReportSection section = report_section(kind.check, run_section(kind, input));
    sections_html += section_html(section);
    sections.push_back(
        Json::object({{"title", section.title}, {"ok", verdict_json(section.verdict)}, {"summary", section.summary}}));
    // Each comparison adds 1 or 0. Info sections count for neither, so the two numbers can add up
    // to less than the number of sections.
    passes += section.verdict == Verdict::pass;
    needs_work += section.verdict == Verdict::needs_work;
  }

  // Expected as base64 text of a PNG. It is embedded as a data URI, which keeps the page free of
  // outside files; without it the page simply has no image.
  const Json& picture = input["picture"];
  const std::string picture_html = picture.is_text() ? fill(R"(<img alt="the board" src="data:image/png;base64,{}">)",
                                                            {html_escape(picture.as_text())})
                                                     : "";
  // The values must stand in the order of the {} in kPage. The picture and the sections are
  // finished HTML and must not be escaped again, unlike the title, the date and the engine's
  // stamp.
  const std::string page =
      fill(kPage, {html_escape(text_arg(input.args(), "title", "board")), html_escape(report_date(input)),
                   std::to_string(passes), std::to_string(needs_work), html_escape(kEngineStamp), picture_html,
                   sections_html});
  return Json::object({{"success", true},
                       {"text", page},
                       {"sections", sections},
                       {"pass", passes},
                       {"needsWork", needs_work},
                       {"picture", picture.is_text()},
                       {"_hint", kHint}});
}

}  // namespace eda
