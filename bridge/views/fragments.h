// Fusion's editor opens whole libraries only. A bare <symbol> or <package>, such as
// one that an agent has just made, gets a small library around it.
#pragma once

#include <optional>
#include <string>

#include "core/base/json.h"

class HandlerContext;

/// XML of one symbol, of one footprint, or of both for a component.
struct LibraryFragment {
  std::optional<std::string> symbol;
  std::optional<std::string> package;
};

struct WrappedFragment {
  std::string path = {};     // with "/" between folders
  std::string problem = {};  // set when there is no library

  explicit operator bool() const { return problem.empty(); }
};

/// Writes a library with a component called `name` around the fragment. The same
/// name always gives the same file.
WrappedFragment wrap_lbr_fragment(HandlerContext& context, const std::string& name, const LibraryFragment& fragment);

struct OpenedLibrary {
  Json refusal = {};         // the reply that ends the verb
  std::string wrapped = {};  // the library made around a fragment; empty without one
};

/// Opens the library that args.libraryPath names, or one made around the fragment, and
/// remembers it as the last one. Without either nothing is opened.
OpenedLibrary open_library_or_fragment(HandlerContext& context, const Json& args, const LibraryFragment& fragment,
                                       const std::string& name);
