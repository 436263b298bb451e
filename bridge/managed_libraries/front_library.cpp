/*
 * Makes sure that the right library is in front before a verb works on it, and turns each "no"
 * into a Refusal that carries the whole answer. bring_meant_library lets the add-in choose or
 * confirm the document. It has to run before require_in_hub, which judges whatever is in front at
 * that moment and hands back the name, the window and the warnings.
 */
#include "bridge/managed_libraries/front_library.h"

#include "bridge/common/refusal.h"
#include "core/base/arguments.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/context.h"

namespace {

// Limits the names listed in the refusal; the search for the library itself goes on past it.
constexpr std::size_t kMostNames = 8;
constexpr const char* kSaveFirstHint =
    "fusion_save_to_cloud {documentName, projectName, folderPath} first; a real library save returns a fileId ending "
    "in .flbr.";
constexpr const char* kNewerFile =
    "{} was changed after Fusion had opened it, and what was published lacks that. To publish it, open the file anew "
    "with fusion_open_lbr, save that document to the cloud, link it and push.";

}  // namespace

void bring_meant_library(const Json& args, HandlerContext& context) {
  const std::string asked = text_arg(args, "expectDocument");
  const Json meant = asked.empty() ? context.addin("meant_library")
                                   : context.addin("activate_document", Json::object({{"name", asked}}));
  // The add-in's own reply becomes the verb's answer. Anything but an explicit true counts as a
  // failure.
  if (!meant["success"].is_true()) throw Refusal{meant};
}

Json not_a_library_reply(const FrontDocument& front) {
  // When the front document couldn't be determined, the reason for that is the answer, not a claim
  // about its workspace.
  if (!front.is_known) return front.refusal;
  const std::string workspace = front.workspace.empty() ? "unknown" : front.workspace;
  return failure(
      "not_a_library",
      fill("The document in front is {} in the {} workspace, not a library.", {py_str_literal(front.name), workspace}),
      "fusion_open_lbr {lbrPath} first - it lands the library editor in front and verifies it, which "
      "activate_document alone does NOT.");
}

// Looks for the front document by id, since names can repeat. The names gathered on the way are
// used only if no cloud document with that id turns up.
std::optional<Json> not_in_hub(const FrontDocument& front, std::string_view consequence, std::string_view hint) {
  Json names = Json::array();
  for (const Json& document : front.documents) {
    if (document["documentId"] == Json(front.id) && document["isCloudDocument"].is_true()) return std::nullopt;
    if (names.size() < kMostNames) names.push_back(document["name"]);
  }
  return Json::object(
      {{"success", false},
       {"errorCode", "not_in_hub"},
       {"openDocuments", names},
       {"error", fill("Library {} is not saved in a Fusion Hub{}", {py_str_literal(front.name), consequence})},
       {"remedyVerb", "fusion_save_to_cloud"},
       {"_hint", hint}});
}

// Matches by id as well. The result is an empty array when the file behind the library hasn't
// changed.
Json warnings_of_publishing(const FrontDocument& front) {
  Json warnings = Json::array();
  for (const Json& document : front.documents)
    if (document["documentId"] == Json(front.id) && document["fileIsNewer"].is_true())
      warnings.push_back(fill(kNewerFile, {document["openedFrom"].as_text()}));
  return warnings;
}

// The checks run in this order, and the first that fails decides the answer. Without `check_hub`
// only the hub is left out; the warnings are still gathered.
FrontLibrary require_in_hub(HandlerContext& context, bool check_hub) {
  const FrontDocument front = front_document(context);
  if (!front.is_in_library_editor()) throw Refusal{not_a_library_reply(front)};
  std::optional<FusionMainWindow> window = fusion_main_window(context);
  if (!window) refuse("no_fusion_window", "Could not locate Fusion's main window.");
  if (check_hub)
    if (const auto refusal = not_in_hub(front, ".", kSaveFirstHint)) throw Refusal{*refusal};
  return {front.name, *std::move(window), warnings_of_publishing(front)};
}
