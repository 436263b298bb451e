#include "bridge/verbs.h"

VerbTable all_verbs() {
  VerbTable all;
  for (const VerbTable& table : {
           addin_verbs(),
           aliased_verbs(),
           record_verbs(),
       })
    all.insert(all.end(), table.begin(), table.end());
  return all;
}
