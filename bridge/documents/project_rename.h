// Gives a design that is kept as EAGLE files on disk another name. Its schematic and board find each other by their
// file names, so they are renamed together, and the folder that bears the design's name with them.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// The verb. Either all files get the new name, or none.
Json project_rename(const Json& args, HandlerContext& context);
