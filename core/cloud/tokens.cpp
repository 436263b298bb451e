/*
 * Hands out the access token kept in the account's folder and renews it once it has run out.
 * `aps_access_token` first tries the file; failing that, it takes the program's mutex, then
 * `RefreshLock`, looks again, and has `renew_tokens` ask the service. The result is passed on
 * through the file, so a caller finds a new token there no matter which thread or program renewed
 * it. `FileLock` is held for a short read and write of the file, `RefreshLock` for the whole
 * renewal.
 */
#include "core/cloud/tokens.h"

#include <chrono>

#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/cloud/account.h"
#include "core/cloud/state.h"
#include "core/context.h"
#include "core/log.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/http.h"
#include "core/system/new_files.h"
#include "core/system/paths.h"

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kTokens = "tokens.json";
constexpr double kRefreshSeconds = 30;
// Longer than the 30 seconds a renewal's request may take, so a waiting program can outlast one.
// The 90 seconds after which a lock counts as abandoned leave a running renewal alone.
constexpr double kLockPatience = 45;
constexpr double kLockPause = 0.25;
/// A lock that old was left by a program that died.
constexpr std::chrono::seconds kLockLifetime(90);

/// The file that keeps other programs on this account from renewing the token at
/// the same time: the service takes each refresh token only once.
class RefreshLock {
 public:
  explicit RefreshLock(const fs::path& folder) : path_(folder / "refresh.lock") {
    std::error_code error;
    fs::create_directories(folder, error);
    const double deadline = now_secs() + kLockPatience;
    held_ = take();
    while (!held_ && now_secs() <= deadline) {
      if (is_abandoned()) remove_entry(path_);
      sleep_secs(kLockPause);
      held_ = take();
    }
  }
  ~RefreshLock() {
    // After waiting in vain the file belongs to another program and must stay.
    if (held_) remove_entry(path_);
  }
  RefreshLock(const RefreshLock&) = delete;
  RefreshLock& operator=(const RefreshLock&) = delete;

  explicit operator bool() const { return held_; }

 private:
  bool take() const { return !create_new_file(path_); }
  /// Also when it seems to come from the future: the clock has been set back since.
  bool is_abandoned() const {
    // The file may have gone since the failed try; that is no abandoned lock, and the next try may
    // get it.
    const std::optional<fs::file_time_type> made = changed_at(path_);
    return made && std::chrono::abs(fs::file_time_type::clock::now() - *made) > kLockLifetime;
  }

  fs::path path_;
  bool held_ = false;
};

/// The answer's words on an error; never its other members.
Json refresh_error(const HttpAnswer& answer) {
  Json record = Json::object({{"at", unix_now()}});
  // Status 0 means that no HTTP answer came; the null sets this apart from a refusal by the
  // service.
  if (answer.status == 0) return record.merge(Json::object({{"status", nullptr}, {"error", answer.problem}}));
  const Json body = parse_json(to_utf8(answer.body)).value_or(Json());
  const Json& description = body["error_description"].is_text() ? body["error_description"] : body["developerMessage"];
  return record.merge(Json::object({{"status", answer.status},
                                    {"error", body["error"]},
                                    {"description", description.is_text() ? description : Json()}}));
}

void renew_tokens(const HandlerContext& context, const fs::path& folder, const std::string& refresh_token) {
  HttpRequest request;
  request.url = context.addresses().cloud.services + "/authentication/v2/token";
  request.method = "POST";
  request.headers = {{"Content-Type", "application/x-www-form-urlencoded"}};
  request.body = "grant_type=refresh_token&refresh_token=" + url_component(refresh_token) +
                 "&client_id=" + url_component(aps_client_id(folder));
  request.timeout_seconds = kRefreshSeconds;
  const HttpAnswer answer = http_request(request);
  // The tokens stay as they are after a failure. The caller notices because `live_token` still
  // finds nothing.
  if (!answer.ok()) {
    aps_write_json(folder, "last_refresh_error.json", refresh_error(answer));
    return;
  }
  Json tokens = parse_json(to_utf8(answer.body)).value_or(Json());
  if (tokens["access_token"].as_text().empty()) return;
  // Without this the stored file would lose its refresh token, and the next renewal would have
  // nothing to send.
  if (!tokens.contains("refresh_token")) tokens.set("refresh_token", refresh_token);
  if (const std::string problem = aps_store_tokens(folder, std::move(tokens), refresh_token); !problem.empty())
    log_line("the cloud's new token could not be stored: " + problem);
}

std::optional<std::string> live_token(const fs::path& folder) {
  const Json tokens = aps_read_json(folder, kTokens);
  if (!aps_token_is_live(tokens, unix_now())) return std::nullopt;
  return tokens["access_token"].as_text();
}

/// Unless somebody has put another token in its place meanwhile.
void mark_as_expired(const fs::path& folder, const std::string& refused) {
  const FileLock lock(folder / kTokens);
  Json tokens = aps_read_json(folder, kTokens);
  if (tokens["access_token"] != Json(refused)) return;
  // The time 0 has long passed, so the next look at the token leads to a renewal. The refresh
  // token stays in the file for that.
  tokens.set("expires_at", 0);
  if (const std::string problem = aps_write_json(folder, kTokens, tokens); !problem.empty())
    log_line("the cloud's token could not be changed: " + problem);
}

}  // namespace

bool aps_token_is_live(const Json& tokens, long long now) {
  return !tokens["access_token"].as_text().empty() && tokens["expires_at"].as_int() > now;
}

std::string aps_store_tokens(const fs::path& folder, Json tokens, const std::string& renews) {
  constexpr std::int64_t kUsualLifetime = 3600, kMargin = 60;
  const std::int64_t lifetime = tokens["expires_in"].as_int(-1);
  const long long now = unix_now();
  tokens.set("obtained_at", now);
  // At time 1000 a lifetime of 3600 gives 4540: the token counts as expired a minute early, so
  // that it doesn't run out on its way. A missing lifetime reads as -1 and is taken for the usual
  // hour.
  tokens.set("expires_at", now + (lifetime < 0 ? kUsualLifetime : lifetime) - kMargin);

  const FileLock lock(folder / kTokens);
  // A new sign-in may have replaced the tokens while the renewal ran, and must not be overwritten.
  // Read and write share one lock, so nothing comes between them. Dropping the renewed tokens
  // counts as success.
  if (!renews.empty() && aps_read_json(folder, kTokens)["refresh_token"].as_text() != renews) return {};
  return aps_write_json(folder, kTokens, tokens);
}

std::optional<std::string> aps_access_token(const HandlerContext& context) {
  const fs::path folder = aps_dir(context);
  if (aps_read_json(folder, kTokens)["access_token"].as_text().empty()) return std::nullopt;
  if (auto token = live_token(folder)) return token;

  // Taken before the lock file, so that the threads of this program queue here and one at a time
  // waits for other programs.
  const std::lock_guard one_at_a_time(context.program().cloud->refreshing);
  const RefreshLock lock(folder);
  const Json tokens = aps_read_json(folder, kTokens);  // somebody else may have renewed them meanwhile
  const std::string refresh_token = tokens["refresh_token"].as_text();
  // Without the lock nothing is renewed, as another program may be using the same refresh token.
  // What that one has stored by now is still found below.
  if (lock && !aps_token_is_live(tokens, unix_now()) && !refresh_token.empty())
    renew_tokens(context, folder, refresh_token);
  return live_token(folder);
}

std::optional<std::string> aps_token_in_place_of(const HandlerContext& context, const std::string& refused) {
  // When two threads are refused the same token, the second finds the new one in the file, marks
  // nothing and gets it without another renewal.
  mark_as_expired(aps_dir(context), refused);
  const std::optional<std::string> token = aps_access_token(context);
  // If the mark couldn't be written, the file still gives the refused token; handing it out again
  // would only repeat the refusal.
  return token == refused ? std::nullopt : token;
}
