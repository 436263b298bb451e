// The files that the program and the add-in share in the journal's folder (protocol "exe-journal-1").
//
//   session.json              the add-in's session
//   dispatch/ID.claim         by the add-in before it runs a dispatch, or by the program to make sure it never does
//   dispatch/ID.result.json   by the add-in afterwards
//
// Only one of the two can create a claim. So an operation either runs once, or is known never to have run.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

struct AddinSession {
  std::string id;
  Json transactions;  // what the add-in says that it can do
};

/// Nothing unless the file is one of this protocol and names a Fusion that runs.
std::optional<AddinSession> mech_session_read(const std::filesystem::path& folder,
                                              const std::vector<std::uint32_t>& fusion_pids);

/// The id in the file as it is now, whether or not its Fusion runs; empty without one.
std::string mech_last_session_id(const std::filesystem::path& folder);

struct ClaimState {
  enum class Kind {
    fenced,      // by the program, just now
    expired,     // by the program, earlier
    claimed,     // by the add-in; a claim that makes no sense counts as that too
    unavailable  // the file system lets nobody decide
  };

  Kind kind;
  Json observed_document = {};  // when claimed
  std::string problem = {};     // when unavailable
};

std::filesystem::path mech_dispatch_dir(const std::filesystem::path& folder);
std::filesystem::path mech_claim_path(const std::filesystem::path& folder, std::string_view dispatch_id);
std::filesystem::path mech_result_path(const std::filesystem::path& folder, std::string_view dispatch_id);

/// The ids of the dispatches that have a claim.
std::vector<std::string> mech_claimed_dispatches(const std::filesystem::path& folder);
/// Nothing when the file is missing or can't be read.
std::optional<ClaimState> mech_claim_read(const std::filesystem::path& folder, std::string_view dispatch_id);
std::optional<Json> mech_result_read(const std::filesystem::path& folder, std::string_view dispatch_id);
/// Fences the dispatch, unless somebody has claimed it.
ClaimState mech_claim_expire(const std::filesystem::path& folder, std::string_view dispatch_id);
void mech_dispatch_cleanup(const std::filesystem::path& folder, std::string_view dispatch_id);

/// `reply` with those members of the add-in's answer that it lacks, but for the protocol's own.
Json mech_merge_record(Json reply, const Json& addin_answer);
