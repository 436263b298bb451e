// The open board as IPC-2581, GenCAD or DXF files.
#pragma once

#include "core/base/json.h"

class HandlerContext;
struct DesignLook;

// These throw a Refusal.
/// Of a board whose pours have their copper.
Json write_ipc2581(const DesignLook& look, const Json& args, HandlerContext& context);
Json handle_export_ipc2581(const Json& args, HandlerContext& context);
Json handle_export_gencad(const Json& args, HandlerContext& context);
Json handle_board_dxf(const Json& args, HandlerContext& context);
