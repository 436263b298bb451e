#include "core/lifecycle/clean_close.h"

#include <algorithm>
#include <array>
#include <optional>

#include "core/channels/addin_client.h"
#include "core/desktop/bridge_docs.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/open_documents.h"
#include "core/lifecycle/fusion_processes.h"
#include "core/system/clock.h"

namespace {

/// Pauses before each new attempt to reach the add-in, which may still be loading.
constexpr std::array<double, 5> kPatience = {3, 6, 10, 10, 10};

constexpr double kCompareSeconds = 20;

/// The open documents; nothing when the add-in can't be asked.
std::optional<Json::Array> list_documents(HandlerContext& context) {
  Json answer = addin_post(context, "document_info", Json::object(), 5);
  for (const double pause : kPatience) {
    if (!addin_request_failed(answer)) break;
    sleep_secs(pause);
    answer = addin_post(context, "document_info", Json::object(), 10);
  }
  if (!answer["success"].is_true()) return std::nullopt;
  // Fusion marks a board as changed that was only checked. Comparing takes a copy of each.
  if (std::ranges::any_of(answer["data"]["openDocuments"].items(), has_changes)) {
    const Json compared = addin_post(context, "document_info", Json::object({{"compare", true}}), kCompareSeconds);
    if (compared["success"].is_true()) answer = compared;
  }
  return answer["data"]["openDocuments"].items();
}

bool close_document(HandlerContext& context, const Json& document) {
  // Scratch is compared first, for which Fusion writes a copy of it.
  const double seconds = has_changes(document) ? 60 : 10;
  const AddinCall addin = [&](std::string_view command, const Json& args) {
    Json told = args;
    told.set("endsFusion", true);  // its caller goes on with it after the next start
    return ungated_addin(context, seconds)(command, told);
  };
  return close_unless_work(context, document, addin)["success"].is_true();
}

}  // namespace

std::vector<std::string> close_documents_cleanly(HandlerContext& context) {
  std::vector<std::string> closed;
  if (!fusion_still_running(context)) return closed;
  std::optional<Json::Array> documents = list_documents(context);
  if (!documents) return closed;
  std::ranges::reverse(*documents);
  for (const Json& document : *documents) {
    const std::string& name = document["name"].as_text();
    if (!name.empty() && close_document(context, document)) closed.push_back(name);
  }
  refresh_bridge_docs(context);
  return closed;
}
