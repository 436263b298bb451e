// What would be lost if Fusion ended now. A Fusion that doesn't answer can't be asked, so this is what its add-in
// told last and what its title shows. Every answer about such a Fusion says it; while it works or hangs, with the
// advice to wait, or to ask the user first. Nothing that the program says may lead to unsaved work being thrown away.
#pragma once

#include <string>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// The names of the documents with unsaved work.
std::vector<std::string> unsaved_documents(HandlerContext& context);

/// Whether Fusion has told of its documents since anybody last touched keyboard or mouse. Else he may have worked in
/// it, if only for a moment, and nobody knows which of them are saved.
bool documents_are_known(HandlerContext& context);

/// Whether ending Fusion now loses nothing: its documents are known, and what they hold beyond their files is in its
/// recovery files.
bool nothing_is_at_stake(HandlerContext& context);

/// For an answer about a Fusion that runs and doesn't answer: puts `unsavedDocuments` on it, which is their number,
/// with `unsavedDocumentNames` and `unsavedDocumentsSeenAt`, each null when nobody knows, and the advice at the end of
/// its `_hint`.
void advise_to_wait(HandlerContext& context, Json& reply);

/// For the answer of whoever ends a Fusion that can't write copies any more, asked before it ends: the same members,
/// and a `_hint` to tell the user. Null when it is known that nothing is unsaved.
Json what_ending_loses(HandlerContext& context);

/// As `advise_to_wait`, for a refusal by the gates, unless nothing can be open in that Fusion. The advice only stands
/// on those about a busy or a hung one.
void advise_after_refusal(HandlerContext& context, Json& reply);
