/*
 * Ends Fusion in an order that keeps what work it can: documents are closed, the rest is copied,
 * what would be lost is established, and only then do the processes end. The earlier steps need a
 * living Fusion, so none of them can move behind the last. A refused copy stops everything before
 * a process is touched, while a Fusion that can't be asked is ended all the same and the reply
 * carries the loss. handle_kill first clears dialogs, which would keep the main thread from
 * copying.
 */
#include "core/lifecycle/kill.h"

#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/desktop/bridge_docs.h"
#include "core/desktop/dialog_closing.h"
#include "core/desktop/rescued_work.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/at_stake.h"
#include "core/lifecycle/clean_close.h"
#include "core/lifecycle/fusion_processes.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

constexpr double kCopySeconds = 90;
/// How long the command that Fusion carries out for some verb may take to its end.
constexpr double kCommandSeconds = 60;

constexpr const char* kNotCopiedError = "Fusion was not ended: {}";
constexpr const char* kNotCopiedHint =
    "That is somebody's work, and would be gone for good. Save it, or make room for the copy, then call again. Only "
    "the user may give it up, by closing it himself.";

constexpr const char* kSurvivedHint =
    "The bridge tried taskkill /F /IM for every Fusion process and then taskkill /F /T per surviving PID, and "
    "something still holds on. Do NOT hand this to the user as a Task Manager chore: check whether the survivor is a "
    "crash-report host (fusion_readiness reports fusionCrashed) or is pinned by a modal, and re-call fusion_kill after "
    "clearing that.";

/// Of all unsaved work. Only a Fusion whose main thread is free can write them: null from one that hangs. One that
/// carries out a verb's command will be free.
Json leave_copies(HandlerContext& context) {
  // Bounds only the wait for a busy main thread. A copy begun just before the end may still take
  // its own 90 seconds, so the whole can last about 150.
  const double deadline = now_secs() + kCommandSeconds;
  while (true) {
    // No answer gives null, which is neither free nor busy and so ends the wait at once.
    const Json state = addin_health_get(context, 2).value_or(Json())["main_thread"];
    if (state == Json("free")) {
      Json copies = addin_post(context, "copy_work", Json::object(), kCopySeconds);
      // The main thread may have been taken between the look and the request; only that refusal
      // leads to another round.
      if (copies["errorCode"] != Json("main_thread_busy")) return copies;
    } else if (state != Json("busy")) {
      return {};
    }
    if (now_secs() >= deadline) return {};
    sleep_secs(1);
  }
}

}  // namespace

Json kill_fusion(HandlerContext& context, const FusionProcesses& processes, bool skip_clean_close) {
  // Taken before the first step, so that copies made at any point of this kill fall after it.
  const double began_at = now_secs();
  std::vector<std::string> closed;
  if (!skip_clean_close) closed = close_documents_cleanly(context);
  if (!closed.empty()) sleep_secs(0.5);
  const Json copies = leave_copies(context);
  // Only this code stops the kill; a null result or another failure goes on to the end of the
  // processes.
  if (copies["errorCode"] == Json(kNotCopied))
    return failure(kNotCopied, fill(kNotCopiedError, {text_member(copies, "error")}), kNotCopiedHint,
                   {{"data", Json::object({{"documentsClosed", closed}})}});
  // It can't be asked afterwards.
  const bool loses_work = !copies["success"].is_true() && !processes.pids.empty();
  const Json lost = loses_work ? what_ending_loses(context) : Json();
  // The count serves the text of the reply; whether the kill worked is decided by the look for
  // survivors.
  const int killed = end_processes(context, processes);

  if (const std::vector<std::uint32_t> survivors = still_running(context, processes); !survivors.empty())
    return plain_failure("Some Fusion processes survived force-kill.",
                         {{"_hint", kSurvivedHint}, {"survivingPids", survivors}});
  refresh_bridge_docs(context);
  tell_user_of_copies(context, began_at);
  Json reply = Json::object(
      {{"success", true},
       {"output", fill("Fusion 360 force-killed ({} process group{}); {} document(s) closed cleanly first.",
                       {std::to_string(killed), killed == 1 ? "" : "s", std::to_string(closed.size())})},
       {"data", Json::object({{"documentsClosed", closed}})}});
  return lost.is_null() ? reply : reply.merge(lost);
}

void free_from_dialogs(HandlerContext& context) {
  const std::optional<std::int64_t> main = fusion_windows(context).main;
  // A hung window couldn't act on a request to cancel, so its dialogs are left alone.
  if (main && !context.host().window_is_hung(*main)) cancel_blocking_dialogs(context);
}

Json handle_kill(const Json& args, HandlerContext& context) {
  free_from_dialogs(context);
  return kill_fusion(context, fusion_processes(context), args["skipCleanClose"].is_true());
}
