// The verb that brings a whole part into a library: footprint, symbol, component and 3D body.

#include "bridge/common/library_edit.h"
#include "bridge/common/refusal.h"
#include "bridge/packages3d/bind_library.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/busy.h"
#include "lbr/part_import.h"

namespace {

std::string target_library(const Json& args) {
  if (const auto path = arg_path(args, "libraryPath")) return *path;
  const std::optional<std::string> pcb = arg_path(args, "pcbLib"), sch = arg_path(args, "schLib");
  if (!pcb && !sch) refuse("bad_args", "libraryPath (a .lbr on the Fusion machine) is required");
  if (pcb && sch && !ascii_iequals(*pcb, *sch))
    refuse("bad_args",
           "pcbLib and schLib differ: a Fusion library (.lbr) holds the footprint and the symbol together, so pass one "
           "libraryPath");
  return pcb ? *pcb : *sch;
}

/// `footprintSpec` and `symbolSpec` are texts, which have lines with "|" in them, or paths of files with such texts.
std::optional<std::string> read_import_spec(const Json& args, std::string_view key) {
  const std::string value = text_arg(args, key);
  if (trim(value).empty()) return std::nullopt;
  if (contains(value, "|") && contains(value, "\n")) return value;
  const FileText file = read_text_file(replace_all(value, "\\", "/"));
  if (!file)
    refuse("spec_unreadable", fill("{} {}: {}", {key, value, file.problem}),
           "A spec file on the Fusion machine, or the spec text itself (META|... lines).");
  return file.text;
}

void refuse_failed_edit(const LibraryEdit& edit, const std::string& path) {
  Json failed = edit_failure(edit, path);
  if (failed.is_null()) return;
  if (edit.end == LibraryEdit::End::refused)
    failed = failure("import_refused", edit.problem, {}, {{"libraryPath", path}});
  if (edit.end == LibraryEdit::End::not_written) failed.set("error", fill("{}: {}", {path, edit.problem}));
  throw Refusal{failed};
}

/// The answer of the 3D work, or why there is nothing to bind to.
Json bind_body(HandlerContext& context, const std::string& library, const std::string& step, const Json& report) {
  if (!report["symbol"].is_text())
    return plain_failure("no component in this import: the 3D package binds through a component (pass symbolSpec)");
  const LongOperation operation("fusion_import_part");
  return handle_bind_library_3d(Json::object({{"libraryPath", library},
                                              {"stepPath", step},
                                              {"deviceset", report["symbol"]},
                                              {"footprint", report["footprint"]},
                                              {"force", true}}),
                                context);
}

/// Adds what became of the body to the written library's answer.
void add_body(const Json& bound, Json& steps, Json& reply) {
  const bool success = bound["success"].is_true();
  steps.push_back(Json::object({{"add_body", success}, {"error", bound["error"]}, {"wipUrn", bound["wip_urn"]}}));
  if (bound["warnings"].is_array()) reply.set("warnings", bound["warnings"]);
  if (success) return;
  reply.set("success", false);
  reply.set("errorCode", "add_body_failed");
  reply.set("failedAt", "add_body");
  reply.set("error",
            fill("the library is written, but the 3D body did not bind: {}", {text_member(bound, "error", "?")}));
}

constexpr const char* kImportedHint =
    "Written and preflighted. Importing again replaces the footprint and the component of these names. Place it with "
    "fusion_sch_place_part from a design holding the library, or see it with fusion_show_symbol / "
    "fusion_show_footprint. What stays: the component's other footprints with their order numbers; a corrected pin is "
    "corrected on those that are numbered alike.";

Json handle_import_part(const Json& args, HandlerContext& context) {
  const std::string path = target_library(args);
  const lbr::LbrPartSource source{read_import_spec(args, "footprintSpec"), read_import_spec(args, "symbolSpec"),
                                  arg_path(args, "footprint")};
  if (!source.footprint_spec && !source.symbol_spec && !args["params"].is_object())
    refuse("nothing_to_import",
           "import_part was given nothing to import: pass footprintSpec and/or symbolSpec, optionally step and params");

  const LibraryEdit edit = edit_library_file(path, true, flag_arg(args, "dryRun"), [&](LibraryDraft& library) {
    return lbr::lbr_import_part(library.root, source, args);
  });
  refuse_failed_edit(edit, path);
  const Json& report = edit.data;
  Json steps = report["steps"];
  if (edit.end == LibraryEdit::End::dry_run)
    return success({{"mutated", false},
                    {"dryRun", true},
                    {"libraryPath", path},
                    {"footprint", report["footprint"]},
                    {"symbol", report["symbol"]},
                    {"steps", steps}});

  Json reply = success({{"mutated", true},
                        {"libraryPath", path},
                        {"backup", edit.backup},
                        {"footprint", report["footprint"]},
                        {"symbol", report["symbol"]}});
  if (const std::optional<std::string> step = arg_path(args, "step"))
    add_body(bind_body(context, path, *step, report), steps, reply);
  reply.set("steps", steps);
  if (reply["success"].is_true())
    reply.set("_hint", fill("{}{}", {kImportedHint, edit.backup.is_null() ? "" : kPlacedPartsHint}));
  return reply;
}

}  // namespace

VerbTable part_import_verbs() { return {{.name = "import_part", .handler = handle_import_part, .adds_shell = false}}; }
