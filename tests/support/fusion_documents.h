// Documents that are open in the simulated Fusion.
#pragma once

#include <string>
#include <vector>

#include "tests/support/simulator.h"

class TemporaryProgram;

/// Opens a library of that name that was changed and never saved.
void open_changed_document(const Simulator& fusion, const std::string& name);

/// The same as the program's own scratch; its row in the add-in's list.
Json open_scratch_document(const Simulator& fusion, const TemporaryProgram& program, const std::string& name);

/// What the add-in's list says of scratch in which nobody has worked, but for the members of `changes`.
Json scratch_row(const std::string& name, const char* changes = "{}");

std::vector<std::string> open_documents(const Simulator& fusion);
