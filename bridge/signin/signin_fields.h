// The browser's windows and their fields, as UI Automation sees them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// Whether a window of the agent's list is a web browser's.
bool is_browser_window(const Json& window);

struct PageForm {
  std::vector<Json> fields;  // without the browser's own address bar
  /// Whether the address bar tells that the page is Autodesk's or an identity provider's.
  bool is_signin = false;
  /// Whose page it is instead, which gets neither the user's address nor a code, whatever its title says. Empty when
  /// the agent doesn't tell: then only fields get them whose names ask for them.
  std::string stranger;
};
PageForm read_form(const HandlerContext& context, std::int64_t hwnd);
/// Name and automation id in lower case, to look for a word in.
std::string uia_element_key(const Json& element);
/// What answers and steps call the field.
std::string field_label(const Json& field);
/// In the background; the agent's answer.
Json fill_field(const HandlerContext& context, std::int64_t hwnd, const Json& field, std::string_view text,
                double seconds);
