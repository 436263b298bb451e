// A write's way to the add-in and back, and what becomes of one that was left half-way.
//
// Two kinds of files (dispatch_files.h) outlive the request on purpose. The add-in's claim and its result stay until
// the journal holds the outcome: without them the operation would pass for one that never ran. A fence is the program's
// own claim, by which the add-in never runs the dispatch. It stays for a day, unless the add-in has itself turned the
// dispatch down: the command may still lie in a Fusion that stands still.
#pragma once

#include <filesystem>

#include "core/context.h"
#include "core/mech/journal.h"

/// The one journal of that folder in this process; it lives as long as the process.
OperationJournal& mech_journal_open(const std::filesystem::path& folder);

/// Admits `request`, sends it to the add-in at most once, and records what came of it. `extras` travel with it
/// without being part of it.
Json mech_dispatch_write(const std::filesystem::path& folder, const CurrentSession& session, const Json& request,
                         const Json& extras, const AddinCall& addin);

/// Finishes a dispatch that the add-in has begun.
Json mech_reconcile(const std::filesystem::path& folder, const CurrentSession& session,
                    const DispatchDescriptor& descriptor, const Json& request, const Json& observed_document,
                    const Json& addin_answer);

/// Settles an open dispatch that no request waits for any more, as far as its files tell: records its result, or
/// fences it. Does nothing for any other record.
void mech_dispatch_phase(const std::filesystem::path& folder, const CurrentSession& session,
                         const OperationRecord& record);

/// Settles every dispatch that has files, and deletes those that nobody needs any more.
void mech_sweep_dispatches(const std::filesystem::path& folder, const CurrentSession& session);
