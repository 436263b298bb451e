/*
 * Fetches the wiki's index of rule packs and single packs, and looks through a pack for rules that
 * ordinary tracks would break. The index is served from a copy in the settings folder while that
 * is fresh, else downloaded and kept again. A pack is downloaded, checked for being a rules
 * document, written to the temporary folder and staged under a path for Fusion. Trouble with the
 * index comes back as `problem`, while trouble with a pack is thrown as Refusal.
 */
#include "bridge/checks/rule_packs.h"

#include <filesystem>
#include <optional>

#include "bridge/common/refusal.h"
#include "core/base/names.h"
#include "core/base/text.h"
#include "core/channels/paths_without_blanks.h"
#include "core/cloud/account.h"
#include "core/context.h"
#include "core/system/files.h"
#include "core/system/http.h"
#include "os-win/os_host.h"
#include "version.h"

namespace {

constexpr double kIndexTimeoutSeconds = 20;
constexpr double kPackTimeoutSeconds = 300;
// A copy of exactly this age already counts as too old.
constexpr double kIndexLastsSeconds = 3600;

constexpr std::string_view kWhy =
    "same-signal clearance over traces: every trace joint, pad entry and via joint is at zero distance, so native DRC "
    "reports each one as an Overlap warning";
constexpr std::string_view kFix =
    "disable or rescope this rule in the profile on zurn/pcb-design-rules (an smd-to-pad same-signal check is fine; "
    "all/all is not)";

std::filesystem::path index_cache(const HandlerContext& context) {
  return context.settings_dir() / "design-rules-index.json";
}

std::optional<Json> cached_index(const HandlerContext& context) {
  const std::optional<double> age = seconds_since_change(index_cache(context));
  // No age means no file to read; either way the caller goes on to download.
  return age && *age < kIndexLastsSeconds ? read_json_file(index_cache(context)) : std::nullopt;
}

HttpAnswer download_index(const std::string& address) {
  HttpRequest request;
  request.url = address;
  request.headers = {{"User-Agent", std::string("zurn-velquin/") + kVersion}};
  request.timeout_seconds = kIndexTimeoutSeconds;
  return http_request(request);
}

// Finds the attribute by plain text search: for `value` in `<rule value="0.1mm">` it looks for
// `value="` and takes what follows up to the next quote, 0.1mm. A missing attribute gives an empty
// text.
std::string rules_line_attr(std::string_view line, std::string_view name) {
  const std::string start = std::string(name) + "=\"";
  const std::size_t found = line.find(start);
  if (found == std::string_view::npos) return {};
  const std::string_view value = line.substr(found + start.size());
  return std::string(value.substr(0, value.find('"')));
}

// An empty scope, which is also what a missing attribute gives, counts as one without limits.
bool is_broad_rule_scope(std::string_view scope) { return scope.empty() || scope == "all" || contains(scope, "wire"); }

// Both scopes must be broad: all/all is reported, smd/pad isn't, nor is all/smd. A rule without an
// `enabled` attribute counts as switched on.
bool reports_every_joint(std::string_view line) {
  return line.starts_with("<rule ") && contains(line, R"(samesignal="yes")") && !contains(line, R"(enabled="no")") &&
         is_broad_rule_scope(rules_line_attr(line, "onescope")) &&
         is_broad_rule_scope(rules_line_attr(line, "otherscope"));
}

/// Writes the pack to the temporary folder; the path under which Fusion can open it.
std::string stage_pack(const HandlerContext& context, std::string_view pack, std::string_view rules) {
  // The part after the last slash. Without a slash rfind gives npos, and npos + 1 is 0, so the
  // whole text is the name.
  const std::string name = local_file_name(pack.substr(pack.rfind('/') + 1));
  const std::filesystem::path file = context.host().temp_dir() / "zurn-fusion" / "design-rules" / name;
  if (const std::string problem = write_file(file, rules); !problem.empty())
    refuse("design_rules_stage_failed", problem);
  const StagedPath staged = stage_for_fusion(context.settings_dir(), file);
  if (!staged) refuse("design_rules_stage_failed", staged.problem);
  // The staged path, which may differ from that of the file just written.
  return staged.path;
}

}  // namespace

// `path` must bring its leading slash, as it is appended unchanged.
std::string design_rules_address(const HandlerContext& context, std::string_view path) {
  return context.addresses().wiki + "/api/v1/pages/zurn/pcb-design-rules/files" + std::string(path);
}

std::string design_rules_page(const HandlerContext& context) {
  return context.addresses().wiki + "/zurn/pcb-design-rules";
}

RulePackIndex design_rules_index_fetch(const HandlerContext& context) {
  // Asked before the address, so a fresh copy serves even where no wiki is set.
  if (std::optional<Json> cached = cached_index(context)) return {std::move(*cached), {}};
  if (context.addresses().wiki.empty()) return {{}, "no wiki is set: ZURN_WIKI_URL names it"};

  const std::string address = design_rules_address(context, "/rules/index.json");
  const HttpAnswer answer = download_index(address);
  // Status 0 means that no HTTP answer came, so the transport's own words are passed on.
  if (answer.status == 0) return {{}, answer.problem};
  if (!answer.ok()) return {{}, fill("HTTP {} from {}", {std::to_string(answer.status), address})};
  std::string problem;
  std::optional<Json> index = parse_json(to_utf8(answer.body), &problem);
  // Parsed before it is kept, so that a broken answer can't fill the cache for an hour.
  if (!index) return {{}, problem};
  // Without the copy the next request asks the wiki again.
  [[maybe_unused]] const std::string not_kept = write_file(index_cache(context), json_text(*index));
  return {std::move(*index), {}};
}

RulePackFile rule_pack_fetch(const HandlerContext& context, const Json& row) {
  const std::string& pack = row["files"]["fusionEdru"].as_text();
  const HttpAnswer answer = http_get(design_rules_address(context, "/" + pack), kPackTimeoutSeconds);
  if (answer.status != 200)
    throw Refusal{
        failure("design_rules_download_failed", "HTTP " + std::to_string(answer.status), {}, {{"file", pack}})};
  // Status 200 alone doesn't prove it: a page of another kind can come with it too.
  if (!contains(answer.body, "<designrules"))
    throw Refusal{Json::object({{"success", false},
                                {"errorCode", "design_rules_invalid"},
                                {"file", pack},
                                {"error", "The downloaded file is not an EAGLE design rules document."}})};
  return {stage_pack(context, pack, answer.body), scan_rule_warnings(answer.body)};
}

Json scan_rule_warnings(std::string_view rules) {
  Json warnings = Json::array();
  for (const std::string& whole_line : split_lines(to_utf8(rules))) {
    // Indentation has to go, since reports_every_joint wants the line to begin with the tag. A
    // rule is judged by one line, so its attributes must all stand there.
    const std::string_view line = trim(whole_line);
    if (!reports_every_joint(line)) continue;
    Json warning = Json::object({{"rule", rules_line_attr(line, "name")}});
    // Copied as text with their units; an attribute that the rule lacks shows as an empty text.
    for (const std::string_view name : {"type", "value", "onescope", "otherscope"})
      warning.set(name, rules_line_attr(line, name));
    warning.set("why", kWhy);
    warning.set("fix", kFix);
    warnings.push_back(std::move(warning));
  }
  return warnings;
}
