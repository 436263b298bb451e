// The activity banner that the add-in shows in Fusion's palette.
#pragma once

#include <optional>
#include <string>

class HandlerContext;

struct Banner {
  std::string action;
  std::string title;
  bool accepted = false;
  std::string error;  // the first 120 characters
  double at = 0;
};

/// Shows or replaces the banner. What becomes of it changes nothing for the caller.
void palette_banner_show(HandlerContext& context, const std::string& title, const std::string& detail,
                         std::optional<double> percent = {}, std::optional<double> eta_seconds = {});
/// When Fusion is too busy for it, tries again in the background, unless a newer banner is shown meanwhile.
void palette_banner_hide(HandlerContext& context);
std::optional<Banner> palette_last_banner();

/// A banner for the length of a piece of work. One that took its place meanwhile stays.
class ActivityBanner {
 public:
  ActivityBanner(HandlerContext& context, std::string title, const std::string& detail,
                 std::optional<double> eta_seconds = {});
  ~ActivityBanner();
  ActivityBanner(const ActivityBanner&) = delete;
  ActivityBanner& operator=(const ActivityBanner&) = delete;

 private:
  HandlerContext& context_;
  std::string title_;
};
