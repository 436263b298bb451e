// The open board as IPC-2581, GenCAD or DXF files.
#pragma once

#include <string_view>

#include "core/base/json.h"

class HandlerContext;
struct DesignLook;

/// `verb` is "export_ipc2581", "export_gencad" or "board_dxf".
Json handle_board_writer_export(std::string_view verb, const Json& args, HandlerContext& context);

/// Of a board whose pours have their copper. Throws a Refusal.
Json write_ipc2581(const DesignLook& look, const Json& args, HandlerContext& context);
