/*
 * Finds files by name in two steps: `aps_walk_parallel` makes a flat list of top folders from the
 * hubs, then `aps_search_parallel` or `folder_name_scan` looks for files there. Requests are
 * spread over threads by `run_side_by_side`, where each piece of work writes to its own slot of a
 * vector that was sized beforehand. The calling thread joins the slots in order afterwards, so the
 * order of the results doesn't depend on which request ends first. A file that turns up several
 * times is recognised by `file_key`.
 */
#include "core/cloud/search.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <set>
#include <thread>

#include "core/background.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/cloud/hubs.h"
#include "core/context.h"

namespace {

constexpr std::size_t kWalkThreads = 32;
constexpr std::size_t kSearchThreads = 12;

/// Runs work(0) to work(count - 1) on up to `threads` threads, beginning in that order.
void run_side_by_side(std::size_t count, std::size_t threads, const std::function<void(std::size_t)>& work) {
  // Threads draw the next free index, so a slow request holds up its own thread while the others
  // go on.
  std::atomic<std::size_t> next = 0;
  const auto take_turns = [&] {
    for (std::size_t i = next++; i < count; i = next++) work(i);
  };
  // Declared after `next` and `take_turns`, which the threads refer to: on leaving, the vector
  // goes first and joins them. The calling thread works too, so 5 pieces of work start 4 threads,
  // and one or none starts no thread.
  std::vector<std::jthread> others;
  for (std::size_t i = 1; i < std::min(count, threads); ++i)
    others.emplace_back([&] { survives("cloud search", take_turns); });
  take_turns();
}

std::vector<Json> projects_of(const HandlerContext& context, const std::string& hub_id,
                              const std::optional<std::string>& wanted, std::int64_t& failed) {
  ApsList listed = aps_hub_projects(context, hub_id);
  // A list that was cut off or broken by an error counts as failed, but what was read of it is
  // still used.
  if (!listed.pages.whole()) ++failed;
  std::vector<Json>& projects = listed.elements;
  // `projects` refers into `listed`, so without the move the whole list would be copied.
  if (!wanted) return std::move(projects);
  std::erase_if(projects, [&](const Json& project) { return project["id"].as_text() != *wanted; });
  // It may exist all the same: not every project that can be read is listed.
  if (projects.empty())
    projects.push_back(Json::object({{"id", *wanted}, {"attributes", Json::object({{"name", *wanted}})}}));
  return std::move(projects);
}

/// The same for a file and for each of its versions: a folder lists files, the index their latest versions.
std::string file_key(const Json& element) { return aps_file_id(element["id"].as_text()); }

/// What a search in one folder has found so far.
class Matches {
 public:
  explicit Matches(const CloudQuery& query) : text_(lower(query.text)), limit_(query.limit) {}

  void offer(const Json& element) {
    // The text was lowered in the constructor, the name is lowered here; an empty text is part of
    // every name.
    if (is_enough() || !contains(lower(aps_attr_str(element, "displayName")), text_)) return;
    // The version "fs.file:vf.Abc?version=4" and the file "dm.lineage:Abc" have the same key, so
    // whichever is offered first stays.
    if (seen_.insert(file_key(element)).second) found_.push_back(element);
  }
  // Without a limit it is never enough. A limit of 0 is reached from the start, and then no list
  // is asked for.
  bool is_enough() const { return limit_ && found_.size() >= *limit_; }
  const std::vector<Json>& found() const { return found_; }

 private:
  std::string text_;
  std::optional<std::size_t> limit_;
  std::set<std::string> seen_;
  std::vector<Json> found_;
};

/// How the requests for one folder went.
struct Listings {
  bool any_read = false;
  int failed = 0, cut = 0;

  void count(const ApsPages& pages, bool enough) {
    // One page is enough for `any_read`, even when a later one fails.
    any_read |= pages.count > 0;
    failed += !pages.last.ok();
    // A list that stopped because the limit was reached isn't cut: nothing more was wanted from
    // it.
    cut += pages.last.ok() && pages.more && !enough;
  }
};

/// The folder's own files are offered first: the index learns of new ones late.
void search_folder(const HandlerContext& context, const WalkEntry& folder, bool index_only, Matches& matches,
                   Listings& listings) {
  const std::string path =
      fill("/data/v1/projects/{}/folders/{}", {aps_id(folder.project_id), aps_id(folder.folder_id)});
  const auto offer_all = [&](const char* list, bool holds_folders) {
    // When "/contents" has given enough, "/search" is neither asked nor counted.
    if (matches.is_enough()) return;
    const ApsPages pages = aps_each_page(context, path + list, kLongPages, [&](const Json& body) {
      for (const Json& element : body["data"].items())
        if (!holds_folders || element["type"] == Json("items")) matches.offer(element);
      // Ends the paging at the limit, which spares requests that would count against the monthly
      // cap.
      return !matches.is_enough();
    });
    listings.count(pages, matches.is_enough());
  };
  if (!index_only) offer_all("/contents", true);
  offer_all("/search", false);
}

// The id stays as the list gave it, a file's or a version's; `each_file_once` evens that out when
// it compares.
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
  // `Matches` knows one folder only, so repeats between folders are dropped here. The first hit
  // stays, which makes the order of the input decide.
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

// Divides the contents of one folder into subfolders and matching files. Only the name is lowered,
// so the words must come in lower case: "gear" and "left" find "Left_Gear", not "gear". After an
// error, what was read so far is used and nothing is counted.
ListedFolder list_by_name(const HandlerContext& context, const WalkEntry& folder,
                          const std::vector<std::string>& words) {
  ListedFolder listed;
  const ApsList contents = aps_list(
      context, fill("/data/v1/projects/{}/folders/{}/contents", {aps_id(folder.project_id), aps_id(folder.folder_id)}),
      kLongPages);
  for (const Json& element : contents.elements) {
    const Json& attributes = element["attributes"];
    const std::string name = text_member(attributes, "displayName", attributes["name"].as_text());
    if (element["type"] == Json("folders")) {
      listed.folders.push_back({folder.hub_id, folder.project_id, folder.project_name, element["id"].as_text()});
      continue;
    }
    const std::string lowered = lower(name);
    // `all_of` is true for an empty list, so without this test no words would match every file.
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
                                         const WalkFilter& filter, WalkCounts& counts) {
  std::vector<WalkEntry> entries;
  // Kept apart from `counts`, because its meaning shows only at the end: with one project wanted
  // among three hubs, two refusals are no failure once the third has given its folders.
  std::int64_t failed = 0;
  for (const Json& hub : hubs) {
    const std::string hub_id = hub["id"].as_text();
    if (filter.hub_id && *filter.hub_id != hub_id) continue;
    const std::vector<Json> projects = projects_of(context, hub_id, filter.project_id, failed);
    // Nothing in a slot means that the folders couldn't be listed; an empty list means that the
    // project has none.
    std::vector<std::optional<std::vector<Json>>> folders(projects.size());
    run_side_by_side(projects.size(), kWalkThreads, [&](std::size_t i) {
      folders[i] = aps_top_folders(context, hub_id, projects[i]["id"].as_text());
    });
    ++counts.hubs;
    for (std::size_t i = 0; i < projects.size(); ++i) {
      // A wanted project is counted for each hub that is asked, since `projects_of` hands it out
      // even where it isn't listed.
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
                                      const CloudQuery& query, WalkCounts& counts) {
  std::vector<std::vector<Json>> hits(folders.size());
  std::vector<Listings> listings(folders.size());
  run_side_by_side(folders.size(), kSearchThreads, [&](std::size_t i) {
    // Each folder has its own `Matches`, so the threads need no lock. The limit holds for each
    // folder too: 10 over three folders can give 30 files.
    Matches matches(query);
    search_folder(context, folders[i], query.index_only, matches, listings[i]);
    for (const Json& element : matches.found()) hits[i].push_back(search_hit(element, folders[i], query.with_hub_ids));
  });
  for (const Listings& folder : listings) {
    counts.folders_read += folder.any_read;
    counts.failed_listings += folder.failed;
    counts.cut_listings += folder.cut;
  }
  return each_file_once(joined(hits));
}

std::vector<Json> folder_name_scan(const HandlerContext& context, const std::vector<WalkEntry>& folders,
                                   const std::vector<std::string>& words, int depth, std::size_t budget) {
  std::vector<Json> hits;
  std::vector<WalkEntry> level = folders;
  for (int below = 0; below <= depth && !level.empty(); ++below) {
    // All levels share the budget: with 50 and a first level of 20 folders, 30 are left for the
    // next, and those past the 30th are dropped. At 0 the level becomes empty, and the loop ends.
    level.resize(std::min(level.size(), budget));
    budget -= level.size();
    std::vector<ListedFolder> listed(level.size());
    run_side_by_side(level.size(), kSearchThreads,
                     [&](std::size_t i) { listed[i] = list_by_name(context, level[i], words); });
    // The threads are done with `level` by now, so it can take the folders of the next one.
    level.clear();
    for (const ListedFolder& folder : listed) {
      hits.insert(hits.end(), folder.hits.begin(), folder.hits.end());
      level.insert(level.end(), folder.folders.begin(), folder.folders.end());
    }
  }
  // Sorted before repeats are dropped, so the newest hit of a file is the one that stays. Hits of
  // the same time keep the order in which they were found.
  std::ranges::stable_sort(hits, newest_first);
  return each_file_once(std::move(hits));
}

// Compares the times as texts, which follows time as long as they are all written in the same form
// with the year first. A missing one reads as "", less than any other text, and so goes to the
// end.
bool newest_first(const Json& a, const Json& b) { return b["lastModified"].as_text() < a["lastModified"].as_text(); }
