// Names of a library's symbols, footprints and components, as callers write them.
//
// EDIT with a name that the library hasn't got makes Fusion offer to create an empty
// part of that name, so every name is looked up in the library's file first.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "lbr/listing.h"

class HandlerContext;

/// The name that the library has, or why there is none.
struct ResolvedName {
  std::string name;
  Json refusal;  // the reply that ends the verb

  explicit operator bool() const { return refusal.is_null(); }
};

/// What a library holds. In every function `view` is the ending that EDIT takes: "sym",
/// "pac" (a footprint) or "dev" (a component).
class LibraryNames {
 public:
  /// Of a file; one that can't be read holds nothing.
  explicit LibraryNames(const std::string& path);
  /// Of the library that Fusion shows, from a copy that it writes; nothing when it shows none.
  static std::optional<LibraryNames> in_front(HandlerContext& context);

  /// The name that the library has for what the caller wrote. Letter case, a component's
  /// name for its only symbol or footprint, and small slips are forgiven; another part's
  /// number never is.
  ResolvedName resolve(const std::string& wanted, std::string_view view) const;

 private:
  std::string path_;
  lbr::LbrListing names_;
};

ResolvedName resolve_library_name(const std::string& wanted, std::string_view view, const std::string& library_path);

/// The arguments of `electron_run` that show the part in the editor.
Json edit_command(std::string_view name, std::string_view view);
