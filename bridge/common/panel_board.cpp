/*
 * Finds the open board behind a panel through a script call into Fusion, and compares the two
 * drawings to tell whether the panel is out of date.
 */
#include "bridge/common/panel_board.h"

#include "bridge/common/design_files.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/context.h"

Json board_of_panel(HandlerContext& context, const Json& panel, Json of, bool with_drawing) {
  if (!of["design"].is_text()) return {};
  const std::string& design = of["design"].as_text();
  // The design as the panel recorded it and the one that `latest_design` gives for it both go
  // along.
  of.set("designs", Json::array({design, latest_design(context, design)}));
  const Json request = Json::object({{"expectDocument", panel}, {"of", of}, {"withDrawing", with_drawing}});
  return live_module_call(context, "board_of_panel", request)["board"];
}

std::string why_panel_is_old(const Json& of, const Json& board) {
  // A board without a drawing, be it null or asked for without one, can't be compared and so gives
  // no warning.
  if (!board["drawing"].is_text() || board["drawing"] == of["drawing"]) return {};
  return fill("{} was changed after this panel was made of it.", {of["documentName"].as_text()});
}

void warn_of_old_panel(HandlerContext& context, const Json& of, const Json& board) {
  if (const std::string why = why_panel_is_old(of, board); !why.empty())
    context.on_its_way.panel_warning = fill("{} {}", {why, kPanelAnewHint});
}
