#include "bridge/verbs.h"

VerbTable all_verbs() {
  VerbTable all;
  for (const VerbTable& table : {
           addin_verbs(),
           board_verbs(),
           body_verbs(),
           capture_verbs(),
           check_verbs(),
           component_verbs(),
           desktop_verbs(),
           document_verbs(),
           footprint_verbs(),
           installation_verbs(),
           library_verbs(),
           library_view_verbs(),
           lifecycle_verbs(),
           managed_list_verbs(),
           managed_verbs(),
           package_generator_verbs(),
           part_verbs(),
           preference_verbs(),
           project_verbs(),
           preferences_dialog_verbs(),
           record_verbs(),
           run_verbs(),
           schematic_verbs(),
           standard_verbs(),
           symbol_art_verbs(),
           test_board_verbs(),
           update_verbs(),
       })
    all.insert(all.end(), table.begin(), table.end());
  return all;
}
