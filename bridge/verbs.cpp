#include "bridge/verbs.h"

#include <algorithm>

#include "core/base/reply.h"
#include "core/base/text.h"

VerbTable all_verbs() {
  VerbTable all;
  // One a line, so that additions merge.
  // clang-format off
  for (const VerbTable& table : {
           addin_verbs(),
           board_footprint_verbs(),
           board_stackup_verbs(),
           board_summary_verbs(),
           board_verbs(),
           body_verbs(),
           build_board_verbs(),
           capture_verbs(),
           chain_verbs(),
           check_verbs(),
           cloud_verbs(),
           component_verbs(),
           design_rules_verbs(),
           desktop_verbs(),
           document_verbs(),
           export_verbs(),
           footprint_row_verbs(),
           footprint_verbs(),
           glb_verbs(),
           installation_verbs(),
           library_verbs(),
           library_view_verbs(),
           lifecycle_verbs(),
           managed_list_verbs(),
           managed_verbs(),
           manufacturing_verbs(),
           mechanical_verbs(),
           opening_verbs(),
           package_generator_verbs(),
           package_verbs(),
           panel_verbs(),
           part_import_verbs(),
           part_verbs(),
           pcb_report_verbs(),
           preference_verbs(),
           preferences_dialog_verbs(),
           project_verbs(),
           proving_verbs(),
           record_verbs(),
           render_board_layers_verbs(),
           replicate_layout_verbs(),
           run_verbs(),
           schematic_verbs(),
           sheet_file_verbs(),
           show_verbs(),
           showcase_verbs(),
           signin_verbs(),
           simulate_verbs(),
           standard_verbs(),
           state_verbs(),
           symbol_art_verbs(),
           tour_verbs(),
           update_verbs(),
       })
    // clang-format on
    all.insert(all.end(), table.begin(), table.end());
  return all;
}

Json run_other_verb(std::string_view name, const Json& args, HandlerContext& context) {
  static const VerbTable verbs = all_verbs();
  const auto verb = std::ranges::find(verbs, name, &Verb::name);
  return verb == verbs.end() ? unknown_verb(name) : verb->handler(args, context);
}

Json unknown_verb(std::string_view name) {
  return failure("unknown_verb", fill("No verb is called {}.", {name}),
                 "fusion_describe lists every verb with its arguments.");
}
