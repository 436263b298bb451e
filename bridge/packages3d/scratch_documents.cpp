/*
 * Closes what a run has left open in Fusion. Candidates are picked from one listing by comparing
 * their reduced names with those open before the run and those to keep. Then running uploads get
 * time to finish, the candidates are closed one by one, and blank designs go last. The list is
 * fetched again between closings, so that the last document stays open.
 */
#include "bridge/packages3d/scratch_documents.h"

#include <re2/re2.h>

#include <algorithm>

#include "bridge/common/document_names.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/own_documents.h"
#include "core/system/clock.h"

namespace {

constexpr double kUploadSeconds = 240;
constexpr int kCloseSeconds = 30;
constexpr std::size_t kMostBlankDocuments = 12;

Json::Array list_documents(HandlerContext& context) {
  return list_open_documents(context.addin_call()).value_or(Json::Array());
}

/// The name in lower case, without what Fusion adds to it: "R0805_3d v2* (1)" gives "r0805_3d".
std::string doc_name_key(std::string_view name) {
  static const RE2 marks(R"((\s+v\d+)?\s*(\([^)]*\))?\s*$)");
  // The asterisk has to go first: in "R0805_3d v2* (1)" it stands between version and bracket,
  // where the pattern allows only blanks, and the "v2" would stay.
  std::string key = replace_all(name, "*", "");
  RE2::Replace(&key, marks, "");
  return lower(trim(key));
}

bool is_scratch_name(std::string_view name) {
  const std::string key = doc_name_key(name);
  return key.starts_with("zurn-test-") || key.ends_with("_3d") || key == "zurndemosample";
}

/// Tells a run's leftovers from the user's documents.
struct Leftovers {
  // References to the caller's vectors, so a Leftovers must not outlive them.
  const std::vector<std::string>&before, &keep;

  bool is_kept(const std::string& name) const {
    return std::ranges::any_of(keep, [&](const std::string& kept) {
      // A kept name covers a document by its reduced form, so "Board v3" also spares "Board v4*",
      // or as a pattern for glob_match.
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
    // These come first, so that neither a new name nor a scratch name outweighs `keep` or
    // somebody's work.
    if (name.empty() || is_kept(name) || holds_work(document)) return false;
    // For a document that isn't known to be new, a scratch name alone is not enough: it must also
    // be bridge-made or have asOpened set.
    return is_new(name) || (is_scratch_name(name) && (is_bridge_made(document) || document["asOpened"].is_true()));
  }
};

bool is_blank(const Json& document) {
  return lower(document["name"].as_text()).starts_with("untitled") && !has_changes(document) &&
         !document["isSaved"].is_true();
}

}  // namespace

std::vector<std::string> close_blank_documents(HandlerContext& context, std::size_t at_most) {
  std::vector<std::string> closed;
  for (Json::Array open = list_documents(context); open.size() > 1 && closed.size() < at_most;) {
    const auto blank = std::ranges::find_if(open, is_blank);
    if (blank == open.end() || !close_unless_work(*blank, context.addin_call())["success"].is_true()) break;
    closed.push_back((*blank)["name"].as_text());
    const std::size_t before = open.size();
    open = list_documents(context);
    // A list that hasn't become shorter ends the loop, which would otherwise go for the same blank
    // again.
    if (open.size() >= before) break;
  }
  return closed;
}

std::vector<std::string> mint_close_scratch_docs(HandlerContext& context, const std::vector<std::string>& before,
                                                 const std::vector<std::string>& keep) {
  const Leftovers leftovers{before, keep};
  Json::Array candidates = list_documents(context);
  std::erase_if(candidates, [&](const Json& document) { return !leftovers.holds(document); });
  std::ranges::stable_sort(candidates, {}, [](const Json& document) { return document["name"].as_text(); });
  // Looks every five seconds and stops early once nothing uploads; after 240 seconds the closing
  // goes ahead anyway.
  for (const double deadline = now_secs() + kUploadSeconds;
       now_secs() < deadline && is_uploading(context.addin_call());)
    sleep_secs(5);

  std::vector<std::string> closed;
  for (const Json& document : candidates) {
    // Asked anew for each candidate, as every closing shortens the list. A listing that fails
    // counts as empty and stops the closing too.
    if (list_documents(context).size() < 2) break;
    if (close_documents_when_idle(context, document, kCloseSeconds, context.addin_call())["closed"].is_true())
      closed.push_back(document["name"].as_text());
  }
  // A `keep` entry that covers "Untitled" spares all blank designs.
  if (!leftovers.is_kept("Untitled"))
    for (std::string& name : close_blank_documents(context, kMostBlankDocuments)) closed.push_back(std::move(name));
  return closed;
}
