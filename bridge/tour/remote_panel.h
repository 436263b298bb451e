// The floating remote that the desktop agent shows during a tour. A press comes at once
// by a call-back to /demo/event, and again with the next poll in case that got lost.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;
struct Tour;

/// Drops the presses that an earlier tour left on the panel.
void tour_panel_drain(const Tour& tour);
/// Shows the panel or updates it, unless it was taken down. An empty `state` leaves that as it is.
void tour_panel_show(Tour& tour, std::size_t stage, std::string_view state = {});
/// Takes the panel down for the rest of the tour.
void tour_panel_hide(Tour& tour);
/// An exit takes it down on a thread of its own, which must not meet the next tour's panel.
void tour_panel_await_hiding(Tour& tour);
/// Collects the panel's presses, and takes the next action to carry out from the queue.
std::optional<std::string> tour_panel_poll(Tour& tour);

/// The answer to a POST of `body` to /demo/event.
Json handle_demo_event(std::string_view body, const HandlerContext& context);
