#include "bridge/views/library_in_front.h"

#include "bridge/common/documents_of_files.h"
#include "bridge/common/front_document.h"
#include "bridge/opening/open_library.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/windows.h"
#include "core/system/clock.h"

namespace {

constexpr std::string_view kTitleEnd = " - autodesk fusion";
constexpr int kCloseSeconds = 30;
constexpr int kActiveSeconds = 60;

/// The document that Fusion's main window shows, by its title; nothing when no title tells.
std::optional<std::string> document_on_screen(HandlerContext& context) {
  const std::string title = lower(fusion_windows(context).main_title.value_or(""));
  if (!contains(title, "autodesk fusion")) return std::nullopt;
  return std::string(trim(replace_all(title, kTitleEnd, "")));
}

}  // namespace

Json ensure_library_in_front(HandlerContext& context, const std::string& library_path, int limit_seconds,
                             Json library) {
  const double deadline = now_secs() + limit_seconds;
  const auto open_again = [&](double settle_seconds) {
    const Json opened = handle_open_lbr(Json::object({{"lbrPath", library_path}}), context);
    if (opened["success"].is_true()) library = opened["data"]["documentId"];
    sleep_secs(settle_seconds);
    return true;
  };
  const auto find_open = [&](const Json::Array& documents) {
    if (library.is_null()) return document_of_library(documents, library_path)["documentId"];
    return is_among(documents, Json::object({{"documentId", library}})) ? library : Json();
  };
  Json document, workspace;
  bool replaced = false, reopened = false;
  for (int polls = 0; now_secs() < deadline;) {
    const FrontDocument front = front_document(context);
    if (front.refusal["errorCode"] == Json("blocked_by_dialog"))
      return Json::object({{"ok", false}, {"refusal", front.refusal}});
    document = front.name;
    workspace = front.workspace;
    const Json wanted = find_open(front.documents);
    if (front.is_known && front.shows(wanted)) {
      const std::optional<std::string> on_screen = document_on_screen(context);
      if (!on_screen || document_shows_library(*on_screen, library_document_name(library_path)))
        return Json::object({{"ok", true},
                             {"activeDocument", document},
                             {"documentId", front.id},
                             {"activeWorkspace", workspace},
                             {"frontWindow", on_screen}});
      // Fusion says one thing and shows another, which only a new document mends.
      if (!replaced) {
        replaced = open_again(3);
        continue;
      }
    }
    const bool in_wrong_editor = wanted == Json(front.id);
    const bool is_missing = front.is_known && wanted.is_null();
    if (((++polls > 3 && in_wrong_editor) || is_missing) && !reopened) {
      reopened = open_again(4);
      continue;
    }
    if (!wanted.is_null()) context.addin("activate_document", Json::object({{"name", wanted}}));
    sleep_secs(1.5);
  }
  return Json::object({{"ok", false}, {"activeDocument", document}, {"activeWorkspace", workspace}});
}

Json require_library_active(HandlerContext& context, const std::string& library_path, const Json& library) {
  const Json in_front = ensure_library_in_front(context, library_path, kActiveSeconds, library);
  if (in_front["ok"].is_true())
    return context.addin("execute_text_command", Json::object({{"command", "Electron.Create3DPackage " + library_path},
                                                               {"documentId", in_front["documentId"]},
                                                               {"opens", opens("DesignProductType", Whose::scratch)}}));
  if (in_front["refusal"].is_object()) return in_front["refusal"];
  return failure(
      "library_not_active",
      "The library opened but never became the ACTIVE document, so Create3DPackage would refuse ('Please run "
      "the command in library document').",
      "Another document may be mid-operation on Fusion's main thread. Retry: the bridge polls 60s and "
      "activates by name before giving up.");
}

std::vector<std::string> open_documents(HandlerContext& context) {
  std::vector<std::string> names;
  for (const Json& document : context.addin("document_info")["data"]["openDocuments"].items())
    if (!document["name"].as_text().empty()) names.push_back(document["name"].as_text());
  return names;
}

bool close_library_copies(HandlerContext& context, const std::string& library_path) {
  bool closed = false;
  for (const Json& copy : front_document(context).documents)
    if (copy["asOpened"].is_true() && is_copy_of(copy, library_path))
      closed |= close_documents_when_idle(context, copy, kCloseSeconds, context.addin_call())["closed"].is_true();
  return closed;
}
