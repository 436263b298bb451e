// Cloud files by name. The cloud's index knows most of them; when it finds nothing,
// the folders of similarly named files are looked into.

#include <algorithm>

#include "bridge/cloud/cloud.h"
#include "bridge/common/refusal.h"
#include "core/base/arguments.h"
#include "core/base/choice.h"
#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/cloud/account.h"
#include "core/cloud/client.h"
#include "core/cloud/hubs.h"
#include "core/cloud/search.h"
#include "core/cloud/usage.h"
#include "core/context.h"
#include "core/desktop/banner.h"

namespace {

// Finds cloud files by name and lists the recent ones. Both verbs settle the scope first, which
// also checks what the search may cost, then walk to the folders where the index is asked, ask it,
// and sort the hits by date. One WalkCounts goes through walk and search and gathers the failures,
// from which the answer tells whether files may be missing. When a search finds nothing, the query
// is shortened until the index knows similar files, and their folders are read directly. A scope
// without a project has to stay within a share of the month's remaining requests.
constexpr std::int64_t kUsualLimit = 50;
// Fixed, as the verb for recent files takes no limit from its caller.
constexpr std::int64_t kRecentLimit = 200;
constexpr std::size_t kRelatedLimit = 10;
// At most this many hits are asked for their folder, and at most this many different folders are
// kept.
constexpr std::size_t kRelatedHits = 12, kRelatedFolders = 6;

/// How many levels below the first folders are looked into, and how many folders at most.
struct FolderScan {
  int depth;
  std::size_t budget;
};
// Folders of similar files are likely places, so a shallow look will do. The walk through a whole
// project starts further away and gets one more level and five times the folders.
constexpr FolderScan kScanRelated{1, 12}, kScanProject{2, 60};

/// A search may take the fiftieth part of the requests that the month has left.
constexpr std::int64_t kShare = 50;
// The reckoned price of the first pass. require_affordable holds it against the budget, and
// find_related_folders takes it off before it spends more.
constexpr std::int64_t kRequestsPerProject = 2;

// The percentage is filled in as 100 / kShare in whole numbers: 50 gives 2. A share that doesn't
// divide 100 would be told rounded down.
constexpr const char* kWhichProjectHint =
    "To search them all would take more than {} % of the requests that this month has left. Pass projectId, so that it "
    "costs a handful.";
constexpr const char* kUsedUpHint =
    "They count anew on the first of the month. Fusion's own data panel works all the same, and fusion_open_by_urn "
    "opens a file whose urn you know.";
// Goes out with the results and describes the scan in words, so "two-level" has to agree with the
// depth in kScanProject.
constexpr const char* kFallbackSource =
    "Data API folder contents (not the index) of the parent folders of related index hits (query shortened from the "
    "end), plus a two-level walk when projectId scopes the search; names matched directly";
constexpr const char* kCompleteness =
    "The APS server index can lag a new or renamed file by minutes to hours and tokenises names, so a zero here does "
    "not prove absence.";
// Begins with a space because it is appended to kCompleteness.
constexpr const char* kLeftOut =
    " Files of similar names were not looked for in all projects, which would have taken too many of this month's "
    "requests: pass projectId.";
constexpr const char* kFoundHint =
    "Found {} match(es) via the APS server index across {} project(s), newest first. Pass projectId to scope to one "
    "project (faster). Use fusion_aps_open to open a hit in Fusion.";
// Takes four values in this order: the query, the sentence on related folders, the one on matches
// by name, and the one on the first hit's folder. The braces around projectId and folderId are
// part of the text for the reader.
constexpr const char* kNothingHint =
    "No index match for '{}'.{}{} {}Next: fusion_aps_browse {projectId, folderId} on a known sibling's folder (scoped, "
    "no cloud walk), or pass projectId to add a bounded two-level walk. Do not conclude the file is missing from an "
    "index zero alone.";

/// Where a search looks.
struct Scope {
  std::vector<Json> hubs;
  WalkFilter filter;
  std::int64_t affordable = 0;  // requests; a search in one project takes what it needs
};

/// All projects are searched, unless that takes too many of the month's requests: then the caller says which he means.
void require_affordable(const HandlerContext& context, const Scope& scope, const std::string& query) {
  // One project costs little, so its search isn't checked and its projects aren't counted.
  if (scope.filter.project_id) return;
  // The list serves twice: its length gives the price, and its entries are the choices offered
  // when the price is too high.
  Json::Array projects;
  for (const Json& hub : scope.hubs)
    if (!scope.filter.hub_id || hub["id"] == Json(*scope.filter.hub_id))
      for (const Json& project : aps_hub_projects(context, hub["id"].as_text()).elements)
        projects.push_back(Json::object({{"projectId", project["id"]}, {"name", aps_attr_str(project, "name")}}));
  // With 5000 requests left, 100 are affordable: 50 projects cost 100 and pass, 51 cost 102 and
  // are refused.
  if (kRequestsPerProject * static_cast<std::int64_t>(projects.size()) > scope.affordable)
    throw Refusal{
        Ambiguous("cloud_project", query, std::move(projects), fill(kWhichProjectHint, {std::to_string(100 / kShare)}))
            .answer()};
}

// Gives the hubs, the filter and the budget that the walk needs, or refuses. The recent verb comes
// through here too and so has the same limit on requests.
Scope scope_of(const Json& args, HandlerContext& context) {
  const ApsResponse answer = aps_hubs(context);
  // Has to come before the general check, which would report a used-up month as a failed request
  // with a hint about scopes.
  if (answer.error && answer.error->kind == ApsError::Kind::usage_cap_reached)
    refuse(
        "usage_cap_reached",
        fill("This month's {} requests to the cloud are used up, so nothing was asked.", {std::to_string(kMonthlyCap)}),
        kUsedUpHint);
  if (!answer.ok())
    refuse_plainly("APS hubs request failed.",
                   {{"data", Json::object({{"httpStatus", answer.status}, {"body", answer.body}})},
                    {"_hint", "Token may lack data:read scope or the app isn't Data-Management-enabled."}});
  // The remaining requests are read after the hubs were asked for. The division drops the rest:
  // with 49 left nothing is affordable, and a search without a project is refused as soon as there
  // is one project.
  const Scope scope{aps_data_list(answer.body),
                    {arg_str(args, "hubId"), arg_str(args, "projectId")},
                    aps_calls_remaining(aps_dir(context)) / kShare};
  require_affordable(context, scope, text_arg(args, "query"));
  return scope;
}

// The two failure counts appear only when they are above zero, so their presence alone is a
// warning.
Json counts_json(const WalkCounts& counts) {
  Json scanned = Json::object({{"hubs", counts.hubs}, {"projects", counts.projects}, {"folders", counts.folders}});
  if (counts.failed_listings > 0) scanned.set("failedListings", counts.failed_listings);
  if (counts.cut_listings > 0) scanned.set("cutListings", counts.cut_listings);
  return scanned;
}

/// What was not looked at can't be called empty.
void require_a_folder_read(const WalkCounts& counts) {
  // No failure and no folder read means that there was nothing to read, and an empty answer is
  // then true. If at least one folder was read, the answer stands and with_failures adds the
  // warning.
  if (counts.failed_listings == 0 || counts.folders_read > 0) return;
  throw Refusal{failure(
      "aps_listing_failed",
      fill("No cloud folder could be read: {} listing(s) failed.", {std::to_string(counts.failed_listings)}),
      "This says nothing about the files. Check hubId and projectId with fusion_aps_browse, and the sign-in and the "
      "month's requests with fusion_aps_status; then call again.",
      {{"data", Json::object({{"scanned", counts_json(counts)}})}})};
}

/// The answer's `output`, which also tells when it may lack files.
std::string with_failures(std::string output, const WalkCounts& counts) {
  if (counts.failed_listings > 0)
    output += fill("; {} listing(s) failed, so files may be missing", {std::to_string(counts.failed_listings)});
  if (counts.cut_listings > 0)
    output += fill("; {} folder(s) hold more files than are looked at, so the newest may be missing",
                   {std::to_string(counts.cut_listings)});
  return output;
}

// Of "bracket", "left" and "v2" a count of 2 gives "bracket left". The count must not exceed the
// number of words, or the range would run past the end.
std::string first_words(const std::vector<std::string>& words, std::size_t count) {
  return join({words.begin(), words.begin() + static_cast<std::ptrdiff_t>(count)}, " ");
}

// Gives the different folders in which the hits lie, in the order of the hits. Each hit looked at
// costs one or two requests in folder_of_hit, so both limits also bound the price.
std::vector<WalkEntry> folders_of(const HandlerContext& context, const std::vector<Json>& hits) {
  std::vector<WalkEntry> folders;
  for (std::size_t i = 0; i < std::min(hits.size(), kRelatedHits) && folders.size() < kRelatedFolders; ++i) {
    const auto parent = folder_of_hit(context, hits[i]);
    // Files of similar names often share a folder; a second entry for it would use up one of the
    // few places. Hits whose folder can't be told are passed over.
    if (parent && std::ranges::find(folders, *parent, &WalkEntry::folder_id) == folders.end())
      folders.push_back({{}, hits[i]["projectId"].as_text(), hits[i]["projectName"].as_text(), *parent});
  }
  return folders;
}

/// What is found without the index.
struct Fallback {
  std::vector<WalkEntry> related;  // folders of files with similar names
  std::vector<Json> results;       // the files in there that have all the words
  bool cut_short = false;          // looking for similar names would have taken too many requests
};

/// Drops the query's last words one by one, until the index knows files of what is left.
void find_related_folders(const HandlerContext& context, const std::vector<std::string>& words,
                          const std::vector<WalkEntry>& walked, const Scope& scope, Fallback& found) {
  const bool is_limited = !scope.filter.project_id;
  const auto requests = static_cast<std::int64_t>(walked.size());  // for each shortened query
  // What the budget has left after the first pass. With 100 affordable and 30 entries walked, 40
  // remain: the first shortened query leaves 10, the second would need 20 more and is not sent.
  std::int64_t left = scope.affordable - kRequestsPerProject * requests;
  // Failures of these extra searches are not counted in the answer, whose numbers describe the
  // search for the full query.
  WalkCounts ignored;
  // Starts one word short, as the full query has already found nothing; a single word therefore
  // gets no round at all. The list must not be empty, because the unsigned count would wrap
  // around. search refuses an empty query earlier.
  for (std::size_t count = words.size() - 1; count > 0 && found.related.empty(); --count) {
    left -= requests;
    // Checked before the request goes out, so the budget isn't overdrawn. cut_short makes the
    // answer say that the search for similar names was incomplete.
    if (is_limited && left < 0) {
      found.cut_short = true;
      return;
    }
    const CloudQuery beginning{.text = first_words(words, count), .limit = kRelatedLimit, .index_only = true};
    found.related = folders_of(context, aps_search_parallel(context, walked, beginning, ignored));
  }
}

// Tries the likely folders first and walks the project only if they held no match.
Fallback look_into_folders(const HandlerContext& context, const std::vector<std::string>& words,
                           const std::vector<WalkEntry>& walked, const Scope& scope) {
  Fallback found;
  find_related_folders(context, words, walked, scope, found);
  found.results = folder_name_scan(context, found.related, words, kScanRelated.depth, kScanRelated.budget);
  // Without a projectId the search ends here, as the walk would start from the folders of all
  // projects.
  if (found.results.empty() && scope.filter.project_id)
    found.results = folder_name_scan(context, walked, words, kScanProject.depth, kScanProject.budget);
  return found;
}

// Puts the advice together from sentences that are kept or left out according to what the fallback
// found.
std::string nothing_found_hint(const std::string& query, const Fallback& fallback) {
  const std::size_t folders = fallback.related.size(), results = fallback.results.size();
  const std::string related =
      fill(" Related files the index does know sit in {} folder(s), listed directly through the Data API.",
           {std::to_string(folders)});
  const std::string by_name = fill(
      " {} item(s) match by name in those folders (data.fallback, with projectId, folderId and lineage); open one "
      "with fusion_open_by_urn.",
      {std::to_string(results)});
  // Looked up only when there are results, since front() of an empty vector is undefined.
  const std::string first_folder = results == 0 ? "" : fallback.results.front()["folderId"].as_text();
  const std::string where =
      " The first fallback hit has projectId and folderId: fusion_aps_browse {projectId, folderId} lists its folder in "
      "full.";
  return fill(kNothingHint, {query, folders > 0 ? related : "",
                             results > 0 ? by_name : " Nothing there matches the full name either.",
                             first_folder.empty() ? "" : where});
}

/// The answer when the index knows no such file. `data` is what all answers of a search tell.
Json without_index(const HandlerContext& context, const std::string& query, const std::vector<WalkEntry>& walked,
                   const Scope& scope, const WalkCounts& counts, Json data) {
  // The words are compared in lower case; the answer keeps the query as it was typed.
  const Fallback fallback = look_into_folders(context, split_words(lower(query)), walked, scope);
  Json related = Json::array();
  for (const WalkEntry& folder : fallback.related)
    related.push_back(Json::object(
        {{"projectId", folder.project_id}, {"projectName", folder.project_name}, {"folderId", folder.folder_id}}));
  const std::string result_count = std::to_string(fallback.results.size());
  // The matches by name stay apart from `results`, which remains empty here with a count of 0, so
  // the caller can tell what the index knew from what was found without it.
  data.set("fallback", Json::object({{"source", kFallbackSource},
                                     {"relatedFolders", std::move(related)},
                                     {"count", fallback.results.size()},
                                     {"results", fallback.results}}));
  data.set("completeness", std::string(kCompleteness) + (fallback.cut_short ? kLeftOut : ""));
  return Json::object(
      {{"success", true},
       {"output",
        with_failures(fill("0 index match(es) for '{}'; {} by name in recent items", {query, result_count}), counts)},
       {"data", std::move(data)},
       {"shell", kShell},
       {"_hint", nothing_found_hint(query, fallback)}});
}

Json search(const Json& args, HandlerContext& context) {
  const std::string query(trim(text_arg(args, "query")));
  const ActivityBanner banner(context, "Searching your hub", "cloud search for " + query);
  // Comes before the sign-in check and the scope, so an empty query costs no request.
  if (query.empty()) return plain_failure("Missing query.");
  require_cloud_sign_in(context);
  // A missing or negative limit means the usual 50. Zero is taken at its word: the answer then
  // tells the count and lists nothing.
  const std::int64_t asked_limit = int_arg(args, "limit", -1), limit = asked_limit < 0 ? kUsualLimit : asked_limit;
  const Scope scope = scope_of(args, context);

  // Walk and search add to the same counts, so the checks on them have to wait until both are
  // through.
  WalkCounts counts;
  const std::vector<WalkEntry> folders = aps_walk_parallel(context, scope.hubs, scope.filter, counts);
  std::vector<Json> hits = aps_search_parallel(context, folders, {.text = query, .with_hub_ids = true}, counts);
  require_a_folder_read(counts);
  std::ranges::stable_sort(hits, newest_first);

  // Kept before the cut, so the answer tells how many there are and not how many are listed. It
  // also decides about the fallback: with a limit of 0 the list is empty although files were
  // found.
  const std::size_t count = hits.size();
  hits.resize(std::min(count, static_cast<std::size_t>(limit)));
  Json data = Json::object({{"query", query}, {"count", count}, {"results", hits}, {"scanned", counts_json(counts)}});
  if (count == 0) return without_index(context, query, folders, scope, counts, std::move(data));
  return Json::object({{"success", true},
                       {"output", with_failures(fill("{} match(es) for '{}'", {std::to_string(count), query}), counts)},
                       {"data", std::move(data)},
                       {"shell", kShell},
                       {"_hint", fill(kFoundHint, {std::to_string(count), std::to_string(counts.projects)})}});
}

Json recent(const Json& args, HandlerContext& context) {
  require_cloud_sign_in(context);
  const Scope scope = scope_of(args, context);
  WalkCounts counts;
  const std::vector<WalkEntry> folders = aps_walk_parallel(context, scope.hubs, scope.filter, counts);
  // An empty text asks for files of whatever name. There is no fallback here, because without a
  // name there is nothing to shorten or compare.
  std::vector<Json> files = aps_search_parallel(context, folders, {""}, counts);
  require_a_folder_read(counts);
  std::ranges::stable_sort(files, newest_first);
  // Of 350 files the output tells the 200 that are listed, while `count` in the data tells 350.
  const std::size_t count = files.size();
  files.resize(std::min(count, static_cast<std::size_t>(kRecentLimit)));
  return Json::object(
      {{"success", true},
       {"output", with_failures(fill("{} recent file(s)", {std::to_string(files.size())}), counts)},
       {"data", Json::object({{"count", count}, {"results", files}, {"scanned", counts_json(counts)}})},
       {"shell", kShell},
       {"_hint", "Newest first. Pass projectId for one project (faster). Use fusion_aps_open to open one in Fusion."}});
}

}  // namespace

// Asks the cloud for the folder in which a hit lies, with one request or two. Empty when a request
// fails or no folder is told, so callers have to expect a hit without one.
std::optional<std::string> folder_of_hit(const HandlerContext& context, const Json& hit) {
  const std::string project = aps_id(hit["projectId"].as_text()), id = hit["id"].as_text();
  // A hit may be a version or a file, and the two kinds of id are asked for at different
  // addresses. Both answers tell the parent in the same place, which is why one lambda reads them.
  const bool is_version = contains(id, "fs.file:vf.");
  const char* const path = is_version ? "/data/v1/projects/{}/versions/{}/item" : "/data/v1/projects/{}/items/{}";
  const auto parent_in = [](const ApsResponse& answer) {
    return opt_text_member(answer.body["data"]["relationships"]["parent"]["data"], "id");
  };
  const ApsResponse answer = aps_get(context, fill(path, {project, url_component(id)}));
  if (answer.status != 200) return std::nullopt;
  if (const auto parent = parent_in(answer)) return parent;
  // The answer for a version may lack the folder; that for its file has it.
  const auto item_id = opt_text_member(answer.body["data"], "id");
  if (!item_id) return std::nullopt;
  const ApsResponse item = aps_get(context, fill("/data/v1/projects/{}/items/{}", {project, url_component(*item_id)}));
  return item.status == 200 ? parent_in(item) : std::nullopt;
}

Json handle_aps_search(const Json& args, HandlerContext& context) {
  return run_signed_in(refuses<search>, args, context);
}
Json handle_aps_recent(const Json& args, HandlerContext& context) {
  return run_signed_in(refuses<recent>, args, context);
}
