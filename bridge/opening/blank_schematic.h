#pragma once

#include "core/embedded_file.h"

/// blank_schematic.xml: one empty sheet, no parts.
std::span<const EmbeddedFile> blank_schematic();
