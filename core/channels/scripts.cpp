#include "core/channels/scripts.h"

#include <algorithm>
#include <functional>
#include <mutex>
#include <set>

#include "core/base/ignored_arguments.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "embedded/scripts.h"
#include "version.h"

std::string_view embedded_script(std::string_view name) { return embedded_file(embedded_scripts(), name); }

namespace {

constexpr std::string_view kNotKept = "module not kept";

std::string call_of_module(std::string_view action, const Json& args) {
  return fill("\nresult = handle(app, {}, {})\n",
              {py_literal(args.is_object() ? args : Json::object()), py_str_literal(action)});
}

/// Calls the module that Fusion has kept since it was sent: the last line of its text imports that (fusion/bundle.py).
/// The result is kNotKept where there is none.
std::string kept_module_script(std::string_view module, std::string_view action, const Json& args) {
  const std::string_view text = trim_end(embedded_script(module));
  return fill("try:\n    {}\nexcept ImportError:\n    def handle(*_): return {}\n",
              {std::string(text.substr(text.rfind('\n') + 1)), py_str_literal(kNotKept)}) +
         call_of_module(action, args);
}

/// Whether this program has sent the module before; from now on it has. Fusion may have been restarted since.
bool note_sent(std::string_view module) {
  static std::mutex mutex;
  static std::set<std::string, std::less<>> sent;
  const std::lock_guard lock(mutex);
  const bool is_new = sent.emplace(module).second;
  return !is_new;
}

constexpr std::string_view kBoardReads[] = {
    "board_dxf",     "board_of_panel", "board_source", "check_inputs", "diff_pairs", "export_odb",
    "layer_stack",   "netlist",        "pour_state",   "read_board",   "read_rules", "routing_drc",
    "routing_state", "run_drc",        "run_erc",      "silk_state",
};

}  // namespace

std::string module_script(std::string_view module, std::string_view action, const Json& args) {
  return std::string(embedded_script(module)) + call_of_module(action, args);
}

Json run_script(HandlerContext& context, std::string_view script, const Json& more_args) {
  Json args = Json::object({{"script", script}});
  args.merge(more_args);
  return context.addin("run_modeling_script", args);
}

Json ask_module(HandlerContext& context, std::string_view module, std::string_view action, const Json& args,
                const Json& more_args) {
  Json answer;
  if (note_sent(module)) answer = run_script(context, kept_module_script(module, action, args), more_args);
  if (answer.is_null() || answer["data"]["result"].as_text() == kNotKept)  // Fusion has been restarted
    answer = run_script(context, module_script(module, action, args), more_args);
  if (answer["data"]["result"].is_object()) take_ignored(answer.member("data").member("result"));
  return answer;
}

Json run_module(HandlerContext& context, std::string_view module, std::string_view action, const Json& args,
                std::string_view subject) {
  const Json answer = ask_module(context, module, action, args);
  if (!answer["success"].is_true()) return answer;
  const Json& result = answer["data"]["result"];
  if (result.is_object()) return result;
  return failure(fill("invalid_{}_response", {subject}),
                 fill("Fusion did not return a structured {} result", {subject}));
}

bool reads_board(std::string_view action) { return std::ranges::count(kBoardReads, action) > 0; }

Json live_module_call(HandlerContext& context, std::string_view action, const Json& args) {
  Json sent = args.is_object() ? args : Json::object();
  sent.set("_bridgeVersion", kVersion);
  Json answer = run_module(context, "board/live_board.py", action, sent, "routing");
  if (answer["errorCode"] == Json("invalid_routing_response"))
    answer.set("mutationMayHaveOccurred", !reads_board(action));
  return answer;
}
