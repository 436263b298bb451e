// Every area's table of verbs, by its file.
#pragma once

#include "bridge/verb_table.h"

VerbTable addin_verbs();    // addin_verbs.cpp: verbs that are add-in commands
VerbTable aliased_verbs();  // standard_names.cpp: fusion_not_supported
VerbTable record_verbs();   // records.cpp: the ledger, durations, the catalogue

/// All tables together.
VerbTable all_verbs();
