// What Fusion has open and in front, as its add-in tells.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

struct FrontDocument {
  bool is_known = false;  // the add-in answered
  std::string name;
  std::string workspace;     // in English; empty when Fusion tells none
  std::string product_type;  // empty as well from an add-in that doesn't tell it
  Json::Array documents;     // all open documents, in the order of their tabs
  Json addin_error;          // why the add-in doesn't tell

  /// Some library's, whichever it is.
  bool is_in_library_editor() const;
  /// Whether commands typed into the editor now reach that library.
  bool is_library(std::string_view library_name) const;
};

FrontDocument front_document(HandlerContext& context);

/// False only for what is known to be something else, such as a schematic.
bool may_be_library(std::string_view product_type);

/// The open documents that a library's name may mean, a schematic of that name included.
std::vector<Json> documents_named_after(const Json::Array& documents, std::string_view library_name);
