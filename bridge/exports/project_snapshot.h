// A dated copy of the open design in plain files: EAGLE XML, pictures and PDF files.
#pragma once

#include "core/base/json.h"

class HandlerContext;

Json project_snapshot(const Json& args, HandlerContext& context);
