#include "core/channels/scripts.h"

#include <algorithm>

#include "core/base/ignored_arguments.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "embedded/scripts.h"
#include "version.h"

std::string_view embedded_script(std::string_view name) { return embedded_file(embedded_scripts(), name); }

std::string module_script(std::string_view module, std::string_view action, const Json& args) {
  return std::string(embedded_script(module)) +
         fill("\n\nresult = handle(app, {}, {})\n",
              {py_literal(args.is_object() ? args : Json::object()), py_str_literal(action)});
}

Json run_script(HandlerContext& context, std::string_view script, const Json& more_args) {
  Json args = Json::object({{"script", script}});
  args.merge(more_args);
  return context.addin("run_modeling_script", args);
}

namespace {

/// The add-in's answer to a module's script.
Json ask_module(HandlerContext& context, std::string_view module, std::string_view action, const Json& args) {
  Json answer = run_script(context, module_script(module, action, args));
  if (answer["data"]["result"].is_object()) take_ignored(answer.member("data").member("result"));
  return answer;
}

/// The actions that leave the board as it is.
constexpr std::string_view kBoardReads[] = {
    "board_bom", "board_dxf",  "board_source", "check_inputs", "diff_pairs",    "export_odb", "layer_stack",
    "netlist",   "pour_state", "read_board",   "read_rules",   "routing_state", "silk_state",
};

}  // namespace

Json run_module(HandlerContext& context, std::string_view module, std::string_view action, const Json& args,
                std::string_view subject) {
  const Json answer = ask_module(context, module, action, args);
  if (!answer["success"].is_true()) return answer;
  const Json& result = answer["data"]["result"];
  if (result.is_object()) return result;
  return failure(fill("invalid_{}_response", {subject}),
                 fill("Fusion did not return a structured {} result", {subject}));
}

Json live_module_call(HandlerContext& context, std::string_view action, const Json& args) {
  Json sent = args.is_object() ? args : Json::object();
  sent.set("_bridgeVersion", kVersion);
  const Json answer = ask_module(context, "board/live_board.py", action, sent);
  if (!answer["success"].is_true()) return answer;
  const Json& result = answer["data"]["result"];
  if (result.is_object()) return result;
  return failure("invalid_routing_response", "Fusion did not return a structured routing result", {},
                 {{"mutationMayHaveOccurred", std::ranges::find(kBoardReads, action) == std::end(kBoardReads)}});
}
