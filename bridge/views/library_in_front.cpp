/*
 * Gets a library's document in front of Fusion's editor and keeps trying until a deadline. Each
 * round of ensure_library_in_front asks the add-in what is in front, looks for the library among
 * the open documents, and then returns, opens the file again, or activates the document and waits.
 * require_library_active relies on that before it sends the command for the 3D generator,
 * addressed to the id that was found.
 */
#include "bridge/views/library_in_front.h"

#include <algorithm>

#include "bridge/common/documents_of_files.h"
#include "bridge/common/front_document.h"
#include "bridge/opening/open_library.h"
#include "core/base/one_of.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/windows.h"
#include "core/system/clock.h"

namespace {

constexpr int kCloseSeconds = 30;
constexpr int kActiveSeconds = 60;
constexpr int kPatientPolls = 3;  // Fusion may take that long to show a library's editor

/// False when the title of Fusion's main window names another document than the one in front.
bool window_may_show(HandlerContext& context, const FrontDocument& front) {
  const std::string title = fusion_windows(context).main_title.value_or("");
  // A title without the program's name tells nothing about the document, so the add-in's word
  // stands.
  if (!contains(lower(title), "autodesk fusion")) return true;
  const std::string shown = document_title_key(document_in_title(title));
  return std::ranges::any_of(front.documents, [&](const Json& document) {
    return document["documentId"] == Json(front.id) && document_title_key(document_title(document)) == shown;
  });
}

/// The id of the library's document while it is open, else null. `library` is the id when it is known, else null.
Json find_open_library(const Json::Array& documents, const std::string& library_path, const Json& library) {
  // A known id is only checked for being open; a different document of the same file isn't taken
  // in its place.
  if (library.is_null()) return document_of_library(documents, library_path)["documentId"];
  return is_among(documents, Json::object({{"documentId", library}})) ? library : Json();
}

}  // namespace

LibraryInFront ensure_library_in_front(HandlerContext& context, const std::string& library_path, int limit_seconds,
                                       Json library) {
  const auto open_again = [&](double settle_seconds) {
    const Json opened = handle_open_lbr(Json::object({{"lbrPath", library_path}}), context);
    // A new document has a new id. Without this the loop would go on looking for the old one.
    if (opened["success"].is_true()) library = opened["data"]["documentId"];
    sleep_secs(settle_seconds);
  };

  FrontDocument front;
  int polls = 0;
  // Each flag allows one reopening for its own reason, so a call opens the file twice at most,
  // however long it polls.
  bool replaced = false, reopened = false;
  // The deadline is checked between rounds only, so an opening begun shortly before it is still
  // finished.
  for (const double deadline = now_secs() + limit_seconds; now_secs() < deadline;) {
    front = front_document(context);
    // These two don't pass by waiting, so the caller hears of them at once.
    if (is_one_of(front.refusal["errorCode"].as_text(), {"blocked_by_dialog", "tour_stopped"}))
      return {.refusal = front.refusal};

    const Json wanted = find_open_library(front.documents, library_path, library);
    if (front.is_known && front.shows(wanted)) {
      if (window_may_show(context, front)) return {.document_id = wanted};
      // Fusion says one thing and shows another, which only a new document mends.
      if (!replaced) {
        replaced = true;
        open_again(3);
        continue;
      }
    }

    ++polls;
    // Without is_known an unanswered question would look like a closed library and open it
    // needlessly.
    const bool is_missing = front.is_known && wanted.is_null();
    // The right document is in front and yet the round didn't return. With pauses of 1.5 s it gets
    // three polls, about 4.5 s, and is reopened at the fourth.
    const bool stays_in_wrong_editor = polls > kPatientPolls && wanted == Json(front.id);
    if (!reopened && (is_missing || stays_in_wrong_editor)) {
      reopened = true;
      open_again(4);
      continue;
    }
    if (!wanted.is_null()) context.addin("activate_document", Json::object({{"name", wanted}}));
    sleep_secs(1.5);
  }
  // The null id makes the result false; the name is that of the last round.
  return {.other_document = front.name};
}

Json require_library_active(HandlerContext& context, const std::string& library_path, const Json& library) {
  const LibraryInFront in_front = ensure_library_in_front(context, library_path, kActiveSeconds, library);
  if (in_front)
    return context.addin("execute_text_command", Json::object({{"command", "Electron.Create3DPackage " + library_path},
                                                               {"documentId", in_front.document_id},
                                                               {"opens", opens("DesignProductType", Whose::scratch)}}));
  if (in_front.refusal.is_object()) return in_front.refusal;
  return failure(
      "library_not_active",
      "The library opened but never became the ACTIVE document, so Create3DPackage would refuse ('Please run "
      "the command in library document').",
      fill(
          "Another document may be mid-operation on Fusion's main thread. Retry: the bridge polls {}s and activates by "
          "name before giving up.",
          {std::to_string(kActiveSeconds)}));
}

bool close_library_copies(HandlerContext& context, const std::string& library_path) {
  bool closed = false;
  for (const Json& copy : front_document(context).documents)
    if (copy["asOpened"].is_true() && is_copy_of(copy, library_path))
      closed |= close_documents_when_idle(context, copy, kCloseSeconds, context.addin_call())["closed"].is_true();
  return closed;
}
