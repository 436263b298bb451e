// What Fusion has open and in front, as its add-in tells.
#pragma once

#include <functional>
#include <string>

#include "core/base/json.h"

class HandlerContext;

struct FrontDocument {
  bool is_known = false;  // the add-in answered
  std::string name, id;
  std::string workspace;     // in English; empty when Fusion tells none
  std::string product_type;  // empty as well from an add-in that doesn't tell it
  Json::Array documents;     // all open documents, in the order of their tabs
  Json refusal;              // the add-in's answer when it doesn't tell

  /// Whichever library it shows.
  bool is_in_library_editor() const;
  /// Whether commands typed into the editor now reach that document.
  bool shows(const Json& document_id) const;
  /// The same for the library of that file.
  bool shows_library(const std::string& library_path) const;
};

FrontDocument front_document(HandlerContext& context);

/// Does `look`, such as taking a picture, while that document is in front: anew when somebody else who works in this
/// Fusion has brought another tab forward meanwhile. False when that happened each time. Looks once at an unknown one.
bool look_at(HandlerContext& context, const Json& document_id, const std::function<void()>& look);

/// Puts a picture of Fusion with that document in front on the reply, as `screenshot`; none when there isn't any.
void add_picture(HandlerContext& context, const Json& document_id, Json& reply);
