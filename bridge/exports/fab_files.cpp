#include "bridge/exports/fab_files.h"

#include "bridge/common/open_designs.h"
#include "core/base/members.h"
#include "core/channels/scripts.h"
#include "core/context.h"

GerberZip write_gerbers(HandlerContext& context, const Json& args, const Json& board) {
  const auto write = [&](const Json& whole) { return context.addin("export_gerbers", whole); };
  const Json answer = write_design_file(context, args, "-gerbers.zip", write, board);
  const Json& data = answer["data"].is_object() ? answer["data"] : answer;
  const std::string error = text_member(answer, "error", "the CAM job wrote no zip");
  return {data["zipPath"], data["fileCount"], text_member(data, "error", error), answer["_hint"], answer};
}

Json write_odb(HandlerContext& context, const Json& args, const Json& board) {
  const auto write = [&](const Json& whole) { return live_module_call(context, "export_odb", whole); };
  return write_design_file(context, args, ".odb.tgz", write, board);
}
