// Python that runs inside Fusion. The sources are the files in fusion/, built
// into the program; they travel through the add-in's run_modeling_script.
#pragma once

#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// The text of an embedded file, such as "documents/save_document.py". Throws
/// for a name that the build doesn't know.
std::string_view embedded_script(std::string_view name);

/// The script that leaves in `result` what `handle(app, args, action)` of an embedded module returns.
std::string module_script(std::string_view module, std::string_view action, const Json& args);

/// Runs `script` and answers what the add-in answered: {"success", "data": {"result"}}.
Json run_script(HandlerContext& context, std::string_view script, const Json& more_args = Json::object());
/// Runs `handle(app, args, action)` of an embedded module and answers what the add-in answered. The module's text
/// travels once for each start of Fusion, which keeps it.
Json ask_module(HandlerContext& context, std::string_view module, std::string_view action, const Json& args,
                const Json& more_args = Json::object());
/// The same, but answers the function's own result.
/// When the add-in has failed, its answer comes back as it is. When the function gives no object, the answer is
/// `success` false with `errorCode` "invalid_<subject>_response".
Json run_module(HandlerContext& context, std::string_view module, std::string_view action, const Json& args,
                std::string_view subject = "module");

/// Whether an action of the live board module only reads.
bool reads_board(std::string_view action);

/// Runs an action of the live board module (fusion/board/live_board.py) on the board in
/// front, which `args.expectDocument` must name. An answer without a result says
/// whether the board may have changed all the same.
Json live_module_call(HandlerContext& context, std::string_view action, const Json& args);
