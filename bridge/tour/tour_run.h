// The guided tour's own thread: set-up, the beats, the end.
#pragma once

#include <future>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "bridge/show/window_staging.h"
#include "bridge/tour/beat_plan.h"
#include "bridge/tour/hub_search.h"
#include "bridge/tour/tour.h"

/// The staged copy of the sample library, which holds one part.
struct TourSample {
  std::string library;  // its path
  std::string deviceset;
  std::string package;
  std::size_t pins = 0, pads = 0;
  std::optional<std::string> model;  // the path of the part's STEP file
};

/// The design whose board the tour is to show, as its caller named it.
struct TourDesign {
  std::string name;
  std::optional<std::string> urn;
};
/// For the request's thread: only there the answer tells which arguments were ignored.
TourDesign tour_design(const Json& args);

/// What the beats share. Only the tour's thread sees it.
struct TourRun {
  TourRun(const std::shared_ptr<Tour>& tour, const TourDesign& design);

  Tour& tour;
  HandlerContext context;  // see `tour_context`
  const double started_at;
  const TourDesign design;

  TourSample sample;
  std::future<std::optional<HubBoard>> hub_search;
  std::optional<MainWindow> window;
  /// The records of the beats before the next one: going back takes some off.
  std::vector<Json> steps;

  std::optional<Json> minted;  // the chip isn't minted twice
  bool chip_bound = false;
  bool hub_board_shown = false;
  Json board;  // the documentId of the board, or of the design with it; null while the tour has none
};

/// One pass through one beat.
struct Beat {
  const PlannedBeat& plan;
  std::size_t number;  // from 1
  Json step;           // its entry of the record's `steps`
  std::string space = "2d";
  std::string expected_title = {};
  Json document = {};  // the id of what it shows; null for the sample library, and for what isn't open

  bool ok() const { return step["ok"].is_true(); }
  /// `answer` decides whether the beat went well.
  void conclude(const Json& answer);
};

enum class TourOutcome { complete, stopped, failed };

/// Plays a tour that `tour_begin` made, and leaves its record in a final state whatever happens.
void tour_supervisor(const std::shared_ptr<Tour>& tour, const TourDesign& design);

/// Empty when the beats can begin, else why there is no sample library.
std::string tour_set_up(TourRun& run);
TourOutcome play_beats(TourRun& run);
/// Opens what the beat shows, with a caption and the narration.
void do_beat_work(TourRun& run, Beat& beat);
/// Puts the beat's document in front of what the user may have turned to. Answers what is in front then.
Json bring_forward(TourRun& run, const Beat& beat);
/// Makes sure that the audience sees it, then moves the view.
void check_and_move(TourRun& run, Beat& beat);
/// Why a beat counts as failed, in words for a caption; nothing when it went well.
std::optional<std::string> beat_failure(const Json& step);
/// Tells how it went, closes the tour's documents and gives the user their window back.
void tour_end(TourRun& run, TourOutcome outcome);
