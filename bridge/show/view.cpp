/*
 * Turns a view request into WINDOW commands for an electronics editor or into Python for the 3D
 * camera; handle_view picks the branch by `space`. The 2D branch shares a remembered box: a
 * completed pan stores its target there, a fit or zoom clears it, and a later pan without its own
 * `from` starts at it. The 3D branch builds a fragment, which view_script_run places in the
 * embedded script and runs. The view_iso functions only return such fragments, for a caller to
 * run.
 */
#include "bridge/show/view.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <optional>
#include <span>

#include "core/base/arguments.h"
#include "core/base/numbers.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/channels/scripts.h"
#include "core/context.h"
#include "core/system/clock.h"

namespace {

/// An answer of the add-in, with what was asked of it.
Json labelled(Json answer, std::string_view action, std::string_view space) {
  answer.set("action", action);
  answer.set("space", space);
  return answer;
}

// The electronics editors

/// x1, y1, x2, y2 in millimetres.
using Box = std::array<double, 4>;

/// Where the last pan ended, so that the next one glides on from there. Fusion doesn't tell what an editor shows.
class RememberedBox {
 public:
  // Hands out a copy made under the lock, so no caller reads the box while another thread replaces
  // it.
  std::optional<Box> get() const {
    const std::lock_guard lock(mutex_);
    return box_;
  }
  void set(const std::optional<Box>& box) {
    const std::lock_guard lock(mutex_);
    box_ = box;
  }

 private:
  mutable std::mutex mutex_;
  std::optional<Box> box_;
};

// Shared by the 2D calls of the whole process, whichever editor is in front.
RememberedBox view_state_box;

// A wrong count or a single non-number rejects the whole box. pan_editor relies on this both to
// refuse a bad target and to notice that no usable `from` was given.
std::optional<Box> box_of(const Json& corners) {
  if (corners.items().size() != 4 || !std::ranges::all_of(corners.items(), &Json::is_number)) return std::nullopt;
  return Box{corners[0].as_double(), corners[1].as_double(), corners[2].as_double(), corners[3].as_double()};
}

Json box_json(const Box& box) { return Json::array({box[0], box[1], box[2], box[3]}); }

/// Slow to start and slow to arrive; `progress` runs from 0 to 1.
Box box_on_the_way(const Box& start, const Box& target, double progress) {
  // At progress 0.25 this gives 0.0625 * 2.5, about 0.156 of the way; at 0.5 exactly half; at 1
  // exactly 1, so the last frame lands on the target.
  const double eased = progress * progress * (3 - 2 * progress);
  Box box;
  for (std::size_t i = 0; i < box.size(); ++i) box[i] = start[i] + (target[i] - start[i]) * eased;
  return box;
}

/// Past the gates, which would take longer than a frame.
Json electron_run_text(HandlerContext& context, const std::string& text) {
  return addin_post(context, "execute_text_command", Json::object({{"command", "Electron.run " + text}}), 8);
}

Json window_box_command(HandlerContext& context, const Box& box) {
  const auto corner = [&](std::size_t i) { return fixed_text(box[i], 3); };
  return electron_run_text(context,
                           fill("WINDOW ({}mm {}mm) ({}mm {}mm)", {corner(0), corner(1), corner(2), corner(3)}));
}

// WINDOW without corners redraws and leaves the visible box alone. The answer is dropped, so a
// failed redraw doesn't turn a finished move into a failure.
void redraw_editor(HandlerContext& context) {
  sleep_secs(0.15);
  electron_run_text(context, "WINDOW");
}

Json zoom_editor(HandlerContext& context, std::string_view action, const Json& zoom) {
  Json answer = context.addin("electron_zoom", zoom);
  // After a fit or zoom the visible box is unknown, and gliding from the old one would make the
  // next pan jump back first. It is cleared whatever the add-in answered.
  view_state_box.set(std::nullopt);
  redraw_editor(context);
  return labelled(std::move(answer), action, "2d");
}

Json pan_editor(const Json& args, HandlerContext& context) {
  const std::optional<Box> target = box_of(Json::array({args["x1"], args["y1"], args["x2"], args["y2"]}));
  if (!target) return failure("bad_args", "pan needs x1, y1, x2, y2 in mm");
  std::optional<Box> start = box_of(args["from"]);
  // An explicit `from` wins over the remembered box. With neither, `start` stays empty and the pan
  // becomes a single jump.
  if (!start) start = view_state_box.get();

  // At least one frame, so that `steps` of 0 still reaches the target and the division below has
  // no zero divisor.
  const std::int64_t frames = start ? std::max<std::int64_t>(count_arg(args, "steps", 6), 1) : 1;
  for (std::int64_t frame = 1; frame <= frames; ++frame) {
    // Counting begins at 1 because the start needs no frame of its own: with 6 steps the first
    // frame is at 1/6, eased to about 0.074.
    const double progress = static_cast<double>(frame) / static_cast<double>(frames);
    const Json shown = window_box_command(context, box_on_the_way(start.value_or(*target), *target, progress));
    // The first failed frame ends the pan with the add-in's own answer, and the remembered box is
    // not updated.
    if (!shown["success"].is_true()) return labelled(shown, "pan", "2d");
    if (start) sleep_secs(static_cast<double>(count_arg(args, "frameDelayMs", 120)) / 1000);
  }
  redraw_editor(context);
  view_state_box.set(target);
  return labelled(
      success({{"frames", frames}, {"box", box_json(*target)}, {"from", start ? box_json(*start) : Json()}}), "pan",
      "2d");
}

Json move_editor(const std::string& action, const Json& args, HandlerContext& context) {
  if (action == "fit") return zoom_editor(context, action, Json::object({{"fit", true}}));
  if (action == "zoom")
    return zoom_editor(
        context, action,
        Json::object({{"factor", number_arg(args, "factor", 1.6)}, {"steps", count_arg(args, "steps", 14)}}));
  if (action == "pan") return pan_editor(args, context);
  return failure("bad_args", "2D actions: fit | zoom {factor} | pan {x1,y1,x2,y2}",
                 "space:\"2d\" drives the active schematic, board or library editor through Fusion's WINDOW commands.");
}

// The camera of a design

struct FusionName {
  // The word a caller uses, and the member of Fusion's API enumeration it stands for.
  std::string_view ours, fusions;
};

constexpr std::string_view kIsoOrientation = "IsoTopRightViewOrientation";
constexpr FusionName kOrientations[] = {
    {"iso", kIsoOrientation},
    {"top", "TopViewOrientation"},
    {"front", "FrontViewOrientation"},
    {"right", "RightViewOrientation"},
    {"back", "BackViewOrientation"},
    {"left", "LeftViewOrientation"},
    {"bottom", "BottomViewOrientation"},
};

constexpr std::string_view kShadedWithEdges = "ShadedWithVisibleEdgesOnlyVisualStyle";
constexpr FusionName kStyles[] = {
    {"shaded-edges", kShadedWithEdges},
    {"shaded", "ShadedVisualStyle"},
    {"wireframe", "WireframeVisualStyle"},
    {"hidden-edges", "ShadedWithHiddenEdgesVisualStyle"},
    {"wireframe-hidden", "WireframeWithHiddenEdgesVisualStyle"},
};

// Nothing for an unknown word, which is how camera_line tells an orientation from its other
// actions.
std::optional<std::string_view> fusion_name(std::span<const FusionName> names, std::string_view ours) {
  const auto found = std::ranges::find(names, ours, &FusionName::ours);
  return found == names.end() ? std::nullopt : std::optional(found->fusions);
}

std::string orient_line(std::string_view orientation, std::string_view fit) {
  return fill("orient(adsk.core.ViewOrientations.{}, {})", {orientation, fit});
}

std::string style_line(std::string_view style) { return fill("vp.visualStyle=adsk.core.VisualStyles.{}", {style}); }

std::string view_style_fragment(const Json& args) {
  const std::string wanted = word_arg(
      args, "style", {"shaded-edges", "shaded", "hidden-edges", "wireframe", "wireframe-hidden"}, "shaded-edges");
  // value() throws when the word has no entry, so a style added to the list above needs one in
  // kStyles too.
  const std::string_view style = fusion_name(kStyles, wanted).value();
  return fill("{}; vp.refresh()\nout={'action':'style','style':'{}'}", {style_line(style), style});
}

/// The line of Python that moves the camera; nothing for an action that is none of those.
std::optional<std::string> camera_line(const std::string& action, const Json& args) {
  // Only an explicit false turns `smooth` or `fit` off; a missing member means True.
  const auto flag = [&](std::string_view key) { return args[key].is_false() ? "False" : "True"; };
  // Arguments enter the Python line as numbers printed anew, not as the caller's own text.
  const auto number = [&](std::string_view key, double fallback = 0) {
    return plain_number_text(number_arg(args, key, fallback));
  };
  if (action == "fit") return fill("c=cam(); c.isFitView=True; put(c, {})", {flag("smooth")});
  if (action == "home") return fill("vp.goHome({})", {flag("smooth")});
  if (const auto orientation = fusion_name(kOrientations, action)) return orient_line(*orientation, flag("fit"));
  if (action == "orbit") return fill("orbit({})", {number("degrees", 40)});
  if (action == "tilt") return fill("tilt({})", {number("degrees", -25)});
  if (action == "focus") return fill("focus({},{},{})", {number("x"), number("y"), number("z")});
  // The script's zoom takes the reciprocal: factor 2 becomes 0.5. The floor of 0.05 keeps zero and
  // negative factors from breaking the division; factor 0 gives 20.
  if (action == "zoom")
    return fill("zoom({})", {plain_number_text(1 / std::max(number_arg(args, "factor", 1.33), 0.05))});
  if (action == "pan") return fill("pan({},{})", {number("dx"), number("dy")});
  return std::nullopt;
}

// The action is quoted into `out` only after camera_line has recognised it, so no arbitrary text
// gets between those quotes.
std::optional<std::string> camera_fragment(const std::string& action, const Json& args) {
  if (action == "style") return view_style_fragment(args);
  const std::optional<std::string> line = camera_line(action, args);
  if (!line) return std::nullopt;
  return fill("{}\nout={'action':'{}'}", {*line, action});
}

Json move_camera(const std::string& action, const Json& args, HandlerContext& context) {
  const std::optional<std::string> fragment = camera_fragment(action, args);
  if (!fragment)
    return failure("bad_args",
                   "action must be fit | home | iso | top | front | right | back | left | bottom | orbit {degrees} | "
                   "tilt {degrees} | zoom {factor} | pan {dx,dy} | focus {x,y,z in cm} | style {style}",
                   "3D actions move the active Design's camera; pass space:\"2d\" for a schematic, board or library "
                   "editor.");
  Json answer = labelled(view_script_run(context, *fragment), action, "3d");
  // The script reports a missing design by exception name; this becomes an error code with advice,
  // and the script's error text is kept.
  if (answer["exception"] == Json("No3dDesign"))
    answer.merge(failure("no_3d_design", answer["error"].as_text(),
                         "Pass space:\"2d\" for a schematic, board or library editor, or bring a 3D design to the "
                         "front with fusion_show_3d_board or fusion_activate_document."));
  if (answer["success"].is_true())
    answer.set("_hint",
               "Verify by capture: desktop_screenshot_window before and after; the tour records viewChanged this way.");
  return answer;
}

}  // namespace

Json handle_view(const Json& args, HandlerContext& context) {
  // Lowered once here, so that both branches can compare exactly.
  const std::string action = lower(text_arg(args, "action"));
  if (word_arg(args, "space", {"2d", "3d"}) == "2d") return move_editor(action, args, context);
  return move_camera(action, args, context);
}

Json view_script_run(HandlerContext& context, std::string_view fragment) {
  // The fragment replaces the marker in the script's text, so it must be valid Python at that
  // spot; it may span several lines.
  return run_script(context, fill_names(embedded_script("scripts/view_script.py"), {{"# THE MOVE", fragment}}));
}

std::string view_iso_fragment() { return orient_line(kIsoOrientation, "True") + "\nout={'iso': True}"; }

// The style is set before the camera turns; `out` comes from the iso part alone.
std::string view_iso_shaded_fragment() { return style_line(kShadedWithEdges) + "\n" + view_iso_fragment(); }
