#pragma once

#include "core/embedded_file.h"

/// The Python of fusion/ that the program sends into Fusion.
std::span<const EmbeddedFile> embedded_scripts();
