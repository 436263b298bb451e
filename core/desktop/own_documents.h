// Whose document is it? One may be discarded only when it is the very one that the program
// opened or made, was never saved to the cloud, and holds nothing but what the program's own
// step put there. Only the add-in can tell (unsaved_work.py), and it does in the rows that list
// Fusion's documents. Whoever closes, kills or answers a save prompt asks `holds_work`.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

/// Whether discarding the document of a row may lose somebody's work; true as well when the row doesn't tell.
/// A row knows only the changes that were found so far. That will do for closing, since the add-in compares
/// once more; whoever discards in another way asks for rows with "compare".
bool holds_work(const Json& document);

/// Whether the program began the document as its own scratch, whatever has become of it.
bool is_bridge_made(const Json& document);

/// Whether a row tells of unsaved changes, in any of its ways. Scratch has them from its first moment.
bool has_changes(const Json& document);

/// The names that stand for scratch with changes and for nobody's work, as `document_name_key` gives them.
std::vector<std::string> discardable_names(const Json::Array& documents);

/// The one of `discardable` that a save prompt is about. A prompt whose text names no
/// document is about the active one, which the main window's title names.
std::optional<std::string> bridge_doc_in_prompt(const std::vector<std::string>& discardable, std::string_view prompt,
                                                std::string_view main_window_title = {});

// Names

/// The name as Fusion lists it without the "*" of unsaved changes.
std::string without_change_mark(std::string_view document_name);
/// The same in lower case, to compare open documents by.
std::string document_name_key(std::string_view document_name);

/// The active document's name in the title of Fusion's main window ("Amp v3* - Autodesk Fusion").
std::string document_in_title(std::string_view main_window_title);

// The preference "bridgeDocs" tells others which scratch is open. Nothing is decided by it.

/// The name under which a document is listed there: the last part of a path,
/// without the extension of a design file, in lower case.
std::string bridge_doc_key(std::string_view name_or_path);

/// Makes the list say what the add-in's list of all open documents says: scratch joins it, and
/// what is gone, saved or worked in leaves it. Only the last 24 names stay.
void bridge_docs_follow(const std::filesystem::path& settings_dir, const Json::Array& open_documents);

bool bridge_docs_are_listed(const std::filesystem::path& settings_dir);
