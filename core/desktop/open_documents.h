// Fusion's open documents, as the add-in lists them: a `document` is a row of that list. Only the add-in can tell what
// is in one, and whose that is (unsaved_work.py).
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"
#include "core/context.h"

/// Nothing when the add-in doesn't tell.
std::optional<Json::Array> list_open_documents(const AddinCall& addin);

/// Whether the very document is one of those.
bool is_among(const Json::Array& documents, const Json& document);

/// Whether discarding the document may lose somebody's work; true as well when the row doesn't tell. Whoever closes,
/// kills or answers a save prompt asks this. Of a document with changes, it is false only where the add-in has compared
/// them and found nothing lost, or for the very one that the program opened or made, that was never saved to the cloud,
/// and that holds nothing but what the program's own step put there.
/// A row knows only the changes that were found so far. That will do for closing, since the add-in compares
/// once more; whoever discards in another way asks for rows with "compare".
bool holds_work(const Json& document);

/// Whether a row tells of unsaved changes, in any of its ways. Scratch has them from its first moment.
bool has_changes(const Json& document);

/// Whether the program began the document as its own scratch, whatever has become of it.
bool is_bridge_made(const Json& document);

/// Whether somebody who says `name` may mean the document: letter case aside, and with "_" for a blank.
bool is_called(const Json& document, std::string_view name);

/// What Fusion's window and its prompts call the document, which its name isn't: a version may stand behind that.
const std::string& document_title(const Json& document);
/// A title without the "*" of unsaved changes.
std::string without_change_mark(std::string_view document_title);
/// The same in lower case, to compare titles by.
std::string document_title_key(std::string_view document_title);

/// The active document's title in that of Fusion's main window ("Amp v3* - Autodesk Fusion").
std::string document_in_title(std::string_view main_window_title);
