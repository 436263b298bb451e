/*
 * Matches a save prompt to a document that can be discarded without losing anybody's work.
 * discardable_names turns the add-in's rows into keys and strikes those that a document with work
 * may go by; bridge_doc_in_prompt takes a name from the prompt's quotes, its wording or the main
 * window's title, and looks it up among those keys. Separately, bridge_docs_follow keeps the
 * stored list of open scratch in step with the rows.
 */
#include "core/desktop/own_documents.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <set>

#include "core/base/text.h"
#include "core/records/settings.h"

namespace {

constexpr const char* kPreference = "bridgeDocs";
constexpr std::size_t kRemembered = 24;
constexpr std::size_t kShortestKey = 3;
constexpr std::string_view kTitleEnd = " - Autodesk Fusion";

constexpr std::array<std::string_view, 16> kDesignFiles = {".lbr", ".flbr", ".sch",  ".fsch", ".brd",  ".fbrd",
                                                           ".f3d", ".f3z",  ".step", ".stp",  ".iges", ".igs",
                                                           ".sat", ".smt",  ".stl",  ".dxf"};

/// What a save prompt says when it names no document.
const std::set<std::string, std::less<>> kPromptWords = {
    "a",    "all",  "and", "any",   "are",  "before", "cancel",  "changes", "close", "closing", "do",  "document",
    "don",  "file", "has", "have",  "in",   "it",     "not",     "of",      "or",    "save",    "t",   "the",
    "them", "this", "to",  "there", "want", "would",  "unsaved", "you",     "your",  "like",    "yes", "no"};

std::string without_design_extension(const std::string& name) {
  for (const std::string_view extension : kDesignFiles)
    if (name.size() > extension.size() && name.ends_with(extension))
      return name.substr(0, name.size() - extension.size());
  return name;
}

/// What a prompt has in quotes: from the first to the last quote, since a name may hold an apostrophe.
std::string quoted_name(std::string_view prompt) {
  // The added blanks let a quote at the very start match " '", and give `last + 1` a character to
  // read at the very end.
  std::string text = " " + std::string(prompt) + " ";
  for (const std::string_view quote : {"\u2018", "\u2019", "\u201c", "\u201d", "\""})
    text = replace_all(text, quote, "'");
  const std::size_t first = text.find(" '") + 2;
  std::size_t last = text.rfind('\'');
  // Steps back over apostrophes inside words: in "'amp' - don't lose it" the last one stands
  // before a "t", so the quote behind "amp" is taken.
  while (last != std::string::npos && std::isalnum(static_cast<unsigned char>(text[last + 1])))  // as in "don't"
    last = text.rfind('\'', last - 1);
  // Without an opening quote, npos + 2 wraps round to 1, which `first > 1` rules out.
  return first > 1 && last != std::string::npos && last > first ? text.substr(first, last - first) : "";
}

/// "save changes to NAME before closing?"
std::string name_after_changes_to(const std::string& prompt) {
  constexpr std::string_view kBefore = "changes to ";
  const std::size_t at = prompt.find(kBefore);
  if (at == std::string::npos) return {};
  const std::string name = prompt.substr(at + kBefore.size());
  // The nearer end counts: "changes to amp v3 before closing?" gives "amp v3", and "changes to
  // amp?" gives "amp". With neither end, npos keeps the rest whole.
  return name.substr(0, std::min(name.find(" before closing"), name.rfind('?')));
}

bool names_no_document(std::string_view lowered) {
  std::string letters(lowered);
  // Splitting at the apostrophe turns "don't" into "don" and "t", as kPromptWords holds it.
  for (const std::string_view apostrophe : {"\u2019", "'"}) letters = replace_all(letters, apostrophe, " ");
  for (char& c : letters)
    if (std::string_view("?!.,:").find(c) != std::string_view::npos) c = ' ';
  const std::vector<std::string> words = split_words(letters);
  return std::all_of(words.begin(), words.end(), [](const std::string& word) { return kPromptWords.contains(word); });
}

Json::Array listed_names(const Json& listed, const Json::Array& open_documents) {
  Json::Array open, names;
  for (const Json& document : open_documents) {
    const std::string key = bridge_doc_key(without_change_mark(document["name"].as_text()));
    // Fusion calls every new document "Untitled", the user's too.
    const bool tells_it = key.size() >= kShortestKey && !key.starts_with("untitled");
    if (tells_it && is_bridge_made(document) && document["asOpened"].is_true()) open.push_back(key);
  }
  const auto take = [&](const Json& name) {
    if (std::ranges::count(open, name) > 0 && std::ranges::count(names, name) == 0) names.push_back(name);
  };
  // Listed names that are no longer open scratch drop out, and new ones go to the back: "amp",
  // "psu" listed with "psu", "fan" open gives "psu", "fan".
  std::ranges::for_each(listed.items(), take);  // a name keeps its place
  std::ranges::for_each(open, take);
  // The front goes first: of 26 names, the first two leave.
  if (names.size() > kRemembered) names.erase(names.begin(), names.end() - kRemembered);
  return names;
}

/// "amp" for "amp v3", as Fusion lists a saved document.
std::string_view without_version(std::string_view name) {
  // For "amp v3" `digits` is 5, the part before it is "amp v", and the result is "amp". "amp3" has
  // no " v" before its digits, so it stays whole.
  const std::size_t digits = name.find_last_not_of("0123456789") + 1;
  const bool ends_in_version = digits < name.size() && name.substr(0, digits).ends_with(" v");
  return ends_in_version ? trim(name.substr(0, digits - 2)) : name;
}

}  // namespace

std::string bridge_doc_key(std::string_view name_or_path) {
  const std::string path = replace_all(name_or_path, "\\", "/");
  const std::string last = lower(path.substr(path.rfind('/') + 1));
  // A name without a file's extension is no path: it stays whole, slashes too.
  const std::string stem = without_design_extension(last);
  // "C:/Work/Amp.F3D" becomes "amp", while "In/Out" becomes "in/out".
  return std::string(trim(stem == last ? lower(name_or_path) : stem));
}

std::string without_change_mark(std::string_view document_name) {
  std::string_view name = trim(document_name);
  while (name.ends_with('*')) name.remove_suffix(1);
  return std::string(trim(name));
}

std::string document_name_key(std::string_view document_name) { return lower(without_change_mark(document_name)); }

bool has_changes(const Json& document) {
  return json_truthy(document["isModified"]) || json_truthy(document["modified"]) ||
         document["name"].as_text().ends_with('*');
}

std::string document_in_title(std::string_view main_window_title) {
  // Without that ending rfind gives npos, and the whole title comes back.
  return std::string(main_window_title.substr(0, main_window_title.rfind(kTitleEnd)));
}

bool holds_work(const Json& document) {
  if (document["isModified"].is_false() && !has_changes(document)) return false;
  return !document["asOpened"].is_true() || !document["isSaved"].is_false();
}

bool is_bridge_made(const Json& document) { return document["bridgeMade"].is_true(); }

// Two passes, since several documents can share a name: if scratch and the user's own document are
// both "Untitled", the second pass strikes the name, whichever of them is listed first.
std::vector<std::string> discardable_names(const Json::Array& documents) {
  const auto key_of = [](const Json& document) { return document_name_key(document["name"].as_text()); };
  std::vector<std::string> names;
  for (const Json& document : documents)
    if (has_changes(document)) names.push_back(key_of(document));
  for (const Json& document : documents) {
    if (!holds_work(document)) continue;
    const std::string key = key_of(document);
    std::erase(names, key);
    std::erase(names, without_version(key));  // a prompt may name it so
  }
  return names;
}

std::optional<std::string> bridge_doc_in_prompt(const std::vector<std::string>& discardable, std::string_view prompt,
                                                std::string_view main_window_title) {
  const std::string text = lower(prompt);
  std::string name = quoted_name(text);
  // The title comes last: the active document may be the program's while the prompt is about another one.
  if (name.empty()) name = names_no_document(text) ? document_in_title(main_window_title) : name_after_changes_to(text);
  // The keys in `discardable` come from document_name_key, so the name must take the same form:
  // "amp v3*" is looked up as "amp v3".
  const auto found = std::ranges::find(discardable, document_name_key(name));
  return name.empty() || found == discardable.end() ? std::nullopt : std::optional(*found);
}

void bridge_docs_follow(const std::filesystem::path& settings_dir, const Json::Array& open_documents) {
  const Json listed = prefs_get(settings_dir, kPreference).value_or(Json());
  // Writes only when something would change. The change works the list out again from the value it
  // is handed, not from the copy read above.
  if (listed_names(listed, open_documents) == listed.items()) return;
  // A list that can't be written misleads nobody who discards.
  (void)prefs_change(settings_dir, kPreference, [&](Json& list) { list = listed_names(list, open_documents); });
}

bool bridge_docs_are_listed(const std::filesystem::path& settings_dir) {
  return !prefs_get(settings_dir, kPreference).value_or(Json()).items().empty();
}
