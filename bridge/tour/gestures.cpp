#include "bridge/tour/gestures.h"

#include "bridge/show/view.h"
#include "bridge/show/window_staging.h"
#include "bridge/tour/remote_presses.h"
#include "core/base/arguments.h"
#include "core/base/hashes.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/channels/agent_calls.h"
#include "core/context.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace {

constexpr int kCapturePixels = 640;
constexpr const char* kHoverReason = "Fusion tour: sweep the pointer across the pads so they highlight";

struct Presenter {
  const Tour& tour;
  HandlerContext& context;
  std::int64_t hwnd;
  bool in_editor;  // 2D, as against a camera in 3D

  /// Why the step wasn't done; nothing when it was.
  std::optional<std::string> play(const ChoreographyStep& step) const {
    if (tour_interrupt_pending(tour)) return "stop requested before " + step.label;
    if (!tour_window_in_front(context, hwnd))
      return fill("window not in front before {} (user switched away)", {step.label});
    if (const std::optional<std::string> error = perform(step.action)) return fill("{}: {}", {step.label, *error});
    sleep_secs(seconds_to_look(step.action));
    return std::nullopt;
  }

  std::optional<std::string> perform(const Json& action) const {
    const std::string& kind = action["action"].as_text();
    if (kind == "sweep") return sweep(action["path"].items());
    if (kind != "wait") return move_view(action);
    sleep_secs(action["seconds"].as_double(2.0));
    return std::nullopt;
  }

  std::optional<std::string> sweep(const Json::Array& path) const {
    for (const Json& point : path) {
      if (tour_interrupt_pending(tour)) break;
      const Json args = Json::object(
          {{"hwnd", hwnd}, {"fx", point[0]}, {"fy", point[1]}, {"cursor", false}, {"reason", kHoverReason}});
      if (!kelo_call(context.caller(), "desktop_hover", args, 6)["success"].is_true()) return "hover refused";
      sleep_secs(0.18);
    }
    return std::nullopt;
  }

  std::optional<std::string> move_view(Json action) const {
    if (in_editor) action.set("space", "2d");
    const Json answer = handle_view(action, context);
    if (answer["success"].is_true()) return std::nullopt;
    return text_member(answer, "error", "script failed");
  }

  double seconds_to_look(const Json& action) const {
    if (!in_editor) return 1.0;
    return action["action"] == Json("fit") ? 3.0 : 1.2;
  }
};

}  // namespace

std::optional<Capture> tour_capture(HandlerContext& context, std::int64_t hwnd) {
  const Json answer = kelo_call(context.caller(), "desktop_screenshot_window",
                                Json::object({{"hwnd", hwnd}, {"resizeMax", kCapturePixels}}), 20);
  const std::optional<std::string> path = opt_text_member(answer, {"fullPath", "safePath"});
  if (!path) return std::nullopt;
  FileText file = read_file(*path);
  return Capture{*path, file ? std::optional(std::move(file.text)) : std::nullopt};
}

std::optional<std::uint64_t> tour_capture_hash(HandlerContext& context, std::int64_t hwnd) {
  const std::optional<Capture> capture = tour_capture(context, hwnd);
  if (!capture || !capture->bytes) return std::nullopt;
  return siphash13(*capture->bytes);
}

bool tour_window_in_front(HandlerContext& context, std::int64_t hwnd) {
  const Json top = top_window(context).value_or(Json());
  const std::string& title = top["title"].as_text();
  return top["hwnd"] == Json(hwnd) || is_remote_desktop_title(title) ||
         ascii_iequals(top["image"].as_text(), "Fusion360.exe") || title == "PopupHost";
}

Json plan_labels(const std::vector<ChoreographyStep>& plan) {
  Json labels = Json::array();
  for (const ChoreographyStep& step : plan) labels.push_back(step.label);
  return labels;
}

Json tour_gestures(const Tour& tour, HandlerContext& context, std::int64_t hwnd, std::string_view space,
                   const std::vector<ChoreographyStep>& plan) {
  const Presenter presenter{tour, context, hwnd, space == "2d"};
  const std::optional<std::uint64_t> before = tour_capture_hash(context, hwnd);
  bool changed = false;
  // After every step, since a plan may well end on the view that it began with.
  const auto look_for_change = [&] {
    if (before && !changed) changed = tour_capture_hash(context, hwnd).value_or(*before) != *before;
  };

  int gestures = 0;
  std::optional<std::string> aborted;
  for (const ChoreographyStep& step : plan) {
    aborted = presenter.play(step);
    if (aborted) break;
    ++gestures;
    look_for_change();
  }
  look_for_change();
  return Json::object({{"kind", space},
                       {"gestures", gestures},
                       {"aborted", aborted},
                       {"plan", plan_labels(plan)},
                       {"viewChanged", changed},
                       {"viewMeasured", before.has_value()}});
}

bool motion_stood_still(const Json& motion) {
  return motion["viewChanged"].is_false() && !motion["viewMeasured"].is_false() && motion["gestures"].as_int() >= 1 &&
         motion["aborted"].is_null();
}
