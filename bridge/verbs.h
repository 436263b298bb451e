// Every area's table of verbs. A table is in the file of its name, with or without _verbs: footprint_verbs() in
// footprint_verbs.cpp, board_stackup_verbs() in board_stackup.cpp.
#pragma once

#include "bridge/verb_table.h"

VerbTable addin_verbs();
VerbTable board_footprint_verbs();
VerbTable board_stackup_verbs();
VerbTable board_summary_verbs();
VerbTable board_verbs();
VerbTable body_verbs();
VerbTable build_board_verbs();
VerbTable capture_verbs();
VerbTable chain_verbs();
VerbTable check_verbs();
VerbTable cloud_verbs();
VerbTable component_verbs();
VerbTable design_rules_verbs();
VerbTable desktop_verbs();
VerbTable document_verbs();
VerbTable export_verbs();
VerbTable footprint_row_verbs();
VerbTable footprint_verbs();
VerbTable glb_verbs();
VerbTable installation_verbs();
VerbTable library_verbs();
VerbTable library_view_verbs();
VerbTable lifecycle_verbs();
VerbTable managed_list_verbs();
VerbTable managed_verbs();
VerbTable manufacturing_verbs();
VerbTable mechanical_verbs();
VerbTable opening_verbs();
VerbTable package_generator_verbs();
VerbTable package_verbs();
VerbTable panel_verbs();
VerbTable part_import_verbs();
VerbTable part_verbs();
VerbTable pcb_report_verbs();
VerbTable preference_verbs();
VerbTable preferences_dialog_verbs();
VerbTable project_verbs();
VerbTable proving_verbs();
VerbTable record_verbs();
VerbTable render_board_layers_verbs();
VerbTable replicate_layout_verbs();
VerbTable run_verbs();
VerbTable schematic_verbs();
VerbTable sheet_file_verbs();
VerbTable show_verbs();
VerbTable showcase_verbs();
VerbTable signin_verbs();
VerbTable simulate_verbs();
VerbTable standard_verbs();
VerbTable state_verbs();
VerbTable symbol_art_verbs();
VerbTable tour_verbs();
VerbTable update_verbs();

/// All tables together.
VerbTable all_verbs();

/// For a verb that ends in the work of another: runs that one's handler in the same request.
Json run_other_verb(std::string_view name, const Json& args, HandlerContext& context);
Json unknown_verb(std::string_view name);
