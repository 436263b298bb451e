#include "bridge/tour/hub_search.h"

#include <exception>
#include <utility>

#include "bridge/cloud/cloud.h"
#include "core/base/text.h"
#include "core/context.h"

namespace {

constexpr int kHitsConsidered = 12;

/// The index names a file by its latest version, a folder's listing by its lineage.
bool is_file(const std::string& id) { return contains(id, "fs.file") || contains(id, "dm.lineage"); }

bool is_design_named(const Json& hit, std::string_view name) {
  return hit["name"].is_text() && ascii_iequals(trim(hit["name"].as_text()), name) && is_file(hit["id"].as_text());
}

std::pair<bool, std::string> rank(const Json& hit) {
  return {ascii_iequals(hit["projectName"].as_text(), "Main"), hit["lastModified"].as_text()};
}

}  // namespace

std::optional<HubBoard> choose_hub_board(const Json::Array& hits, std::string_view name) {
  const Json* best = nullptr;
  for (const Json& hit : hits)
    if (is_design_named(hit, name) && (!best || rank(hit) >= rank(*best))) best = &hit;
  if (!best) return std::nullopt;
  return HubBoard{(*best)["id"].as_text(), (*best)["projectName"].as_text()};
}

std::optional<HubBoard> tour_cloud_search(HandlerContext& context, const std::string& name) {
  const Json answer = handle_aps_search(Json::object({{"query", name}, {"limit", kHitsConsidered}}), context);
  return answer["success"].is_true() ? choose_hub_board(answer["data"]["results"].items(), name) : std::nullopt;
}

std::future<std::optional<HubBoard>> hub_search_thread(HandlerContext context, std::string name) {
  return std::async(std::launch::async,
                    [context = std::move(context), name = std::move(name)]() mutable -> std::optional<HubBoard> {
                      try {
                        return tour_cloud_search(context, name);
                      } catch (const std::exception&) {
                        return std::nullopt;  // the tour generates a board instead
                      }
                    });
}
