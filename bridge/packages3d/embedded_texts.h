#pragma once

#include "core/embedded_file.h"

/// The texts of the answers about 3D packages.
std::span<const EmbeddedFile> embedded_package_texts();
