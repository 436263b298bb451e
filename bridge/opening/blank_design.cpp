// A new design in Fusion: an empty EAGLE schematic is written to the disk and opened.

#include <algorithm>
#include <filesystem>

#include "bridge/common/documents_of_files.h"
#include "bridge/opening/schematic_of_design.h"
#include "core/base/arguments.h"
#include "core/base/hashes.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/paths_without_blanks.h"
#include "core/context.h"
#include "core/desktop/open_documents.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "embedded/opening_files.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* kNewDesignHint =
    "A new electronics design named {} is open with its (empty) schematic editor active. NEXT: put circuitry on it. "
    "Interactive editor commands (ADD, MOVE) are blocked because they wait for a mouse: fusion_sch_place_part "
    "{expectDocument, library, symbol} places parts, and fusion_sch_connect joins their pins. Or author the schematic "
    "as an EAGLE .sch offline (zurn-schematic / zurn-lbr generate real parts and nets) and re-open it with "
    "fusion_schematic {action:\"open\", schPath}, or import it with fusion_new_electronics_from_eagle {schPath, "
    "brdPath} when a placed board should come with it. fusion_export_eagle_source saves what is open; "
    "fusion_save_to_cloud puts it in the hub.";

std::string usual_name() { return "zurn-schematic-" + std::to_string(unix_now() % 100000); }

std::string file_name(const Json& args) {
  std::string name = arg_path(args, "name").value_or("");
  std::erase_if(name, [](char c) {
    return !((c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_' || c == '-');
  });
  return name.empty() ? usual_name() : name;
}

/// Whether what was opened from the file isn't blank any more, or another open document has its name.
bool is_open_with_content(const Json::Array& open, const fs::path& file) {
  return std::ranges::any_of(open, [&](const Json& document) {
    const bool is_files = document["openedFrom"].is_text() && !is_of_another_file(document, path_text(file));
    return is_files ? !document["asOpened"].is_true() : is_called(document, path_text(file.stem()));
  });
}

/// Callers author their circuit in the file that they are told, or in Fusion: what is no longer blank stays, and the
/// new design gets a name of its own.
fs::path path_for(HandlerContext& context, const fs::path& folder, const std::string& name, std::string_view blank) {
  const Json open = context.addin("document_info", Json::object({{"compare", true}}))["data"]["openDocuments"];
  for (int number = 1;; ++number) {
    const fs::path file = folder / (number == 1 ? name + ".sch" : fill("{}-{}.sch", {name, std::to_string(number)}));
    std::error_code error;
    if (fs::exists(file, error) && read_file(file).text != blank) continue;
    if (!is_open_with_content(open.items(), file)) return file;
  }
}

}  // namespace

Json create_blank_design(const Json& args, HandlerContext& context) {
  const StagedPath stage = stage_dir(context.settings_dir());
  if (!stage) return failure("stage_failed", stage.problem);
  const std::string_view blank = embedded_file(embedded_opening_files(), "blank_schematic.xml");
  fs::path folder = fs::path(stage.path) / "new";
  if (const std::string& agent = context.caller().thread; !agent.empty()) folder /= sha256_hex(agent).substr(0, 8);
  const std::string own_name = file_name(args);
  const fs::path file = path_for(context, folder, own_name, blank);
  const std::string path = path_text(file), stem = file.stem().string();
  if (const std::string problem = write_file(file, blank); !problem.empty())
    return failure("write_failed", fill("cannot write {}: {}", {path, problem}));

  const std::string name = stem == own_name ? arg_path(args, "name").value_or(stem) : stem;
  Json reply = context.addin("open_schematic", Json::object({{"filePath", path}, {"calledAs", name}}));
  reply.set("via", "blank EAGLE .sch written on the box, then open_schematic (Document.newDesignFromLocal, no dialog)");
  reply.set("schPath", path);
  reply.set("documentName", name);
  reply.set("documentId", reply["data"]["documentId"]);
  if (reply["success"].is_true()) reply.set("_hint", fill(kNewDesignHint, {name}));
  return reply;
}
