// Fusion's own option files.
#pragma once

#include <optional>
#include <string>

class OsHost;

/// "yup" or "zup", from the user's options; nothing when they don't tell.
std::optional<std::string> modeling_orientation(OsHost& host, const std::string& user_id);
