#pragma once

#include <string>

#include "core/base/reply.h"

/// The answer in place of a start: a run that is in no registry could be neither followed nor cancelled.
inline Json run_not_recorded(const std::string& problem) {
  return failure("write_failed", "Nothing was started, because the run could not be recorded: " + problem,
                 "Runs are recorded in the temporary folder. Make room on its disk, then call again.",
                 {{"started", false}});
}
