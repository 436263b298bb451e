// The files that a netlist includes. ngspice would run the commands in them, and vendors' models are
// what people download: so they are read here, and ngspice gets one deck that names no other file.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

/// The netlist with the files of its .include and .lib lines in their places. Throws Refusal.
std::string with_included_files(std::string_view netlist, const std::filesystem::path& folder);

/// Whether ngspice, started in this folder, would find a start-up file there that does more than choose a dialect.
bool has_startup_commands(const std::filesystem::path& folder);
