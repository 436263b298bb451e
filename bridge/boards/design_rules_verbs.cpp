// fusion_set_design_rules: a fabricator's design rules for the open board. They come from a file that the
// caller sends, one on this machine, a pack of the wiki's page, or the add-in, which carries some itself.

#include <filesystem>
#include <mutex>
#include <optional>
#include <set>

#include "bridge/checks/rule_packs.h"
#include "bridge/common/refusal.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/hashes.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/channels/paths_without_blanks.h"
#include "core/system/files.h"

namespace {

// Finds out where the design rules come from and has the add-in load them. handle_set_design_rules
// takes a file sent along, which it stages on disk first, then druPath, then a pack chosen by fab;
// with none of these the request goes to the add-in as it is. A file and a pack both end in
// load_file as a path. What goes wrong on the way is thrown as a refusal with its own error code,
// and a successful load gets a hint on how to confirm it. Staging and loading happen under one
// lock.
constexpr std::string_view kListHint =
    "Pick a row and call fusion_set_design_rules {fab, process, layers}. Layers auto-detects when omitted (2 or 4 "
    "from the open board).";
constexpr std::string_view kNoListHint =
    "The wiki page zurn/pcb-design-rules did not answer; the bundled 3rd party fab rules still apply with no fab "
    "argument.";
constexpr std::string_view kNoPacksHint =
    "Could not fetch the rule packs from {}; pass druPath to a local .edru, or omit fab for the bundled 3rd party fab "
    "rules.";
constexpr std::string_view kNotFoundHint =
    "No pack for that fab/process/layer count; `available` lists what the page has. fusion_set_design_rules "
    "{action:'list'} shows every row.";
constexpr std::string_view kNotGeneratedHint =
    "The page has this vendor's record but no generated .edru yet (the vendor publishes no usable limits for it). Pick "
    "another process or fab.";
constexpr std::string_view kAmbiguousHint =
    "druText or druBase64 carries a file from your side; druPath names one already on the Fusion machine; fab picks a "
    "pack from zurn/pcb-design-rules.";
constexpr std::string_view kWarningsHint =
    "The loaded profile carries at least one rule that native DRC will report at every ordinary trace joint (see "
    "ruleWarnings). Expect Overlap WARNINGS (code 19, type 2) at pad entries, via joints and segment joints until the "
    "profile is corrected on the zurn/pcb-design-rules page; they are not defects in the copper. Different-signal "
    "overlaps stay ERRORS and still count.";
constexpr std::string_view kConfirmHint =
    "Confirm with fusion_alerts {sinceSec:60}: an empty list means Fusion accepted the rules; a toast means it refused "
    "the file.";

// Used only when the add-in's answer names no layer count in either of the two places where it is
// looked for.
constexpr std::int64_t kUsualLayers = 2;

std::string fab_arg(const Json& args) { return std::string(trim(text_arg(args, "fab"))); }
// Backslashes become slashes: C:\rules\a.edru is passed on as C:/rules/a.edru. No path gives an
// empty text, which the callers read as "not given".
std::string rules_path_arg(const Json& args) { return replace_all(text_arg(args, "druPath"), "\\", "/"); }

/// The rules file that the caller sent along.
std::optional<std::string> sent_rules(const Json& args) {
  // Text goes before base64: when druText is more than blanks, druBase64 is not looked at. The
  // blanks are trimmed only for this test; the rules are returned as they were sent.
  if (std::string text = text_arg(args, "druText"); !trim(text).empty()) return text;
  const std::string encoded(trim(text_arg(args, "druBase64")));
  if (encoded.empty()) return std::nullopt;
  const std::string problem = "druBase64 is not valid base64: ";
  // Base64 carries three bytes in four characters and fills up the last group with =, so a text of
  // 10 characters is cut off or lacks its padding.
  if (encoded.size() % 4 != 0) refuse("dru_base64_invalid", problem + "its length is no multiple of 4");
  std::optional<std::string> rules = base64_decode(encoded);
  if (!rules) refuse("dru_base64_invalid", problem + "it holds characters other than A-Z, a-z, 0-9, + and /");
  return rules;
}

// Keeps ASCII letters, digits, _ and - only, so no point or slash from the caller gets into the
// path: "My rules v1.2" becomes "Myrulesv12". When nothing is left, the file is called
// caller-rules.
std::string staged_name(const Json& args) {
  std::string name = text_arg(args, "druName");
  std::erase_if(name, [](char c) {
    return !(c >= 'a' && c <= 'z') && !(c >= 'A' && c <= 'Z') && !(c >= '0' && c <= '9') && c != '_' && c != '-';
  });
  return name.empty() ? "caller-rules" : name;
}

/// Writes the caller's file where Fusion can open it; its path.
std::string stage_rules(HandlerContext& context, const Json& args, const std::string& rules) {
  // This runs only when rules were sent along, so a path or a fab beside them is a second source,
  // and it would be unclear which one is meant.
  if (!rules_path_arg(args).empty() || !fab_arg(args).empty())
    refuse("dru_source_ambiguous", "Pass ONE rules source: druText/druBase64, druPath, or fab.", kAmbiguousHint);
  // A rough test before anything is written: XML has a < and EAGLE's format a = near the start.
  // Text with neither in its first 400 bytes is refused.
  const std::string start = rules.substr(0, 400);
  if (start.find_first_of("<=") == std::string::npos)
    refuse("dru_not_rules",
           "The content does not look like a Fusion .edru (XML) or EAGLE .dru (key = value) rules file.");
  // Decides the extension only. The byte order mark and blanks are skipped first, or XML that
  // starts with them would be staged as .dru.
  const bool is_xml = trim_start(without_byte_order_mark(start)).starts_with('<');

  const StagedPath folder = stage_dir(context.settings_dir());
  if (!folder) refuse("stage_unavailable", folder.problem);
  // An answer has named the file of an earlier call, so it stays as it is.
  const auto file = path_to_hold(
      std::filesystem::path(folder.path) / "rules" / (staged_name(args) + (is_xml ? ".edru" : ".dru")), rules);
  if (const std::string problem = write_file(file, rules); !problem.empty())
    refuse("stage_write_failed", "could not stage the rules file: " + problem);
  return path_text(file);
}

// The hint comes from the caller, because a failed fetch means something else for a list than for
// a load. The rows are returned as a copy, since `found` ends with this function.
Json::Array rule_packs(HandlerContext& context, std::string_view hint) {
  const RulePackIndex found = design_rules_index_fetch(context);
  if (!found.problem.empty()) refuse("design_rules_page_unreachable", first_chars(found.problem, 200), hint);
  return found.index["vendors"].items();
}

// Packs without a generated file are listed too, with available:false. Asking for one of them ends
// in load_pack's design_rules_not_generated.
Json list_packs(HandlerContext& context) {
  Json rows = Json::array();
  for (const Json& pack : rule_packs(context, kNoListHint))
    rows.push_back(Json::object({{"fab", pack["vendorSlug"]},
                                 {"vendor", pack["vendor"]},
                                 {"process", pack["process"]},
                                 {"layers", pack["layerCount"]},
                                 {"available", pack["filesGenerated"].is_true()}}));
  // Taken before the rows are moved into the reply; afterwards their size would no longer be
  // certain.
  const std::size_t count = rows.size();
  return success(
      {{"rules", std::move(rows)}, {"count", count}, {"page", design_rules_page(context)}, {"_hint", kListHint}});
}

std::int64_t layers_of_open_board(HandlerContext& context) {
  const Json answer = context.addin("detect_layers");
  // Rules for two layers on a board that has four would cost its maker the boards.
  if (answer["success"].is_false()) throw Refusal{answer};
  // The count may stand under `data` or at the top of the answer. The inner one goes first, and
  // each serves as the fallback of the one before it.
  return answer["data"]["layerCount"].as_int(answer["layerCount"].as_int(kUsualLayers));
}

/// A pack brings its layer setup along, so what is no count ("auto", "four") is never guessed: the board says it.
std::int64_t wanted_layers(HandlerContext& context, const Json& layers) {
  // A number is turned into text so that 4, "4" and " +4 " all take the same way through the
  // parser. A count that the caller gives is taken as it is, and the open board is not asked.
  std::string text = layers.is_number() ? plain_number_text(layers.as_double()) : std::string(trim(layers.as_text()));
  // Only a plain plus is dropped. Without the second test "+-4" would turn into "-4" and pass for
  // a number.
  if (text.starts_with('+') && !text.starts_with("+-")) text.erase(0, 1);
  const auto count = parse_integer(text);
  return count ? *count : layers_of_open_board(context);
}

/// "OSH Park" and "osh-park" are oshpark.
std::string fab_slug_key(std::string_view fab) {
  std::string key = ascii_lower(fab);
  std::erase_if(key, [](char c) { return !(c >= 'a' && c <= 'z') && !(c >= '0' && c <= '9'); });
  return key;
}

/// The packs of the fabricator with that name or, when there is none, of those whose names hold it.
Json::Array packs_of_fab(const Json::Array& packs, std::string_view fab) {
  // An exact name outdoes all partial ones: "osh" finds oshpark only if no fabricator's key is
  // just osh. When the name has no letters or digits, `wanted` is empty and would be held by every
  // key, hence the test for that below.
  const std::string wanted = fab_slug_key(fab);
  Json::Array same, similar;
  for (const Json& pack : packs) {
    const std::string key = fab_slug_key(pack["vendorSlug"].as_text());
    if (key == wanted)
      same.push_back(pack);
    else if (!wanted.empty() && contains(key, wanted))
      similar.push_back(pack);
  }
  return same.empty() ? similar : same;
}

/// The texts under `key`, sorted, each once.
std::set<std::string> texts_of(const Json::Array& packs, std::string_view key) {
  std::set<std::string> texts;
  for (const Json& pack : packs)
    if (pack[key].is_text()) texts.insert(pack[key].as_text());
  return texts;
}

// The caller's process is returned even if no pack has it; choose_pack then refuses and lists
// those there are. Without one it is "standard" where the fabricator has that, else the first in
// the alphabet, since the set is sorted.
std::string wanted_process(const Json& args, const std::set<std::string>& processes) {
  if (std::string process = lower(text_arg(args, "process")); !process.empty()) return process;
  if (processes.empty()) return {};
  return processes.contains("standard") ? "standard" : *processes.begin();
}

// `available` differs by how far the search came: a list of fabricators when the name matched
// none, else the processes and layer counts of those that matched.
[[noreturn]] void refuse_unknown_pack(const Json& args, std::int64_t layers, Json available) {
  throw Refusal{Json::object({{"success", false},
                              {"errorCode", "design_rules_not_found"},
                              {"fab", fab_arg(args)},
                              {"layers", layers},
                              {"available", std::move(available)},
                              {"_hint", kNotFoundHint}})};
}

/// The index's row for the fabricator, process and number of layers that are asked for.
Json choose_pack(HandlerContext& context, const Json& args) {
  // Settled before the packs are fetched, so when the add-in can't tell the open board's layers,
  // its refusal comes first.
  const std::int64_t layers = wanted_layers(context, args["layers"]);
  const std::string& wiki = context.addresses().wiki;
  // The part after the last slash. With no slash, rfind gives npos, and adding 1 wraps it to 0, so
  // the whole text is kept.
  const std::string host = wiki.empty() ? "the wiki" : wiki.substr(wiki.rfind('/') + 1);
  const Json::Array packs = rule_packs(context, fill(kNoPacksHint, {host}));
  const Json::Array of_fab = packs_of_fab(packs, fab_arg(args));
  if (of_fab.empty()) {
    const std::set<std::string> fabs = texts_of(packs, "vendorSlug");
    refuse_unknown_pack(args, layers, Json::Array(fabs.begin(), fabs.end()));
  }

  const std::set<std::string> processes = texts_of(of_fab, "process");
  const Json process = wanted_process(args, processes);
  std::set<std::int64_t> layer_counts;
  // The first row with the right process and count wins. Counts are gathered for that process
  // alone, so with packs for 2 and 4 layers a request for 6 is refused with layerCounts [2, 4].
  for (const Json& pack : of_fab) {
    if (pack["process"] != process) continue;
    const std::int64_t count = pack["layerCount"].as_int();
    if (count == layers) return pack;
    layer_counts.insert(count);
  }
  refuse_unknown_pack(args, layers,
                      Json::object({{"processes", Json::Array(processes.begin(), processes.end())},
                                    {"layerCounts", Json::Array(layer_counts.begin(), layer_counts.end())}}));
}

/// What the caller and the add-in learn of a pack.
Json described_pack(const Json& pack) {
  return Json::object({{"fab", pack["vendorSlug"]},
                       {"vendor", pack["vendor"]},
                       {"process", pack["process"]},
                       {"layers", pack["layerCount"]},
                       {"file", pack["files"]["fusionEdru"]},
                       {"record", pack["files"]["record"]}});
}

// The request is taken by value because two members are set in it. The caller's other members go
// along to the add-in, and `action` is always "apply", whatever it was.
Json load_file(HandlerContext& context, Json request, const std::string& path) {
  request.set("druPath", path);
  request.set("action", "apply");
  return context.addin("set_design_rules", request);
}

/// Fusion may refuse a file with a notice only, so the answer says where to look.
Json with_confirmation(Json answer) {
  // The add-in's own hint is kept and this one follows it; trim takes away the blank in front when
  // there was none. An answer without success stays as it is.
  if (answer["success"].is_true())
    answer.set("_hint", trim(answer["_hint"].as_text() + " " + std::string(kConfirmHint)));
  return answer;
}

Json load_pack(HandlerContext& context, Json request) {
  const Json pack = choose_pack(context, request);
  // The index can have a row for a pack that has no file. That is told apart from an unknown pack,
  // because here another process or fabricator is the way out.
  if (!pack["filesGenerated"].is_true())
    throw Refusal{Json::object({{"success", false},
                                {"errorCode", "design_rules_not_generated"},
                                {"fab", fab_arg(request)},
                                {"process", pack["process"]},
                                {"layers", pack["layerCount"]},
                                {"_hint", kNotGeneratedHint}})};
  const RulePackFile file = rule_pack_fetch(context, pack);
  request.set("_pack", described_pack(pack));
  Json answer = load_file(context, std::move(request), file.path);
  // Members can be set on an object only, so any other answer goes back untouched.
  if (!answer.is_object()) return answer;
  if (!file.warnings.empty()) {
    answer.set("ruleWarnings", file.warnings);
    answer.set("_hintRuleWarnings", kWarningsHint);
  }
  // A reference into `answer`, so both members must be set before the answer is moved on the last
  // line.
  Json& data = answer.member("data");
  data.set("pack", described_pack(pack));
  data.set("source", design_rules_page(context));
  return with_confirmation(std::move(answer));
}

Json handle_set_design_rules(const Json& args, HandlerContext& context) {
  const std::string action = exact_word(args, "action", {"apply", "list", "show", "export"});
  // Decoded before the action is looked at, so broken base64 is refused for a list or a show as
  // well.
  const std::optional<std::string> sent = sent_rules(args);
  // A plain list returns before the lock and need not wait while another request loads its file.
  if (action == "list" && !sent) return list_packs(context);

  // Files are staged under fixed names: the next request must not replace one before Fusion has loaded it.
  static std::mutex staged_files;
  // Held until the function returns, so through the add-in's answer. Loads therefore run one after
  // the other, and show and export wait their turn, too.
  const std::lock_guard lock(staged_files);
  const std::string path = sent ? stage_rules(context, args, *sent) : rules_path_arg(args);
  if (action == "list") return list_packs(context);  // but what came along with it was checked

  // load_file and load_pack set members in the request, so arguments that are no object are
  // replaced by an empty one.
  const Json request = args.is_object() ? args : Json::object();
  const bool only_reads = action == "show" || action == "export";
  // The order decides between sources: a path goes before fab when both are given. Rules sent
  // along are a path by now, too, and stage_rules has refused any second source beside them.
  if (!only_reads && !path.empty()) return with_confirmation(load_file(context, request, path));
  if (!only_reads && !fab_arg(args).empty()) return load_pack(context, request);
  // Reached by show and export, and by an apply that names no source; for the latter the add-in
  // falls back on the rules it carries itself.
  return context.addin("set_design_rules", request);
}

/// Fetches ahead of time what the first request for a pack would wait for.
Json prewarm(const Json&, HandlerContext& context) {
  // Fetches the index only, not the files of the packs. A failure still gives a successful reply,
  // and the step says ok:false with the problem cut to 160 characters, so a caller has to look at
  // the step.
  const std::string problem = design_rules_index_fetch(context).problem;
  Json step = Json::object({{"step", "PCB design-rules catalog"}, {"ok", problem.empty()}});
  if (!problem.empty()) {
    step.set("error", first_chars(problem, 160));
    step.set("note", "not fatal: fetched on first use");
  }
  return success({{"mutated", false}, {"steps", Json::Array{step}}});
}

}  // namespace

VerbTable design_rules_verbs() {
  return {
      {.name = "prewarm", .handler = prewarm},
      {.name = "set_design_rules", .handler = handle_set_design_rules, .owner = "addinOwner", .turn = Turn::keeps},
  };
}
