#include "bridge/common/panel_board.h"

#include "bridge/common/design_files.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"

Json board_of_panel(HandlerContext& context, const Json& panel) {
  Json of = panel["panel"]["of"];
  if (!of["documentId"].is_text()) return {};
  const std::string& design = of["design"].as_text();
  of.set("designs", Json::array({design, latest_design(context, design)}));
  return live_module_call(context, "board_of_panel",
                          Json::object({{"expectDocument", panel["documentId"]}, {"of", of}}))["board"];
}

std::string why_no_schematic(const Json& panel, const Json& refusal) {
  const Json& name = panel["panel"]["of"]["documentName"];
  return name.is_text() ? fill("{}, of which this is a panel, isn't open", {name.as_text()})
                        : refusal["error"].as_text();
}
