// The last leg of the first-time demo: a design as schematic, 2D board and 3D board.

#include <algorithm>

#include "bridge/demo/shots.h"
#include "bridge/demo/staged_demo.h"
#include "bridge/demo/texts.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/context.h"

namespace {

constexpr std::size_t kNamedHits = 3;

struct DesignView {
  const char* command;
  const char* label;    // of its screenshot
  const char* caption;  // in the steps
  const char* spoken;   // in the narration
};

constexpr DesignView kViews[] = {
    {"show_schematic", "schematic", "schematic", "its schematic"},
    {"show_2d_board", "board_2d", "2D board", "the 2D board layout"},
    {"show_3d_board", "board_3d", "3D board", "the real 3D board"},
};

/// Whether an electronics design is in front. An earlier walk has left its 3D board there, which Fusion counts as a
/// mechanical design: what tells it is an open board of the same name.
bool shows_electronics(const Json& state) {
  if (state["isElectronics"].is_true()) return true;
  return state["productType"].as_text() == "DesignProductType" &&
         std::ranges::any_of(state["documents"].items(), [&](const Json& document) {
           return document["productType"].as_text() == "BoardProductType" &&
                  document["name"] == state["activeDocument"];
         });
}

void capture(HandlerContext& context, DemoCall& call, std::string_view label) {
  if (const std::optional<Json> shot = demo_capture_view(context, label)) call.screenshots.push_back(*shot);
}

/// Shows and captures a view of the design to which the document belongs; whether that worked. `document` then is the
/// view's own, by which the next one is asked for: Fusion may not know yet what belongs to a board that just came up.
bool show(HandlerContext& context, DemoCall& call, const DesignView& view, Json& document) {
  const Json answer = context.addin(view.command, Json::object({{"documentName", document}}));
  if (answer["success"].is_false()) {
    call.steps.push_back(fill("{} failed: {}", {view.caption, answer["error"].as_text()}));
    return false;
  }
  document = answer["data"]["documentId"];
  call.steps.push_back(fill("showed {}", {view.caption}));
  capture(context, call, view.label);
  return true;
}

std::string cloud_line(const Json::Array& sample) {
  if (sample.empty()) return {};
  std::vector<std::string> names;
  for (std::size_t i = 0; i < std::min(sample.size(), kNamedHits); ++i)
    if (const std::optional<std::string> name = json_name(sample[i])) names.push_back(*name);
  return fill(demo_text("done", "cloud"), {join(names, ", ")});
}

std::string closing_narration(const std::vector<std::string>& shown, const std::vector<std::string>& failed,
                              const Json::Array& cloud_sample) {
  const std::string not_shown = failed.empty() ? "" : fill(demo_text("done", "not_shown"), {join(failed, " or ")});
  return fill(demo_text("done", "narrate"), {spoken_list(shown, ", and "), not_shown, cloud_line(cloud_sample)});
}

Json ask_for_design(const DemoCall& call, const std::string& query) {
  const std::string target =
      query.empty() && !call.cloud_sample.empty() ? text_member(call.cloud_sample[0], "name") : query;
  if (target.empty())
    return demo_stage_reply(call, "need_design", demo_text("need_design", "narrate"), demo_text("need_design", "hint"));
  return demo_stage_reply(call, "open_design", fill(demo_text("open_design", "narrate"), {target}),
                          fill(demo_text("open_design", "hint"), {target}), Json::object({{"target", target}}));
}

}  // namespace

Json demo_design_walk(HandlerContext& context, DemoCall& call, const std::string& query) {
  const Json state = context.addin("get_app_state")["data"];
  if (!shows_electronics(state)) return ask_for_design(call, query);

  const std::string& document = state["activeDocument"].as_text();
  call.steps.push_back(fill("electronics project open: {}", {document}));
  capture(context, call, "project");
  std::vector<std::string> shown = {fill("your {} project", {document})}, failed;
  Json last_shown = state["documentId"];
  for (const DesignView& view : kViews) {
    const bool worked = show(context, call, view, last_shown);
    (worked ? shown : failed).push_back(view.spoken);
  }
  return demo_stage_reply(call, "done", closing_narration(shown, failed, call.cloud_sample), demo_text("done", "hint"),
                          Json::object({{"document", document}, {"apsSampleSearch", call.cloud_sample}}));
}
