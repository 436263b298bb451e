#include "bridge/packages3d/scratch_documents.h"

#include <re2/re2.h>

#include <algorithm>
#include <set>

#include "bridge/views/document_names.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/own_documents.h"
#include "core/system/clock.h"

namespace {

constexpr double kUploadSeconds = 240;
constexpr int kCloseSeconds = 30;
constexpr std::size_t kAttempts = 12;

Json::Array list_documents(HandlerContext& context) {
  return context.addin("document_info")["data"]["openDocuments"].items();
}

/// The name in lower case, without what Fusion adds to it: "R0805_3d v2* (1)" gives "r0805_3d".
std::string doc_name_key(std::string_view name) {
  static const RE2 marks(R"((\s+v\d+)?\s*(\([^)]*\))?\s*$)");
  std::string key = replace_all(name, "*", "");
  RE2::Replace(&key, marks, "");
  return lower(trim(key));
}

bool is_scratch_name(std::string_view name) {
  const std::string key = doc_name_key(name);
  return key.starts_with("zurn-test-") || key.ends_with("_3d") || key == "zurndemosample";
}

/// Those that Fusion may close when it is given that name.
Json::Array namesakes(const Json::Array& open, std::string_view name) {
  Json::Array found;
  for (const Json& document : open)
    if (doc_name_key(document["name"].as_text()) == doc_name_key(name)) found.push_back(document);
  return found;
}

/// Tells a run's leftovers from the user's documents.
struct Leftovers {
  const std::filesystem::path& settings_dir;
  const std::vector<std::string>&before, &keep;

  bool is_kept(const std::string& name) const {
    return std::ranges::any_of(keep, [&](const std::string& kept) {
      return doc_name_key(kept) == doc_name_key(name) || glob_match(name, kept);
    });
  }

  /// Fusion always has a document open, so an empty list says that nobody knows what was there.
  bool is_new(const std::string& name) const {
    return !before.empty() && std::ranges::none_of(before, [&](const std::string& old) {
      return doc_name_key(old) == doc_name_key(name);
    });
  }

  bool holds(const Json& document) const {
    const std::string& name = document["name"].as_text();
    if (name.empty() || is_kept(name)) return false;
    const bool is_own = bridge_doc_lookup(settings_dir, name).has_value();
    if (!is_new(name))
      return is_scratch_name(name) && is_own && !(document["isSaved"].is_true() && has_changes(document));
    if (!has_changes(document) || document["asOpened"].is_true()) return true;
    // What has a place in the cloud is somebody's work, whoever began it.
    return is_own && !document["isSaved"].is_true();
  }
};

/// Tries to close one of the documents of that name; false when none may go now.
bool close_one(HandlerContext& context, const std::string& name, const Json::Array& named, const Leftovers& leftovers) {
  const auto is_leftover = [&](const Json& document) { return leftovers.holds(document); };
  const auto is_copy = [&](const Json& document) { return document["asOpened"].is_true() && is_leftover(document); };
  if (std::ranges::any_of(named, is_copy)) return close_untouched_copy(name, context.addin_call());
  if (named.empty() || !std::ranges::all_of(named, is_leftover)) return false;
  const Json answer = close_documents_when_idle(context, name, kCloseSeconds, context.addin_call(), named.size() - 1);
  return !answer["deferred"].is_true();
}

/// Closes the documents of that name for as long as that gets anywhere.
void close_all_named(HandlerContext& context, const std::string& name, const Leftovers& leftovers,
                     std::vector<std::string>& closed) {
  Json::Array open = list_documents(context);
  for (std::size_t attempt = 0; attempt < kAttempts && open.size() > 1; ++attempt) {
    const Json::Array named = namesakes(open, name);
    if (!close_one(context, name, named, leftovers)) return;
    open = list_documents(context);
    if (open.empty() || namesakes(open, name).size() >= named.size()) return;
    closed.push_back(name);
  }
}

bool is_blank(const Json& document) {
  return lower(document["name"].as_text()).starts_with("untitled") && !has_changes(document) &&
         !document["isSaved"].is_true();
}

}  // namespace

std::vector<std::string> close_blank_documents(HandlerContext& context, std::size_t at_most) {
  std::vector<std::string> closed;
  for (Json::Array open = list_documents(context); open.size() > 1 && closed.size() < at_most;) {
    // Documents are closed by name, and every new design of the user's has this one too.
    const auto blank = std::ranges::find_if(open, [&](const Json& document) {
      return is_blank(document) && std::ranges::all_of(namesakes(open, document["name"].as_text()), is_blank);
    });
    if (blank == open.end()) break;
    const Json request = Json::object({{"name", (*blank)["name"]}, {"save", false}, {"saveToClose", true}});
    if (!context.addin("close_document", request)["success"].is_true()) break;
    closed.push_back(request["name"].as_text());
    const std::size_t before = open.size();
    open = list_documents(context);
    if (open.size() >= before) break;
  }
  return closed;
}

std::vector<std::string> mint_close_scratch_docs(HandlerContext& context, const std::vector<std::string>& before,
                                                 const std::vector<std::string>& keep) {
  const Leftovers leftovers{context.settings_dir(), before, keep};
  std::set<std::string> candidates;
  const Json::Array open = list_documents(context);
  for (const Json& document : open)
    if (leftovers.holds(document)) candidates.insert(document["name"].as_text());
  for (const double deadline = now_secs() + kUploadSeconds;
       now_secs() < deadline && is_uploading(context.addin_call());)
    sleep_secs(5);

  std::vector<std::string> closed;
  for (const std::string& name : candidates) close_all_named(context, name, leftovers, closed);
  // Nobody sees them open again, and the next document of such a name is the user's.
  hand_over_saved_documents(context.settings_dir(), open);
  if (!leftovers.is_kept("Untitled"))
    for (std::string& name : close_blank_documents(context, kAttempts)) closed.push_back(std::move(name));
  return closed;
}
