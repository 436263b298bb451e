#pragma once

#include "core/embedded_file.h"

// The texts of the demos, built into the program.
std::span<const EmbeddedFile> embedded_demo_files();
