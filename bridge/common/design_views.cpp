/*
 * Passes the verbs that show a view on to the add-in and makes its failures easier to act on. An
 * answer keeps what the add-in said and gains a hint, either for a document that could not be
 * activated or for one that is no electronics design. Pictures are added only after a success.
 * close_new_views takes such an answer later and closes the documents that it lists as opened.
 */
#include "bridge/common/design_views.h"

#include "core/base/arguments.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/screenshots.h"

namespace {

constexpr const char* kNotActivatedHint =
    "{} was asked to show '{}' but that document could not be activated. fusion_state lists the open documents by "
    "name.";
// Both placeholders take the verb, so that the example can be used as it stands.
constexpr const char* kNoDesignHint =
    "The ACTIVE document is not an electronics design (a library or a 3D design is in front). Pass documentName to {} "
    "and it activates that document first, e.g. {} {\"documentName\": \"<board document>\", \"capture\": true}. "
    "openDocuments lists what is open. Nothing open yet? fusion_schematic {\"action\": \"create\"} and "
    "fusion_make_showcase_project make one, dialog-free.";

// The answer's own `error` is kept; only a code, the open documents' names and the hint are added.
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
  Json answer = context.addin(verb, args);
  if (answer["errorCode"] == Json("document_not_open"))
    answer.set("_hint",
               fill(kNotActivatedHint, {verb, arg_str(args, {"documentName", "expectDocument", "name"}).value_or("")}));
  // This case is recognised by the wording of the add-in's error. If that wording changes, the
  // hint and the error code silently stop appearing.
  const bool needs_design =
      !answer["success"].is_true() && contains(answer["error"].as_text(), "open or create an electronics design");
  return needs_design ? no_design(verb, std::move(answer)) : answer;
}

void close_new_views(HandlerContext& context, const Json& shown) {
  // What the add-in answers is ignored, so a document that stays open isn't reported.
  for (const Json& id : shown["data"]["openedIds"].items())
    context.addin("close_document", Json::object({{"documentId", id}}));
}

Json show_electronics_with_screenshot(HandlerContext& context, const std::string& verb, const Json& args) {
  Json answer = activate_electronics_design(context, verb, args);
  if (answer["success"].is_true()) answer.member("data").set("postOpenScreenshot", screenshot_with_dialogs(context, 2));
  return answer;
}
