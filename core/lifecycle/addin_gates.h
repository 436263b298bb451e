#pragma once

#include "core/context.h"

/// What stands around add-in commands in the running program: the check before
/// a command, the manners around it, the diagnosis when it timed out.
AddinGates addin_gates();
