#pragma once

#include "core/mech/journal.h"

/// The answer for a request whose operation the journal has already: its result, or why there is none yet. Nothing is
/// done again.
Json mech_replay_admitted(OperationJournal& journal, const CurrentSession& session, const OperationRecord& record);
