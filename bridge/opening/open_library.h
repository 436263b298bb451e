// Opening an EAGLE library in Fusion's library editor.
#pragma once

#include <string>

#include "core/base/json.h"

class HandlerContext;

/// The answer of fusion_open_lbr, whose `success` and `error` tell how it went. The
/// library's path is args.filePath, lbrPath, libraryPath or path. What Fusion would
/// reject never reaches it, and older copies of the library are closed first.
Json handle_open_lbr(const Json& args, HandlerContext& context);

/// The library that a caller has named last. Verbs on libraries take it when they are told none.
void remember_library(const HandlerContext& context, const std::string& path);
/// Empty when there was none.
std::string last_library_path(const HandlerContext& context);
