/*
 * Maps the verb names of a shared standard to the verbs that exist for Fusion. resolve_verb is the
 * way in: it replaces an alias, then lets the arguments turn the verb into another, and last sends
 * verbs without a counterpart to `fusion_not_supported`, whose handler explains what to use
 * instead. All of this is driven by the constant tables at the top, and the lookups search them in
 * order from the first row.
 */
#include "bridge/standard_verbs.h"

#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"

namespace {

// `standard_name` is written without the `fusion_` prefix and `verb` with it. verb_alias strips
// the prefix from what it looks up, so a standard name written with it here would never be found.
struct Alias {
  std::string_view standard_name;
  std::string_view verb;
};

// The first row with a standard name wins, so each name should stand here once. A verb may have
// several names; verb_aliases_of returns them all.
constexpr Alias kAliases[] = {
    {"launch", "fusion_start"},
    {"export_gerber", "fusion_export_gerbers"},
    {"dismiss_dialogs", "fusion_dismiss_blocking_dialogs"},
    {"install", "fusion_install_fusion"},
    {"status", "fusion_readiness"},
    {"save", "fusion_save_document"},
    {"run_script", "fusion_run_modeling_script"},
    {"run_command", "fusion_execute_text_command"},
    {"list_commands", "fusion_list_text_commands"},
    {"dialog_log", "fusion_action_ledger"},
    {"signin_status", "fusion_account"},
    {"open_document", "fusion_open_design"},
    {"show_3d_chip", "fusion_show_3d_package"},
    {"edit_pours", "fusion_change_pours"},
};

// `verb` has no prefix. `reason` is shown after "... is not supported in Fusion:" and also alone
// as a hint, so it has to read well both ways.
struct Unsupported {
  std::string_view verb;
  std::string_view reason;
};

// Reasons that several rows share are constants of their own, which keeps the answers alike.
constexpr std::string_view kAltiumCloud =
    "Altium 365 is Altium's cloud; Fusion's cloud is the Autodesk hub (fusion_aps_* search and browse, "
    "fusion_open_cloud_file, fusion_save_to_cloud)";
constexpr std::string_view kNoOutJob =
    "Fusion has no OutJob: each output is its own verb (fusion_export_gerbers with the JLCPCB CAM job, "
    "fusion_export_bom, fusion_export_pdf, fusion_export_odb ...)";

// A name listed here is redirected by resolve_verb both with and without the prefix, so a verb
// that gets a handler of its own must be taken out of this table.
constexpr Unsupported kUnsupported[] = {
    {"a365_configure", kAltiumCloud},
    {"a365_files_upload", kAltiumCloud},
    {"a365_library_overview", kAltiumCloud},
    {"a365_library_schema", kAltiumCloud},
    {"a365_logout", kAltiumCloud},
    {"a365_oauth_begin", kAltiumCloud},
    {"a365_oauth_cancel", kAltiumCloud},
    {"a365_oauth_status", kAltiumCloud},
    {"a365_query", kAltiumCloud},
    {"a365_refresh", kAltiumCloud},
    {"a365_status", kAltiumCloud},
    {"workspace_search",
     "the Altium 365 workspace library; Fusion's shared libraries are Autodesk's online parts library "
     "(the fusion_managed_library_* verbs) and hub files (fusion_aps_search)"},
    {"workspace_place",
     "the Altium 365 workspace library; place a part from a library the design holds with "
     "fusion_sch_place_part"},
    {"compile_intlib",
     "a Fusion library is one .lbr holding symbols, footprints and components together: there is nothing "
     "to compile"},
    {"extract_intlib",
     "a Fusion library is one .lbr holding symbols, footprints and components together: there is nothing "
     "to extract"},
    {"outjob_info", kNoOutJob},
    {"run_outjob", kNoOutJob},
    {"agent_start",
     "Fusion has no script agent to start: the bridge's add-in loads with Fusion (fusion_start), and "
     "fusion_restart_for_addin reloads it"},
    {"agent_stop", "Fusion has no script agent: the add-in lives as long as Fusion does"},
    {"agent_recover",
     "Fusion has no script engine to halt: a blocking dialog is cleared with "
     "fusion_dismiss_blocking_dialogs, and fusion_addin_status says whether the add-in answers"},
    {"install_extension", "the bridge deploys its Fusion add-in itself on every start"},
    {"install_receipt", "no installer receipt: fusion_install_library_bundle answers with what it installed"},
    {"connect_workspace",
     "Altium's workspace picker; Fusion works in the signed-in Autodesk account's hub (fusion_account)"},
    {"selftest_script_error", "a test of Altium's DelphiScript agent; Fusion runs none"},
    {"symbol_mode", "an EAGLE symbol has one look: there are no display modes to show"},
    {"selection",
     "Fusion does not show the user's board selection to the bridge, checked live on Fusion 2706 "
     "(2026-10-30) three ways: a ULP's ingroup() reads no part even right after a GROUP, "
     "ui.activeSelections reads 0 right after a SELECT, and the electron Board's selectionSets raises "
     "InternalValidationError. Name the parts instead; fusion_electron_select shows one to the user"},
    {"uninstall_library",
     "a library Fusion offers is a file in the Autodesk hub, so taking it out means deleting that file "
     "for everyone in the hub, which the standard's uninstall never does (it leaves files alone); a hub "
     "file the AI made itself is deleted with fusion_cleanup_cloud_files"},
    {"normalize_bodies",
     "a Fusion footprint's 3D model is a cloud 3D package placed when it is made (fusion_make_3d_package "
     "and fusion_bind_library_3d orient it on the pads; fusion_show_3d_package places one by hand): a "
     "library holds no body offsets to move"},
    {"sch_sheet_symbol",
     "Fusion's hierarchy is modules, and a module cannot be made from a text command (EDIT 'name.m' "
     "answers nothing and the design gets no module, checked live on Fusion 2706); module instances are "
     "placed in Fusion's module dialog. fusion_sch_hierarchy reads an existing hierarchy and "
     "fusion_sch_sheet_pins its ports"},
    {"component_classes",
     "an EAGLE board has net classes (fusion_net_classes, fusion_add_rule) but no component classes or "
     "rooms: group a channel by its designators (fusion_replicate_layout takes them as lists)"},
};

/// A verb that becomes another when its arguments ask for it.
struct Rewrite {
  // `verb` is compared without the prefix, while `becomes` is used as the full name. `applies` is
  // a plain function pointer, so the lambdas in the table can't capture anything.
  std::string_view verb;
  std::string_view becomes;
  bool (*applies)(const Json& args);
};

// `export_dxf` with `layers` becomes `fusion_board_dxf`; without them it goes on under its own
// name.
constexpr Rewrite kRewrites[] = {
    {"export_dxf", "fusion_board_dxf", [](const Json& args) { return !args["layers"].is_null(); }},
};

Json not_supported(const Json& args, HandlerContext&) {
  // without_prefix returns a view into the text it is given, so the name is copied into a string
  // before that text can go away.
  const std::string verb(without_prefix(text_arg(args, "verb")));
  // Without a verb the answer is the whole list, and it counts as a success.
  if (verb.empty()) {
    Json::Array verbs;
    for (const Unsupported& row : kUnsupported)
      verbs.push_back(Json::object({{"verb", row.verb}, {"why", row.reason}}));
    return success({{"mutated", false},
                    {"verbs", verbs},
                    {"_hint",
                     "Standard verbs that belong to Altium's own machinery. Calling any of them "
                     "(fusion_<verb> or the bare name) answers not_supported with what Fusion does "
                     "instead."}});
  }
  const auto reason = not_supported_reason(verb);
  // A direct call can name any verb. One that isn't in the table is an error in the arguments, to
  // be told apart from a verb that Fusion lacks.
  if (!reason)
    return failure("bad_args",
                   fill("{} is not one of the verbs Fusion answers not_supported; call fusion_not_supported "
                        "with no verb for the list",
                        {verb}));
  // Calls redirected by resolve_verb end here: `run_outjob` arrives as the argument `verb` and
  // gets its reason back, with `success` false.
  return Json::object({{"success", false},
                       {"errorCode", "not_supported"},
                       {"verb", verb},
                       {"error", fill("{} is not supported in Fusion: {}", {verb, *reason})},
                       {"_hint", *reason}});
}

}  // namespace

// Returns a view into the argument, valid no longer than the text behind it. The prefix is removed
// once, and a name without it comes back unchanged.
std::string_view without_prefix(std::string_view verb) {
  constexpr std::string_view kPrefix = "fusion_";
  return verb.starts_with(kPrefix) ? verb.substr(kPrefix.size()) : verb;
}

// Takes the name with or without the prefix: `save` and `fusion_save` both give
// `fusion_save_document`. Nothing means that the name is no alias, not that the verb is unknown.
std::optional<std::string_view> verb_alias(std::string_view name) {
  for (const Alias& alias : kAliases)
    if (alias.standard_name == without_prefix(name)) return alias.verb;
  return std::nullopt;
}

// The reverse of verb_alias, but `verb` must be the full name as the table has it:
// `fusion_save_document` gives `save`, and `save_document` gives nothing.
std::vector<std::string> verb_aliases_of(std::string_view verb) {
  std::vector<std::string> names;
  for (const Alias& alias : kAliases)
    if (alias.verb == verb) names.emplace_back(alias.standard_name);
  return names;
}

// Expects the name without its prefix; both callers strip it first. The view returned points to
// constant text, so it can be kept.
std::optional<std::string_view> not_supported_reason(std::string_view verb) {
  for (const Unsupported& row : kUnsupported)
    if (row.verb == verb) return row.reason;
  return std::nullopt;
}

ResolvedVerb resolve_verb(std::string_view command, const Json& args) {
  // A copy, because a rewrite may replace it. A command that is no alias goes on as it came.
  std::string name(verb_alias(command).value_or(command));
  // Tested after the alias has been replaced, so a row must name the verb that the alias leads to.
  // The name changes within the loop, and later rows see the new one.
  for (const Rewrite& rewrite : kRewrites)
    if (rewrite.verb == without_prefix(name) && rewrite.applies(args)) name = rewrite.becomes;
  // A view into `name`, so it may be taken only once the rewrites are done.
  const std::string_view bare = without_prefix(name);
  // The caller's arguments are dropped here; the handler needs nothing but the verb's name.
  if (not_supported_reason(bare)) return {"fusion_not_supported", Json::object({{"verb", bare}})};
  return {name, args};
}

// The handler's name stands here without the prefix that resolve_verb puts in front of it. It is
// marked as only reading, in keeping with the `mutated` false of its list.
VerbTable standard_verbs() {
  return {
      {.name = "not_supported", .handler = not_supported, .timed = false, .adds_shell = false, .only_reads = true},
  };
}
