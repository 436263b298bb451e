#pragma once

#include "core/embedded_file.h"

/// dialog_rules.json, and driving_badge.png as base64.
std::span<const EmbeddedFile> embedded_data();
