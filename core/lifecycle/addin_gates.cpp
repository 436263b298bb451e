/*
 * Ties together the hooks that run around an add-in command: a refusal from the preflight gate and
 * a diagnosis after a timeout both go through advise_after_refusal, so either can carry word of
 * unsaved documents before the caller sees it.
 */
#include "core/lifecycle/addin_gates.h"

#include "core/lifecycle/at_stake.h"
#include "core/lifecycle/etiquette.h"
#include "core/lifecycle/preflight_gate.h"
#include "core/lifecycle/timeout_diagnosis.h"

AddinGates addin_gates() {
  const auto before = [](HandlerContext& context, const std::string& command, const Json& args) {
    std::optional<Json> refusal = addin_preflight_gate(context, command, args);
    if (refusal) advise_after_refusal(context, *refusal);
    return refusal;
  };
  const auto on_timeout = [](HandlerContext& context, const std::string& command) {
    Json diagnosis = addin_command_gate(context, command);
    advise_after_refusal(context, diagnosis);
    return diagnosis;
  };
  return {.before = before, .on_timeout = on_timeout, .around = addin_call_etiquette};
}
