#pragma once

#include "core/embedded_file.h"

/// hints.json
std::span<const EmbeddedFile> embedded_cloud_hints();
