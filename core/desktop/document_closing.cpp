#include "core/desktop/document_closing.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/desktop/own_documents.h"
#include "core/desktop/save_prompts.h"
#include "core/log.h"
#include "core/system/clock.h"

namespace {

constexpr double kUploadSeconds = 120;

constexpr const char* kDeferred =
    "Fusion Hub uploads still active after 120s - close deferred so the upload is not destroyed; retry after the jobs "
    "drain";
constexpr const char* kUploadLog =
    "close({}): Fusion Hub upload in flight - waiting, not closing (a close now would raise the lose-changes modal)";
constexpr const char* kPromptLog =
    "close({}): answered the Save prompt inside the same call (deterministic close, never left on screen)";

Json still_open(const std::string& why) { return Json::object({{"closed", false}, {"why", why}}); }

/// False when the time ran out first.
bool wait_for_uploads(const std::string& name, const AddinCall& addin) {
  for (const double deadline = now_secs() + kUploadSeconds; now_secs() < deadline; sleep_secs(5)) {
    if (!is_uploading(addin)) return true;
    log_line(fill(kUploadLog, {name}));
  }
  return false;
}

/// An add-in that doesn't answer doesn't show that the document has gone.
bool is_gone(const std::string& name, std::size_t namesakes, const AddinCall& addin) {
  const Json answer = addin("document_info", Json::object());
  const Json::Array& open = answer["data"]["openDocuments"].items();
  const std::size_t left = std::ranges::count_if(open, [&](const Json& document) {
    return document["name"].is_text() && document_name_key(document["name"].as_text()) == document_name_key(name);
  });
  return answer["success"].is_true() && left <= namesakes;
}

}  // namespace

bool is_uploading(const AddinCall& addin) {
  const Json script = Json::object({{"script", trim_end(embedded_script("scripts/active_jobs.py"))}});
  const Json answer = addin("run_modeling_script", script);
  return answer["success"].is_true() && answer["data"]["result"]["jobs"].is_true();
}

Json close_documents_when_idle(HandlerContext& context, std::string_view document_name, int limit_seconds,
                               const AddinCall& addin, std::size_t namesakes) {
  const std::string name = without_change_mark(document_name);
  if (name.empty()) return still_open("no name");
  if (!wait_for_uploads(name, addin)) return Json::object({{"closed", false}, {"deferred", true}, {"why", kDeferred}});

  addin("close_document", Json::object({{"name", name}, {"save", false}, {"saveToClose", true}}));
  for (const double deadline = now_secs() + limit_seconds; now_secs() < deadline; sleep_secs(2)) {
    if (is_gone(name, namesakes, addin)) return Json::object({{"closed", true}});
    if (save_prompt_sentinel(context).handled) log_line(fill(kPromptLog, {name}));
  }
  return still_open(fill("document still open after {}s", {std::to_string(limit_seconds)}));
}

void note_as_opened(std::string_view document_name, const AddinCall& addin) {
  // Without the note the document counts as changed, which is safe.
  addin("note_as_opened", Json::object({{"name", without_change_mark(document_name)}}));
}

bool close_untouched_copy(std::string_view document_name, const AddinCall& addin) {
  const std::string name = without_change_mark(document_name);
  return wait_for_uploads(name, addin) &&
         addin("close_untouched_copy", Json::object({{"name", name}}))["success"].is_true();
}
