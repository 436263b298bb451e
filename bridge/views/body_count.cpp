#include "bridge/views/body_count.h"

#include "core/channels/scripts.h"

BodyCount prove_count_f3d_bodies(HandlerContext& context) {
  const Json answer = run_script(context, embedded_script("scripts/body_volume.py"));
  const Json& result = answer["data"]["result"].is_object() ? answer["data"]["result"] : answer["data"];
  if (!answer["success"].is_true() || !result.contains("bodies")) return {};
  return {result["bodies"].as_int(-1), result["bboxMm3"].as_double()};
}
