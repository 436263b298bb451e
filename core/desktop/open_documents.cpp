/*
 * Judges rows of the add-in's document list: whether one has changes, may hold somebody's work or
 * goes by a given name. Only list_open_documents asks the add-in; the rest works on rows and texts
 * already at hand, so a verdict is as old as its list.
 */
#include "core/desktop/open_documents.h"

#include <algorithm>

#include "core/base/text.h"

std::optional<Json::Array> list_open_documents(const AddinCall& addin) {
  const Json answer = addin("document_info", Json::object());
  const Json& documents = answer["data"]["openDocuments"];
  // An empty list means that nothing is open, nullopt that the add-in didn't tell; callers must
  // keep the two apart.
  return answer["success"].is_true() && documents.is_array() ? std::optional(documents.items()) : std::nullopt;
}

bool is_among(const Json::Array& documents, const Json& document) {
  return std::ranges::any_of(documents,
                             [&](const Json& other) { return other["documentId"] == document["documentId"]; });
}

bool holds_work(const Json& document) {
  if (document["holdsWork"].is_bool()) return document["holdsWork"].is_true();  // it was compared
  if (document["isModified"].is_false() && !has_changes(document)) return false;
  // Left here are rows with changes or without a clear `isModified`. Only `asOpened` true together
  // with `isSaved` false frees one; a missing field counts as work.
  return !document["asOpened"].is_true() || !document["isSaved"].is_false();
}

bool is_bridge_made(const Json& document) { return document["bridgeMade"].is_true(); }

bool has_changes(const Json& document) {
  return json_truthy(document["isModified"]) || json_truthy(document["modified"]) ||
         document_title(document).ends_with('*');
}

bool is_called(const Json& document, std::string_view name) {
  const auto key = [](std::string_view text) { return replace_all(lower(trim(text)), " ", "_"); };
  // Both sides get the same key, so "Amp V3" and "amp_v3" match.
  return key(document["name"].as_text()) == key(name);
}

const std::string& document_title(const Json& document) {
  return document[document["title"].is_text() ? "title" : "name"].as_text();  // an older add-in tells no title
}

std::string without_change_mark(std::string_view document_title) {
  std::string_view name = trim(document_title);
  while (name.ends_with('*')) name.remove_suffix(1);
  return std::string(trim(name));
}

std::string document_title_key(std::string_view document_title) { return lower(without_change_mark(document_title)); }

std::string document_in_title(std::string_view main_window_title) {
  return std::string(main_window_title.substr(0, main_window_title.rfind(" - Autodesk Fusion")));
}
