// Documents that are open in the simulated Fusion.
#pragma once

#include <string>
#include <vector>

#include "tests/support/simulator.h"

class TemporaryProgram;

/// Opens a library of that name that was changed and never saved.
void open_changed_document(const Simulator& fusion, const std::string& name);

/// Opens one as the program opens a scratch document of its own. Its row in the add-in's list of documents.
Json open_scratch_document(const Simulator& fusion, const TemporaryProgram& program, const std::string& name);

/// Such a row for a scratch document that nobody has worked in, with the members of `changes` in place of its own.
Json scratch_row(const std::string& name, const char* changes = "{}");

std::vector<std::string> open_documents(const Simulator& fusion);
