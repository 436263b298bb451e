// After a beat's work: Fusion is put in front, the view is proven on screen, and then it moves.

#include "bridge/show/choreography.h"
#include "bridge/show/placed_parts.h"
#include "bridge/tour/gestures.h"
#include "bridge/tour/screen_check.h"
#include "bridge/tour/tour_run.h"
#include "bridge/tour/voice.h"
#include "core/base/text.h"
#include "core/system/clock.h"

namespace {

// Turns a beat's finished work into a moving picture that is known to be on screen. check_and_move
// stages the window, brings the beat's document forward, checks the screen and, if the check
// passes, lets move_view narrate and play the gestures. Findings go into beat.step, where the beat
// loop reads them to judge the beat and to decide whether idling may move the view. The window,
// once found, is kept in `run` for later beats.
Json members_of(const Json& record, std::initializer_list<const char*> keys) {
  Json copy = Json::object();
  for (const char* key : keys) copy.set(key, record[key]);
  return copy;
}

void stage_window(TourRun& run, Beat& beat) {
  const MainWindow& window = *run.window;
  // The window is placed once per tour. The mark is kept in the tour's record, so later beats
  // leave the placement alone.
  if (!tour_record_get(run.tour, "placed").is_true()) {
    beat.step.set("placed", place_fusion_window(run.context, window));
    tour_record_set(run.tour, {{"placed", true}});
  }
  // Fusion is brought forward only if it isn't in front already.
  beat.step.set("foregrounded",
                tour_window_in_front(run.context, window.hwnd) ||
                    bring_fusion_to_front(run.context, window.hwnd, fill("the {} beat", {beat.plan.title})));
  const Json palette = park_activity_palette(run.context, tour_record_get(run.tour, "placedAtStart"));
  // Recorded when this call did the parking; a palette that was parked already leaves the earlier
  // entry as it is.
  if (palette["parked"].is_true() && !palette["already"].is_true())
    tour_record_set(run.tour, {{"palettePlaced", palette}});
}

/// Brings the beat's document forward, which needs the `wanted` electronics editor. Answers which editor was in front
/// before, and which is now.
Json bring_up_editor(TourRun& run, const Beat& beat, const char* wanted) {
  // Has to be read before bring_forward, which may change the document in front; comparing the two
  // ids tells whether it did.
  const Json before = run.context.addin("get_app_state")["data"];
  const Json after = bring_forward(run, beat);
  const bool switched = before["documentId"] != after["documentId"];
  Json editor = Json::object({{"want", wanted},
                              {"workspace", before["activeWorkspace"]},
                              {"productType", before["productType"]},
                              {"switched", switched}});
  if (switched) {
    editor.set("workspaceAfter", after["activeWorkspace"]);
    editor.set("productTypeAfter", after["productType"]);
  }
  // Either member is enough: for the schematic beat "Schematic" may appear in the workspace or in
  // the product type.
  editor.set("ok",
             contains(after["activeWorkspace"].as_text(), wanted) || contains(after["productType"].as_text(), wanted));
  return editor;
}

void bring_up(TourRun& run, Beat& beat) {
  // The sample beats set no document, so whatever they opened stays in front.
  if (beat.document.is_null()) return;
  const std::string_view key = beat.plan.key;
  if (key == "schematic" || key == "board2d")
    beat.step.set("editor", bring_up_editor(run, beat, key == "schematic" ? "Schematic" : "Board"));
  else
    bring_forward(run, beat);
}

std::vector<TourPart> parts_on_show(TourRun& run, const Beat& beat) {
  const std::string_view key = beat.plan.key;
  if (key != "schematic" && key != "board2d" && key != "board3d") return {};
  // Parts of a schematic are listed as instances, those of a board as elements, in 2D and 3D
  // alike.
  const char* entity = key == "schematic" ? "Instance" : "Element";
  const std::vector<TourPart> parts = list_design_parts(run.context, beat.document, entity);
  // An empty list is asked for once more after the wait. It may still be empty then, and the
  // choreography is planned without parts.
  if (!parts.empty() || run.tour.stop_requested) return parts;
  sleep_secs(3);  // a design that has just opened lists none
  return list_design_parts(run.context, beat.document, entity);
}

void move_view(TourRun& run, Beat& beat) {
  const std::string_view key = beat.plan.key;
  const std::vector<TourPart> parts = parts_on_show(run, beat);
  const std::vector<ChoreographyStep> plan = tour_choreography(key, parts, run.design.name);
  beat.step.set("parts", parts.size());
  tour_event(run.tour, "part-b", Json::object({{"key", key}}));
  narrate_part_b(run.tour, key);
  tour_event(run.tour, "motion-start",
             Json::object({{"kind", beat.space}, {"plan", plan_labels(plan)}, {"parts", parts.size()}}));

  // Runs the same plan each time it is called; only the event's name differs between the first
  // pass and the retry.
  const auto play = [&](const char* event) {
    const Json motion = tour_gestures(run.tour, run.context, run.window->hwnd, beat.space, plan);
    tour_event(run.tour, event, members_of(motion, {"gestures", "viewChanged", "aborted"}));
    return motion;
  };
  // Kept as a value of its own, because a retry replaces `motion` in the step and then files this
  // one under `firstPass`. There is one retry at most.
  const Json first_pass = beat.step.set("motion", play("motion-done"));
  if (motion_stood_still(first_pass) && !run.tour.stop_requested)
    beat.step.set("motion", play("motion-retry")).set("firstPass", first_pass);
}

}  // namespace

Json bring_forward(TourRun& run, const Beat& beat) {
  return run.context.addin("activate_document", Json::object({{"name", beat.document}}))["data"];
}

void check_and_move(TourRun& run, Beat& beat) {
  // If none is found, the next beat that gets here looks again.
  if (!run.window) run.window = find_fusion_window(run.context);
  if (!run.window) {
    beat.step.set("verified", Json::object({{"why", "no Fusion window"}}));
    return;
  }
  stage_window(run, beat);
  bring_up(run, beat);
  // The order matters: the check looks at what is on screen, so the window and the document must
  // be in front by now.
  const Json check = check_on_screen(run.tour, run.context, run.window->hwnd, beat.plan.title, beat.expected_title);
  beat.step.set("verified", check);
  tour_record_set(run.tour, {{"verified", check}});
  tour_event(run.tour, "verified", members_of(check, {"ok", "front", "painted", "stable"}));
  if (check["ok"].is_true()) return move_view(run, beat);
  const std::string why = fill("not verified: front={} title={} painted={} (top window: {})",
                               {json_text(check["front"]), json_text(check["title"]), json_text(check["painted"]),
                                json_text(check["frontTitle"])});
  // With no gestures in `motion`, the idling after this beat leaves the view alone. The details
  // stay in the step; the caption carries the shorter reason from beat_failure.
  beat.step.set("motion", Json::object({{"skipped", why}}));
}
