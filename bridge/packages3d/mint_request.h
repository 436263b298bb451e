// What a caller wants minted, read and checked before Fusion is touched.
#pragma once

#include <string>
#include <string_view>

#include "core/base/json.h"

struct MintRequest {
  std::string library, model;  // paths
  std::string document_name;   // under which the design is saved
  std::string task;            // its folder
  std::string project_name;    // empty for the active project
  std::string capture_label;   // empty for no screenshots
  bool orient = true;
  Json placement;  // {"translation", "rotation"} in mm and degrees; null leaves the position to `orient`

  /// Throws Refusal for missing paths and for a placement that can't be followed.
  explicit MintRequest(const Json& args);

  std::string file_name() const { return document_name + ".f3d"; }
};

/// The three numbers under `key` of a placement; zeros when it is missing or null. Throws Refusal for anything else.
Json placement_vec3(const Json& placement, std::string_view key);
