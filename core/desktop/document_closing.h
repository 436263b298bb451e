// Closing one of Fusion's documents at the right moment.
#pragma once

#include <string_view>

#include "core/base/json.h"
#include "core/context.h"

/// Whether Fusion says that it has jobs running, which are uploads mostly.
bool is_uploading(const AddinCall& addin);

/// Closes the open document of that name and waits up to `limit_seconds` until it
/// has gone: {"closed": true}, or {"closed": false, "why"}. While Fusion still
/// uploads, closing would lose what is on its way: after two minutes of that it
/// stays open, with "deferred" true. Changes that aren't the program's own keep
/// it open too. `namesakes` is how many other documents of that name are open and stay.
Json close_documents_when_idle(HandlerContext& context, std::string_view document_name, int limit_seconds,
                               const AddinCall& addin, std::size_t namesakes = 0);

/// For a document in front that the program has just opened from a caller's file. It stays
/// the user's, who may go on working in it; the add-in notes its content, and lists it with
/// `asOpened` true until it finds a change.
void note_as_opened(std::string_view document_name, const AddinCall& addin);

/// Closes a document of that name whose content is still as it was noted, so that nothing
/// is lost and nobody is asked. False when there is none, or while Fusion goes on uploading.
bool close_untouched_copy(std::string_view document_name, const AddinCall& addin);
