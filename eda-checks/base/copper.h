// The board's copper, piece by piece: what new copper and parts keep clear of.
//
// On one layer, `pad_on_layer` and `via_on_layer` give it exactly as files for a fab have it.
#pragma once

#include <climits>
#include <string>
#include <vector>

#include "eda-checks/base/board_model.h"
#include "eda-checks/base/box_index.h"
#include "eda-checks/base/clearances.h"

namespace eda {

/// The layer of copper that goes through the whole board.
inline constexpr NameId kEveryLayer = INT_MAX;

struct CopperPiece {
  enum Kind { kPad, kTrack, kArc, kVia, kDrawn };

  Kind kind;
  const BoardRecord* record;  // of the board's list of this kind
  NameId net, layer;
  CopperShape shape;
  NameId part = 0;  // that it belongs to; 0 for the board's own

  CopperKind rule_kind() const {
    return kind == kPad ? CopperKind::pad : kind == kVia ? CopperKind::via : CopperKind::wire;
  }
};

/// All pieces of these kinds, kind by kind. Pours and the lines of their hatching are
/// none: they give way when they are poured again. A hole counts as copper where it is larger than its pad.
///
/// What goes through the board comes once for each layer where it has rings of its own inside. A ring that was removed
/// there counts as large as outside: it comes back once something joins it.
std::vector<CopperPiece> board_copper(const BoardModel& board,
                                      const std::vector<CopperPiece::Kind>& kinds = {
                                          CopperPiece::kPad, CopperPiece::kTrack, CopperPiece::kVia, CopperPiece::kArc,
                                          CopperPiece::kDrawn});

/// All copper that is on one of these nets, and all the other.
std::vector<CopperPiece> copper_on(const BoardModel& board, const NameSet& nets);
std::vector<CopperPiece> copper_beside(const BoardModel& board, const NameSet& nets);

/// A pad's label, else "track", "via" or "copper".
std::string copper_label(const BoardModel& board, const CopperPiece& piece);

/// A track or a via that is planned.
struct NewCopper {
  CopperKind kind;
  NameId net;
  double width;
};

/// Finds the pieces near new copper, and tells whether it keeps its distance from them.
class CopperIndex {
 public:
  CopperIndex(const BoardModel& board, std::vector<CopperPiece> pieces, Clearances clearances);

  /// Whether everything within half its width of the line a-b on `layer` keeps its distance from other nets there. On
  /// `kEveryLayer` that is from every piece.
  bool has_room(const NewCopper& copper, NameId layer, Point a, Point b) const;
  /// The same for a via through the board, with its rings inside and outside.
  bool has_room_for_via(NameId net, Point at, const ViaRings& via) const;
  const Clearances& clearances() const { return clearances_; }
  /// How far that copper must stay from this piece.
  double apart(const NewCopper& copper, const CopperPiece& piece) const {
    return clearances_.between(copper.kind, copper.net, piece.rule_kind(), piece.net);
  }
  /// The pieces on `layer` whose bounds touch `area`, in their order.
  std::vector<const CopperPiece*> near(NameId layer, const Box& area) const;
  /// The pieces that such copper may come too close to.
  std::vector<const CopperPiece*> near(const NewCopper& copper, NameId layer, Point a, Point b) const {
    return near(layer, segment_box(a, b).grown(copper.width / 2 + clearances_.widest()));
  }

 private:
  template <typename Counts>
  bool is_clear(const NewCopper& copper, Point a, Point b, Counts counts) const;

  std::vector<CopperPiece> pieces_;
  Clearances clearances_;
  BoxIndex index_;
  NameId top_, bottom_;
};

/// Every drilled hole, whatever its net: drills break through thin walls.
class HoleIndex {
 public:
  /// `wall` is the least board between two holes.
  HoleIndex(const BoardModel& board, double wall);

  bool has_room(Point at, double drill) const;

 private:
  std::vector<CopperShape> holes_;
  double wall_;
  BoxIndex index_;
};

}  // namespace eda
