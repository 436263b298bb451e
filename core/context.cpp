#include "core/context.h"

#include "core/base/hashes.h"
#include "core/base/ignored_arguments.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/sidecar.h"
#include "core/cloud/state.h"
#include "core/desktop/desktop_state.h"
#include "core/desktop/opened_by_work.h"
#include "core/lifecycle/addin_call.h"
#include "core/lifecycle/state.h"
#include "core/system/clock.h"
#include "core/system/environment.h"
#include "core/users_pause.h"
#include "os-win/os_host.h"

Program::Program()
    : addin(std::make_unique<AddinState>()),
      cloud(std::make_unique<CloudState>()),
      desktop(std::make_unique<DesktopState>()),
      lifecycle(std::make_unique<LifecycleState>()),
      sidecar(std::make_unique<SidecarState>()) {}
Program::~Program() = default;

namespace {

/// How long a step waits for another caller's step to end.
constexpr double kStepPatience = 60;
/// And one of work in the background for a dialog of the user's: one that he leaves alone is closed after ten minutes.
constexpr double kDialogPatience = 900;

/// How long a verb waits for a pause of the user's; anew once it has given him back his tab.
constexpr double kPausePatience = 10;

/// How long it is worth sending the step again that was answered so; 0 if it isn't.
double patience_after(const Json& answer, bool in_background) {
  if (answer["notRun"].is_true()) return kStepPatience;
  const bool is_behind_users_dialog = answer["whose"] == Json("user") && answer["commandRan"].is_false();
  return in_background && is_behind_users_dialog ? kDialogPatience : 0;
}

std::string address_from(std::string address) {
  while (address.ends_with('/')) address.pop_back();
  return address;
}

void note_opened_documents(const HandlerContext& context, const Json& data) {
  note_opened(context, data["openedId"]);
  note_opened(context, data["blankId"]);
  for (const Json& id : data["openedIds"].items()) note_opened(context, id);
}

/// What the add-in is told of the verb. While the user works in Fusion, a step waits for a pause before it takes his
/// tab, which comes back after it. The turn remembers how long the verb has waited so far, and whether it has the tab
/// now.
Json turn_of_step(HandlerContext& context) {
  OsHost& host = context.host();
  Json& turn = context.on_its_way.turn;
  Json told = turn;
  told.erase("waited");
  told.erase("hasTab");
  if (!turn["keepsTab"].is_true() || !user_is_at_desk(host)) return told;
  if (!turn["hasTab"].is_true()) {
    const double waited = turn["waited"].as_double();
    turn.set("waited", waited + wait_for_users_pause(host, kPausePatience - waited));
  }
  told.set("givesBack", context.on_its_way.held_tabs == 0);
  return told;
}

}  // namespace

std::shared_ptr<Program> make_program() {
  auto program = std::make_shared<Program>();
  program->host = os_host_new();
  program->settings_dir = program->host->bridge_state_dir();
  if (const auto port = find_environment("ZURN_ADDIN_PORT")) program->addresses.addin = "http://127.0.0.1:" + *port;
  if (const auto port = find_environment("ZURN_FUSION_MCP_PORT"))
    program->addresses.fusion_mcp = "http://127.0.0.1:" + *port + "/mcp";
  if (const auto wiki = find_environment("ZURN_WIKI_URL")) program->addresses.wiki = address_from(*wiki);
  if (const std::string service = environment("ZURN_STEP2GLB_URL"); !trim(service).empty())
    program->addresses.step2glb = address_from(service);
  if (const auto cloud = find_environment("ZURN_CLOUD_URL"))
    program->addresses.cloud.services = program->addresses.cloud.profiles = address_from(*cloud);
  program->addresses.cloud.guarded_root_folder = ZURN_GUARDED_ROOT_FOLDER;
  return program;
}

HandlerContext::HandlerContext(std::shared_ptr<Program> program, CallerContext caller)
    : program_(std::move(program)), caller_(std::move(caller)) {}

const std::vector<std::uint32_t>& HandlerContext::fusion_pids() {
  if (!fusion_pids_) fusion_pids_ = host().fusion_pids();
  return *fusion_pids_;
}

std::optional<std::filesystem::path> HandlerContext::launcher() { return host().fusion_launcher_path(); }

Json HandlerContext::addin(std::string_view command, const Json& args) {
  const auto send = [&](const Json& sent) {
    Json answer = addin_call_ ? addin_call_(command, sent) : gated_addin_call(*this, command, sent);
    take_ignored(answer);
    note_opened_documents(*this, answer["data"]);
    return answer;
  };
  if (on_its_way.turn.is_null()) return send(args);
  Json sent = args;
  sent.set("turn", turn_of_step(*this));
  Json answer = send(sent);
  // Others may read in between, or the user may have a dialog open, which must not end work in its middle.
  const double began_at = now_secs();
  while (now_secs() < began_at + patience_after(answer, verb.empty())) {
    sleep_secs(0.5);
    Json next = send(sent);
    if (next["errorCode"] == Json("out_of_time")) break;  // the last answer says what has taken it
    answer = std::move(next);
  }
  if (const Json warning = answer["versionWarning"]; answer.erase("versionWarning")) {
    std::string& heard = on_its_way.version_warning;
    heard += (heard.empty() ? "" : " ") + warning.as_text();
  }
  // Whether the verb's tab is in front now. Once the user has got his back, the next step may wait for him again.
  const bool has_tab = answer.erase("movedTab");
  if (on_its_way.turn["hasTab"].is_true() && !has_tab) on_its_way.turn.erase("waited");
  on_its_way.turn.set("hasTab", has_tab);
  on_its_way.moved_tab |= has_tab;
  return answer;
}

void HandlerContext::begin_steps(bool keeps_tab, const Json& document) {
  on_its_way.turn = Json::object({{"id", random_hex_id()}, {"keepsTab", keeps_tab}, {"document", document}});
}

void HandlerContext::end_steps() {
  if (on_its_way.moved_tab) addin("end_turn", Json::object({{"id", on_its_way.turn["id"]}}));
  on_its_way.turn = Json();
  on_its_way.moved_tab = false;
}

AddinCall HandlerContext::addin_call() {
  return [this](std::string_view command, const Json& args) { return addin(command, args); };
}
