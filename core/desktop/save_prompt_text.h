// Which document Fusion's question about unsaved changes is about: it tells no more than a name, if that.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

/// The names that stand for scratch with changes and for nobody's work, as `document_title_key` gives them.
std::vector<std::string> discardable_names(const Json::Array& documents);

/// The one of `discardable` that a save prompt is about. A prompt whose text names no
/// document is about the active one, which the main window's title names.
std::optional<std::string> discardable_in_prompt(const std::vector<std::string>& discardable, std::string_view prompt,
                                                 std::string_view main_window_title = {});
