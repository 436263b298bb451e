/*
 * Fetches a design from Fusion through script modules and shapes the answers into a DesignLook. A
 * full look splits one answer into its halves; for a panel it then looks at the board that the
 * panel was made of, by calling itself, and keeps that as `of`. Only then are the parts worked out
 * and the components marked, since both depend on `of`.
 */
#include "bridge/common/design_look.h"

#include <utility>

#include "bridge/common/design_parts.h"
#include "bridge/common/panel_board.h"
#include "core/base/json_copy.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"

DesignLook look_at_design(HandlerContext& context, const Json& expect_document, const Json& first) {
  Json request = first;
  request.set("expectDocument", expect_document);
  Json answer = run_module(context, "documents/design_look.py", "look", request, "design");
  // Both halves get the same failure, so a caller notices it whichever half it checks.
  if (!answer["success"].is_true()) return {.board = answer, .schematic = answer};
  DesignLook look{.board = std::move(answer.member("board")),
                  .schematic = std::move(answer.member("schematic")),
                  .namesake = std::move(answer.member("namesake"))};
  const Json& made_of = look.board["board"]["panel"]["of"];
  const bool has_errors = look.board["drc"]["errors"].as_int() > 0;  // which may be approved on its board
  if (const Json of = board_of_panel(context, look.board["documentId"], made_of); !of.is_null()) {
    // The source board is prepared like the panel only if the panel's check found errors;
    // otherwise its request holds no `after`.
    look.of =
        std::make_shared<DesignLook>(look_at_design(context, of["documentId"], has_errors ? first : Json::object()));
    warn_of_old_panel(context, made_of, look.of->board);
  }
  // This has to follow the setting of `of`, which both conditions read. The errorCode stays, so
  // has_no_schematic still holds.
  if (look.lacks_its_board() && look.has_no_schematic())
    look.schematic.set("error", fill("{}, of which this is a panel, isn't open", {made_of["documentName"].as_text()}));
  if (look.board["success"].is_true()) eda::mark_components(parts_of(look).records, look.board.member("board"));
  return look;
}

DesignLook look_at_board(HandlerContext& context, const Json& expect_document, bool poured) {
  const Json request = Json::object({{"expectDocument", expect_document}, {"after", "pour"}});
  return {.board = ask_board(context, poured ? "board_look" : "check_inputs", request)};
}

Json ask_board(HandlerContext& context, std::string_view action, const Json& args) {
  Json answer = live_module_call(context, action, args);
  Json* data = answer.find("data");
  // A verb's answer may itself be the model, or hold it in one of two places. `parts` is dropped
  // once the marks are made from it.
  for (Json* model : {&answer, answer.find("board"), data ? data->find("components") : nullptr}) {
    if (!model || !model->contains("components") || !model->contains("parts")) continue;
    eda::mark_components(parts_of({}, *model).records, *model);
    model->erase("parts");
  }
  const Json& of = answer.contains("panelOf") ? answer["panelOf"] : answer["board"]["panel"]["of"];
  warn_of_old_panel(context, of, board_of_panel(context, answer["documentId"], of, true));
  return answer;
}

Json board_keys(const DesignLook& look) {
  Json keys = Json::object();
  copy_known(look.board,
             {"success", "mutated", "boardId", "documentName", "documentId", "design", "revision", "copperWarning"},
             keys);
  return keys;
}
