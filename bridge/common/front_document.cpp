#include "bridge/common/front_document.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "bridge/common/document_names.h"
#include "core/base/text.h"
#include "core/context.h"

namespace {

constexpr std::array<std::string_view, 4> kEditors = {"librar", "schematic", "board", "pcb"};

/// The library editor's workspace has other names in older versions of Fusion.
bool is_editor(std::string_view workspace) {
  const std::string name = lower(workspace);
  return !contains(name, "electronics design") &&
         std::ranges::any_of(kEditors, [&](std::string_view editor) { return contains(name, editor); });
}

}  // namespace

bool FrontDocument::is_in_library_editor() const { return contains(lower(workspace), "librar"); }

bool FrontDocument::is_library(std::string_view library_name) const {
  return glob_match(name, library_name) && is_editor(workspace) && may_be_library(product_type);
}

FrontDocument front_document(HandlerContext& context) {
  const Json answer = context.addin("get_app_state");
  const auto told = [&](std::string_view key) {
    return answer["data"][key].is_text() ? answer["data"][key].as_text() : answer[key].as_text();
  };
  return {answer["success"].is_true(),         told("activeDocument"), told("activeWorkspace"), told("productType"),
          answer["data"]["documents"].items(), answer["error"]};
}

bool may_be_library(std::string_view product_type) { return product_type.empty() || contains(product_type, "Library"); }

std::vector<Json> documents_named_after(const Json::Array& documents, std::string_view library_name) {
  std::vector<Json> named;
  std::ranges::copy_if(documents, std::back_inserter(named),
                       [&](const Json& document) { return glob_match(document["name"].as_text(), library_name); });
  return named;
}
