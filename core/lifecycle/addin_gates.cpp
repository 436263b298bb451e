#include "core/lifecycle/addin_gates.h"

#include "core/lifecycle/etiquette.h"
#include "core/lifecycle/preflight_gate.h"
#include "core/lifecycle/timeout_gate.h"

AddinGates addin_gates() {
  return {.before = addin_preflight_gate, .on_timeout = addin_command_gate, .around = addin_call_etiquette};
}
