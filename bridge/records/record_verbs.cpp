// Verbs that read the program's own records: the action ledger, verb durations,
// the catalogue.

#include <algorithm>
#include <map>

#include "bridge/catalog.h"
#include "bridge/standard_verbs.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/records/ledger.h"
#include "core/records/timings.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "version.h"

namespace {

// In seconds: how far back the ledger is read when the caller doesn't say.
constexpr double kDay = 24 * 3600;

// `sinceSeconds` is an age and not a point in time: 3600 asks for the actions of the last hour.
Json action_ledger(const Json& args, HandlerContext& context) {
  const double since = now_secs() - number_arg(args, "sinceSeconds", kDay);
  const std::vector<Json> actions = ledger_since(context.settings_dir(), since);
  return success({{"mutated", false}, {"count", actions.size()}, {"actions", actions}});
}

/// The last lines of the durations' log, newest first. Lines that don't parse count too, but give nothing.
std::vector<Json> newest_verb_times(const HandlerContext& context, std::size_t count) {
  // At most the last 4 MiB are read, so the cost stays bounded however long the log grows; older
  // runs beyond that are left out.
  std::vector<std::string> lines =
      split_lines(read_file_tail(context.settings_dir() / "verb-times.jsonl", 4 << 20).text);
  // New runs stand at the log's end, so turning the lines round puts them first. The loop stops at
  // the shorter of `count` and the lines there are, which lets a caller pass `SIZE_MAX` for all.
  std::reverse(lines.begin(), lines.end());
  std::vector<Json> records;
  for (std::size_t i = 0; i < std::min(count, lines.size()); ++i)
    if (auto record = parse_json(lines[i])) records.push_back(std::move(*record));
  return records;
}

// Groups the durations by verb and gives the slowest verbs first, judged by the time within which
// nine of ten runs ended.
Json verb_times(const Json&, HandlerContext& context) {
  std::map<std::string, std::vector<double>> durations;
  for (const Json& line : newest_verb_times(context, SIZE_MAX)) {
    const std::string name = text_member(line, "verb");
    if (!name.starts_with("stage:")) durations[name].push_back(line["seconds"].as_double());  // a long run's steps
  }
  Json::Array verbs;
  for (auto& [verb, seconds] : durations) {
    // `percentile` is handed the durations in ascending order.
    std::sort(seconds.begin(), seconds.end());
    verbs.push_back(Json::object({{"verb", "fusion_" + verb},
                                  {"p90Sec", percentile(seconds, 0.9)},
                                  {"p50Sec", percentile(seconds, 0.5)},
                                  {"count", seconds.size()}}));
  }
  // A stable sort keeps verbs with equal times in the map's alphabetical order, so the answer
  // doesn't change from call to call.
  std::stable_sort(verbs.begin(), verbs.end(),
                   [](const Json& a, const Json& b) { return a["p90Sec"].as_double() > b["p90Sec"].as_double(); });
  return success({{"mutated", false}, {"verbs", verbs}});
}

/// The most recent runs, newest first.
Json progress(const Json& args, HandlerContext& context) {
  // Clamped while still signed: -5 becomes 1 and 1000 becomes 500. Cast first, a negative count
  // would turn into a huge one.
  const auto count = static_cast<std::size_t>(std::clamp<std::int64_t>(int_arg(args, "count", 20), 1, 500));
  const std::vector<Json> runs = newest_verb_times(context, count);
  return success({{"mutated", false}, {"runs", runs}});
}

// With a verb it gives that one entry, with or without the prefix in the name; an empty name
// counts as none and gives the whole catalogue.
Json describe(const Json& args, HandlerContext& context) {
  const Catalog& catalog = *context.program().catalog;
  if (const std::string verb = text_arg(args, "verb"); !verb.empty()) {
    const VerbSpec* spec = catalog.find("fusion_" + std::string(without_prefix(verb)));
    if (spec) return success({{"mutated", false}, {"verb", described(*spec)}});
    return failure("unknown_verb", fill("No verb is called {}.", {verb}),
                   "Call fusion_describe without a verb for all of them.");
  }
  Json::Array verbs;
  for (const VerbSpec& verb : catalog.verbs) verbs.push_back(described(verb));
  return success({{"mutated", false},
                  {"contract", catalog.contract},
                  {"frozen", catalog.frozen},
                  {"version", kVersion},
                  {"verbs", verbs}});
}

}  // namespace

// `timed` is off so that looking at the durations doesn't add entries to the very log that
// `progress` and `verb_times` read.
VerbTable record_verbs() {
  return {
      {.name = "action_ledger", .handler = action_ledger, .timed = false, .only_reads = true},
      {.name = "describe", .handler = describe, .timed = false, .lists_pictures = false, .only_reads = true},
      {.name = "progress", .handler = progress, .timed = false, .only_reads = true},
      {.name = "verb_times", .handler = verb_times, .timed = false, .only_reads = true},
  };
}
