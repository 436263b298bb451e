// What Fusion writes of a board design for its optimised GLB model. The files lie beside
// the GLB and are named after it.
#pragma once

#include <optional>
#include <string>

#include "core/base/json.h"

class HandlerContext;

/// A GLB's whole path with "/" between folders.
class GlbPath {
 public:
  /// args.outputPath or output_path, with ".glb" at its end; nothing without either.
  static std::optional<GlbPath> from(const Json& args);

  const std::string& text() const { return path_; }
  /// The path with `ending` in the place of ".glb".
  std::string sibling(std::string_view ending) const;
  std::string design_name() const;

 private:
  explicit GlbPath(std::string path) : path_(std::move(path)) {}
  std::string path_;
};

/// A zip of Gerber and drill files that could be read to its end.
struct FabZip {
  std::string path;
  Json entries;  // {"path", "role", "format", "bytes", "sha256"} for each file in it
  Json job;      // its Gerber job file; null without one
};

/// Only the STEP model is a must. For what is missing a note says why, unless the caller did without it.
struct GlbSources {
  Json design = Json::object();  // its documentName, documentId and warnings: it may be whatever was in front
  std::string step;
  std::optional<std::string> silk_top, silk_bottom, silk_note;
  std::optional<std::string> board, board_note;
  std::optional<FabZip> fab_zip;
  std::optional<std::string> gerbers_note;
  Json copies;  // `keptCopies`: of what somebody had changed in the files of an earlier export
};

/// Of the design in front, which ends up in its 3D view. args.silkscreen, board and gerbers
/// leave a file out when they are false. Throws Refusal when there is no STEP model.
GlbSources export_glb_sources(HandlerContext& context, const GlbPath& glb, const Json& args);
