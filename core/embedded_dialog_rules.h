#pragma once

#include "core/embedded_file.h"

/// dialog_rules.json
std::span<const EmbeddedFile> embedded_dialog_rules();
