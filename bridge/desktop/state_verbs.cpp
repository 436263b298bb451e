// fusion_state: one report of what Fusion is doing and showing, with pictures of it.
//
// Most verbs that show something open it in the background; this one makes it
// visible. It answers while Fusion's main thread is busy or hung, and never
// fails: what can't be read keeps its default.

#include "bridge/common/blank_captures.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/hashes.h"
#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/picture.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/paths_without_blanks.h"
#include "core/channels/scripts.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/driving.h"
#include "core/desktop/screenshots.h"
#include "core/desktop/windows.h"
#include "core/lifecycle/at_stake.h"
#include "core/lifecycle/launch_progress.h"
#include "core/lifecycle/readiness.h"
#include "core/records/settings.h"
#include "core/records/timings.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace {

// Limits in seconds for three questions that report_addin, report_active_document and
// capture_viewport put to the add-in one after another. They add up to 33, so raising one
// lengthens the longest wait for a whole report.
constexpr double kStatusSeconds = 3, kAppStateSeconds = 5, kViewportSeconds = 25;
// At most the last 1 << 20 = 1,048,576 bytes of the focus log are read, so a log that keeps
// growing doesn't slow the report. The count is applied after parsing.
constexpr std::size_t kFocusEvents = 20, kFocusLogBytes = 1 << 20;
// In seconds, so 15 minutes. A recorded launch start that is this old or older no longer counts as
// a launch in progress.
constexpr double kLongestLaunch = 900;
// Goes into the reply and nowhere else: changing it alters what is reported, not how the badge
// behaves.
constexpr int kBadgeIdleSeconds = 300;
constexpr double kBlankFraction = 0.97;
// Measured on the PNG before encoding. Base64 makes 4 bytes of every 3, so a picture just at this
// limit adds about 5.6 million characters to the reply.
constexpr std::size_t kInlineBytes = 4 << 20;

constexpr const char* kNotRunningHint =
    "Fusion is not running - nothing to render. fusion_start launches it in the background; fusion_demo {mode:'tour'} "
    "cold-starts it itself. focusEvents and timings ARE still reported - they do not need Fusion.";
// The placeholder is filled from kBlankFraction, so the note always names the limit that was
// applied.
constexpr const char* kWindowPixelsNote =
    "fraction of the window capture that is one colour; above {} the capture shows no geometry (a GPU Design "
    "viewport under WGC can render blank or stale while the model is fine)";
constexpr const char* kBusyHint =
    "Main thread busy ({}, {}s) - add-in verbs are rejected right now; window/screenshot verbs still work.";
constexpr const char* kModalHint = "A modal is up - see blockingDialogs for the classified cause + resolution.";
constexpr const char* kTrustViewportHint =
    "The window capture is blank (GPU Design viewport under WGC) while Fusion itself reports {} {} and rendered "
    "nativeViewport.path: trust the native frame for geometry, never the window pixels, and do NOT foreground Fusion "
    "to fix a capture.";
constexpr const char* kNothingSeenHint =
    "The window capture is blank and the native viewport export did not answer; nothing here substantiates visible "
    "geometry. Re-call with screenshot:true once the add-in answers, or read geometry through fusion_inspect_bodies.";
constexpr const char* kPreferViewportHint =
    "nativeViewport.path is the frame Fusion itself rendered (activeViewport.saveAsImageFile); for a Design document "
    "prefer it over the window capture, which can lag the model.";
constexpr const char* kClearHint =
    "Fusion is clear. The screenshot shows the current surface - this is the verb to render any fusion_show_* result "
    "(they open in the background by design).";

/// The latest times that the program took the user's focus or declined to.
Json focus_events(const HandlerContext& context) {
  // Each line of the log is parsed by itself, and one that isn't JSON is skipped. That matters at
  // the start of the tail, where the byte limit may have cut a line in two.
  Json::Array events;
  for (const std::string& line :
       split_lines(read_file_tail(context.settings_dir() / "focus-events.jsonl", kFocusLogBytes).text))
    if (std::optional<Json> event = parse_json(line)) events.push_back(std::move(*event));
  // The log grows at its end, so the surplus is taken from the front: of 53 events the first 33 go
  // and the last 20 stay, still in the order of the log.
  if (events.size() > kFocusEvents) events.erase(events.begin(), events.end() - kFocusEvents);
  return events;
}

// Reads only from the settings folder, which is why handle_state calls it before it looks at
// whether Fusion runs. kNotRunningHint promises these fields for that case too.
void report_history(Json& reply, const HandlerContext& context) {
  reply.set("focusEvents", focus_events(context));
  reply.set("timings", timing_entry_stats(timings_load(context.settings_dir())));
  if (const auto sentence = launch_time_sentence(context.settings_dir())) reply.set("timingsSentence", *sentence);
}

void report_windows(Json& reply, HandlerContext& context) {
  const FusionWindows fusion = fusion_windows(context);
  reply.set("hwnd", fusion.main);
  reply.set("title", fusion.main_title);
  // The main window is looked up only when there is a handle for it; otherwise rect is null, so
  // the key is there either way.
  reply.set("rect", fusion.main ? rect_normalize(main_window(fusion)["rect"]).to_json() : Json());

  // One listing feeds both arrays below, so dialogs and blockingDialogs describe the same moment.
  // Listing twice could show a dialog in one and miss it in the other.
  const std::vector<Json> windows = list_fusion_windows(context).windows;
  Json dialogs = Json::array(), blocking = Json::array();
  for (const QtWindow& dialog : fusion_qt_windows(windows))
    dialogs.push_back(Json::object({{"hwnd", dialog.hwnd},
                                    {"title", dialog.title},
                                    {"className", dialog.class_name},
                                    {"rect", dialog.rect.to_json()}}));
  for (const ClassifiedWindow& dialog : list_dialogs(context, windows)) blocking.push_back(dialog.to_json());
  reply.set("dialogs", dialogs);
  reply.set("blockingDialogs", blocking);
}

/// Nothing unless Fusion is starting.
std::optional<Json> progress_of_launch(const HandlerContext& context) {
  // A setting that was never written becomes null here, fails the number test and ends in no
  // progress. A start 200 seconds ago gives progress; one 900 seconds ago gives none.
  const Json started_at = prefs_get(context.settings_dir(), "launchStartedAt").value_or(Json());
  if (!started_at.is_number() || now_secs() - started_at.as_double() >= kLongestLaunch) return std::nullopt;
  return launch_progress(cold_launch_stats(context.settings_dir()), started_at.as_double(), now_secs(),
                         "Fusion is starting - waiting for the Zurn add-in to serve");
}

// Leaves addinResponding, mainThreadBusy and addinBusy in the reply, and the later steps read them
// from there instead of asking again. It therefore has to run before report_active_document,
// next_step and is_loaded.
void report_addin(Json& reply, HandlerContext& context) {
  const std::optional<Json> status = addin_status_get(context, kStatusSeconds);
  reply.set("addinResponding", status.has_value());
  // Null stands both for an idle main thread and for an add-in that gave no status. Whoever needs
  // to tell these apart must look at addinResponding as well, as report_active_document does.
  reply.set("mainThreadBusy", nullptr);
  if (status && (*status)["busy"].is_true())
    reply.set("mainThreadBusy",
              Json::object({{"command", (*status)["busyCommand"]}, {"elapsedSeconds", (*status)["elapsedSeconds"]}}));
  // Other evidence of a living add-in is gathered only when the status didn't come. A value here
  // makes is_loaded true although addinResponding is false.
  reply.set("addinBusy", status ? std::nullopt : addin_alive_evidence(context, context.fusion_pids()));
  if (status) return;
  // Reached only without a status: once the add-in answers, there is no launch left to report on.
  if (const auto progress = progress_of_launch(context)) reply.set("progress", *progress);
}

Json driving_badge(HandlerContext& context) {
  return Json::object({{"active", driving_badge_shown(context)},
                       {"lastDrivingVerbAt", last_driving_at(context)},
                       {"idleShedSeconds", kBadgeIdleSeconds},
                       {"enabled", driving_badge_is_on(context.settings_dir())},
                       {"lastError", nullptr}});
}

void report_active_document(Json& reply, HandlerContext& context) {
  // Asking an add-in that is silent or busy would only use up kAppStateSeconds, so the question is
  // left out and the key stays absent.
  if (!reply["addinResponding"].is_true() || !reply["mainThreadBusy"].is_null()) return;
  const Json state = addin_probe(context, "get_app_state", Json::object(), kAppStateSeconds);
  // The key is set even if its value is null, as when no document is active. answers() tests
  // whether the key is there, not what it holds, so don't make this depend on the value.
  if (state["success"].is_true()) reply.set("activeDocument", state["data"]["activeDocument"]);
}

std::string viewport_picture_path(const HandlerContext& context) {
  const StagedPath folder = stage_dir(context.settings_dir());
  // Without a staging folder the picture gets one fixed name in the settings folder, and each
  // capture replaces the one before.
  if (!folder) return path_text(context.settings_dir() / "native-viewport.png");
  // Milliseconds in the name keep successive captures apart: a clock at 12.5 seconds gives
  // native-viewport-12500.png. The count needs 64 bits, since milliseconds since the epoch don't
  // fit into 32.
  return fill("{}/native-viewport-{}.png", {folder.path, std::to_string(static_cast<std::int64_t>(now_secs() * 1000))});
}

/// Fusion saves its viewport itself: no window pixels, and nothing comes to the front.
void capture_viewport(Json& reply, HandlerContext& context) {
  // The path is chosen on this side and handed to the Python function, which runs inside Fusion
  // and saves the picture there.
  const Json path = Json::object({{"path", viewport_picture_path(context)}});
  const Json script = Json::object({{"script", module_script("documents/active_view.py", "capture", path)}});
  const Json answer = addin_post(context, "run_modeling_script", script, kViewportSeconds);
  const Json& view = answer["data"]["result"];
  // Anything but an object means the script brought no result. The reply then gets ok: false with
  // at most 160 characters of the error, and no geometry, and blank_capture_hint falls back to
  // kNothingSeenHint.
  if (!view.is_object()) {
    const std::string error = text_member(answer, "error", "add-in did not answer");
    reply.set("nativeViewport", Json::object({{"ok", false}, {"error", first_chars(error, 160)}}));
    return;
  }
  reply.set("nativeViewport",
            Json::object({{"path", view["path"]},
                          {"ok", view["ok"]},
                          {"bodies", view["bodies"]},
                          {"productType", view["productType"]},
                          {"document", view["document"]},
                          {"capturedAt", now_secs()},
                          {"source",
                           "app.activeViewport.saveAsImageFile through the add-in (no foreground, no window "
                           "pixels)"}}));
  // The body count is repeated outside nativeViewport because it holds whatever the pictures show.
  // blank_capture_hint takes its number from here.
  reply.set("geometry", Json::object({{"bodies", view["bodies"]},
                                      {"productType", view["productType"]},
                                      {"source", "Fusion API body count, independent of any capture"}}));
}

void report_pixels(Json& reply, const std::string& png) {
  // A throw from here would cost the caller the whole report. Without a measurement windowPixels
  // stays absent, and next_step then treats the window as not blank.
  try {
    const std::optional<double> fraction = dominant_colour_fraction(read_png(png));
    if (!fraction) return;
    // The limit is compared with the exact fraction and only the reported one is rounded: 0.9696
    // is shown as 0.97 and is still not blank, while exactly 0.97 is.
    reply.set("windowPixels", Json::object({{"dominantColorFraction", round_to(*fraction, 3)},
                                            {"blank", *fraction >= kBlankFraction},
                                            {"note", fill(kWindowPixelsNote, {plain_number_text(kBlankFraction)})}}));
  } catch (const std::runtime_error&) {
    // A picture that can't be decoded isn't measured.
  }
}

// Each failure ends the work early but keeps what is known: a failed capture leaves
// screenshotError, and a file that can't be read leaves just its path.
void capture_window(Json& reply, const Json& args, HandlerContext& context) {
  const Json capture = screenshot_fusion(context);
  if (!capture["success"].is_true()) {
    reply.set("screenshotError", text_member(capture, "error", "capture failed"));
    return;
  }
  const std::string path = text_member(capture, "savedTo");
  reply.set("screenshot", path);
  const FileText png = read_file(path);
  if (!png) return;
  report_pixels(reply, png.text);
  if (word_arg(args, "imageAs", {"path", "base64"}) != "base64") return;
  // A file of exactly 4 MiB still goes inline. One of 5 MiB brings the note instead, with 5242880
  // / 1024 = 5120KB in it, and the caller fetches the picture by its path.
  if (png.text.size() > kInlineBytes)  // nothing here scales pictures: the agent does, when it is asked to
    reply.set("screenshotNote", fill("capture is {}KB (>{}MB inline cap) and could not be downscaled - pull "
                                     "result.screenshot via read_file.",
                                     {std::to_string(png.text.size() / 1024), std::to_string(kInlineBytes >> 20)}));
  else
    reply.set("screenshotBase64", base64_encode(png.text));
}

// The switches are tested for an explicit false, so leaving them out means yes. screenshot: false
// turns off both pictures, nativeViewport: false only Fusion's own, and viewport: "native" only
// the window capture.
void report_captures(Json& reply, const Json& args, HandlerContext& context) {
  if (args["screenshot"].is_false()) return;
  if (!args["nativeViewport"].is_false()) capture_viewport(reply, context);
  if (word_arg(args, "viewport", {"window", "native"}) != "native") capture_window(reply, args, context);
}

// Called only for a blank window capture. It decides whether Fusion's own picture can stand in for
// it, and the wording follows the count: "1 body", but "0 bodies" and "2 bodies".
std::string blank_capture_hint(const Json& reply) {
  if (!reply["nativeViewport"]["ok"].is_true()) return kNothingSeenHint;
  const std::int64_t bodies = std::max<std::int64_t>(reply["geometry"]["bodies"].as_int(), 0);
  return fill(kTrustViewportHint, {std::to_string(bodies), bodies == 1 ? "body" : "bodies"});
}

/// Whether Fusion's main thread takes up commands; only then it has told its active document.
bool answers(const Json& reply) { return reply.contains("activeDocument"); }

// True also for an add-in that gives signs of life without answering. This separates "wait for it"
// from "it isn't there", both in the hint and in the call to advise_to_wait.
bool is_loaded(const Json& reply) { return reply["addinResponding"].is_true() || !reply["addinBusy"].is_null(); }

std::string next_step(const Json& reply) {
  std::vector<std::string> hints;
  if (const Json& busy = reply["mainThreadBusy"]; !busy.is_null())
    hints.push_back(fill(kBusyHint, {text_member(busy, "command", "?"), json_text(busy["elapsedSeconds"])}));
  if (!reply["blockingDialogs"].empty()) hints.emplace_back(kModalHint);
  // The general readiness hint is added only if neither a busy thread nor a modal has explained
  // the silence already.
  if (!answers(reply) && hints.empty())
    hints.push_back(readiness_hint(is_loaded(reply) ? "not_answering" : "addin_silent"));
  const Json& viewport = reply["nativeViewport"];
  // A blank window matters more than the general preference for the native picture, so at most one
  // of these two hints is given. The preference is voiced only for Design documents.
  if (reply["windowPixels"]["blank"].is_true())
    hints.push_back(blank_capture_hint(reply));
  else if (viewport["ok"].is_true() && viewport["productType"] == Json("DesignProductType"))
    hints.emplace_back(kPreferViewportHint);
  // With no hints left the active document is known, because a missing one would have added a hint
  // above. Only then may Fusion be called clear.
  return hints.empty() ? kClearHint : join(hints, " ");
}

// A short form for the output text. Keys that an earlier step left out, such as screenshot after
// screenshot: false, appear as null.
Json summary(const Json& reply) {
  Json picked = Json::object();
  for (const char* key : {"running", "activeDocument", "mainThreadBusy", "blockingDialogs", "screenshot"})
    picked.set(key, reply[key]);
  return picked;
}

// The reply is passed from step to step and is their shared memory, so the order counts: the
// add-in's state comes before the document, the captures before the hint that judges them, and the
// summary last.
Json handle_state(const Json& args, HandlerContext& context) {
  const bool running = !context.fusion_pids().empty();
  Json reply = success({{"running", running}});
  report_history(reply, context);
  // Still a success, because "not running" is an answer. No window or add-in is asked on this
  // path.
  if (!running) {
    reply.set("_hint", kNotRunningHint);
    reply.set("output", json_text(Json::object({{"running", false}})));
    return reply;
  }
  report_windows(reply, context);
  report_addin(reply, context);
  reply.set("drivingBadge", driving_badge(context));
  report_active_document(reply, context);
  report_captures(reply, args, context);
  reply.set("_hint", next_step(reply));
  if (!answers(reply) && is_loaded(reply)) advise_to_wait(context, reply);
  reply.set("output", json_text(summary(reply)));
  return reply;
}

}  // namespace

VerbTable state_verbs() { return {{.name = "state", .handler = handle_state, .only_reads = true}}; }
