// How far a tour is: the guided one, a step-list tour, or one that has ended.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// The verb `demo_progress`.
Json demo_progress(const Json& args, HandlerContext& context);
