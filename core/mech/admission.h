// The rule of exactly once: an operation goes to the add-in only after its record and its dispatch are committed, and
// a request that the journal knows is answered from the journal (core/mech/replay.h). Nothing here throws; a failure is
// an answer.
#pragma once

#include <optional>
#include <string_view>

#include "core/mech/journal.h"

struct AdmitOutcome {
  std::optional<DispatchDescriptor> dispatch;  // the caller is to hand the operation to the add-in, once
  Json reply;                                  // without a dispatch: the answer
};

AdmitOutcome mech_admit(OperationJournal& journal, const CurrentSession& session, const Json& request,
                        std::string_view dispatch_id);

/// Records the add-in's result of an operation that is executing.
Json mech_record_terminal(OperationJournal& journal, const CurrentSession& session,
                          const DispatchDescriptor& descriptor, const Json& result);

/// Records that the dispatch never ran, and never will; `result` is the failure that says why.
Json mech_stale_dispatch_guard(OperationJournal& journal, const CurrentSession& session,
                               const DispatchDescriptor& descriptor, const Json& result);
