/*
 * Shows a progress banner through the add-in and takes it down again, even if Fusion is too busy
 * to do so at once. Each show takes the next number from a shared counter. Whoever hides later
 * compares the number it holds with that counter, and so leaves a newer banner alone. The first
 * try to hide runs in the caller's thread, further ones in a background job that has its own copy
 * of the context.
 */
#include "core/desktop/banner.h"

#include <atomic>
#include <mutex>

#include "core/background.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/system/clock.h"

namespace {

constexpr int kHideTries = 5;
constexpr double kBetweenTries = 2;

std::mutex banner_mutex;
std::optional<Banner> last_banner;
std::atomic<unsigned> banners_shown = 0;

/// False when Fusion was too busy for it. An add-in that has gone took its banner along, one that is silent didn't.
bool try_to_hide(HandlerContext& context) {
  const Json answer = addin_probe(context, "activity_banner", Json::object({{"action", "hide"}}), 5);
  if (answer["success"].is_true()) return true;
  // A timeout or a refusal still proves that the add-in is there, and its banner may be too.
  const bool is_there = addin_timed_out(answer) || !addin_request_failed(answer);
  return !is_there && !addin_status_get(context, 1);
}

bool main_thread_is_held(HandlerContext& context) {
  const std::string state = addin_health_get(context, 1).value_or(Json())["main_thread"].as_text();
  return state == "busy" || state == "blocked";
}

void keep_trying_to_hide(HandlerContext context, unsigned banner) {
  // Starts at 1 because palette_banner_hide has already tried once, which leaves four tries here.
  // Waiting for a held main thread uses up none of them.
  for (int tries = 1; tries < kHideTries; ++tries) {
    // Fusion may work on for minutes after a command has answered or timed out.
    do sleep_secs(kBetweenTries);
    while (banners_shown == banner && main_thread_is_held(context));
    if (banners_shown != banner || try_to_hide(context)) return;
  }
}

}  // namespace

unsigned palette_banner_show(HandlerContext& context, const std::string& title, const std::string& detail,
                             std::optional<double> percent, std::optional<double> eta_seconds) {
  const Json payload = Json::object({{"action", "show"},
                                     {"title", title},
                                     {"detail", detail},
                                     {"percent", percent},
                                     {"etaSec", eta_seconds},
                                     {"tone", "working"}});
  // Counted before the add-in is asked, so a background job for an older banner gives up at its
  // next check, even if this show fails.
  const unsigned number = ++banners_shown;
  const Json answer = addin_probe(context, "activity_banner", payload, 5);
  const std::lock_guard lock(banner_mutex);
  last_banner = Banner{title, answer["success"].is_true(), first_chars(text_member(answer, "error"), 120), now_secs()};
  return number;
}

void palette_banner_hide(HandlerContext& context) {
  // Read before the first try, so a banner shown during that try already counts as newer.
  const unsigned banner = banners_shown;
  if (!try_to_hide(context))
    in_background("banner", [context, banner]() mutable { keep_trying_to_hide(context, banner); });
}

std::optional<Banner> palette_last_banner() {
  const std::lock_guard lock(banner_mutex);
  return last_banner;
}

ActivityBanner::ActivityBanner(HandlerContext& context, const std::string& title, const std::string& detail,
                               std::optional<double> eta_seconds)
    : context_(context), banner_(palette_banner_show(context, title, detail, {}, eta_seconds)) {}

ActivityBanner::~ActivityBanner() {
  if (banners_shown == banner_) palette_banner_hide(context_);
}
