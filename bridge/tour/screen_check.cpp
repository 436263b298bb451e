/*
 * Checks whether a beat's window can be seen, and moves the palette aside. An Inspection carries
 * one JSON check through its steps: front and title first, then the painted canvas, then rest, and
 * last the verdict, which reads what the earlier steps wrote. What could not be measured stays
 * null, and null never counts against the beat. Parking the palette is separate and works from the
 * placement it is handed.
 */
#include "bridge/tour/screen_check.h"

#include <algorithm>
#include <stdexcept>

#include "bridge/common/blank_captures.h"
#include "bridge/show/window_staging.h"
#include "bridge/tour/gestures.h"
#include "bridge/tour/remote_presses.h"
#include "bridge/tour/tour.h"
#include "core/base/picture.h"
#include "core/base/text.h"
#include "core/channels/agent_calls.h"
#include "core/desktop/windows.h"
#include "core/system/clock.h"

namespace {

constexpr int kFrontAttempts = 2;
constexpr std::size_t kColoursOfPaintedCanvas = 12;
// Limits the start of another round, not the whole wait: a round begun at 7.9 seconds still sleeps
// 0.8 and captures once more.
constexpr double kSettleSeconds = 8;

constexpr int kPaletteWidth = 640, kPaletteHeight = 420;
// Distances of the palette's left and top edges from the window's right and top edges. 664 less
// the width of 640 leaves a gap of 24 on the right.
constexpr int kPaletteFromRight = 664, kPaletteFromTop = 250;
constexpr int kNarrowestWindowWithRoom = 1200;

constexpr const char* kViewerOnTop =
    "a remote-desktop viewer is on top; front cannot be proven from here, layout and motion can";
constexpr const char* kPopupOnTop = "one of Fusion's own popups (the palette host) is on top; counted as front";
constexpr const char* kParkingReason =
    "Fusion tour: park the Zurn activity palette over the right panel, off the drawing";

/// Each step adds its findings to the check.
struct Inspection {
  const Tour& tour;
  HandlerContext& context;
  std::int64_t hwnd;
  Json check;

  // Reads the title afresh on each call. A window that isn't listed gives an empty text, which
  // fails a beat that expects a title.
  std::string live_title() const {
    for (const Json& window : desktop_windows(context))
      if (window["hwnd"] == Json(hwnd)) return window["title"].as_text();
    return {};
  }

  // Looks first and acts only when the window isn't in front. Each attempt overwrites the findings
  // of the one before.
  void test_front(std::string_view beat_title, std::string_view expected) {
    const std::string reason = fill("Fusion tour: bring Fusion forward for the {} beat, once", {beat_title});
    for (int attempt = 1; attempt <= kFrontAttempts; ++attempt) {
      const Json top = top_window(context).value_or(Json());
      const std::string title = live_title();
      // No expected title gives null rather than false, so judge() lets it pass. Otherwise case is
      // ignored and a part suffices: "adc" matches "ADC v3".
      check.merge(Json::object({{"attempts", attempt},
                                {"frontTitle", top["title"]},
                                {"front", top["hwnd"] == Json(hwnd)},
                                {"liveTitle", title},
                                {"title", expected.empty() ? Json() : Json(contains(lower(title), lower(expected)))}}));
      if (check["front"].is_true()) return;
      kelo_call(tour, "desktop_bring_to_front", Json::object({{"hwnd", hwnd}, {"reason", reason}}), 8);
      sleep_secs(1.5);
    }
  }

  // A failed capture leaves painted null, and so does a picture that can't be decoded. Only a
  // picture that was read can make it false, for instance with 11 colours against the 12 asked.
  void test_painted() {
    const std::optional<Capture> capture = tour_capture(context, hwnd);
    if (!capture) return;
    try {
      const std::size_t colours = count_canvas_colours(read_png(capture->bytes.value_or("")), 4);
      check.set("painted", colours >= kColoursOfPaintedCanvas);
      check.set("canvasColours", colours);
    } catch (const std::runtime_error&) {
      check.set("canvasColours", nullptr);
    }
  }

  // Compares each capture with the one just before it, not with the first, so a view that moves
  // and then rests still passes. The earliest success takes two captures.
  void test_stable() {
    const double started = now_secs();
    std::optional<std::uint64_t> previous = tour_capture_hash(context, hwnd);
    bool stable = false;
    while (!stable && now_secs() - started < kSettleSeconds) {
      // A waiting press ends the wait, and stable is then recorded as false beside interrupted.
      if (tour_interrupt_pending(tour)) {
        check.set("interrupted", true);
        break;
      }
      sleep_secs(0.8);
      const std::optional<std::uint64_t> hash = tour_capture_hash(context, hwnd);
      // Two failed captures would be equal as empty optionals; asking for a hash first keeps them
      // from counting as rest.
      stable = hash && hash == previous;
      previous = hash;
    }
    check.set("stable", stable);
    check.set("settleMs", static_cast<std::int64_t>((now_secs() - started) * 1000));
  }

  /// Why the audience sees Fusion though another window is in front; null when it doesn't.
  const char* excuse() const {
    if (is_remote_desktop_title(check["frontTitle"].as_text())) return kViewerOnTop;
    if (tour_window_in_front(context, hwnd)) return kPopupOnTop;
    return nullptr;
  }

  // Runs last, as it needs the other findings. stable is left out of ok, so a drawing still moving
  // after the wait doesn't fail the beat.
  void judge() {
    const char* note = check["front"].is_true() ? nullptr : excuse();
    if (note) check.set("frontNote", note);
    const bool is_seen = check["front"].is_true() || note;
    check.set("ok", is_seen && !check["title"].is_false() && !check["painted"].is_false());
  }
};

bool is_activity_palette(const Json& window) {
  return ascii_iequals(trim(window["title"].as_text()), "Zurn") && window_is_visible(window);
}

Json not_parked(const char* why) { return Json::object({{"parked", false}, {"why", why}}); }

}  // namespace

Json check_on_screen(const Tour& tour, HandlerContext& context, std::int64_t hwnd, std::string_view beat_title,
                     std::string_view expected_title) {
  Inspection inspection{tour, context, hwnd,
                        Json::object({{"hwnd", hwnd},
                                      {"expected", expected_title},
                                      {"front", false},
                                      {"title", false},
                                      {"painted", nullptr},
                                      {"stable", nullptr},
                                      {"attempts", 0}})};
  inspection.test_front(beat_title, expected_title);
  inspection.test_painted();
  inspection.test_stable();
  inspection.judge();
  return inspection.check;
}

Json park_activity_palette(HandlerContext& context, const Json& placement) {
  // Only Fusion's windows: a folder of the palette's name has the same title.
  const std::vector<Json> windows = list_fusion_windows(context).windows;
  const auto palette = std::ranges::find_if(windows, is_activity_palette);
  if (palette == windows.end()) return not_parked("no palette window");
  const Json& hwnd = (*palette)["hwnd"];
  if (!hwnd.is_integer()) return not_parked("palette without hwnd");
  if (placement["w"].as_int() < kNarrowestWindowWithRoom) return not_parked("Fusion bounds unknown");

  // For a window at x 0, y 0 and 1920 wide, the palette goes to x 1256, y 250 and ends at 1896.
  const Json bounds = Json::object({{"x", placement["x"].as_int() + placement["w"].as_int() - kPaletteFromRight},
                                    {"y", placement["y"].as_int() + kPaletteFromTop},
                                    {"w", kPaletteWidth},
                                    {"h", kPaletteHeight}});
  Json outcome = Json::object({{"parked", true}});
  outcome.merge(bounds);
  const Json& rect = (*palette)["rect"];
  // Only the corner is compared: a palette already there in another size is left alone, without a
  // call.
  if (rect.size() == 4 && rect[0] == bounds["x"] && rect[1] == bounds["y"]) {
    outcome.set("already", true);
    return outcome;
  }
  Json args = Json::object({{"hwnd", hwnd}});
  args.merge(bounds).set("reason", kParkingReason);
  const Json answer = kelo_call(context.caller(), "desktop_set_window_bounds", args, 8);
  // Replaces the true set above with what the agent answered; the bounds stay in the outcome even
  // when the move failed.
  outcome.set("parked", answer["success"].is_true());
  outcome.set("error", kelo_problem(answer));
  return outcome;
}
