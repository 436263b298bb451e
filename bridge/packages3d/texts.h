// Long texts of the answers about 3D packages, kept in texts.json.
#pragma once

#include <string>
#include <string_view>

/// package_text("make", "saved_hint")
const std::string& package_text(std::string_view verb, std::string_view key);
