#include "bridge/common/front_document.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <iterator>

#include "bridge/common/document_names.h"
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
  const HeldTab held;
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

bool may_be_library(std::string_view product_type) { return product_type.empty() || contains(product_type, "Library"); }

bool is_copy_of(const Json& document, const std::string& library_path) {
  std::error_code missing;
  return document["openedFrom"].is_text() && !document["isSaved"].is_true() &&
         std::filesystem::equivalent(document["openedFrom"].as_text(), library_path, missing);
}

Json document_of_library(const Json::Array& documents, const std::string& library_path) {
  Json latest;
  for (const Json& document : documents)
    if (is_copy_of(document, library_path) && !document["fileIsNewer"].is_true()) latest = document;
  return latest;
}

std::vector<Json> documents_named_after(const Json::Array& documents, std::string_view library_name) {
  std::vector<Json> named;
  std::ranges::copy_if(documents, std::back_inserter(named), [&](const Json& document) {
    return document_shows_library(document["name"].as_text(), library_name);
  });
  return named;
}
