/*
 * Makes sure a wanted electronics editor is on screen and reads the placed parts of the open
 * design. A script run inside Fusion tells the active workspace and product type. Only when
 * neither contains the wanted text is the switch command started, after which both are read again
 * to see whether it took effect. The part list comes from another verb of the bridge and needs the
 * matching design to be open.
 */
#include "bridge/show/editors.h"

#include "bridge/verbs.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/context.h"
#include "core/log.h"
#include "core/system/clock.h"

namespace {

struct ActiveWorkspace {
  std::string workspace;
  std::string product_type;
};

/// Both empty when Fusion doesn't tell.
ActiveWorkspace read_active_workspace(HandlerContext& context) {
  const Json result = run_script(context, embedded_script("scripts/workspace_product.py"))["data"]["result"];
  return {std::string(trim(result["ws"].as_text())), result["pt"].as_text()};
}

// One match is enough: a workspace whose name says nothing of the editor still passes when the
// product type names it.
bool editor_matches(std::string_view wanted, const ActiveWorkspace& active) {
  return contains(active.workspace, wanted) || contains(active.product_type, wanted);
}

}  // namespace

Json ensure_editor(HandlerContext& context, std::string_view wanted, std::string_view switch_command) {
  const ActiveWorkspace before = read_active_workspace(context);
  Json report = Json::object({{"want", wanted}, {"workspace", before.workspace}, {"productType", before.product_type}});
  if (editor_matches(wanted, before)) return report.merge(Json::object({{"switched", false}, {"ok", true}}));

  context.addin("execute_text_command", Json::object({{"command", fill("Commands.Start {}", {switch_command})}}));
  // The pause comes before both the view fit and the second reading, so that they meet the new
  // editor and not the one being left.
  sleep_secs(2.5);
  context.addin("electron_run", Json::object({{"command", "WINDOW FIT"}}));
  const ActiveWorkspace after = read_active_workspace(context);
  log_line(fill("tour: the {} editor was not on screen ({}); switched again -> {}",
                {wanted, before.workspace, after.workspace}));
  // `ok` rests on the second reading, so a switch without effect is answered as switched true and
  // ok false.
  return report.merge(Json::object({{"switched", true},
                                    {"workspaceAfter", after.workspace},
                                    {"productTypeAfter", after.product_type},
                                    {"ok", editor_matches(wanted, after)}}));
}

std::vector<TourPart> list_design_parts(HandlerContext& context, std::string_view entity) {
  const Json query =
      Json::object({{"entity", entity}, {"fields", Json::array({"name", "value", "x", "y"})}, {"limit", 600}});
  const Json answer = run_other_verb("electronics_query", query, context);
  std::vector<TourPart> parts;
  // The rows may stand under either key. One without a numeric x and y is dropped, so it can't
  // pass for a part at 0, 0.
  for (const Json& row : answer[answer["items"].is_array() ? "items" : "rows"].items())
    if (row["x"].is_number() && row["y"].is_number())
      parts.push_back({row["name"].as_text(), row["value"].as_text(), row["x"].as_double(), row["y"].as_double()});
  return parts;
}
