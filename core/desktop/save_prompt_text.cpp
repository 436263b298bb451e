#include "core/desktop/save_prompt_text.h"

#include <algorithm>
#include <cctype>
#include <set>

#include "core/base/text.h"
#include "core/desktop/open_documents.h"

namespace {

/// What a save prompt says when it names no document.
const std::set<std::string, std::less<>> kPromptWords = {
    "a",    "all",  "and", "any",   "are",  "before", "cancel",  "changes", "close", "closing", "do",  "document",
    "don",  "file", "has", "have",  "in",   "it",     "not",     "of",      "or",    "save",    "t",   "the",
    "them", "this", "to",  "there", "want", "would",  "unsaved", "you",     "your",  "like",    "yes", "no"};

/// What a prompt has in quotes: from the first to the last quote, since a name may hold an apostrophe.
std::string quoted_name(std::string_view prompt) {
  std::string text = " " + std::string(prompt) + " ";
  for (const std::string_view quote : {"\u2018", "\u2019", "\u201c", "\u201d", "\""})
    text = replace_all(text, quote, "'");
  const std::size_t opening = text.find(" '");
  if (opening == std::string::npos) return {};
  const std::size_t first = opening + 2;
  std::size_t closing = text.rfind('\'');
  while (closing > first && std::isalnum(static_cast<unsigned char>(text[closing + 1])))  // as in "don't"
    closing = text.rfind('\'', closing - 1);
  return closing > first ? text.substr(first, closing - first) : "";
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

/// "amp" for "amp v3", as Fusion lists a saved document.
std::string_view without_version(std::string_view name) {
  const std::size_t digits = name.find_last_not_of("0123456789") + 1;
  const bool ends_in_version = digits < name.size() && name.substr(0, digits).ends_with(" v");
  return ends_in_version ? trim(name.substr(0, digits - 2)) : name;
}

}  // namespace

std::vector<std::string> discardable_names(const Json::Array& documents) {
  const auto key_of = [](const Json& document) { return document_title_key(document_title(document)); };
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

std::optional<std::string> discardable_in_prompt(const std::vector<std::string>& discardable, std::string_view prompt,
                                                 std::string_view main_window_title) {
  const std::string text = lower(prompt);
  std::string name = quoted_name(text);
  // The title comes last: the active document may be the program's while the prompt is about another one.
  if (name.empty()) name = names_no_document(text) ? document_in_title(main_window_title) : name_after_changes_to(text);
  const auto found = std::ranges::find(discardable, document_title_key(name));
  return name.empty() || found == discardable.end() ? std::nullopt : std::optional(*found);
}
