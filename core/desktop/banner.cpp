#include "core/desktop/banner.h"

#include <algorithm>
#include <mutex>

#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/system/clock.h"

namespace {

std::mutex banner_mutex;
std::optional<Banner> last_banner;

}  // namespace

void palette_banner_show(HandlerContext& context, const std::string& title, const std::string& detail,
                         std::optional<double> percent, std::optional<double> eta_seconds) {
  const Json payload = Json::object({{"action", "show"},
                                     {"title", title},
                                     {"detail", detail},
                                     {"percent", percent},
                                     {"etaSec", eta_seconds},
                                     {"tone", "working"}});
  const Json answer = addin_probe(context, "activity_banner", payload, 5);
  const std::lock_guard lock(banner_mutex);
  last_banner =
      Banner{"show", title, answer["success"].is_true(), first_chars(text_arg(answer, "error"), 120), now_secs()};
}

void palette_banner_hide(HandlerContext& context) {
  addin_probe(context, "activity_banner", Json::object({{"action", "hide"}}), 5);
}

std::optional<Banner> palette_last_banner() {
  const std::lock_guard lock(banner_mutex);
  return last_banner;
}

ActivityBanner::ActivityBanner(HandlerContext& context, std::string title, const std::string& detail,
                               std::optional<double> eta_seconds)
    : context_(context), title_(std::move(title)) {
  palette_banner_show(context, title_, detail, {}, eta_seconds);
}

ActivityBanner::~ActivityBanner() {
  const std::optional<Banner> shown = palette_last_banner();
  if (shown && shown->title == title_) palette_banner_hide(context_);
}
