/*
 * Builds the JSON record that goes beside an exported GLB and lists the source files with size and
 * SHA-256. `read_fab_zip` comes first: it digests the zip's entries and keeps the parsed Gerber
 * job file, from which `export_record` later takes the tool version and the stackup. Without a fab
 * zip those two are null and the record gives the reason instead. `write_export_record` writes the
 * result and turns a failed write into a note.
 */
#include "bridge/exports/glb/export_record.h"

#include <filesystem>

#include "bridge/common/design_files.h"
#include "core/base/hashes.h"
#include "core/base/text.h"
#include "core/base/zip.h"
#include "core/context.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "version.h"

namespace {

// 512 MiB, the limit handed to the archive for one unpacked entry, not for the whole zip.
constexpr std::size_t kLargestFabFile = std::size_t{512} << 20;

struct FabFileKind {
  std::string_view extension, role, format = "gerber_rs274x";
};

// Extensions stand without the dot and are compared without regard to case, so one spelling is
// enough. The first match wins.
constexpr FabFileKind kFabFileKinds[] = {
    {"GTL", "copper_top"},
    {"GBL", "copper_bottom"},
    {"G1", "copper_inner_1"},
    {"G2", "copper_inner_2"},
    {"GTS", "mask_top"},
    {"GBS", "mask_bottom"},
    {"GTO", "silk_top"},
    {"GBO", "silk_bottom"},
    {"GTP", "paste_top"},
    {"GBP", "paste_bottom"},
    {"GKO", "outline"},
    {"XLN", "drill_mixed", "excellon"},
    {"DRL", "drill_mixed", "excellon"},
    {"GBRJOB", "gerber_job", "gerber_job_json"},
};

FabFileKind kind_of(const std::string& name) {
  // With no dot `rfind` gives npos, and npos + 1 wraps to 0, so the whole name is compared:
  // "README" ends up as "other". "board.gtl" gives "gtl" and so "copper_top".
  const std::string extension = name.substr(name.rfind('.') + 1);
  for (const FabFileKind& kind : kFabFileKinds)
    if (ascii_iequals(kind.extension, extension)) return kind;
  return {"", "other", "unknown"};
}

Json digest(std::string_view bytes) { return Json::object({{"bytes", bytes.size()}, {"sha256", sha256_hex(bytes)}}); }

// Reads the files anew from disk, so the digests describe what lies there when the record is made.
// A source without a path is skipped just like one that can't be read.
Json file_entries(const GlbSources& sources) {
  Json entries = Json::array();
  const auto add = [&](const std::optional<std::string>& path, std::string_view role, const Json& more = {}) {
    const FileText file = path ? read_file(*path) : FileText();
    if (!file) return;
    // Only the name after the last "/" goes into the record, so it doesn't tell the folders of
    // this computer.
    Json entry = Json::object({{"path", path->substr(path->rfind('/') + 1)}, {"role", role}});
    entries.push_back(entry.merge(digest(file.text)).merge(more));
  };
  add(sources.step, "step");
  add(sources.board, "board_eagle_brd");
  add(sources.silk_top, "silk_png_top");
  add(sources.silk_bottom, "silk_png_bottom");
  if (sources.fab_zip) add(sources.fab_zip->path, "fab_zip", Json::object({{"entries", sources.fab_zip->entries}}));
  return entries;
}

// Null when the job file names no software, or when there was no readable job file. The trim drops
// the joining space if the name or the version is empty.
Json tool_version(const Json& job) {
  const Json& software = job["Header"]["GenerationSoftware"];
  if (!software.is_object()) return {};
  return trim(software["Application"].as_text() + " " + software["Version"].as_text());
}

Json stackup(const Json& job) {
  const Json& overall = job["Overall"];
  // Null means unknown here; the "source" text below tells the reader why these fields stay empty.
  const Json unknown = Json::object({{"top", nullptr}, {"bottom", nullptr}});
  return Json::object({{"thicknessMm", overall["BoardThickness"]},
                       {"copperLayers", overall["LayerNumber"]},
                       {"sizeMm", overall["Size"]},
                       {"maskColour", unknown},
                       {"silkColour", unknown},
                       {"finish", nullptr},
                       {"source", "gerber_job.gbrjob (Fusion does not export mask, silk colour or finish)"}});
}

Json gerbers(const GlbSources& sources) {
  if (!sources.fab_zip) return Json::object({{"included", false}, {"reason", sources.gerbers_note}});
  return Json::object(
      {{"included", true}, {"format", "RS-274X (no X2 attributes)"}, {"camJob", "bundled jlcpcb-2layers/4layers.cam"}});
}

}  // namespace

// `path` is just noted in the result; the content comes from `bytes`, which the caller must have
// read from that file for the digests to fit it.
FabZip read_fab_zip(const std::string& path, std::string_view bytes) {
  if (bytes.empty()) throw ZipError("the file is empty");
  const ZipArchive archive(bytes);
  FabZip zip{path, Json::array(), {}};
  for (const std::string& name : archive.names()) {
    // Entries that end in a slash are folders and have no content to digest.
    if (name.ends_with('/') || name.ends_with('\\')) continue;
    // Digests are taken of the unpacked content, so they stay the same if the files are packed
    // again with another compression.
    const std::string content = archive.read(name, kLargestFabFile);
    const FabFileKind kind = kind_of(name);
    // A job file that is no valid JSON leaves `job` null: the record loses its stackup details,
    // but the zip still counts as readable. If there are several job files, the last one counts.
    if (kind.role == "gerber_job") zip.job = parse_json(without_byte_order_mark(content)).value_or(Json());
    zip.entries.push_back(
        Json::object({{"path", name}, {"role", kind.role}, {"format", kind.format}}).merge(digest(content)));
  }
  return zip;
}

Json export_record(const GlbPath& glb, const GlbSources& sources) {
  const std::optional<FabZip>& zip = sources.fab_zip;
  const Json drill =
      Json::object({{"plating", "mixed"},
                    {"note", "Fusion's CAM processor writes one Excellon file for plated and unplated holes."}});
  return Json::object({{"schema", "zurn.export/1"},
                       {"tool", "Autodesk Fusion"},
                       {"toolVersion", zip ? tool_version(zip->job) : Json()},
                       {"exporter", "zurn/velquin fusion_export_optimized_glb"},
                       {"exporterVersion", kVersion},
                       {"exportedAt", utc_time_text(now_secs(), "%Y-%m-%dT%H:%M:%SZ")},
                       {"design", glb.design_name()},
                       {"drill", drill},
                       {"gerbers", gerbers(sources)},
                       {"stackup", zip ? stackup(zip->job) : Json()},
                       {"files", file_entries(sources)}});
}

Json write_export_record(HandlerContext& context, const GlbPath& glb, const GlbSources& sources) {
  // The name is fixed, so two GLBs in the same folder share one "export.json", and the later
  // export writes over the record of the earlier one.
  const std::string path = path_text(std::filesystem::path(glb.text()).replace_filename("export.json"));
  const Json written = write_keeping_changes(context, path, json_pretty_text(export_record(glb, sources)));
  // A failure comes back as a note with a null path, so the caller can still report the GLB
  // itself.
  if (!written["success"].is_true())
    return Json::object(
        {{"exportRecordPath", nullptr}, {"exportRecordNote", "write export.json: " + written["error"].as_text()}});
  Json told = Json::object({{"exportRecordPath", path}, {"exportRecordNote", nullptr}});
  add_copies(written, told);
  return told;
}
