#include "core/lifecycle/kill.h"

#include <algorithm>
#include <array>

#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/agent_client.h"
#include "core/context.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/own_documents.h"
#include "core/system/clock.h"
#include "os-win/os_host.h"

namespace {

constexpr std::array<const char*, 6> kFusionPrograms = {
    "Fusion360.exe", "FusionLauncher.exe", "Fusion.exe", "FusionService.exe", "FusionCEF.exe", "Fusion360Helper.exe"};
/// Another maker's program has this name too.
constexpr std::string_view kSharedName = "Fusion.exe";
/// Pauses before each new attempt to reach the add-in, which may still be loading.
constexpr std::array<double, 5> kPatience = {3, 6, 10, 10, 10};

constexpr const char* kSurvivedHint =
    "The bridge tried taskkill /F /IM for every Fusion process and then taskkill /F /T per surviving PID, and "
    "something still holds on. Do NOT hand this to the user as a Task Manager chore: check whether the survivor is a "
    "crash-report host (fusion_readiness reports fusionCrashed) or is pinned by a modal, and re-call fusion_kill after "
    "clearing that.";

struct Process {
  std::string name;
  std::uint32_t pid;
};

bool is_fusion_process(HandlerContext& context, const Process& process) {
  const bool has_name = std::any_of(kFusionPrograms.begin(), kFusionPrograms.end(),
                                    [&](const char* program) { return ascii_iequals(program, process.name); });
  return has_name && (!ascii_iequals(process.name, kSharedName) || context.host().is_autodesks(process.pid));
}

/// Fusion's processes as the agent lists them; none when it gives no list.
std::vector<Process> kelo_fusion_processes(HandlerContext& context) {
  const Json answer =
      kelo_post("process_list", Json::object({{"name", "Fusion"}}), context.caller(), 10).value_or_null();
  std::vector<Process> processes;
  for (const Json& listed : answer["processes"].items()) {
    const std::int64_t pid = listed["pid"].as_int();
    const Process process{listed["name"].as_text(), static_cast<std::uint32_t>(pid)};
    if (pid > 0 && is_fusion_process(context, process)) processes.push_back(process);
  }
  return processes;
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

int kill_through_agent(HandlerContext& context) {
  int killed = 0;
  for (const Process& process : kelo_fusion_processes(context)) {
    const Json args = Json::object(
        {{"pid", process.pid}, {"tree", true}, {"reason", "close Fusion: force-kill surviving " + process.name}});
    if (kelo_do("process_kill", args, context.caller(), 15)) ++killed;
  }
  return killed;
}

}  // namespace

std::vector<std::uint32_t> fusion_pids_now(HandlerContext& context) {
  std::vector<std::uint32_t> pids;
  for (const Process& process : kelo_fusion_processes(context)) pids.push_back(process.pid);
  // The agent's list alone doesn't show that Fusion has ended.
  for (const std::uint32_t pid : context.host().fusion_pids())
    if (std::find(pids.begin(), pids.end(), pid) == pids.end()) pids.push_back(pid);
  return pids;
}

bool fusion_still_running(HandlerContext& context) { return !fusion_pids_now(context).empty(); }

bool wait_for_fusion_to_end(HandlerContext& context, double seconds) {
  const double deadline = now_secs() + seconds;
  while (fusion_still_running(context)) {
    if (now_secs() >= deadline) return false;
    sleep_secs(0.5);
  }
  return true;
}

void see_fusion_end(HandlerContext& context) {
  if (!wait_for_fusion_to_end(context, 60)) handle_kill(Json::object({{"skipCleanClose", true}}), context);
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

Json handle_kill(const Json& args, HandlerContext& context) {
  CleanClose documents;
  if (!args["skipCleanClose"].is_true()) documents = close_documents_cleanly(context);
  if (!documents.closed.empty()) sleep_secs(0.5);

  int killed = kill_through_agent(context);
  for (const char* program : kFusionPrograms) killed += context.host().end_all(program) ? 1 : 0;
  sleep_secs(1);
  for (const std::uint32_t pid : fusion_pids_now(context)) killed += context.host().end_tree(pid) ? 1 : 0;
  sleep_secs(1);
  context.forget_fusion_pids();

  if (const std::vector<std::uint32_t> survivors = fusion_pids_now(context); !survivors.empty())
    return plain_failure("Some Fusion processes survived force-kill.",
                         {{"_hint", kSurvivedHint}, {"survivingPids", survivors}});
  refresh_bridge_docs(context);
  return Json::object(
      {{"success", true},
       {"output", fill("Fusion 360 force-killed ({} process group{}); {} document(s) closed cleanly first.",
                       {std::to_string(killed), killed == 1 ? "" : "s", std::to_string(documents.closed.size())})},
       {"data", Json::object({{"documentsClosed", documents.closed}})}});
}
