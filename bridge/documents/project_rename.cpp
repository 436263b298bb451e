/*
 * Renames a design kept as EAGLE files: its schematic, board, library, project files and numbered
 * backups, and the folder too if it bears the same name. The whole plan is made and checked before
 * the first file is touched, so most refusals leave the disk as it was. Only then are the steps
 * carried out in order, and a failure takes the finished ones back. Fusion is asked twice on the
 * way, whether it has the design open and whether the cloud holds newer versions, but the work
 * doesn't depend on its answer.
 */
#include "bridge/documents/project_rename.h"

#include <algorithm>

#include "core/base/arguments.h"
#include "core/base/names.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/desktop/open_documents.h"
#include "core/system/files.h"
#include "core/system/paths.h"

namespace fs = std::filesystem;

namespace {

// Applies to the name without its ending, so the finished file name may be a little longer.
constexpr std::size_t kLongestName = 64;  // bytes
constexpr double kProbeSeconds = 10;
constexpr std::string_view kCloudIsNewer =
    "This design's file lacks changes that {} in the cloud has, in its version {}: fusion_open_design opens that by "
    "its fileId {}.";

struct RenameStep {
  fs::path from, to;
};

/// A folder and the name that the design's files in it share.
struct LocalDesign {
  fs::path folder;
  std::string name;
};

bool is_same_name(std::string_view a, std::string_view b) { return folded_name(a) == folded_name(b); }

// "/designs/amp" as a folder gives that folder and the name "amp"; "/designs/amp.sch" gives
// "/designs" and "amp". A bare "amp.sch" has no parent path, so "." stands in for it.
LocalDesign find_design(const fs::path& project) {
  if (fs::is_directory(project)) return {project, path_text(project.filename())};
  const fs::path folder = project.parent_path();
  return {folder.empty() ? "." : folder, path_text(project.stem())};
}

/// ".sch", ".brd", ".lbr", the numbered backups ".s#1", ".b#1", ".l#1", and the project's own files.
bool is_design_ending(std::string_view ending) {
  for (const std::string_view whole : {".sch", ".brd", ".lbr", ".pro", ".epf"})
    if (is_same_name(ending, whole)) return true;
  const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
  // The length test comes first: it makes the fixed positions valid and demands at least one
  // digit, without which all_of would accept an empty rest. ".s#1" and ".B#12" pass, ".s#" and
  // ".x#1" don't.
  return ending.size() > 3 && ending[0] == '.' && contains(folded_name("sbl"), folded_name(ending.substr(1, 1))) &&
         ending[2] == '#' && std::ranges::all_of(ending.substr(3), is_digit);
}

std::vector<RenameStep> plan_files(const LocalDesign& design, const std::string& new_name) {
  std::vector<RenameStep> plan;
  std::error_code unreadable;
  // A folder that can't be opened yields no entries instead of throwing, and project_rename then
  // reports nothing_to_rename.
  for (const fs::directory_entry& entry : fs::directory_iterator(design.folder, unreadable)) {
    const std::string ending = path_text(entry.path().extension());
    // The stem has to match as a whole, so "amp.old.sch" isn't part of "amp". The ending is
    // carried over as found: "amp.SCH" becomes "filter.SCH".
    if (is_same_name(path_text(entry.path().stem()), design.name) && is_design_ending(ending))
      plan.push_back({entry.path(), design.folder / (new_name + ending)});
  }
  return plan;
}

/// Where letter case doesn't count, "amp" may become "Amp" although that name is found already.
bool is_taken(const RenameStep& step, const LocalDesign& design, const std::string& new_name) {
  // A new name that equals the old one exactly isn't a change of case, so its target is found to
  // exist and the rename is refused.
  const bool only_case_changes = new_name != design.name && is_same_name(new_name, design.name);
  return !only_case_changes && entry_kind(step.to) != EntryKind::missing;
}

Json plan_rows(const std::vector<RenameStep>& plan) {
  Json rows = Json::array();
  for (const RenameStep& step : plan)
    rows.push_back(Json::object({{"from", path_text(step.from)}, {"to", path_text(step.to)}}));
  return rows;
}

/// A design that is renamed in part would have lost its other half: the steps before the failure are taken back.
Json carry_out(const std::vector<RenameStep>& plan) {
  for (std::size_t i = 0; i < plan.size(); ++i) {
    const std::error_code error = rename_entry(plan[i].from, plan[i].to);
    if (!error) continue;
    std::vector<RenameStep> left;
    // Goes backwards, because a later step may have moved the folder that earlier ones lie in. If
    // step 2 fails, 1 and then 0 are undone; if step 0 fails, the loop doesn't run. rename_entry
    // returns an error code, so `left` collects only steps that couldn't be undone.
    for (std::size_t done = i; done-- > 0;)
      if (rename_entry(plan[done].to, plan[done].from)) left.push_back(plan[done]);
    return failure("rename_failed", fill("{}: {}", {path_text(plan[i].from), problem_text(error)}), {},
                   {{"renamed", plan_rows(left)}});
  }
  return success(
      {{"mutated", true},
       {"renamed", plan_rows(plan)},
       {"changed", Json::array()},
       {"_hint",
        "EAGLE's schematic and board find each other by file name in one folder, so nothing inside the files "
        "needed changing. Open it again with fusion_new_electronics_from_eagle."}});
}

/// Only a probe: files can be renamed without Fusion, so it is neither started nor healed for the question.
bool is_open_in_fusion(HandlerContext& context, const std::string& name) {
  // If no answer comes, the list is empty and the design counts as not open.
  const Json answer = addin_probe(context, "document_info", Json::object(), kProbeSeconds);
  return std::ranges::any_of(answer["data"]["openDocuments"].items(),
                             [&](const Json& document) { return is_called(document, name); });
}

/// One warning for each file that lacks what was done in Fusion since: that keeps the old name.
Json newer_in_cloud(HandlerContext& context, const std::vector<RenameStep>& plan) {
  Json files = Json::array(), warnings = Json::array();
  // These are the old paths, so this has to be asked before carry_out moves the files. Without an
  // answer there are no warnings.
  for (const RenameStep& step : plan) files.push_back(path_text(step.from));
  const Json answer = addin_probe(context, "newer_in_cloud", Json::object({{"files", files}}), kProbeSeconds);
  for (const Json& file : answer["data"]["newer"].items())
    warnings.push_back(
        fill(kCloudIsNewer, {file["path"].as_text(), json_text(file["versionNumber"]), file["id"].as_text()}));
  return warnings;
}

}  // namespace

Json project_rename(const Json& args, HandlerContext& context) {
  // Trailing slashes go, because the last part of "amp/" is empty and find_design would get no
  // name from it. A lone "/" is kept.
  std::string project = arg_path(args, "project").value_or("");
  while (project.size() > 1 && project.ends_with('/')) project.pop_back();
  const std::string new_name(trim(text_arg(args, "newName")));
  if (project.empty() || new_name.empty())
    return failure("bad_args", "project (a .sch, .brd or the folder holding them) and newName are required");
  if (new_name.size() > kLongestName || !is_plain_file_name(new_name))
    return failure("bad_args", fill("newName: no path characters, {} at most", {std::to_string(kLongestName)}));
  std::error_code unreachable;
  // With the error code, a path that can't be examined counts as missing instead of throwing.
  if (!fs::exists(project, unreachable))
    return failure("not_supported", project + " is not a file or folder on the Fusion machine",
                   "A Fusion cloud design is renamed in Fusion's data panel (its project, schematic, board and 3D PCB "
                   "together). project_rename renames a design kept as EAGLE files.");

  const LocalDesign design = find_design(project);
  if (is_open_in_fusion(context, design.name))
    return failure("open_in_fusion",
                   fill("Fusion has the design {} open; close it first (fusion_close_document)", {design.name}));
  std::vector<RenameStep> plan = plan_files(design, new_name);
  if (plan.empty())
    return failure("nothing_to_rename",
                   fill("no {}.sch or {}.brd in {}", {design.name, design.name, path_text(design.folder)}));
  // The folder must come last, since the other steps name files by its old path. For "filter",
  // /designs/amp/amp.sch first becomes /designs/amp/filter.sch, then /designs/amp becomes
  // /designs/filter.
  if (is_same_name(path_text(design.folder.filename()), design.name))
    plan.push_back({design.folder, design.folder.parent_path() / new_name});
  // All targets are checked before anything moves, so one name in the way stops the whole rename.
  for (const RenameStep& step : plan)
    if (is_taken(step, design, new_name)) return failure("exists", path_text(step.to) + " already exists");
  const Json warnings = newer_in_cloud(context, plan);
  // A dry run passes the same checks and gets the same warnings; only the renaming is left out.
  Json reply = args["dryRun"].is_true()
                   ? success({{"mutated", false}, {"renamed", plan_rows(plan)}, {"changed", Json::array()}})
                   : carry_out(plan);
  if (!warnings.empty()) reply.set("warnings", warnings);
  return reply;
}
