// Before Fusion is stopped or killed: closing the documents that lose nothing by it.
#pragma once

#include <string>
#include <vector>

class HandlerContext;

/// Closes every document whose closing loses nothing but the program's own scratch; the names of those that closed.
/// One with the user's unsaved changes stays open.
std::vector<std::string> close_documents_cleanly(HandlerContext& context);
