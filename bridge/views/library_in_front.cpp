#include "bridge/views/library_in_front.h"

#include "bridge/common/document_names.h"
#include "bridge/common/front_document.h"
#include "bridge/opening/open_library.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/document_closing.h"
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

void activate(HandlerContext& context, const FrontDocument& front, const std::string& library) {
  Json wanted = Json::object({{"name", library}});
  // A design may have the library's name, and Fusion may have changed that name a little.
  for (const Json& document : documents_named_after(front.documents, library))
    if (may_be_library(document["productType"].as_text()))
      wanted = Json::object({{"name", document["name"]}, {"productType", document["productType"]}});
  context.addin("activate_document", wanted);
}

}  // namespace

Json ensure_library_in_front(HandlerContext& context, const std::string& library_path, int limit_seconds) {
  const std::string library = normalize_path(library_path);
  const double deadline = now_secs() + limit_seconds;
  const auto open_again = [&](double settle_seconds) {
    handle_open_lbr(Json::object({{"lbrPath", library_path}}), context);
    sleep_secs(settle_seconds);
    return true;
  };
  Json document, workspace;
  bool replaced = false, reopened = false;
  for (int polls = 0; now_secs() < deadline;) {
    const FrontDocument front = front_document(context);
    document = front.name;
    workspace = front.workspace;
    if (front.is_known && front.is_library(library)) {
      const std::optional<std::string> on_screen = document_on_screen(context);
      if (!on_screen || glob_match(*on_screen, library))
        return Json::object(
            {{"ok", true}, {"activeDocument", document}, {"activeWorkspace", workspace}, {"frontWindow", on_screen}});
      // Fusion says one thing and shows another, which only a new document mends.
      if (!replaced) {
        replaced = open_again(3);
        continue;
      }
    }
    const bool in_wrong_editor = glob_match(front.name, library) && !front.is_library(library);
    if (++polls > 3 && front.is_known && in_wrong_editor && !reopened) {
      reopened = open_again(4);
      continue;
    }
    if (front.is_known) activate(context, front, library);
    sleep_secs(1.5);
  }
  return Json::object({{"ok", false}, {"activeDocument", document}, {"activeWorkspace", workspace}});
}

Json require_library_active(HandlerContext& context, const std::string& library_path) {
  if (ensure_library_in_front(context, library_path, kActiveSeconds)["ok"].is_true())
    return context.addin("execute_text_command", Json::object({{"command", "Electron.Create3DPackage " + library_path},
                                                               {"opens", opens("DesignProductType", Whose::scratch)}}));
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

bool close_library_copies(HandlerContext& context, std::string_view library_path) {
  bool closed = false;
  for (const Json& copy : documents_named_after(front_document(context).documents, normalize_path(library_path)))
    if (copy["asOpened"].is_true() && may_be_library(copy["productType"].as_text()))
      closed |= close_documents_when_idle(context, copy, kCloseSeconds, context.addin_call())["closed"].is_true();
  return closed;
}
