/*
 * Holds the service's stats against what a published molecule needs, gathers a sentence for each
 * shortfall into one hint, and hands out the stats behind the verdict as `gates`, whether they are
 * met or not.
 */
#include "bridge/exports/glb/publish_gates.h"

#include "core/base/text.h"

PublishGates publish_gates(const Json& stats, bool board_sent) {
  std::vector<std::string> problems;
  // A stat that is missing fails like a false one, since only a literal true passes.
  if (!stats["molecule_anchored"].is_true())
    problems.push_back("molecule_anchored is not true: the MP1-MP4 markers were not found in the STEP");
  // Without a board `footprint_applied` isn't looked at, so that one cause doesn't show up as two
  // problems.
  if (!board_sent)
    problems.push_back(
        "no board file was sent, so there is no footprint/symbol JSON; this GLB is not publishable as a molecule");
  else if (!stats["footprint_applied"].is_true())
    problems.push_back("footprint_applied is not true: the service could not use the .brd (read warnings)");
  if (!stats["warnings"].items().empty()) problems.push_back("the service returned warnings; each one is actionable");

  return {Json::object({{"pinSize", stats["pin_size"]},
                        {"pinSizeSource", stats["pin_size_source"]},
                        {"footprintApplied", stats["footprint_applied"]},
                        {"footprintPins", stats["footprint_pins"]},
                        {"footprintRebase", stats["footprint_rebase"]},
                        {"contactZ", stats["contact_z"]},
                        {"warnings", stats["warnings"]}}),
          problems.empty() ? "" : fill("Publish gates NOT met: {}.", {join(problems, "; ")})};
}
