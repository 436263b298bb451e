#include "bridge/common/leftover_documents.h"

#include <algorithm>

#include "core/context.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/opened_by_work.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

constexpr double kUploadSeconds = 240;
constexpr int kCloseSeconds = 30;

Json::Array list_documents(HandlerContext& context) {
  return list_open_documents(context.addin_call()).value_or(Json::Array());
}

}  // namespace

std::vector<std::string> close_leftovers(HandlerContext& context,
                                         const std::function<bool(const Json& document)>& is_leftover) {
  // Asking a Fusion that the user has quit meanwhile would start it again.
  if (context.host().fusion_pids().empty()) return {};
  Json::Array leftovers = list_documents(context);
  std::erase_if(leftovers, [&](const Json& document) { return holds_work(document) || !is_leftover(document); });
  if (leftovers.empty()) return {};
  std::ranges::stable_sort(leftovers, {}, [](const Json& document) { return document["name"].as_text(); });
  const double deadline = now_secs() + kUploadSeconds;
  while (now_secs() < deadline && is_uploading(context, context.addin_call())) sleep_secs(5);

  std::vector<std::string> closed;
  for (const Json& document : leftovers) {
    if (list_documents(context).size() < 2) break;
    if (close_documents_when_idle(context, document, kCloseSeconds, context.addin_call())["closed"].is_true())
      closed.push_back(document["name"].as_text());
  }
  return closed;
}

std::vector<std::string> close_leftovers(HandlerContext& context) {
  return close_leftovers(context, [&](const Json& document) { return is_opened_here(context, document); });
}

std::size_t close_blank_documents(HandlerContext& context) {
  return close_leftovers(context,
                         [&](const Json& document) {
                           return is_opened_here(context, document) &&
                                  document["productType"] == Json("DesignProductType") && !has_changes(document) &&
                                  !document["isSaved"].is_true();
                         })
      .size();
}
