// A component's metadata, as data from the library's file and in Fusion's own table.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// The answer of fusion_show_attributes.
Json handle_show_attributes(const Json& args, HandlerContext& context);
