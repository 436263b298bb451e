// Documents that are open in the simulated Fusion.
#pragma once

#include <string>
#include <vector>

#include "tests/support/simulator.h"

/// Opens a library of that name that was changed and never saved.
void open_changed_document(const Simulator& fusion, const std::string& name);

std::vector<std::string> open_documents(const Simulator& fusion);
