#include "bridge/signin/signin_windows.h"

#include <map>

#include "bridge/cloud/cloud.h"
#include "core/base/text.h"
#include "core/channels/agent_client.h"
#include "core/cloud/state.h"
#include "core/context.h"
#include "core/lifecycle/healing.h"
#include "core/log.h"
#include "core/system/clock.h"

namespace {

constexpr double kPause = 20;
constexpr double kLifetime = 900;
constexpr double kCloseSeconds = 30;

std::vector<SigninWindow> recorded_windows(const HandlerContext& context) {
  CloudState& state = *context.program().cloud;
  const std::lock_guard lock(state.mutex);
  return state.signin_windows;
}

void forget_window(const HandlerContext& context, const std::string& session_id) {
  CloudState& state = *context.program().cloud;
  const std::lock_guard lock(state.mutex);
  std::erase_if(state.signin_windows, [&](const SigninWindow& window) { return window.session_id == session_id; });
}

bool close_window(const HandlerContext& context, const SigninWindow& window) {
  const Json args = Json::object({{"sessionId", window.session_id}, {"profile", window.profile}});
  return static_cast<bool>(kelo_do("nbrowser_close_window", args, context.caller(), kCloseSeconds));
}

}  // namespace

bool signin_has_succeeded(HandlerContext& context, const std::string& kind) {
  if (kind != "aps") return handle_readiness(context)["ready"].is_true();
  // Whoever signs in again, for more rights or as somebody else, still has the old token meanwhile.
  const Json cloud = handle_aps_status(Json::object(), context)["data"];
  return cloud["signedIn"].is_true() && !cloud["signinPending"].is_true();
}

void remember_signin_window(const HandlerContext& context, const std::string& session_id, const std::string& profile,
                            const std::string& kind) {
  if (session_id.empty()) return;
  CloudState& state = *context.program().cloud;
  const std::lock_guard lock(state.mutex);
  state.signin_windows.push_back({session_id, profile, kind, now_secs()});
}

void close_old_signin_windows(HandlerContext& context, const SignedInProbe& is_signed_in) {
  std::map<std::string, bool> signed_in;
  for (const SigninWindow& window : recorded_windows(context)) {
    if (!signed_in.contains(window.kind)) signed_in[window.kind] = is_signed_in(context, window.kind);
    const bool done = signed_in[window.kind];
    if (!done && now_secs() - window.opened_at <= kLifetime) continue;
    if (close_window(context, window))
      log_line(fill("janitor: closed {} sign-in window {} ({})",
                    {window.kind, json_text(window.session_id), done ? "signed in" : "expired"}));
    forget_window(context, window.session_id);
  }
}

void signin_janitor(const std::shared_ptr<Program>& program) {
  while (true) {
    sleep_secs(kPause);
    HandlerContext context(program);
    try {
      close_old_signin_windows(context, signin_has_succeeded);
    } catch (const std::exception& error) {
      log_line(fill("janitor: sign-in windows left alone: {}", {error.what()}));
    }
  }
}
