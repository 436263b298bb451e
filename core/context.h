// The surroundings of a verb, a background task or a test, in one record.
//
// `Program` lives as long as the process: folders, addresses, host and channels.
// `HandlerContext` adds what belongs to one request. Handlers pass it on
// unchanged; a thread that outlives the request takes a copy.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class OsHost;
class HandlerContext;
class Catalog;

/// Tells an answer made by this program from one made by the sidecar.
inline constexpr const char* kShell = "native";

/// Who asks: texts from the request's caller headers, empty when absent.
struct CallerContext {
  std::string thread;
  std::string container;
  std::string reason;
};

/// Autodesk's cloud, each without a "/" at its end.
struct CloudAddresses {
  /// Files and sign-in. The user's token goes there and to `profiles`, and nowhere else.
  std::string services = "https://developer.api.autodesk.com";
  std::string profiles = "https://api.userprofile.autodesk.com";
  /// For people: the page on which an organisation registers its application.
  std::string applications = "https://aps.autodesk.com/myapps";
  /// Where this program may listen for the browser that comes back from the sign-in;
  /// the application's registration names the same ports.
  std::vector<int> signin_ports = {8917, 8918, 8920};
  /// The root folder of a project that many share: no loose files go there. Empty for none.
  std::string guarded_root_folder;
};

/// Where everybody outside is. Tests pick their own.
struct Addresses {
  std::string addin = "http://127.0.0.1:8774";
  std::string fusion_mcp = "http://127.0.0.1:27182/mcp";
  /// The wiki on which fabricators' limits and rules are published; empty when none is set.
  std::string wiki;
  /// The service that turns STEP models into optimised GLB; empty when none is set.
  std::string step2glb;
  CloudAddresses cloud;
  /// The program's own "/command"; empty until it listens.
  std::string own_command;
};

/// Sends an add-in command and answers what the add-in answered; a failure is an
/// answer with `success` false and an `error`, never an exception.
using AddinCall = std::function<Json(std::string_view command, const Json& args)>;

/// What stands around every add-in command that a verb sends. Each may be empty.
struct AddinGates {
  /// Before a command: an answer stops it and is returned instead.
  std::function<std::optional<Json>(HandlerContext&, const std::string& command, const Json& args)> before;
  /// When a command timed out: the diagnosis that is answered in place of the time-out.
  std::function<Json(HandlerContext&, const std::string& command)> on_timeout;
  /// Around a command that may change windows: calls `send` and may change its answer.
  std::function<Json(HandlerContext&, const std::string& command, const Json& args, const std::function<Json()>& send)>
      around;
};

/// Where the time of a request's add-in commands went, in seconds.
struct AddinTiming {
  double before = 0;   // the gates before the command
  double addin = 0;    // the command itself
  double dialogs = 0;  // looking for dialogs afterwards
  double after = 0;    // tidying the desktop afterwards
};

struct AddinState;      // core/channels/addin_client.h
struct CloudState;      // core/cloud/state.h
struct DesktopState;    // core/desktop/desktop_state.h
struct LifecycleState;  // core/lifecycle/state.h
struct SidecarState;    // core/channels/sidecar.h

struct Program {
  Program();
  ~Program();

  std::filesystem::path settings_dir;
  Addresses addresses;
  std::shared_ptr<OsHost> host;
  std::shared_ptr<const Catalog> catalog;
  AddinGates gates;
  std::unique_ptr<AddinState> addin;
  std::unique_ptr<CloudState> cloud;
  std::unique_ptr<DesktopState> desktop;
  std::unique_ptr<LifecycleState> lifecycle;
  std::unique_ptr<SidecarState> sidecar;
};

/// The record as the real program uses it: folders and addresses from the
/// environment, the real host, no gates yet.
std::shared_ptr<Program> make_program();

class HandlerContext {
 public:
  explicit HandlerContext(std::shared_ptr<Program> program, CallerContext caller = {});

  Program& program() const { return *program_; }
  const std::shared_ptr<Program>& program_pointer() const { return program_; }
  const std::filesystem::path& settings_dir() const { return program_->settings_dir; }
  const Addresses& addresses() const { return program_->addresses; }
  OsHost& host() const { return *program_->host; }
  const CallerContext& caller() const { return caller_; }

  /// The ids of Fusion's processes as this request found them when it first asked.
  const std::vector<std::uint32_t>& fusion_pids();
  /// For whoever started or ended Fusion: the ids are asked for anew.
  void forget_fusion_pids() { fusion_pids_.reset(); }
  /// Fusion's launcher, or nothing when Fusion is not installed.
  std::optional<std::filesystem::path> launcher();

  /// Sends an add-in command through all gates, with the command's own time-out.
  Json addin(std::string_view command, const Json& args = Json::object());
  /// The same as a value, for functions that take one.
  AddinCall addin_call();
  /// From here on all steps go to the documents that the first of them found; those that name none to `document`, or
  /// without one to the first. With `keeps_tab` their tab stays in front in between; `end_steps` brings the user's
  /// back.
  void begin_steps(bool keeps_tab, const Json& document);
  void end_steps();
  /// Replaces the way add-in commands are sent, for a task with rules of its own.
  void send_addin_commands_with(AddinCall call) { addin_call_ = std::move(call); }

  /// The verb being served, without its prefix; empty in background tasks.
  std::string verb;
  /// Whether that verb leaves everything as it is, whatever it sends to Fusion.
  bool only_reads = false;
  AddinTiming addin_timing;
  /// What a verb hears and holds on its way. A copy of the context begins anew: it is for a thread that goes on after
  /// the verb.
  struct OnItsWay {
    OnItsWay() = default;
    OnItsWay(const OnItsWay&) {}
    OnItsWay& operator=(const OnItsWay&) { return *this = OnItsWay(); }
    OnItsWay& operator=(OnItsWay&&) = default;
    /// That the cloud has a newer version of a design on which the verb works. Whoever tells it empties it.
    std::string version_warning;
    /// That the board was changed since the verb's panel was made of it; see bridge/common/panel_board.h.
    std::string panel_warning;
    int held_tabs = 0;  // core/held_tab.h
    std::string work;   // core/desktop/opened_by_work.h; empty for a verb by itself
    Json turn;          // how the add-in is told of begin_steps(): {"id", "keepsTab", "document"}
    bool moved_tab = false;
  } on_its_way;

 private:
  std::shared_ptr<Program> program_;
  CallerContext caller_;
  std::optional<std::vector<std::uint32_t>> fusion_pids_;
  AddinCall addin_call_;
};
