// Closing documents without losing anybody's work, and what has to be noted for that when the program opens one.
// A `document` here is its row in the add-in's list (open_documents.h).
#pragma once

#include <string_view>

#include "core/base/json.h"
#include "core/context.h"

/// Whether the user works in Fusion at this moment. His tab then closes only by its documentId; a name, or "all", can
/// sweep over him.
bool user_is_at_his_tab(HandlerContext& context);

/// Whether Fusion says that it has jobs running, which are uploads mostly.
bool is_uploading(HandlerContext& context, const AddinCall& addin);

/// Closing Fusion, or what it uploads, would lose that. False when it isn't done after two minutes. `what` waits for
/// it, as the log tells.
bool wait_for_uploads(HandlerContext& context, const std::string& what, const AddinCall& addin);

/// Past the gates, as it starts nothing and a time-out is no reason for a diagnosis.
AddinCall ungated_addin(HandlerContext& context, double timeout_seconds);

enum class Whose {
  scratch,  // the program has made it
  users,    // a copy of a caller's file, or something in which somebody is going to work
};

/// The argument `opens` of a command that brings up a document of that product type: the add-in notes its content in
/// that very step, and from then on tells whether it `holds_work`. `file` is what it is opened from.
Json opens(std::string_view product_type, Whose whose, const std::string& file = {});

/// The row of the document that such a command has brought up; null when the add-in couldn't tell it from others or
/// read it, so that it counts as work.
Json document_opened_by(HandlerContext& context, const Json& answer);

/// Closes that very document at once and without a question, unless it holds work. The add-in's answer.
Json close_unless_work(HandlerContext& context, const Json& document, const AddinCall& addin);

/// The same at the right moment, and waits up to `limit_seconds` until it has gone: {"closed": true}, or
/// {"closed": false, "why"}. While Fusion still uploads, closing would lose what is on its way: after two
/// minutes of that it stays open, with "deferred" true.
Json close_documents_when_idle(HandlerContext& context, const Json& document, int limit_seconds,
                               const AddinCall& addin);

/// The same for the document that a command has brought up. One that was open before stays.
void close_opened(HandlerContext& context, const Json& answer, int limit_seconds);
