// The electronics editor that a show wants on screen, and the parts that it shows.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// Starts Fusion's `switch_command` unless the active workspace or product names `wanted`, such as "Board".
/// {want, workspace, productType, switched, ok}; after a switch also workspaceAfter and productTypeAfter.
Json ensure_editor(HandlerContext& context, std::string_view wanted, std::string_view switch_command);

struct TourPart {
  std::string name;
  std::string value;
  double x_mm = 0, y_mm = 0;
};

/// The placed parts of the open design: `entity` is "Instance" or "Element". Empty when they can't be read.
std::vector<TourPart> list_design_parts(HandlerContext& context, std::string_view entity);
