#pragma once

#include "core/embedded_file.h"

/// The files of catalog/.
std::span<const EmbeddedFile> catalog_files();
