#include "core/channels/scripts.h"

#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/channels/embedded_scripts.h"
#include "core/context.h"

std::string_view embedded_script(std::string_view name) { return embedded_file(embedded_scripts(), name); }

Json run_script(HandlerContext& context, std::string_view script, const Json& more_args) {
  Json args = Json::object({{"script", script}});
  args.merge(more_args);
  return context.addin("run_modeling_script", args);
}

Json run_module(HandlerContext& context, std::string_view module, std::string_view action, const Json& args) {
  const std::string script = std::string(embedded_script(module)) +
                             fill("\n\nresult = handle(app, {}, {})\n", {py_literal(args), py_str_literal(action)});
  const Json answer = run_script(context, script);
  if (!answer["success"].is_true()) return answer;
  const Json& result = answer["data"]["result"];
  if (result.is_object()) return result;
  return Json::object({{"success", false},
                       {"errorCode", "invalid_module_response"},
                       {"error", "Fusion did not return a structured result"}});
}
