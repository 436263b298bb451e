#include "eda-checks/fabrication/cut_copper.h"

#include <algorithm>

#include "core/base/text.h"
#include "eda-checks/base/answers.h"
#include "eda-checks/base/copper.h"

namespace eda {
namespace {

using Kind = CopperPiece::Kind;

const Pad& pad_of(const CopperPiece& piece) { return static_cast<const Pad&>(*piece.record); }

/// Bare holes are pads without copper, and copper on no net joins nothing.
bool is_needed(const CopperPiece& piece) {
  return piece.kind == Kind::kPad ? has_copper(pad_of(piece)) : piece.net > 0;
}

/// "U1.3" or "a track of GND"
std::string piece_text(const BoardModel& board, const CopperPiece& piece) {
  const std::string label = copper_label(board, piece);
  return piece.kind == Kind::kPad ? label : fill("a {} of {}", {label, board.nets.text(piece.net)});
}

// ---- holes

std::vector<const Pad*> bare_holes(const BoardModel& board) {
  std::vector<const Pad*> holes;
  for (const std::vector<Pad>* pads : {&board.pads, &board.part_holes}) {
    for (const Pad& pad : *pads) {
      if (pad.drill > 0 && !has_copper(pad)) holes.push_back(&pad);
    }
  }
  return holes;
}

bool goes_through(const Pad& hole, const CopperPiece& piece) {
  return probe_segment_distance(piece.shape, hole.at, hole.at) < hole.drill / 2 - kGapTolerance;
}

// ---- milling

bool cuts(const OutlineLine& line, const CopperShape& shape) {
  return probe_segment_distance(shape, line.start, line.end) < line.width / 2 + kGapTolerance;
}

/// Whether a footprint mills in its own pad, or the line halves a plated hole, as for a castellated edge.
bool is_meant(const OutlineLine& line, const CopperPiece& pad) {
  const bool is_own = line.part > 0 && line.part == pad.part;
  const double drill = pad_of(pad).drill;
  return is_own || (drill > 0 && cuts(line, CopperShape::disc(hole_center(pad_of(pad)), drill / 2)));
}

/// Whether the piece ends in one of these pads, whose copper is cut anyway, and the line takes none of it elsewhere. A
/// footprint knows how far its own slot reaches.
bool is_cut_within(const OutlineLine& line, const CopperPiece& piece, const std::vector<const CopperPiece*>& pads) {
  constexpr double kStep = 0.05;  // mm
  const auto is_in_pad = [&](const CopperShape& shape) {
    return std::ranges::any_of(pads, [&](const CopperPiece* pad) {
      return pad->net == piece.net && shape_gap(shape, pad->shape) <= kGapTolerance;
    });
  };
  if (!is_in_pad(piece.shape)) return false;
  if (piece.shape.is_polygon || line.part > 0) return true;
  return std::ranges::all_of(points_between(piece.shape.a, piece.shape.b, kStep), [&](Point p) {
    const bool is_gone = point_segment_distance(p, line.start, line.end) < (line.width + kStep) / 2;
    return !is_gone || is_in_pad(CopperShape::disc(p, 0));
  });
}

/// What the line takes away, first of the pads.
std::vector<const CopperPiece*> lost_to(const OutlineLine& line, const std::vector<CopperPiece>& copper) {
  std::vector<const CopperPiece*> cut_pads, lost;
  for (const CopperPiece& piece : copper) {
    if (!is_needed(piece) || !cuts(line, piece.shape)) continue;
    if (piece.kind == Kind::kPad) {
      cut_pads.push_back(&piece);
      if (!is_meant(line, piece)) lost.push_back(&piece);
    } else if (!is_cut_within(line, piece, cut_pads)) {
      lost.push_back(&piece);
    }
  }
  return lost;
}

}  // namespace

Json copper_at_holes(const BoardModel& board) {
  const std::vector<const Pad*> holes = bare_holes(board);
  Json found = Json::array();
  for (const CopperPiece& piece : board_copper(board, {Kind::kPad, Kind::kTrack, Kind::kVia, Kind::kArc})) {
    if (!is_needed(piece)) continue;
    for (const Pad* hole : holes) {
      const bool is_own = piece.part > 0 && piece.part == hole->ref;
      if (is_own || !goes_through(*hole, piece)) continue;
      found.push_back(Json::object({{"hole", point_pair(hole->at)}, {"copper", piece_text(board, piece)}}));
    }
  }
  return found;
}

Json copper_at_milling(const BoardModel& board) {
  Json found = Json::array();
  if (board.milled_lines.empty()) return found;
  // Pads come first: what ends in a cut one is known by then.
  const std::vector<CopperPiece> copper = board_copper(board, {Kind::kPad, Kind::kTrack, Kind::kVia, Kind::kArc});
  std::vector<const BoardRecord*> told;
  for (const OutlineLine& line : board.milled_lines) {
    for (const CopperPiece* piece : lost_to(line, copper)) {
      if (std::ranges::find(told, piece->record) != told.end()) continue;
      told.push_back(piece->record);
      found.push_back(Json::object(
          {{"from", point_pair(line.start)}, {"to", point_pair(line.end)}, {"copper", piece_text(board, *piece)}}));
    }
  }
  return found;
}

}  // namespace eda
