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

/// Parts of the names of the program's samples, wrappers and tests. They count
/// without being in the list, wherever they stand in a name. The samples' part
/// numbers aren't among them: those are real parts, which the user may work on too.
constexpr std::array<std::string_view, 3> kBuiltinFragments = {"zurn-test-", "zurndemosample", "zurn-fusion-wrap"};

constexpr std::array<std::string_view, 16> kDesignFiles = {".lbr", ".flbr", ".sch",  ".fsch", ".brd",  ".fbrd",
                                                           ".f3d", ".f3z",  ".step", ".stp",  ".iges", ".igs",
                                                           ".sat", ".smt",  ".stl",  ".dxf"};

/// What a save prompt says when it names no document.
const std::set<std::string, std::less<>> kPromptWords = {
    "a",    "all",  "and", "any",   "are",  "before", "cancel",  "changes", "close", "closing", "do",  "document",
    "don",  "file", "has", "have",  "in",   "it",     "not",     "of",      "or",    "save",    "t",   "the",
    "them", "this", "to",  "there", "want", "would",  "unsaved", "you",     "your",  "like",    "yes", "no"};

/// Fusion gives these names to every new document, the user's too.
bool is_name_of_any_new_document(std::string_view key) { return key.starts_with("untitled"); }

std::string without_design_extension(const std::string& name) {
  for (const std::string_view extension : kDesignFiles)
    if (name.size() > extension.size() && name.ends_with(extension))
      return name.substr(0, name.size() - extension.size());
  return name;
}

/// "amp v3" is the third version of "amp" in the cloud.
std::string without_version(const std::string& name) {
  const std::size_t digits = name.find_last_not_of("0123456789") + 1;
  const bool has_version = digits >= 2 && digits < name.size() && name.compare(digits - 2, 2, " v") == 0;
  return has_version ? name.substr(0, digits - 2) : name;
}

std::optional<std::string> builtin_fragment_in(std::string_view lowered) {
  for (const std::string_view fragment : kBuiltinFragments)
    if (contains(lowered, fragment)) return std::string(fragment);
  return std::nullopt;
}

/// What a prompt has in quotes: from the first to the last quote, since a name may hold an apostrophe.
std::string quoted_name(std::string_view prompt) {
  std::string text = " " + std::string(prompt) + " ";
  for (const std::string_view quote : {"\u2018", "\u2019", "\u201c", "\u201d", "\""})
    text = replace_all(text, quote, "'");
  const std::size_t first = text.find(" '") + 2;
  std::size_t last = text.rfind('\'');
  while (last != std::string::npos && std::isalnum(static_cast<unsigned char>(text[last + 1])))  // as in "don't"
    last = text.rfind('\'', last - 1);
  return first > 1 && last != std::string::npos && last > first ? text.substr(first, last - first) : "";
}

/// "save changes to NAME before closing?"
std::string name_after_changes_to(const std::string& prompt) {
  constexpr std::string_view kBefore = "changes to ";
  const std::size_t at = prompt.find(kBefore);
  if (at == std::string::npos) return {};
  const std::string name = prompt.substr(at + kBefore.size());
  return name.substr(0, std::min(name.find(" before closing"), name.rfind('?')));
}

bool names_no_document(std::string_view lowered) {
  std::string letters(lowered);
  for (const std::string_view apostrophe : {"\u2019", "'"}) letters = replace_all(letters, apostrophe, " ");
  for (char& c : letters)
    if (std::string_view("?!.,:").find(c) != std::string_view::npos) c = ' ';
  const std::vector<std::string> words = split_words(letters);
  return std::all_of(words.begin(), words.end(), [](const std::string& word) { return kPromptWords.contains(word); });
}

void forget(const std::filesystem::path& settings_dir, const std::set<std::string>& keys) {
  const auto is_named = [&](const Json& entry) { return keys.contains(entry.as_text()); };
  const Json remembered = prefs_get(settings_dir, kPreference).value_or(Json());
  if (std::ranges::none_of(remembered.items(), is_named)) return;
  (void)prefs_change(settings_dir, kPreference, [&](Json& list) {
    Json::Array names = list.items();
    std::erase_if(names, is_named);
    list = std::move(names);
  });
}

}  // namespace

std::string bridge_doc_key(std::string_view name_or_path) {
  const std::string path = replace_all(name_or_path, "\\", "/");
  const std::string last = lower(path.substr(path.rfind('/') + 1));
  // A name without a file's extension is no path: it stays whole, slashes too.
  const std::string stem = without_design_extension(last);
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
  return std::string(main_window_title.substr(0, main_window_title.rfind(kTitleEnd)));
}

void bridge_docs_add(const std::filesystem::path& settings_dir, std::string_view name_or_path) {
  const std::string key = bridge_doc_key(name_or_path);
  if (key.size() < kShortestKey || is_name_of_any_new_document(key)) return;
  // A list that can't be written leaves the document to the user, which is safe.
  (void)prefs_change(settings_dir, kPreference, [&](Json& list) {
    Json::Array names;
    for (const Json& name : list.items())
      if (name.is_text()) names.push_back(name);
    if (std::find(names.begin(), names.end(), Json(key)) == names.end()) names.push_back(key);
    if (names.size() > kRemembered) names.erase(names.begin(), names.end() - kRemembered);
    list = std::move(names);
  });
}

void bridge_docs_forget(const std::filesystem::path& settings_dir, std::string_view name_or_path) {
  forget(settings_dir, {bridge_doc_key(name_or_path)});
}

void hand_over_saved_documents(const std::filesystem::path& settings_dir, const Json::Array& open_documents) {
  std::set<std::string> saved;
  for (const Json& document : open_documents)
    if (document["isSaved"].is_true())
      saved.insert(bridge_doc_key(without_version(document_name_key(document["name"].as_text()))));
  forget(settings_dir, saved);
}

std::optional<std::string> bridge_doc_lookup(const std::filesystem::path& settings_dir,
                                             std::string_view document_name) {
  const std::string name = document_name_key(document_name);
  const std::string key = bridge_doc_key(name);
  const Json list = prefs_get(settings_dir, kPreference).value_or(Json());
  for (const Json& entry : list.items()) {
    const std::string& known = entry.as_text();
    if (known == key && known.size() >= kShortestKey && !is_name_of_any_new_document(known)) return known;
  }
  return builtin_fragment_in(name);
}

bool is_user_named_document(const std::filesystem::path& settings_dir, std::string_view document_name) {
  const std::string name = replace_all(document_name, "*", "");
  const std::string key = lower(trim(name.substr(0, name.find(" ("))));  // "Notes (2)"
  return !bridge_doc_lookup(settings_dir, key);
}

std::optional<std::string> bridge_doc_in_prompt(const std::filesystem::path& settings_dir, std::string_view prompt,
                                                std::string_view main_window_title) {
  const std::string text = lower(prompt);
  if (const std::string name = quoted_name(text); !name.empty()) return bridge_doc_lookup(settings_dir, name);
  if (auto fragment = builtin_fragment_in(text)) return fragment;
  // Only now: the active document may be the program's while the prompt is about another one.
  if (!names_no_document(text)) return bridge_doc_lookup(settings_dir, name_after_changes_to(text));
  return bridge_doc_lookup(settings_dir, document_in_title(main_window_title));
}
