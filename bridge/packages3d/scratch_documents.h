// Closing what a long run has left open in Fusion.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

class HandlerContext;

/// Waits up to four minutes for Fusion's uploads, then closes the program's scratch documents and
/// those that were opened since `before`, but none that `keep` names, none that holds
/// anybody's work, and never the last one. Answers the names that it closed; never fails.
/// `before` is what `open_documents` (bridge/views/library_in_front.h) answered when the run began.
std::vector<std::string> mint_close_scratch_docs(HandlerContext& context, const std::vector<std::string>& before,
                                                 const std::vector<std::string>& keep = {});

/// Closes the empty "Untitled" designs that Fusion makes on its way, but never the last document, and
/// `at_most` of them. Answers their names.
std::vector<std::string> close_blank_documents(HandlerContext& context, std::size_t at_most);
