/*
 * Keeps account of unsaved work that was moved or copied, and tells of it. note_rescued_work
 * writes a ledger entry in the rescue folder and notifies the user; the two readers later go
 * through that ledger from a given time on, one for notices, the other for an answer to a caller.
 * Both tell the kinds of entry apart by `from` alone: with it, files were moved after a crash,
 * without it, documents were copied.
 */
#include "core/desktop/rescued_work.h"

#include "core/base/members.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/crash_recovery.h"
#include "core/desktop/owner_notification.h"
#include "core/records/ledger.h"
#include "os-win/os_host.h"

namespace {

constexpr const char* kNotice =
    "Fusion ended with unsaved changes. What it kept of them ({} file(s)) now lies in {}. To have Fusion offer it "
    "again, close Fusion, move the files back to {}, and start Fusion yourself.";
constexpr const char* kNoticeTitle = "Fusion's unsaved work was kept";
constexpr const char* kCopiesNotice =
    "A program has ended Fusion while there were unsaved changes in {}. Copies with these changes lie in {}: open them "
    "from there.";
constexpr const char* kMovedHint =
    "UNSAVED WORK WAS RESCUED (rescuedWork): Fusion had ended with unsaved changes, and what it kept of them was moved "
    "to rescuedWork[].folder, where Fusion no longer offers it. TELL THE USER where it is; moved back to `from` while "
    "Fusion is closed, Fusion offers it when the user starts it.";
constexpr const char* kCopiedHint =
    "CHANGES WERE DISCARDED, AND COPIED FIRST (rescuedWork): rescuedWork[].documents were closed unsaved, and as they "
    "were they lie in rescuedWork[].folder, from where fusion_open_design opens them. TELL THE USER, if some of it may "
    "be his.";

/// The add-in writes there too, when a document is closed unsaved (unsaved_copies.py).
constexpr std::size_t kLedgerBytes = 64 << 10;

}  // namespace

std::filesystem::path rescued_work_folder(OsHost& host) { return host.home_dir() / ".zurn" / "recovery" / "fusion"; }

void note_rescued_work(HandlerContext& context, const RecoveryRelocation& relocation) {
  // Without a moved file there is neither a ledger entry nor a notice.
  if (relocation.moved == 0) return;
  const Json moved = relocation.to_json();
  const Json entry = Json::object({{"files", moved["moved"]}, {"folder", moved["dest"]}, {"from", moved["sources"]}});
  // The readers below look only in this ledger; the settings folder gets the same entry under
  // another name.
  ledger_append(rescued_work_folder(context.host()), "recovery_files_moved", entry);
  ledger_append(context.settings_dir(), "rescued_work_moved", entry);
  const std::string text = fill(
      kNotice, {std::to_string(relocation.moved), moved["dest"].as_text(), join(text_items(moved["sources"]), " or ")});
  tell_user(context, kNoticeTitle, text);
}

void tell_user_of_copies(HandlerContext& context, double since) {
  // Entries with `from` are passed over because note_rescued_work has already told the user of
  // them. Each of the others gets its own notice.
  for (const Json& entry : ledger_since(rescued_work_folder(context.host()), since, kLedgerBytes))
    if (!entry.contains("from"))
      tell_user(context, kNoticeTitle,
                fill(kCopiesNotice, {join(text_items(entry["documents"]), ", "), entry["folder"].as_text()}));
}

void tell_of_rescued_work(const HandlerContext& context, double since, Json& reply) {
  // A list that is already there stays, so a second call doesn't put the advice in front of the
  // hint again.
  if (!reply.is_object() || reply.contains("rescuedWork")) return;
  const std::vector<Json> entries = ledger_since(rescued_work_folder(context.host()), since, kLedgerBytes);
  if (entries.empty()) return;
  Json told = Json::array();
  std::string hint;
  for (const Json& entry : entries) {
    const bool is_after_crash = entry.contains("from");
    const char* origin = is_after_crash ? "from" : "documents";
    told.push_back(Json::object(
        {{"at", entry["at"]}, {"files", entry["files"]}, {"folder", entry["folder"]}, {origin, entry[origin]}}));
    if (entry.contains("copies")) told.mutable_items().back().set("copies", entry["copies"]);
    const char* advice = is_after_crash ? kMovedHint : kCopiedHint;
    // Three moves and one set of copies give four entries, but each advice only once.
    if (!contains(hint, advice)) hint += std::string(advice) + " ";
  }
  reply.set("rescuedWork", told);
  // The answer's own hint is kept, behind the advice.
  reply.set("_hint", trim(hint + text_member(reply, "_hint")));
}
