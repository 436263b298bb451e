// Every area's table of verbs, by its file.
#pragma once

#include "bridge/verb_table.h"

VerbTable addin_verbs();       // addin_verbs.cpp: verbs that are add-in commands
VerbTable aliased_verbs();     // standard_names.cpp: fusion_not_supported
VerbTable component_verbs();   // component_verbs.cpp: the components of a .lbr file
VerbTable desktop_verbs();     // desktop.cpp: Fusion's windows and dialogs, and the person there
VerbTable footprint_verbs();   // footprint_verbs.cpp: the footprints of a .lbr file
VerbTable library_verbs();     // library_verbs.cpp: searching, checking and tidying .lbr files
VerbTable record_verbs();      // records.cpp: the ledger, durations, the catalogue
VerbTable symbol_art_verbs();  // symbol_art_verbs.cpp: what symbols of a .lbr file draw

/// All tables together.
VerbTable all_verbs();
