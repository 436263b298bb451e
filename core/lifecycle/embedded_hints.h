#pragma once

#include "core/embedded_file.h"

/// readiness_hints.json
std::span<const EmbeddedFile> embedded_hints();
