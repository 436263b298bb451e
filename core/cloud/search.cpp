#include "core/cloud/search.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <set>
#include <thread>

#include "core/base/text.h"
#include "core/cloud/hubs.h"
#include "core/context.h"

namespace {

constexpr std::size_t kWalkThreads = 32;
constexpr std::size_t kSearchThreads = 12;
constexpr int kMaxPages = 25;
const std::pair<std::string, std::string> kPageSize = {"page[limit]", "200"};

/// Runs work(0) to work(count - 1) on up to `threads` threads, beginning in that order.
void run_side_by_side(std::size_t count, std::size_t threads, const std::function<void(std::size_t)>& work) {
  std::atomic<std::size_t> next = 0;
  const auto take_turns = [&] {
    for (std::size_t i = next++; i < count; i = next++) work(i);
  };
  std::vector<std::jthread> others;
  for (std::size_t i = 1; i < std::min(count, threads); ++i) others.emplace_back(take_turns);
  take_turns();
}

std::vector<Json> projects_of(const HandlerContext& context, const std::string& hub_id,
                              const std::optional<std::string>& wanted, std::int64_t& failed) {
  const auto listed = aps_hub_projects(context, hub_id);
  if (!listed) ++failed;
  std::vector<Json> projects = listed.value_or(std::vector<Json>());
  if (!wanted) return projects;
  std::erase_if(projects, [&](const Json& project) { return project["id"].as_text() != *wanted; });
  // Only the hub's first page was listed, so the project may exist all the same.
  if (projects.empty())
    projects.push_back(Json::object({{"id", *wanted}, {"attributes", Json::object({{"name", *wanted}})}}));
  return projects;
}

std::string next_page(const Json& body) {
  const Json& next = body["links"]["next"];
  return next["href"].is_text() ? next["href"].as_text() : next.as_text();
}

/// The same for a file and for each of its versions: a folder lists files, the index their latest versions.
std::string file_key(const Json& element) { return aps_file_id(element["id"].as_text()); }

/// What a search in one folder has found so far.
class Matches {
 public:
  explicit Matches(const CloudQuery& query) : text_(lower(query.text)), limit_(query.limit) {}

  /// False when there are enough.
  bool offer(const Json& element) {
    const std::string file = file_key(element);
    if (seen_.contains(file)) return true;
    if (contains(lower(aps_attr_str(element, "displayName")), text_)) {
      seen_.insert(file);
      found_.push_back(element);
    }
    return static_cast<std::int64_t>(found_.size()) < limit_;
  }
  const std::vector<Json>& found() const { return found_; }

 private:
  std::string text_;
  std::int64_t limit_;
  std::set<std::string> seen_;
  std::vector<Json> found_;
};

/// How the requests for one folder went.
struct Listings {
  bool any_read = false;
  int failed = 0;

  bool count(const ApsResponse& answer) {
    if (answer.ok()) return any_read = true;
    ++failed;
    return false;
  }
};

/// The folder's own files are offered first: the index learns of new ones late.
void search_folder(const HandlerContext& context, const WalkEntry& folder, Matches& matches, Listings& listings,
                   const std::stop_token& stop) {
  const std::string path =
      fill("/data/v1/projects/{}/folders/{}", {aps_id(folder.project_id), aps_id(folder.folder_id)});
  const ApsResponse contents = aps_get(context, path + "/contents", {kPageSize});
  if (listings.count(contents))
    for (const Json& element : contents.body["data"].items())
      if (element["type"] == Json("items") && !matches.offer(element)) return;

  std::string page = path + "/search";
  for (int i = 0; i < kMaxPages && !page.empty() && !stop.stop_requested(); ++i) {
    const ApsResponse answer = i == 0 ? aps_get(context, page, {kPageSize}) : aps_get(context, page);
    if (!listings.count(answer)) return;
    for (const Json& element : answer.body["data"].items())
      if (!matches.offer(element)) return;
    page = next_page(answer.body);
  }
}

Json search_hit(const Json& element, const WalkEntry& folder, bool with_hub_id) {
  Json hit = Json::object({{"name", aps_attr_str(element, "displayName")},
                           {"type", element["type"]},
                           {"id", element["id"]},
                           {"projectId", folder.project_id},
                           {"projectName", folder.project_name},
                           {"lastModified", element["attributes"]["lastModifiedTime"]}});
  if (with_hub_id) hit.set("hubId", folder.hub_id);
  return hit;
}

std::vector<Json> each_file_once(std::vector<Json> hits) {
  std::set<std::string> seen;
  std::erase_if(hits, [&](const Json& hit) { return !seen.insert(file_key(hit)).second; });
  return hits;
}

std::vector<Json> joined(const std::vector<std::vector<Json>>& lists) {
  std::vector<Json> all;
  for (const std::vector<Json>& list : lists) all.insert(all.end(), list.begin(), list.end());
  return all;
}

struct ListedFolder {
  std::vector<Json> hits;
  std::vector<WalkEntry> folders;  // inside it
};

ListedFolder list_by_name(const HandlerContext& context, const WalkEntry& folder,
                          const std::vector<std::string>& words) {
  ListedFolder listed;
  const ApsResponse answer = aps_get(
      context, fill("/data/v1/projects/{}/folders/{}/contents", {aps_id(folder.project_id), aps_id(folder.folder_id)}),
      {kPageSize});
  if (answer.status != 200) return listed;
  for (const Json& element : answer.body["data"].items()) {
    const Json& attributes = element["attributes"];
    const std::string name = text_arg(attributes, "displayName", attributes["name"].as_text());
    if (element["type"] == Json("folders")) {
      listed.folders.push_back({folder.hub_id, folder.project_id, folder.project_name, element["id"].as_text()});
      continue;
    }
    const std::string lowered = lower(name);
    if (words.empty() || !std::ranges::all_of(words, [&](const std::string& word) { return contains(lowered, word); }))
      continue;
    listed.hits.push_back(Json::object({{"name", name},
                                        {"type", element["type"].as_text()},
                                        {"id", element["id"]},
                                        {"lineageUrn", element["id"]},
                                        {"projectId", folder.project_id},
                                        {"projectName", folder.project_name},
                                        {"folderId", folder.folder_id},
                                        {"lastModified", attributes["lastModifiedTime"]},
                                        {"source", "folder-contents"}}));
  }
  return listed;
}

}  // namespace

std::vector<WalkEntry> aps_walk_parallel(const HandlerContext& context, const std::vector<Json>& hubs,
                                         const WalkFilter& filter, WalkCounts& counts, std::stop_token stop) {
  std::vector<WalkEntry> entries;
  std::int64_t failed = 0;
  for (const Json& hub : hubs) {
    const std::string hub_id = hub["id"].as_text();
    if ((filter.hub_id && *filter.hub_id != hub_id) || stop.stop_requested()) continue;
    const std::vector<Json> projects = projects_of(context, hub_id, filter.project_id, failed);
    std::vector<std::optional<std::vector<Json>>> folders(projects.size());
    run_side_by_side(projects.size(), kWalkThreads, [&](std::size_t i) {
      if (!stop.stop_requested()) folders[i] = aps_top_folders(context, hub_id, projects[i]["id"].as_text());
    });
    ++counts.hubs;
    for (std::size_t i = 0; i < projects.size(); ++i) {
      ++counts.projects;
      if (!folders[i]) {
        ++failed;
        continue;
      }
      counts.folders += static_cast<std::int64_t>(folders[i]->size());
      for (const Json& folder : *folders[i])
        entries.push_back(
            {hub_id, projects[i]["id"].as_text(), aps_attr_str(projects[i], "name"), folder["id"].as_text()});
    }
  }
  // Every hub is asked for the one project that is wanted, and all but its own refuse.
  if (!filter.project_id || entries.empty()) counts.failed_listings += failed;
  return entries;
}

std::vector<Json> aps_search_parallel(const HandlerContext& context, const std::vector<WalkEntry>& folders,
                                      const CloudQuery& query, WalkCounts& counts, std::stop_token stop) {
  std::vector<std::vector<Json>> hits(folders.size());
  std::vector<Listings> listings(folders.size());
  run_side_by_side(folders.size(), kSearchThreads, [&](std::size_t i) {
    if (stop.stop_requested()) return;
    Matches matches(query);
    search_folder(context, folders[i], matches, listings[i], stop);
    for (const Json& element : matches.found()) hits[i].push_back(search_hit(element, folders[i], query.with_hub_ids));
  });
  for (const Listings& folder : listings) {
    counts.folders_read += folder.any_read;
    counts.failed_listings += folder.failed;
  }
  return each_file_once(joined(hits));
}

std::vector<Json> folder_name_scan(const HandlerContext& context, const std::vector<WalkEntry>& folders,
                                   const std::vector<std::string>& words, int depth, std::size_t budget) {
  std::vector<Json> hits;
  std::vector<WalkEntry> level = folders;
  for (int below = 0; below <= depth && !level.empty(); ++below) {
    level.resize(std::min(level.size(), budget));
    budget -= level.size();
    std::vector<ListedFolder> listed(level.size());
    run_side_by_side(level.size(), kSearchThreads,
                     [&](std::size_t i) { listed[i] = list_by_name(context, level[i], words); });
    level.clear();
    for (const ListedFolder& folder : listed) {
      hits.insert(hits.end(), folder.hits.begin(), folder.hits.end());
      level.insert(level.end(), folder.folders.begin(), folder.folders.end());
    }
  }
  std::ranges::stable_sort(hits, newest_first);
  return each_file_once(std::move(hits));
}

bool newest_first(const Json& a, const Json& b) { return b["lastModified"].as_text() < a["lastModified"].as_text(); }
