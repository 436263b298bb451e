// The activity banner that the add-in shows in Fusion's palette.
#pragma once

#include <optional>
#include <string>

class HandlerContext;

/// The banner that was shown last, and how the add-in took it.
struct Banner {
  std::string title;
  bool accepted = false;
  std::string error;  // the first 120 characters
  double at = 0;
};

/// Shows or replaces the banner; its number. What becomes of it changes nothing for the caller.
unsigned palette_banner_show(HandlerContext& context, const std::string& title, const std::string& detail,
                             std::optional<double> percent = {}, std::optional<double> eta_seconds = {});
/// When Fusion is too busy for it, tries again in the background, unless a newer banner is shown meanwhile.
void palette_banner_hide(HandlerContext& context);
std::optional<Banner> palette_last_banner();

/// A banner for the length of a piece of work. One that took its place meanwhile stays.
class ActivityBanner {
 public:
  ActivityBanner(HandlerContext& context, const std::string& title, const std::string& detail,
                 std::optional<double> eta_seconds = {});
  ~ActivityBanner();
  ActivityBanner(const ActivityBanner&) = delete;
  ActivityBanner& operator=(const ActivityBanner&) = delete;

 private:
  HandlerContext& context_;
  unsigned banner_;
};
