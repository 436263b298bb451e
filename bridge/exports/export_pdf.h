// Every sheet of the open design as one PDF file, and the board as another.
#pragma once

#include "core/base/json.h"

class HandlerContext;

Json export_pdf(const Json& args, HandlerContext& context);
