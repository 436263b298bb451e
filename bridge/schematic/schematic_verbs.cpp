// Verbs that read and edit the open schematic. Their work is done inside Fusion,
// by the module in fusion/schematic/; what it can't do from there stands here.

#include "bridge/reply.h"
#include "bridge/schematic/schematic.h"
#include "bridge/verbs.h"
#include "core/channels/scripts.h"

namespace {

/// Each is an action of the module under the same name.
constexpr std::string_view kModuleVerbs[] = {
    "part_parameters", "sch_hierarchy",  "sch_items",       "sch_page",
    "sch_pins",        "sch_sheet_pins", "sch_trace_point", "schematic_data",
};

/// Saves the whole design as a new version; `saved` and, when that came to nothing,
/// `saveResult` go into the reply. The edit stays a success.
void save_design(HandlerContext& context, const Json& comment, Json& reply) {
  const Json request = Json::object({
      {"documentName", reply["documentName"]},
      {"comment", comment.is_text() ? comment : Json("velquin schematic edit")},
  });
  const Json answer = run_module(context, "documents/save_document.py", "save_document", request);
  const bool saved = answer["success"].is_true() && !answer["saved"].is_false();
  reply.set("saved", saved);
  if (!saved) reply.set("saveResult", answer);
}

Json module_verb(const Json& args, HandlerContext& context) { return run_sch_verb(context, context.verb, args); }

/// The parts as the check verbs take them: with their parameters unless told otherwise.
Json read_schematic(const Json& args, HandlerContext& context) {
  Json request = args;
  request.set("params", !args["params"].is_false());
  return run_sch_verb(context, "schematic_data", request);
}

}  // namespace

Json run_sch_verb(HandlerContext& context, std::string_view verb, const Json& args) {
  Json reply =
      run_module(context, "schematic/schematic.py", verb, args.is_object() ? args : Json::object(), "schematic");
  if (args["save"].is_true() && reply["success"].is_true() && reply["mutated"].is_true())
    save_design(context, args["saveComment"], reply);
  return reply;
}

VerbTable schematic_verbs() {
  VerbTable table = {{.name = "read_schematic", .handler = read_schematic}};
  for (const std::string_view name : kModuleVerbs) table.push_back({.name = name, .handler = module_verb});
  return table;
}
