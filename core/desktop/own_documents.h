// Whose document is it? The program opens and creates many documents in Fusion
// and remembers them by name, so that everybody who closes or discards one can
// ask first. What isn't known here belongs to the user, and so does a file of his
// that a verb opened (see `note_as_opened` in document_closing.h).
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

/// The name under which a document is remembered: the last part of a path,
/// without the extension of a design file, in lower case.
std::string bridge_doc_key(std::string_view name_or_path);

/// The name as Fusion lists it without the "*" of unsaved changes.
std::string without_change_mark(std::string_view document_name);
/// The same in lower case, to compare open documents by.
std::string document_name_key(std::string_view document_name);

/// Whether a row of the add-in's list of documents tells of unsaved changes, in any of its ways.
bool has_changes(const Json& document);

/// The active document's name in the title of Fusion's main window ("Amp v3* - Autodesk Fusion").
std::string document_in_title(std::string_view main_window_title);

/// Remembers a document as the program's own. Only the last 24 stay.
void bridge_docs_add(const std::filesystem::path& settings_dir, std::string_view name_or_path);

/// For a document of the user's that opens under a name which scratch once had.
void bridge_docs_forget(const std::filesystem::path& settings_dir, std::string_view name_or_path);

/// Forgets those of the open documents that have a place in the cloud by now: their
/// changes are somebody's work. `open_documents` is the add-in's list.
void hand_over_saved_documents(const std::filesystem::path& settings_dir, const Json::Array& open_documents);

/// Whether a document is the program's own scratch, by its name as Fusion lists
/// it ("Amp*"): the entry that says so, or nothing when it is the user's. What was
/// saved to the cloud ("Amp v3*") is no scratch any more, whoever began it.
std::optional<std::string> bridge_doc_lookup(const std::filesystem::path& settings_dir, std::string_view document_name);

/// Whether a document that was never saved is the user's work, by its name: not known as scratch here.
bool is_user_named_document(const std::filesystem::path& settings_dir, std::string_view document_name);

/// As `bridge_doc_lookup`, for the document that a save prompt is about. A prompt whose text
/// names none is about the active document, which the main window's title names.
std::optional<std::string> bridge_doc_in_prompt(const std::filesystem::path& settings_dir, std::string_view prompt,
                                                std::string_view main_window_title = {});
