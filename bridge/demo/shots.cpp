/*
 * Wraps a picture's path and label as the JSON entry that demos collect, and takes new pictures,
 * passing on only those with a saved file.
 */
#include "bridge/demo/shots.h"

#include "core/desktop/screenshots.h"

Json demo_shot(std::string_view label, std::string_view path) {
  return Json::object({{"title", label}, {"label", label}, {"path", path}});
}

std::optional<Json> demo_capture_view(HandlerContext& context, std::string_view label) {
  const Json picture = screenshot_fusion(context);
  if (!picture["success"].is_true() || !picture["savedTo"].is_text()) return std::nullopt;
  return demo_shot(label, picture["savedTo"].as_text());
}
