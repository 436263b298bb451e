#pragma once

#include "core/base/json.h"

class HandlerContext;

Json project_rename(const Json& args, HandlerContext& context);
