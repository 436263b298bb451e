// Process ids. Programs are started in os-win/programs.h, and others' looked at in os-win/process_system.h.
#pragma once

#include <cstdint>

/// This program's own.
std::uint32_t process_id();
/// Ids are used again, soon on Windows: true may be about a later process.
bool process_is_running(std::uint32_t pid);
