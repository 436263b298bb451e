// Files for a fab that Fusion writes itself.
#pragma once

#include <string>

#include "core/base/json.h"

class HandlerContext;

/// What became of a zip with Gerber and drill files.
struct GerberZip {
  Json path;          // null when there is none
  Json files;         // how many are in it
  std::string error;  // why, when there is none
  Json hint;          // what to do about that
  Json answer;        // Fusion's, with `keptCopies`
};

/// Both write into args.outputDir. `board` is what the board module answered for it.
GerberZip write_gerbers(HandlerContext& context, const Json& args, const Json& board);
/// ODB++; answers its `path`.
Json write_odb(HandlerContext& context, const Json& args, const Json& board = {});
