/*
 * Photographs Fusion and decides whether the picture counts as evidence. capture_evidence_frame
 * waits for Fusion, reads the workspace and takes the shot; judge_evidence_frame then needs only
 * those answers and the saved file. A frame starts out failed, judge_size alone can set `ok`, and
 * the later checks can only take it away. The size therefore has to be judged first, and the
 * checks after it run only while `ok` still holds.
 */
#include "bridge/proving/evidence_frame.h"

#include <stdexcept>

#include "bridge/common/blank_captures.h"
#include "core/base/hashes.h"
#include "core/base/members.h"
#include "core/base/picture.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/screenshots.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace {

constexpr int kReadyPolls = 40;
// Both must be reached: 1200 x 40 fails on its height, while exactly 400 x 300 passes.
constexpr std::int64_t kLeastWidth = 400, kLeastHeight = 300;
// Counted before encoding; base64 makes 400000 characters of 300000 bytes. A larger picture is
// told by its path alone.
constexpr std::size_t kMostEmbeddedBytes = 300000;

constexpr const char* kNotMeasured = "frame could not be measured - not accepted as evidence";
constexpr const char* kBlank = "blank_capture: the canvas is all one colour - Fusion has not drawn the view";
constexpr const char* kWrongWindow =
    "wrong_window_captured: {}x{} is not the Fusion editor (a title-bar sliver or a stray dialog)";
constexpr const char* kWrongWorkspace =
    "wrong_workspace: the {} frame was captured in the {} workspace, expected {} - Fusion was showing a different "
    "editor when the shot was taken, so this is not evidence of the {} view.";

void wait_until_free(HandlerContext& context) {
  // Sleeps for up to 40 times 3 seconds, about two minutes, and then goes on even if Fusion never
  // reported success. The judging has to catch what comes of that.
  for (int poll = 0; poll < kReadyPolls && !context.addin("get_app_state")["success"].is_true(); ++poll) sleep_secs(3);
  sleep_secs(2);
}

std::string active_workspace(HandlerContext& context) {
  const Json told =
      context.addin("execute_text_command", Json::object({{"command", "DebugCommands.ActiveWorkspace"}}))["data"];
  // The answer may carry the name as "output" or as "result". When both are empty, so is the
  // workspace, and it isn't judged.
  return first_chars(trim(text_member(told, "output", told["result"].as_text())), 60);
}

// A missing or negative count becomes null, which means unknown. Zero stays a number and fails
// later as too small.
Json pixel_count(const Json& value) { return value.as_int(-1) >= 0 ? value : Json(); }

void judge_size(const Json& shot, const std::string& image, Json& frame) {
  Json width = pixel_count(shot["fullWidth"]), height = pixel_count(shot["fullHeight"]);
  // If either measure is missing, both are taken from the picture itself, so that width and height
  // come from the same source.
  if (const auto size = picture_size(image); size && (width.is_null() || height.is_null())) {
    width = size->width;
    height = size->height;
  }
  frame.set("width", width);
  frame.set("height", height);
  // Whatever size the agent tells, a file that isn't there shows nothing.
  if (width.is_null() || height.is_null() || image.empty())
    reject_frame(frame, kNotMeasured);
  else if (width.as_int() < kLeastWidth || height.as_int() < kLeastHeight)
    reject_frame(frame, fill(kWrongWindow, {json_text(width), json_text(height)}));
  else
    frame.set("ok", true);
}

void judge_workspace(const EvidenceStep& step, const std::string& workspace, Json& frame) {
  // A workspace that Fusion didn't name is noted but doesn't fail the frame.
  if (workspace.empty()) {
    frame.set("workspaceStamp", "missing (not gated)");
  } else if (lower(workspace) != lower(step.workspace)) {
    frame.set("errorCode", "wrong_workspace");
    reject_frame(frame, fill(kWrongWorkspace,
                             {step.view, py_str_literal(workspace), py_str_literal(step.workspace), step.name}));
  }
}

/// Toolbars are drawn even when the canvas is not, and a symbol may be a few thin lines.
bool is_blank(const std::string& image) {
  try {
    // One single colour means that nothing was drawn; two are enough to pass, so a sparse symbol
    // isn't rejected.
    return count_canvas_colours(read_png(image), 1) == 1;
  } catch (const std::runtime_error&) {
    return false;  // only a PNG can be looked into
  }
}

std::string data_url(const std::string& path, const std::string& image) {
  // The type follows the file's ending, not its content; whatever isn't .webp is declared a PNG.
  const char* type = ascii_lower(path).ends_with(".webp") ? "image/webp" : "image/png";
  return fill("data:{};base64,{}", {type, base64_encode(image)});
}

}  // namespace

Json capture_evidence_frame(HandlerContext& context, const EvidenceStep& step) {
  wait_until_free(context);
  // Asked right before the shot, to leave little time for Fusion to switch editors in between.
  const std::string workspace = active_workspace(context);
  return judge_evidence_frame(step, workspace, screenshot_fusion(context));
}

Json judge_evidence_frame(const EvidenceStep& step, const std::string& workspace, const Json& shot) {
  Json frame = failed_frame(step, {{"screenshot", nullptr}});
  if (!workspace.empty()) frame.set("activeWorkspace", workspace);
  // Without a saved picture there is nothing to judge, and the frame goes back as it began: `ok`
  // false and the screenshot null.
  if (!shot["success"].is_true() || !shot["savedTo"].is_text()) return frame;

  const std::string& path = shot["savedTo"].as_text();
  frame.set("screenshot", path);
  const std::string image = read_file(path).text;
  judge_size(shot, image, frame);
  if (frame["ok"].is_true()) judge_workspace(step, workspace, frame);
  // Skipped for a frame that has already failed, so the earlier and more telling error isn't
  // overwritten.
  if (frame["ok"].is_true() && is_blank(image)) reject_frame(frame, kBlank);
  // Rejected frames get their picture embedded too, so one can see what was captured instead.
  if (!image.empty() && image.size() <= kMostEmbeddedBytes) frame.set("thumbnailDataUrl", data_url(path, image));
  return frame;
}

Json failed_frame(const EvidenceStep& step, std::initializer_list<Json::Member> more) {
  return Json::object({{"step", step.name}, {"view", step.view}, {"ok", false}}).merge(Json::object(more));
}

void reject_frame(Json& frame, std::string_view why) {
  frame.set("ok", false);
  frame.set("error", why);
}

bool is_captured(const Json& frame) { return frame["ok"].is_true() && frame["screenshot"].is_text(); }
