// The open board as IPC-2581, GenCAD or DXF files.
#pragma once

#include "core/base/json.h"

class HandlerContext;
struct DesignLook;

/// The verbs export_ipc2581, export_gencad and board_dxf.
Json export_board(const Json& args, HandlerContext& context);

/// Of a board whose pours have their copper. Throws a Refusal.
Json write_ipc2581(const DesignLook& look, const Json& args, HandlerContext& context);
