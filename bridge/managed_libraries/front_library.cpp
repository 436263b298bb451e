#include "bridge/managed_libraries/front_library.h"

#include "bridge/common/refusal.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/context.h"

Json with_addin_error(Json reply, const Json& error) {
  if (!error.is_null()) reply.set("addinError", error);
  return reply;
}

Json not_a_library_reply(const FrontDocument& front) {
  const std::string workspace = front.workspace.empty() ? "unknown" : front.workspace;
  return with_addin_error(
      failure("not_a_library",
              fill("The document in front is {} in the {} workspace, not a library.",
                   {py_str_literal(front.name), workspace}),
              "fusion_open_lbr {lbrPath} first - it lands the library editor in front and verifies it, which "
              "activate_document alone does NOT."),
      front.addin_error);
}

Json library_document_probe(HandlerContext& context, const std::string& document, bool with_open) {
  return run_module(context, "library/find_document.py", "find",
                    Json::object({{"name", document}, {"withOpen", with_open}}));
}

Json not_in_hub_reply(const Json& probe, const std::string& document, std::string_view consequence,
                      std::string_view hint) {
  Json reply = Json::object({{"success", false}, {"errorCode", "not_in_hub"}});
  if (probe.contains("open")) reply.set("openDocuments", probe["open"]);
  const std::string name = probe["name"].is_text() ? probe["name"].as_text() : document;
  reply.set("error", fill("Library {} is not saved in a Fusion Hub{}", {py_str_literal(name), consequence}));
  reply.set("remedyVerb", "fusion_save_to_cloud");
  reply.set("_hint", hint);
  return with_addin_error(std::move(reply), probe["error"]);
}

FrontLibrary require_in_hub(HandlerContext& context, bool check_hub) {
  const FrontDocument front = front_document(context);
  if (!front.is_in_library_editor()) throw Refusal{not_a_library_reply(front)};
  std::optional<FusionMainWindow> window = fusion_main_window(context);
  if (!window) refuse("no_fusion_window", "Could not locate Fusion's main window.");
  if (check_hub) {
    const Json probe = library_document_probe(context, front.name, false);
    if (!probe["inHub"].is_true())
      throw Refusal{not_in_hub_reply(probe, front.name, ".",
                                     "fusion_save_to_cloud {name, projectName, folderPath} first; a real library save "
                                     "returns a fileId ending in .flbr.")};
  }
  return {front.name, *std::move(window)};
}
