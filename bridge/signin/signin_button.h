// Pressing buttons for a sign-in, in the background where the window allows it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

struct ClickOutcome {
  bool clicked = false;
  std::string via;  // "uia_background", "foreground_click", "screen-fallback", or "" when nothing was clicked
  std::string why;  // what was done, or why nothing was
};

/// A point of a screenshot that the agent took.
struct ShotPoint {
  Json shot_id;
  std::int64_t x = 0, y = 0;
};

/// Presses a button by its name. When UI Automation doesn't know it and a point is
/// given, the mouse clicks there, and `caption` tells the user why it moved.
ClickOutcome uia_click(const HandlerContext& context, std::int64_t hwnd, const std::string& name,
                       const std::optional<ShotPoint>& point = {}, std::string_view caption = {});

/// Presses Sign In on Fusion's welcome screen.
ClickOutcome click_fusion_signin(HandlerContext& context);
