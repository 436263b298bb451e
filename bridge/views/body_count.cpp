/*
 * Counts a design's bodies by script; a missing count becomes -1, unlike an empty design's 0.
 */
#include "bridge/views/body_count.h"

#include "core/channels/scripts.h"

BodyCount prove_count_f3d_bodies(HandlerContext& context) {
  const Json result = run_module(context, "documents/body_volume.py", "count", Json::object());
  return {result["bodies"].as_int(-1), result["bboxMm3"].as_double()};
}
