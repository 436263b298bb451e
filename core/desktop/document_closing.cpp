#include "core/desktop/document_closing.h"

#include <algorithm>

#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/addin_commands.h"
#include "core/channels/scripts.h"
#include "core/desktop/bridge_docs.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/save_prompts.h"
#include "core/held_tab.h"
#include "core/log.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

constexpr int kUploadSeconds = 120;
constexpr double kAtWorkSeconds = 60;

constexpr const char* kDeferred =
    "Fusion Hub uploads still active after {}s - close deferred so the upload is not destroyed; retry after the jobs "
    "drain";
constexpr const char* kUploadLog =
    "close({}): Fusion Hub upload in flight - waiting, not closing (a close now would raise the lose-changes modal)";
constexpr const char* kPromptLog =
    "close({}): answered the Save prompt inside the same call (deterministic close, never left on screen)";
constexpr const char* kMayHoldWork = "it may hold changes of the user's";

Json still_open(const std::string& why) { return Json::object({{"closed", false}, {"why", why}}); }

}  // namespace

bool user_is_at_his_tab(HandlerContext& context) { return context.host().user_works_in_fusion(kAtWorkSeconds); }

bool is_uploading(HandlerContext& context, const AddinCall& addin) {
  const ReleasedTab released(context);  // whoever waits for uploads does so for minutes
  const Json script = Json::object({{"script", trim_end(embedded_script("scripts/active_jobs.py"))}});
  const Json answer = addin("run_modeling_script", script);
  return answer["success"].is_true() && answer["data"]["result"]["jobs"].is_true();
}

bool wait_for_uploads(HandlerContext& context, const std::string& what, const AddinCall& addin) {
  for (const double deadline = now_secs() + kUploadSeconds; now_secs() < deadline; sleep_secs(5)) {
    if (!is_uploading(context, addin)) return true;
    log_line(fill(kUploadLog, {what}));
  }
  return false;
}

AddinCall ungated_addin(HandlerContext& context, double timeout_seconds) {
  return [&context, timeout_seconds](std::string_view command, const Json& args) {
    return addin_post(context, command, args, timeout_seconds);
  };
}

Json opens(std::string_view product_type, Whose whose, const std::string& file) {
  Json note = Json::object({{"productType", product_type}, {"whose", whose == Whose::scratch ? "program" : "caller"}});
  if (!file.empty()) note.set("file", file);
  return note;
}

Json document_opened_by(HandlerContext& context, const Json& answer) {
  const Json& id = answer["data"]["openedId"];
  if (!id.is_text()) return {};
  // Not the caller's own way: a run that is being stopped sends nothing more, and would leave its scratch for good.
  const auto open = list_open_documents(ungated_addin(context, addin_command("document_info").seconds));
  if (!open) return {};
  bridge_docs_follow(context.settings_dir(), *open);
  const auto document = std::ranges::find_if(*open, [&](const Json& row) { return row["documentId"] == id; });
  return document == open->end() ? Json() : *document;
}

Json close_unless_work(HandlerContext& context, const Json& document, const AddinCall& addin) {
  const ReleasedTab released(context);
  if (holds_work(document)) return failure("unsaved_changes", kMayHoldWork);
  return addin("close_document", Json::object({{"documentId", document["documentId"]}}));
}

Json close_documents_when_idle(HandlerContext& context, const Json& document, int limit_seconds,
                               const AddinCall& addin) {
  const std::string name = without_change_mark(document["name"].as_text());
  if (name.empty()) return still_open("no name");
  if (holds_work(document)) return still_open(kMayHoldWork);
  if (!wait_for_uploads(context, name, addin))
    return Json::object(
        {{"closed", false}, {"deferred", true}, {"why", fill(kDeferred, {std::to_string(kUploadSeconds)})}});

  if (close_unless_work(context, document, addin)["errorCode"] == Json("unsaved_changes"))
    return still_open(kMayHoldWork);
  for (const double deadline = now_secs() + limit_seconds; now_secs() < deadline; sleep_secs(2)) {
    // An add-in that doesn't answer doesn't show that the document has gone.
    if (const auto open = list_open_documents(addin); open && !is_among(*open, document)) {
      bridge_docs_follow(context.settings_dir(), *open);
      return Json::object({{"closed", true}});
    }
    if (save_prompt_sentinel(context).handled) log_line(fill(kPromptLog, {name}));
  }
  return still_open(fill("document still open after {}s", {std::to_string(limit_seconds)}));
}

void close_opened(HandlerContext& context, const Json& answer, int limit_seconds) {
  if (const Json document = document_opened_by(context, answer); !document.is_null())
    close_documents_when_idle(context, document, limit_seconds, context.addin_call());
}
