// Carries out a beat's motion in front of an audience, and proves by captures that the view moved.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/show/choreography.h"
#include "core/base/json.h"

class HandlerContext;

struct Tour;

struct Capture {
  std::string path;
  std::optional<std::string> bytes;  // nothing when the file can't be read
};

/// A fresh, small picture of the window; nothing when the desktop agent made none.
std::optional<Capture> tour_capture(HandlerContext& context, std::int64_t hwnd);
/// Tells whether two captures show the same.
std::optional<std::uint64_t> tour_capture_hash(HandlerContext& context, std::int64_t hwnd);

/// False once the user has switched to another program. Fusion's own dialogs and
/// palettes don't count as one, nor does a remote-desktop viewer.
bool tour_window_in_front(HandlerContext& context, std::int64_t hwnd);

Json plan_labels(const std::vector<ChoreographyStep>& plan);

/// Plays the plan in the space "2d" or "3d", until a step fails, a press interrupts or the user switches away.
/// Answers the motion record: {kind, gestures, aborted, plan, viewChanged, viewMeasured}.
Json tour_gestures(const Tour& tour, HandlerContext& context, std::int64_t hwnd, std::string_view space,
                   const std::vector<ChoreographyStep>& plan);

/// Whether gestures ran to their end and the captures show that nothing moved.
bool motion_stood_still(const Json& motion);
