// What stands around each add-in command in the running program: `preflight_gate` before it, `etiquette` on both sides,
// and `timeout_diagnosis` when no answer came in time.
//
// For these, and for whatever else here starts, closes or restarts Fusion:
// - Busy is not hung, silent is not gone, and what can't be seen may be there. In doubt, Fusion stays as it is.
// - A dialog is answered or reported. Fusion is never restarted because of one.
// - Unsaved work is saved or copied first. Who may give it up, `restart_policy.h` says.
#pragma once

#include "core/context.h"

AddinGates addin_gates();
