#pragma once

#include "core/mech/journal.h"

/// What became of the operation that `args` names by `sessionId` and `operationId`, from the journal alone. Writes
/// nothing, and never takes missing history for proof that something didn't run.
Json handle_mech_operation_status(OperationJournal& journal, const CurrentSession& session, const Json& args);
