// What each beat shows: the road from a library part to a real board in the user's cloud.

#include "bridge/cloud/cloud.h"
#include "bridge/documents/test_project.h"
#include "bridge/opening/open_library.h"
#include "bridge/packages3d/build_library.h"
#include "bridge/show/view.h"
#include "bridge/tour/captions.h"
#include "bridge/tour/tour_run.h"
#include "bridge/tour/voice.h"
#include "bridge/views/body_count.h"
#include "bridge/views/library_view.h"
#include "core/base/members.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/desktop/document_closing.h"
#include "core/system/clock.h"

namespace {

// Opens or makes what each beat shows, from the sample library to a board and a cloud search.
// do_beat_work picks the function by the beat's number; the function announces and narrates, does
// its work and reports success in beat.step. It also sets the document, expected title and space,
// which steer the check and the gestures that follow. Results that later beats need stay in `run`:
// the chip beat leaves the minted part, and the schematic beat leaves the board that both board
// beats show.
constexpr const char* kSampleTitle = "ZurnDemoSample";
constexpr int kBeatLineMs = 30000;
constexpr int kSecondLineMs = 20000;

// The fourth beat's line starts with "Fusion tour 4/8: ".
void announce(TourRun& run, const Beat& beat, std::string_view line, int milliseconds = kBeatLineMs) {
  tour_caption(run.tour,
               fill("Fusion tour {}/{}: {}", {std::to_string(beat.number), std::to_string(kTourBeats.size()), line}),
               milliseconds);
}

Json outcome_of(const Json& answer) {
  return Json::object({{"success", answer["success"]}, {"error", answer["error"]}});
}

/// Moves the camera in the beat's document, whatever the user has turned to.
void turn_view(TourRun& run, const Beat& beat, std::string_view view) {
  // Has to come first, because the view script is given no document to act on.
  bring_forward(run, beat);
  view_script_run(run.context, view);
}

// The sample part

Json tour_show_element(TourRun& run, std::string_view kind) {
  return show_library_view(run.context, run.sample.deviceset, kind, run.sample.library);
}

// The title set here is what the screen check compares with. beat.document stays null, so the
// check doesn't bring another document forward.
void begin_sample_beat(TourRun& run, Beat& beat, std::string_view line) {
  beat.expected_title = kSampleTitle;
  announce(run, beat, line);
  narrate_beat(run.tour, beat.plan.key);
}

void library_beat(TourRun& run, Beat& beat) {
  const TourSample& sample = run.sample;
  begin_sample_beat(run, beat,
                    fill("the sample library - {}, {} pins, {} pads",
                         {sample.deviceset, std::to_string(sample.pins), std::to_string(sample.pads)}));
  beat.conclude(handle_open_lbr(Json::object({{"filePath", sample.library}}), run.context));
  // The device view is noted but doesn't decide the beat: a library that opened counts as shown,
  // and failing here would end the whole tour.
  if (beat.ok()) beat.step.set("deviceView", outcome_of(tour_show_element(run, "dev")));
}

void symbol_beat(TourRun& run, Beat& beat) {
  begin_sample_beat(run, beat,
                    fill("the symbol - all {} pins, converted pin for pin", {std::to_string(run.sample.pins)}));
  beat.conclude(tour_show_element(run, "sym"));
}

void footprint_beat(TourRun& run, Beat& beat) {
  begin_sample_beat(run, beat,
                    fill("the footprint - {} pads on copper, mask and silk", {std::to_string(run.sample.pads)}));
  beat.conclude(tour_show_element(run, "pac"));
}

// Its 3D chip

BuildProgress chip_progress_caption(Tour& tour) {
  // Holds the tour by reference, so it must not outlive it. Parts without a URN get no caption.
  return [&tour](const Json& part, std::size_t done, std::size_t total) {
    if (part["wip_urn"].as_text().empty()) return;
    tour_caption(tour, fill("3D chip: part {} of {} minted and bound", {std::to_string(done), std::to_string(total)}),
                 kSecondLineMs);
  };
}

Json mint_chip(TourRun& run) {
  const TourSample& sample = run.sample;
  const Json part =
      Json::object({{"package", sample.package}, {"lbrPath", sample.library}, {"modelPath", sample.model}});
  // One part is sent, which is why bind_chip reads the first entry of the answer. The library is
  // named as both input and output, so the bound result goes to the same path.
  const Json request = Json::object({{"lbrPath", sample.library},
                                     {"parts", Json::array({part})},
                                     {"outLbrPath", sample.library},
                                     {"capture", false}});
  return build_library_3d_worker(run.context, request, chip_progress_caption(run.tour));
}

/// The answer of the minting: of the earlier one when the beat is played again.
Json bind_chip(TourRun& run, Beat& beat) {
  const bool reused = run.minted.has_value();
  const Json answer = reused ? *run.minted : mint_chip(run);
  const Json& part = answer["parts"][0];
  // Success alone isn't enough: at least one part must have been bound.
  run.chip_bound = answer["success"].is_true() && answer["partsBound"].as_int() >= 1;
  // Remembered only with a URN, since show_minted_chip opens the design by it. Without one
  // `run.minted` stays empty, the beat falls back to the STEP file, and playing it again mints
  // anew.
  if (run.chip_bound && !part["wip_urn"].as_text().empty()) run.minted = answer;
  beat.step.set("bind", Json::object({{"success", run.chip_bound},
                                      {"partsBound", answer["partsBound"]},
                                      {"error", answer["error"]},
                                      {"urn", part["wip_urn"].as_text()},
                                      {"dims_mm", part["dims_mm"]},
                                      {"reused", reused}}));
  tour_record_set(run.tour, {{"bound3d", run.chip_bound}});
  return answer;
}

void show_minted_chip(TourRun& run, Beat& beat) {
  const Json opened = run.context.addin("open_by_urn", Json::object({{"urn", beat.step["bind"]["urn"]}}));
  beat.step.set("open", outcome_of(opened));
  beat.conclude(opened);
  if (!beat.ok()) return;
  // Must be set before turn_view, which brings this document forward before it moves the camera.
  beat.document = opened["data"]["documentId"];
  tour_caption(run.tour,
               fill("The minted {} - a real design in your hub, bound to the footprint", {run.sample.package}),
               kSecondLineMs);
  turn_view(run, beat, view_iso_shaded_fragment());
}

void show_model_alone(TourRun& run, Beat& beat, const std::string& why) {
  tour_caption(run.tour, fill("3D chip from the STEP alone ({})", {why}), kSecondLineMs);
  const Json imported = run.context.addin(
      "import_step",
      Json::object({{"filePath", run.sample.model}, {"opens", opens("DesignProductType", Whose::scratch)}}));
  beat.step.set("fallback",
                Json::object({{"importStep", imported["success"]}, {"error", imported["error"]}, {"why", why}}));
  // What counts is whether the import opened a document, not the `success` it reports. Without a
  // document the beat keeps its failure.
  beat.document = document_opened_by(run.context, imported)["documentId"];
  if (beat.document.is_null()) return;
  beat.step.set("ok", true);
  turn_view(run, beat, view_iso_fragment());
}

void chip_beat(TourRun& run, Beat& beat) {
  beat.space = "3d";
  if (run.minted) {
    announce(run, beat, "the 3D chip this tour already minted and bound");
    // Without a narration slot the narrator beside the tour plays no fillers, so a replay that has
    // nothing to wait for stays quiet.
    narration_slot_clear(run.tour);
  } else {
    announce(run, beat, "minting the 3D chip from its STEP and binding it (about two minutes)", 60000);
    narrate_beat(run.tour, "chip");
  }
  // Both are needed for minting; if either is missing the beat fails before any cloud work starts.
  if (run.sample.package.empty() || !run.sample.model) {
    beat.step.set("error", "no STEP staged beside the sample library");
    return;
  }
  const Json answer = bind_chip(run, beat);
  // Goes by `run.minted` rather than by the answer, as only a part with a URN can be opened.
  if (run.minted && !run.tour.stop_requested) show_minted_chip(run, beat);
  // Covers both a part that wasn't minted and a minted design that didn't open. In the second case
  // the answer may hold no error, and the caption then says "cloud bind unavailable".
  if (!beat.ok() && !run.tour.stop_requested)
    show_model_alone(run, beat, first_chars(text_member(answer, "error", "cloud bind unavailable"), 90));
}

// A board

std::optional<HubBoard> find_hub_board(TourRun& run) {
  // A URN that comes with the design wins and needs no search; its project is left empty.
  if (run.design.urn) return HubBoard{*run.design.urn, ""};
  // Takes the result of the search that was started ahead, which can be collected once.
  if (run.hub_search.valid()) return run.hub_search.get();
  return tour_cloud_search(run.context, run.design.name);  // the beat is played again
}

/// Names the design: without that Fusion would show the view of the one in front, which may be the user's by now.
void show_view(TourRun& run, Beat& beat, std::string_view command, const Json& design_id) {
  // Fusion's answer may name another document than the one asked for, so the document and the
  // expected title are taken from the answer.
  const Json shown = run.context.addin(command, Json::object({{"documentName", design_id}}));
  beat.conclude(shown);
  beat.document = shown["data"]["documentId"];
  beat.expected_title = shown["data"]["activeDocument"].as_text();
}

void show_hub_schematic(TourRun& run, Beat& beat, const HubBoard& board) {
  const std::string& name = run.design.name;
  announce(run, beat, fill("opening the {} board from your hub (about a minute)", {name}), 90000);
  narrate_beat(run.tour, "schematic");
  const Json opened = run.context.addin("open_by_urn", Json::object({{"urn", board.urn}}));
  beat.step.set("open", Json::object({{"urn", board.urn}, {"project", board.project}}).merge(outcome_of(opened)));
  // Returns without concluding the beat, because schematic_beat can still turn to a generated
  // board.
  if (!opened["success"].is_true()) return;
  const Json& design = opened["data"]["documentId"];
  show_view(run, beat, "show_schematic", design);
  if (!beat.ok()) return;
  // Set only once the schematic is on show. Until then `hub_board_shown` stays false, which is
  // what sends schematic_beat to the generated board.
  run.board = design;
  run.hub_board_shown = true;
  tour_caption(run.tour, fill("The {} schematic - every net and part as the designer drew it", {name}), kSecondLineMs);
}

void show_generated_schematic(TourRun& run, Beat& beat, const char* why) {
  announce(run, beat, fill("{} - generating a board around {} instead", {why, run.sample.deviceset}), 60000);
  narrate_beat(run.tour, "schematic-solo");
  const Json made = make_test_project(
      Json::object({{"libraryPath", run.sample.library}, {"deviceset", run.sample.deviceset}}), run.context);
  beat.step.set("makeProject", outcome_of(made).merge(Json::object({{"why", why}})));
  // Concluding with this answer hands its error to the step, as there is no further fallback.
  if (!made["success"].is_true()) return beat.conclude(made);
  // Stored before the schematic is shown, so the board beats have their board even if this view
  // fails.
  run.board = made["brdDocumentId"];
  show_view(run, beat, "show_schematic", made["schDocumentId"]);
  if (beat.ok())
    tour_caption(run.tour, fill("The schematic: {} wired into a real sheet", {run.sample.deviceset}), kSecondLineMs);
}

void schematic_beat(TourRun& run, Beat& beat) {
  // Cleared first because the beat may be played again: otherwise the board beats could show the
  // board of the earlier round.
  run.hub_board_shown = false;
  run.board = nullptr;
  const std::optional<HubBoard> board = find_hub_board(run);
  if (board && !run.tour.stop_requested) show_hub_schematic(run, beat, *board);
  if (!run.hub_board_shown && !run.tour.stop_requested) {
    // The two reasons tell a board that was found but couldn't be shown from one that wasn't
    // found.
    const char* why =
        board ? "the hub board did not open" : "your hub has no board by that name, or APS is not signed in";
    show_generated_schematic(run, beat, why);
  }
  beat.step.set("hubBoard", run.hub_board_shown);
}

void show_board(TourRun& run, Beat& beat, std::string_view command, std::string_view how) {
  // This happens when the schematic beat neither opened nor made a board. The beat then fails with
  // this error and the tour moves on.
  if (run.board.is_null()) {
    beat.step.set("error", "the tour has no board open");
  } else {
    announce(run, beat, fill("the {} in {}", {run.hub_board_shown ? run.design.name : "board", how}));
    // A generated board has clips of its own: "board2d-solo" instead of "board2d".
    narrate_beat(run.tour, std::string(beat.plan.key) + (run.hub_board_shown ? "" : "-solo"));
    show_view(run, beat, command, run.board);
  }
  beat.step.set("activatedBoard", beat.ok());
}

void board2d_beat(TourRun& run, Beat& beat) {
  show_board(run, beat, "show_2d_board", "2D - real copper, real routing");
  // After a failure the earlier design stays, so the 3D beat still has something to try.
  if (beat.ok()) run.board = beat.document;  // a design from the hub shows its board in a document of its own
}

/// Fusion answers before it has built the board's bodies.
bool wait_for_bodies(TourRun& run) {
  // Asks every two seconds for up to 90 seconds; a stop ends the wait early. On false the 3D beat
  // carries on and just records it as `designActive`.
  for (const double deadline = now_secs() + 90; now_secs() < deadline && !run.tour.stop_requested; sleep_secs(2))
    if (prove_count_f3d_bodies(run.context).bodies >= 1) return true;
  return false;
}

void board3d_beat(TourRun& run, Beat& beat) {
  beat.space = "3d";
  // The chip was bound in the sample library, so only a board generated from that library carries
  // it, not the one from the hub.
  const bool carries_chip = run.chip_bound && !run.hub_board_shown;
  show_board(run, beat, "show_3d_board", carries_chip ? "3D, carrying the chip minted a minute ago" : "3D");
  if (!beat.ok()) return;
  beat.step.set("designActive", wait_for_bodies(run));
  sleep_secs(1.5);  // until they are drawn
  // Comes after the wait, so that the camera turns on a board whose bodies are there.
  turn_view(run, beat, view_iso_fragment());
}

// The cloud

void aps_beat(TourRun& run, Beat& beat) {
  // Tells play_beat that there is no view to check or move.
  beat.space = "none";
  // A shortened name finds more: "STM32F407VG" is searched as "STM32F40".
  const std::string query = first_chars(run.sample.deviceset, 8);
  const double started = now_secs();
  const Json answer = handle_aps_search(Json::object({{"query", query}, {"limit", 5}}), run.context);
  // Set before the answer is looked at: a search that couldn't run is recorded as skipped, not as
  // a failed beat.
  beat.step.set("ok", true);
  if (answer["success"].is_true()) {
    const std::size_t hits = answer["data"]["results"].size();
    announce(run, beat,
             fill("cloud search - {} hits for {} in {} s, never charged",
                  {std::to_string(hits), query, fixed_text(now_secs() - started, 1)}),
             kSecondLineMs);
    beat.step.set("hits", hits);
  } else {
    announce(run, beat, "cloud search skipped - not signed in to APS", kSecondLineMs);
    beat.step.set("skipped", first_chars(text_member(answer, "error", "not signed in"), 100));
  }
  narrate_beat(run.tour, "aps");
}

/// In the order of `kTourBeats`.
constexpr std::array kBeatWork = {library_beat,   symbol_beat,  footprint_beat, chip_beat,
                                  schematic_beat, board2d_beat, board3d_beat,   aps_beat};
// Compares the counts, not the order: two swapped entries would still compile and play under each
// other's titles.
static_assert(kBeatWork.size() == kTourBeats.size());

}  // namespace

// Beat numbers start at 1 and the table at 0, so beat 4 runs entry 3, chip_beat.
void do_beat_work(TourRun& run, Beat& beat) { kBeatWork[beat.number - 1](run, beat); }
