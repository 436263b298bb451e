// The open board as IPC-2581, GenCAD or DXF files.
#pragma once

#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// `verb` is "export_ipc2581", "export_gencad" or "board_dxf".
Json handle_board_writer_export(std::string_view verb, const Json& args, HandlerContext& context);
