// The real board that the tour shows, found by its name in the user's hub.
#pragma once

#include <future>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

struct HubBoard {
  std::string urn;
  std::string project;
};

/// Among the cloud search's hits the design file of exactly that name: one of the project "Main" before others, then
/// the newest.
std::optional<HubBoard> choose_hub_board(const Json::Array& hits, std::string_view name);

/// Nothing when there is no such board, or the hub can't be searched.
std::optional<HubBoard> tour_cloud_search(HandlerContext& context, const std::string& name);
/// The same on a thread of its own, while the first beats play.
std::future<std::optional<HubBoard>> hub_search_thread(HandlerContext context, std::string name);
