#include "bridge/verbs.h"

VerbTable all_verbs() {
  VerbTable all;
  for (const VerbTable& table : {
           addin_verbs(),
           aliased_verbs(),
           component_verbs(),
           desktop_verbs(),
           footprint_verbs(),
           library_verbs(),
           record_verbs(),
           symbol_art_verbs(),
       })
    all.insert(all.end(), table.begin(), table.end());
  return all;
}
