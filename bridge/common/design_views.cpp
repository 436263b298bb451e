#include "bridge/common/design_views.h"

#include "bridge/common/arguments.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/scripts.h"
#include "core/context.h"
#include "core/desktop/screenshots.h"

namespace {

constexpr double kSwitchSeconds = 20;

constexpr const char* kNotActivatedHint =
    "{} was asked to show '{}' but that document could not be activated. fusion_state lists the open documents by "
    "name.";
constexpr const char* kNoDesignHint =
    "The ACTIVE document is not an electronics design (a library or a 3D design is in front). Pass documentName to {} "
    "and it activates that document first, e.g. {} {\"documentName\": \"<board document>\", \"capture\": true}. "
    "openDocuments lists what is open. Nothing open yet? fusion_schematic {\"action\": \"create\"} and "
    "fusion_make_showcase_project make one, dialog-free.";

const char* product_type_of(std::string_view verb) {
  if (verb == "show_schematic") return "SchematicProductType";
  if (verb == "show_2d_board" || verb == "show_3d_board") return "BoardProductType";
  return nullptr;
}

/// What the script says; null when it didn't run.
Json switch_tab(HandlerContext& context, const std::string& document, const char* product_type) {
  const Json wanted = Json::object({{"documentName", document}, {"productType", product_type}});
  const Json answer = addin_post(
      context, "run_modeling_script",
      Json::object({{"script", module_script("documents/show_design_tab.py", "show", wanted)}}), kSwitchSeconds);
  return answer["data"]["result"];
}

Json no_design(const std::string& verb, Json answer) {
  Json documents = Json::array();
  for (const Json& document : answer["documentHygiene"]["documents"].items()) documents.push_back(document["name"]);
  answer.set("errorCode", "not_an_electronics_design");
  answer.set("openDocuments", documents);
  answer.set("_hint", fill(kNoDesignHint, {verb, verb}));
  return answer;
}

}  // namespace

Json activate_electronics_design(HandlerContext& context, const std::string& verb, const Json& args) {
  const std::string command = verb.starts_with("fusion_") ? verb.substr(7) : verb;
  const char* product_type = product_type_of(command);
  if (!product_type) return context.addin(command, args);

  const std::string document(trim(arg_str(args, {"documentName", "name"}).value_or("")));
  const Json switched = switch_tab(context, document, product_type);
  if (!document.empty() && !switched["switchedTab"].is_true() &&
      !ascii_iequals(switched["activeNow"].as_text(), document)) {
    Json activated = context.addin("activate_document", Json::object({{"name", document}}));
    if (!activated["success"].is_true()) {
      activated.set("_hint", fill(kNotActivatedHint, {verb, document}));
      return activated;
    }
  }
  Json answer = context.addin(command, args);
  const bool needs_design =
      !answer["success"].is_true() && contains(answer["error"].as_text(), "open or create an electronics design");
  return needs_design ? no_design(verb, std::move(answer)) : answer;
}

Json show_electronics_with_screenshot(HandlerContext& context, const std::string& verb, const Json& args) {
  Json answer = activate_electronics_design(context, verb, args);
  if (answer["success"].is_true()) answer.member("data").set("postOpenScreenshot", screenshot_with_dialogs(context, 2));
  return answer;
}
