#include "bridge/signin/signin_history.h"

#include <re2/re2.h>
#include <sqlite3.h>

#include <algorithm>
#include <filesystem>
#include <memory>

#include "bridge/signin/signin_page.h"
#include "core/base/hashes.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "os-win/os_host.h"

namespace fs = std::filesystem;

namespace {

constexpr double kOldest = 900;
constexpr double kBrowserEpoch = 11'644'473'600;  // browsers count microseconds since 1601
/// What is found is opened in the user's signed-in profile, so it has to be Autodesk's from its first letter.
constexpr const char* kQuery =
    "SELECT url, last_visit_time FROM urls"
    " WHERE url LIKE 'https://developer.api.autodesk.com/authentication/v2/authorize%'"
    " OR url LIKE 'https://signin.autodesk.com/as/authorize%'"
    " ORDER BY last_visit_time DESC";

/// A running browser keeps its history locked, so a copy is read. Where somebody
/// has been is nobody else's business: the copy lies in a folder that only this
/// user can enter, and goes when it has been read.
class HistoryCopy {
 public:
  HistoryCopy(const fs::path& history, const fs::path& temp_dir)
      : folder_(temp_dir / ("zurn_hist_" + random_hex_id())) {
    std::error_code error;
    fs::create_directories(temp_dir, error);
    if (make_private_folder(folder_) || !fs::copy_file(history, path(), error)) return;
    const fs::path latest = fs::path(history) += "-wal";  // what isn't in the file itself yet
    if (fs::exists(latest, error)) fs::copy_file(latest, fs::path(path()) += "-wal", error);
    copied_ = true;
  }
  ~HistoryCopy() { remove_tree(folder_); }
  HistoryCopy(const HistoryCopy&) = delete;
  HistoryCopy& operator=(const HistoryCopy&) = delete;

  fs::path path() const { return folder_ / "History"; }
  explicit operator bool() const { return copied_; }

 private:
  fs::path folder_;
  bool copied_ = false;
};

/// A web site that is neither Autodesk's nor this computer.
bool is_another_site(const std::string& address) {
  static const RE2 web_site(R"((?i)\s*https?:[/\\]*([^/?#]*).*)"),
      this_computer(R"((?:localhost|127\.0\.0\.1|\[::1\])(?::\d+)?)");
  std::string host;
  return RE2::FullMatch(address, web_site, &host) && !is_autodesk_host(lower(host)) &&
         !RE2::FullMatch(lower(host), this_computer);
}

/// Whoever is sent there gets the user's login. Another application can register itself with Autodesk, and put
/// Fusion's words into its request.
bool goes_to_another_site(std::string_view url) {
  constexpr std::string_view kKey = "redirect_uri=";
  return std::ranges::any_of(split(url.substr(url.find('?') + 1), "&"), [&](const std::string& pair) {
    const std::string decoded = url_decode(pair);
    return decoded.starts_with(kKey) && is_another_site(decoded.substr(kKey.size()));
  });
}

/// Only Fusion's own identity client asks with one of these words.
bool is_fusions(std::string_view url) {
  return (contains(url, "idsdk") || contains(url, "idmgr")) && !goes_to_another_site(url);
}

/// Adds what that profile's history holds of them.
void read_visits(const fs::path& file, const std::string& browser, const std::string& profile_dir,
                 std::vector<OAuthVisit>& visits) {
  sqlite3* opened = nullptr;
  const int problem = sqlite3_open_v2(path_text(file).c_str(), &opened, SQLITE_OPEN_READWRITE, nullptr);
  const std::unique_ptr<sqlite3, decltype(&sqlite3_close)> database(opened, sqlite3_close);
  sqlite3_stmt* prepared = nullptr;
  if (problem != SQLITE_OK || sqlite3_prepare_v2(opened, kQuery, -1, &prepared, nullptr) != SQLITE_OK) return;
  const std::unique_ptr<sqlite3_stmt, decltype(&sqlite3_finalize)> rows(prepared, sqlite3_finalize);

  while (sqlite3_step(prepared) == SQLITE_ROW) {
    const auto* url = reinterpret_cast<const char*>(sqlite3_column_text(prepared, 0));
    const double visited_at = static_cast<double>(sqlite3_column_int64(prepared, 1)) / 1e6 - kBrowserEpoch;
    const double age = now_secs() - visited_at;
    if (age > kOldest) return;
    if (url && is_fusions(url)) visits.push_back({url, profile_dir, browser, static_cast<std::int64_t>(age)});
  }
}

}  // namespace

std::vector<OAuthVisit> recent_fusion_oauth_visits(HandlerContext& context) {
  const fs::path local = context.host().local_dir();
  const std::pair<const char*, fs::path> browsers[] = {{"chrome", local / "Google" / "Chrome" / "User Data"},
                                                       {"edge", local / "Microsoft" / "Edge" / "User Data"}};
  std::vector<OAuthVisit> visits;
  for (const auto& [browser, profiles] : browsers) {
    std::error_code error;
    for (fs::directory_iterator profile(profiles, error), end; !error && profile != end; profile.increment(error)) {
      std::error_code unreadable;
      if (!fs::exists(profile->path() / "History", unreadable)) continue;
      const HistoryCopy copy(profile->path() / "History", context.host().temp_dir());
      if (copy) read_visits(copy.path(), browser, path_text(profile->path().filename()), visits);
    }
  }
  std::ranges::stable_sort(visits, {}, &OAuthVisit::age_secs);
  return visits;
}
