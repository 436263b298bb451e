#include "core/lifecycle/kill.h"

#include <algorithm>
#include <array>
#include <chrono>

#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/bridge_docs.h"
#include "core/desktop/dialog_closing.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/at_stake.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

constexpr std::array<const char*, 6> kFusionPrograms = {
    "Fusion360.exe", "FusionLauncher.exe", "Fusion.exe", "FusionService.exe", "FusionCEF.exe", "Fusion360Helper.exe"};
/// Another maker's program has this name too.
constexpr std::string_view kSharedName = "Fusion.exe";
/// Where the system tells when a process has started only roughly.
constexpr std::chrono::milliseconds kClockError{200};
/// Pauses before each new attempt to reach the add-in, which may still be loading.
constexpr std::array<double, 5> kPatience = {3, 6, 10, 10, 10};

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

/// Fusion's processes as the agent lists them; none when it gives no list.
std::vector<std::uint32_t> pids_from_agent(HandlerContext& context) {
  const Json answer =
      kelo_post("process_list", Json::object({{"name", "Fusion"}}), context.caller(), 10).value_or_null();
  std::vector<std::uint32_t> pids;
  for (const Json& listed : answer["processes"].items()) {
    const std::string& name = listed["name"].as_text();
    const auto pid = static_cast<std::uint32_t>(std::max<std::int64_t>(listed["pid"].as_int(), 0));
    const bool is_fusion =
        std::ranges::any_of(kFusionPrograms, [&](const char* each) { return ascii_iequals(each, name); });
    if (pid != 0 && is_fusion && (!ascii_iequals(name, kSharedName) || context.host().is_autodesks(pid)))
      pids.push_back(pid);
  }
  return pids;
}

/// The open documents; nothing when the add-in can't be asked.
std::optional<Json::Array> list_documents(HandlerContext& context) {
  Json answer = addin_post(context, "document_info", Json::object(), 5);
  for (const double pause : kPatience) {
    if (!addin_request_failed(answer)) break;
    sleep_secs(pause);
    answer = addin_post(context, "document_info", Json::object(), 10);
  }
  if (!answer["success"].is_true()) return std::nullopt;
  return answer["data"]["openDocuments"].items();
}

/// Empty when the document closed, else why it is still open.
std::string close_document(HandlerContext& context, const Json& document) {
  if (holds_work(document)) return "it has unsaved changes that the bridge did not make";
  // Scratch is compared first, for which Fusion writes a copy of it.
  const Json answer = close_unless_work(document, ungated_addin(context, has_changes(document) ? 60 : 10));
  if (answer["success"].is_true()) return {};
  return addin_request_failed(answer) ? "no answer" : text_member(answer, "error", "?");
}

/// Of all unsaved work. Only a Fusion whose main thread is free can write them: null from one that hangs. One that
/// carries out a verb's command will be free.
Json leave_copies(HandlerContext& context) {
  const double deadline = now_secs() + kCommandSeconds;
  while (true) {
    const Json state = addin_health_get(context, 2).value_or(Json())["main_thread"];
    if (state == Json("free")) {
      Json copies = addin_post(context, "copy_work", Json::object(), kCopySeconds);
      if (copies["errorCode"] != Json("main_thread_busy")) return copies;
    } else if (state != Json("busy")) {
      return {};
    }
    if (now_secs() >= deadline) return {};
    sleep_secs(1);
  }
}

}  // namespace

FusionProcesses fusion_processes(HandlerContext& context) {
  FusionProcesses processes{pids_from_agent(context), {}};
  const auto add = [&](const std::vector<std::uint32_t>& pids) {
    for (const std::uint32_t pid : pids)
      if (std::ranges::count(processes.pids, pid) == 0) processes.pids.push_back(pid);
  };
  // The agent's list alone doesn't show that Fusion has ended.
  add(context.host().fusion_pids());
  for (const char* program : kFusionPrograms) add(context.host().autodesk_pids(program));
  processes.seen_at = std::filesystem::file_time_type::clock::now();
  return processes;
}

bool fusion_still_running(HandlerContext& context) { return !fusion_processes(context).pids.empty(); }

std::vector<std::uint32_t> still_running(HandlerContext& context, const FusionProcesses& processes) {
  std::vector<std::uint32_t> running = fusion_processes(context).pids;
  std::erase_if(running, [&](std::uint32_t pid) {
    const auto started = context.host().started_at(pid);  // a later process may have got the id
    return std::ranges::count(processes.pids, pid) == 0 || (started && *started > processes.seen_at + kClockError);
  });
  return running;
}

bool wait_for_end(HandlerContext& context, const FusionProcesses& processes, double seconds) {
  const double deadline = now_secs() + seconds;
  while (!still_running(context, processes).empty()) {
    if (now_secs() >= deadline) return false;
    sleep_secs(0.5);
  }
  return true;
}

void see_fusion_end(HandlerContext& context, const FusionProcesses& processes) {
  if (!wait_for_end(context, processes, 60)) end_processes(context, processes);
}

int end_processes(HandlerContext& context, const FusionProcesses& processes) {
  int ended = 0;
  for (const std::uint32_t pid : still_running(context, processes)) {
    const Json args = Json::object({{"pid", pid}, {"tree", true}, {"reason", "close Fusion: end a process of it"}});
    if (kelo_do("process_kill", args, context.caller(), 15)) ++ended;
  }
  for (const std::uint32_t pid : still_running(context, processes)) ended += context.host().end_tree(pid) ? 1 : 0;
  sleep_secs(1);
  context.forget_fusion_pids();
  return ended;
}

CleanClose close_documents_cleanly(HandlerContext& context) {
  CleanClose result;
  if (!fusion_still_running(context)) return result;
  const std::optional<Json::Array> documents = list_documents(context);
  if (!documents) return result;
  result.count = documents->size();
  for (auto document = documents->rbegin(); document != documents->rend(); ++document) {
    const std::string& name = (*document)["name"].as_text();
    if (name.empty()) continue;
    const std::string problem = close_document(context, *document);
    if (problem.empty())
      result.closed.push_back(name);
    else
      result.errors.push_back(name + ": " + problem);
  }
  refresh_bridge_docs(context);
  return result;
}

Json kill_fusion(HandlerContext& context, const FusionProcesses& processes, bool skip_clean_close) {
  CleanClose documents;
  if (!skip_clean_close) documents = close_documents_cleanly(context);
  if (!documents.closed.empty()) sleep_secs(0.5);
  const Json copies = leave_copies(context);
  if (copies["errorCode"] == Json(kNotCopied))
    return failure(kNotCopied, fill(kNotCopiedError, {text_member(copies, "error")}), kNotCopiedHint,
                   {{"data", Json::object({{"documentsClosed", documents.closed}})}});
  // It can't be asked afterwards.
  const bool loses_work = !copies["success"].is_true() && !processes.pids.empty();
  const Json lost = loses_work ? what_ending_loses(context) : Json();
  const int killed = end_processes(context, processes);

  if (const std::vector<std::uint32_t> survivors = still_running(context, processes); !survivors.empty())
    return plain_failure("Some Fusion processes survived force-kill.",
                         {{"_hint", kSurvivedHint}, {"survivingPids", survivors}});
  refresh_bridge_docs(context);
  Json reply = Json::object(
      {{"success", true},
       {"output", fill("Fusion 360 force-killed ({} process group{}); {} document(s) closed cleanly first.",
                       {std::to_string(killed), killed == 1 ? "" : "s", std::to_string(documents.closed.size())})},
       {"data", Json::object({{"documentsClosed", documents.closed}})}});
  return lost.is_null() ? reply : reply.merge(lost);
}

void free_from_dialogs(HandlerContext& context) {
  const std::optional<std::int64_t> main = fusion_windows(context).main;
  if (main && !context.host().window_is_hung(*main)) cancel_blocking_dialogs(context);
}

Json handle_kill(const Json& args, HandlerContext& context) {
  free_from_dialogs(context);
  return kill_fusion(context, fusion_processes(context), args["skipCleanClose"].is_true());
}
