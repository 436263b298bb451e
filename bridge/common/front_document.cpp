#include "bridge/common/front_document.h"

#include <algorithm>
#include <array>

#include "bridge/common/documents_of_files.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/screenshots.h"
#include "core/held_tab.h"

namespace {

constexpr int kMostLooks = 5;
constexpr std::array<std::string_view, 4> kEditors = {"librar", "schematic", "board", "pcb"};

/// The library editor's workspace has other names in older versions of Fusion.
bool is_editor(std::string_view workspace) {
  const std::string name = lower(workspace);
  return !contains(name, "electronics design") &&
         std::ranges::any_of(kEditors, [&](std::string_view editor) { return contains(name, editor); });
}

}  // namespace

bool FrontDocument::is_in_library_editor() const { return contains(lower(workspace), "librar"); }

bool FrontDocument::shows(const Json& document_id) const { return document_id == Json(id) && is_editor(workspace); }

bool FrontDocument::shows_library(const std::string& library_path) const {
  return shows(document_of_library(documents, library_path)["documentId"]);
}

FrontDocument front_document(HandlerContext& context) {
  const Json answer = context.addin("get_app_state");
  const auto told = [&](std::string_view key) {
    return answer["data"][key].is_text() ? answer["data"][key].as_text() : answer[key].as_text();
  };
  return {answer["success"].is_true(),
          told("activeDocument"),
          told("documentId"),
          told("activeWorkspace"),
          told("productType"),
          answer["data"]["documents"].items(),
          answer["success"].is_true() ? Json() : answer};
}

bool look_at(HandlerContext& context, const Json& document_id, const std::function<void()>& look) {
  const HeldTab held(context);
  for (int looks = 0; looks < kMostLooks; ++looks) {
    if (looks > 0) context.addin("activate_document", Json::object({{"name", document_id}}));
    look();
    const FrontDocument front = front_document(context);
    if (!document_id.is_text() || !front.is_known || front.id == document_id.as_text()) return true;
  }
  return false;
}

void add_picture(HandlerContext& context, const Json& document_id, Json& reply) {
  Json shot;
  const bool seen = look_at(context, document_id, [&] { shot = screenshot_fusion(context); });
  if (seen && shot["success"].is_true() && shot["savedTo"].is_text()) reply.set("screenshot", shot["savedTo"]);
}
