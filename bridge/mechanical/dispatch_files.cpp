/*
 * Reads and writes the small files through which the program and the add-in settle who has a
 * dispatch. The deciding act is the creation of the claim file: mech_claim_expire tries to create
 * it, and if it exists already, mech_claim_read tells from its text whose it is. Results are only
 * read here, and mech_dispatch_cleanup removes both files once the caller has no more use for
 * them. No lock is held in these functions, so callers have to keep a second thread from reading a
 * fence that is still being written.
 */
#include "bridge/mechanical/dispatch_files.h"

#include <algorithm>

#include "core/base/members.h"
#include "core/base/text.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/new_files.h"
#include "core/system/paths.h"

namespace fs = std::filesystem;

namespace {

using enum ClaimState::Kind;

constexpr std::string_view kSessionFile = "session.json";
constexpr std::string_view kClaimSuffix = ".claim";
constexpr std::string_view kProtocolMembers[] = {"success", "dispatchId", "nativeExecutionStarted", "observedDocument",
                                                 "result"};

}  // namespace

std::optional<AddinSession> mech_session_read(const fs::path& folder, const std::vector<std::uint32_t>& fusion_pids) {
  const Json session = read_json_file(folder / kSessionFile);
  // A session file left behind by a Fusion that has ended still names its old pid, so it counts
  // only if that pid is among the running ones. An empty list therefore gives no session.
  const bool runs = std::ranges::any_of(fusion_pids, [&](std::uint32_t pid) { return session["pid"] == Json(pid); });
  if (session["protocol"] != Json("exe-journal-1") || !runs || !session["sessionId"].is_text()) return std::nullopt;
  return AddinSession{session["sessionId"].as_text(), session["transactions"]};
}

std::string mech_last_session_id(const fs::path& folder) {
  return text_member(read_json_file(folder / kSessionFile), "sessionId");
}

fs::path mech_dispatch_dir(const fs::path& folder) { return folder / "dispatch"; }

fs::path mech_claim_path(const fs::path& folder, std::string_view dispatch_id) {
  return mech_dispatch_dir(folder) / fill("{}{}", {dispatch_id, kClaimSuffix});
}

fs::path mech_result_path(const fs::path& folder, std::string_view dispatch_id) {
  return mech_dispatch_dir(folder) / fill("{}.result.json", {dispatch_id});
}

std::vector<std::string> mech_claimed_dispatches(const fs::path& folder) {
  std::vector<std::string> ids;
  std::error_code error;
  // A missing directory gives an empty list, and an error on the way ends the loop with the ids
  // found so far.
  for (fs::directory_iterator entry(mech_dispatch_dir(folder), error), end; !error && entry != end;
       entry.increment(error)) {
    const std::string name = entry->path().filename().string();
    // "ab12.claim" gives "ab12"; result files don't end in the suffix and are passed over.
    if (name.ends_with(kClaimSuffix)) ids.push_back(name.substr(0, name.size() - kClaimSuffix.size()));
  }
  return ids;
}

std::optional<ClaimState> mech_claim_read(const fs::path& folder, std::string_view dispatch_id) {
  const FileText file = read_file(mech_claim_path(folder, dispatch_id));
  if (!file) return std::nullopt;
  const Json claim = parse_json(file.text);
  // Only a readable "expired" makes it a fence. Empty or broken text counts as claimed, since
  // taking a started operation for one that never ran would be the worse mistake.
  return claim["state"] == Json("expired") ? ClaimState{expired} : ClaimState{claimed, claim["observedDocument"]};
}

std::optional<Json> mech_result_read(const fs::path& folder, std::string_view dispatch_id) {
  return read_json_file(mech_result_path(folder, dispatch_id));
}

ClaimState mech_claim_expire(const fs::path& folder, std::string_view dispatch_id) {
  std::error_code error;
  fs::create_directories(mech_dispatch_dir(folder), error);
  if (error) return {.kind = unavailable, .problem = "dispatch directory unavailable"};
  const fs::path claim = mech_claim_path(folder, dispatch_id);
  error = create_new_file(claim);
  // Somebody was first. If the file can't be read now, it counts as claimed, for the same reason
  // as in mech_claim_read.
  if (error == std::errc::file_exists) return mech_claim_read(folder, dispatch_id).value_or(ClaimState{claimed});
  if (error) return {.kind = unavailable, .problem = error.message()};
  // That the file exists is the fence, whatever becomes of its text.
  (void)flush_file(claim, json_text(Json::object({{"state", "expired"}, {"at", now_secs()}})));
  return {fenced};
}

void mech_dispatch_cleanup(const fs::path& folder, std::string_view dispatch_id) {
  // What stays is left to the next sweep.
  remove_entry(mech_result_path(folder, dispatch_id));
  // The claim goes last because sweeps find a dispatch by its claim. Were it deleted first, a
  // result file left over would not be found again.
  remove_entry(mech_claim_path(folder, dispatch_id));
}

Json mech_merge_record(Json reply, const Json& addin_answer) {
  if (!reply.is_object()) return reply;
  // The reply's own members win. A reply with `success` and `error` that meets an answer with
  // `success`, `error` and `_hint` gains only `_hint`.
  for (const auto& [key, value] : addin_answer.members())
    if (!reply.contains(key) && std::ranges::find(kProtocolMembers, key) == std::end(kProtocolMembers))
      reply.set(key, value);
  return reply;
}
