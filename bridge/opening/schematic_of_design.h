// fusion_schematic: the schematic editor of a design, whatever names the design. A
// schematic is a view of an electronics design, so the verb opens or makes the design and
// then shows that view.
#pragma once

#include "core/base/json.h"

class HandlerContext;

Json handle_schematic(const Json& args, HandlerContext& context);
/// A new design with an empty schematic, without any dialog.
Json create_blank_design(const Json& args, HandlerContext& context);
