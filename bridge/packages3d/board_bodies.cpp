/*
 * Reads the open board's parts as boxes: it shows the 3D board, runs a script that measures the
 * bodies, goes back to the 2D board, and turns the rows into the reply. BodyList takes the parts
 * one at a time and converts board coordinates into heights above the surface each part sits on.
 * It also compares each body with the board model and notes the ones out of place. The list keeps
 * pointers into the board model, which therefore has to outlive it.
 */
#include "bridge/packages3d/board_bodies.h"

#include <algorithm>
#include <array>
#include <set>
#include <string>
#include <unordered_map>

#include "bridge/common/design_look.h"
#include "core/base/json_copy.h"
#include "core/base/numbers.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/context.h"

namespace {

constexpr std::string_view kHint =
    "A box per part, or per sub-assembly for a part whose model is an assembly (a molecule's own board, its connector, "
    "its pins): footprint rectangle and height range above the surface it sits on. Parts in noBody have no 3D model, "
    "so no height.";
constexpr std::string_view kSuspectHint =
    "suspect names parts whose 3D body is not where the board puts the part (off its footprint, floating or sunk): fix "
    "the library model's origin or orientation, or let Fusion update the 3D PCB, before trusting a height check on "
    "them. Parts in noBody have no 3D model.";
constexpr std::string_view kSurfaceNote =
    "z0/z1 are above the board's core surface on the part's side (below it for bottom parts): the copper and paste a "
    "part sits on are inside z0";
constexpr std::string_view kNoBoardBody =
    "the 3D PCB has no Board body: Fusion has not built the 3D board for this design";

// How far a body may be off before it is reported, in the order beside, above and into the board.
// The comparisons are strict, so a body exactly 0.5 mm above the surface still passes.
constexpr double kBesideMm = 0.5, kFloatingMm = 0.5, kSunkMm = 0.2;

/// [minX, minY, minZ, maxX, maxY, maxZ] in mm, in the board's frame.
using Box3d = std::array<double, 6>;

// Also serves the ten-number rows of sub-assemblies, whose last four numbers describe the turned
// rectangle. It doesn't check the length; `add` does that for the box of a part.
Box3d first_six(const Json& row) {
  Box3d box{};
  for (std::size_t i = 0; i < box.size(); ++i) box[i] = row[i].as_double();
  return box;
}

bool has_no_size(const Box3d& box) {
  // All three extents must vanish. A flat body, with no height but with some width, still counts
  // as a body.
  return box[3] - box[0] < 1e-6 && box[4] - box[1] < 1e-6 && box[5] - box[2] < 1e-6;
}

double rounded(double mm) { return round_to(mm, 3) + 0.0; }  // never -0

/// The two faces of the board, which heights are counted from.
struct Surfaces {
  double bottom, top;

  struct Heights {
    double z0, z1;
  };
  // z0 is the end nearer the board on both sides, so a bottom part has to swap its limits. With
  // the faces at 0 and 1.6, a top part from 1.6 to 3.1 gets 0..1.5, and a bottom part from -2 to 0
  // gets 0..2.
  Heights heights(const Box3d& box, bool on_bottom) const {
    return on_bottom ? Heights{bottom - box[5], bottom - box[2]} : Heights{box[2] - top, box[5] - top};
  }
  // With the lower face at 0, a top part reaching down to -1.4 comes out 1.4 mm beyond it. A part
  // that stays within the board gives 0, not a negative length.
  double past_far_side(const Box3d& box, bool on_bottom) const {
    return std::max(0.0, on_bottom ? box[5] - top : bottom - box[2]);
  }
};

/// The body's rectangle as it is turned on the board. Its four numbers begin at `first` in the row.
void body_turned_rect(const Json& part, const Json& row, std::size_t first, Json& body) {
  constexpr std::string_view kKeys[] = {"cx", "cy", "w", "h"};
  for (std::size_t i = 0; i < std::size(kKeys); ++i) body.set(kKeys[i], rounded(row[first + i].as_double()));
  // The angle comes from the part even when the rectangle is that of a sub-assembly, so all the
  // rows of one part share it.
  body.set("rotation", rounded(part["rotation"].as_double()));
}

// x and y stay board coordinates, while z0 and z1 are heights counted from the part's own side.
void set_box(const Box3d& box, Surfaces::Heights heights, Json& body) {
  body.set("x0", rounded(box[0]));
  body.set("y0", rounded(box[1]));
  body.set("x1", rounded(box[3]));
  body.set("y1", rounded(box[4]));
  body.set("z0", rounded(heights.z0));
  body.set("z1", rounded(heights.z1));
}

/// Collects the bodies and what is wrong with them, part by part.
class BodyList {
 public:
  // The map holds addresses inside `board`, so `board` must stay alive and unchanged while the
  // list is in use. A reference that occurs twice keeps its later component. One drilled pad is
  // enough to make the whole part through-hole.
  BodyList(const Surfaces& surfaces, const Json& board) : surfaces_(surfaces) {
    for (const Json& component : board["components"].items())
      if (component["ref"].is_text()) components_[component["ref"].as_text()] = &component;
    for (const Json& pad : board["pads"].items())
      if (pad["drill"].as_double() > 0) through_hole_.insert(pad["ref"].as_text());
  }

  void add(const Json& part) {
    const Box3d box = first_six(part["box"]);
    // A part whose box is missing, incomplete or without extent goes to no_body and is left out of
    // the count of parts.
    if (part["box"].size() != box.size() || has_no_size(box)) {
      no_body.push_back(part["ref"]);
      return;
    }
    // Counts parts, not entries: a part with three sub-assemblies adds one here and three to
    // `bodies`.
    ++parts;
    const auto found = components_.find(part["ref"].as_text());
    const Json* component = found == components_.end() ? nullptr : found->second;
    const std::string side = side_of(component, box);
    const bool on_bottom = side == "bottom", through_hole = through_hole_.contains(part["ref"].as_text());
    const Surfaces::Heights heights = surfaces_.heights(box, on_bottom);

    Json body = Json::object({{"ref", part["ref"]}, {"side", side}});
    set_box(box, heights, body);
    body.set("package", part["package"]);
    if (part["turned"].size() == 4) body_turned_rect(part, part["turned"], 0, body);
    if (through_hole) {
      body.set("throughHole", true);
      body.set("leadsPastFarSideMm", rounded(surfaces_.past_far_side(box, on_bottom)));
    }
    add_bodies(part, body, on_bottom);
    // Judges the box of the whole part, so a raised sub-assembly isn't reported as floating.
    add_suspicion(part["ref"], component, box, heights, through_hole);
  }

  Json tallest_body(std::string_view side) const {
    const Json* tallest = nullptr;
    for (const Json& body : bodies.items()) {
      if (body["side"].as_text() != side) continue;
      // On equal heights the later body wins. The height compared is the one above the body's own
      // side, and a side without bodies yields null.
      if (!tallest || body["z1"].as_double() >= (*tallest)["z1"].as_double()) tallest = &body;
    }
    return tallest ? Json::object({{"ref", (*tallest)["ref"]}, {"heightMm", (*tallest)["z1"]}}) : Json();
  }

  Json bodies = Json::array(), no_body = Json::array(), suspect = Json::array();
  int parts = 0;

 private:
  std::string side_of(const Json* component, const Box3d& box) const {
    // The board model decides where it can. Otherwise the middle of the box is held against the
    // middle of the board: with faces at 0 and 1.6, a box from -1 to 0 has its middle at -0.5,
    // below 0.8, and so is on the bottom. An exact tie counts as top.
    if (component && (*component)["side"].is_text()) return (*component)["side"].as_text();
    return (box[2] + box[5]) / 2 < (surfaces_.bottom + surfaces_.top) / 2 ? "bottom" : "top";
  }

  /// One entry, or one for each sub-assembly of the part.
  void add_bodies(const Json& part, const Json& body, bool on_bottom) {
    if (part["boxes"].size() < 2) {
      bodies.push_back(body);
      return;
    }
    for (const Json& row : part["boxes"].items()) {
      Json one = body;
      // The copy brings along the rectangle of the whole part, which would be wrong for one piece
      // of it. It is set anew only when the row carries its own four numbers.
      for (const std::string_view key : {"cx", "cy", "w", "h", "rotation"}) one.erase(key);
      const Box3d box = first_six(row);
      set_box(box, surfaces_.heights(box, on_bottom), one);
      if (row.size() == 10) body_turned_rect(part, row, 6, one);
      bodies.push_back(std::move(one));
    }
  }

  void add_suspicion(const Json& ref, const Json* component, const Box3d& box, Surfaces::Heights heights,
                     bool through_hole) {
    const auto text = [](double mm) { return fixed_text(mm, 3); };
    Json why = Json::array();
    // Without a component in the board model there is no place to compare with, but the height
    // checks below still apply.
    if (component) {
      const double x = (*component)["x"].as_double(), y = (*component)["y"].as_double();
      // The box is widened by 0.5 mm on every side. For a body spanning x 10..14, a part at x 14.4
      // passes and one at 14.6 is reported.
      if (x < box[0] - kBesideMm || x > box[3] + kBesideMm || y < box[1] - kBesideMm || y > box[4] + kBesideMm)
        why.push_back(fill("the part is at ({}, {}) on the board but its body spans x {}..{}, y {}..{}",
                           {text(x), text(y), text(box[0]), text(box[3]), text(box[1]), text(box[4])}));
    }
    if (heights.z0 > kFloatingMm) why.push_back(fill("the body floats {} mm above the board", {text(heights.z0)}));
    // Leads of a through-hole part go into the board by design, so its depth says nothing. For
    // other parts a z0 of -0.15 passes and -0.25 is reported.
    if (heights.z0 < -kSunkMm && !through_hole)
      why.push_back(fill("the body sinks {} mm into the board", {text(-heights.z0)}));
    if (!why.empty()) suspect.push_back(Json::object({{"ref", ref}, {"why", why}}));
  }

  Surfaces surfaces_;
  std::unordered_map<std::string, const Json*> components_;
  std::set<std::string> through_hole_;
};

}  // namespace

Json bodies_reply(const Json& model_3d, const Json& board) {
  const Json& core = model_3d["board"];
  // Six numbers make up the box of the board itself; the third and the sixth are the heights of
  // its lower and upper face.
  if (core.size() != 6)
    return failure("no_3d_board", kNoBoardBody,
                   "fusion_show_3d_board once (Fusion builds it), then call fusion_bodies again.");

  BodyList list({core[2].as_double(), core[5].as_double()}, board);
  for (const Json& part : model_3d["parts"].items()) list.add(part);
  return success(
      {{"mutated", false},
       {"bodies", list.bodies},
       {"count", list.bodies.size()},
       {"parts", list.parts},
       {"noBody", list.no_body},
       {"suspect", list.suspect},
       {"tallest", Json::object({{"top", list.tallest_body("top")}, {"bottom", list.tallest_body("bottom")}})},
       {"surface", Json::object({{"topZ", core[5]}, {"bottomZ", core[2]}, {"note", kSurfaceNote}})},
       {"complete", list.no_body.empty()},
       {"_hint", list.suspect.empty() ? kHint : kSuspectHint}});
}

Json read_bodies(HandlerContext& context, const DesignLook& look) {
  if (!look.board["success"].is_true()) return look.board;

  // Goes with each of the three calls below, so that all of them mean the document that the board
  // was read from.
  const Json named = Json::object({{"expectDocument", look.board["documentId"]}});
  const Json shown = context.addin("show_3d_board", named);
  if (shown["success"].is_false())
    return failure("no_3d_board", fill("could not switch the design to its 3D PCB: {}", {shown["error"].as_text()}), {},
                   {{"show3d", shown}});
  const Json model_3d = run_module(context, "packages3d/board_bodies.py", "read", named);
  Json way_back = named;
  // Hands back what the 3D view opened, so that the way back can close it.
  way_back.set("andClose", shown["data"]["openedIds"]);
  // Runs before the reading is checked, so that a failed reading doesn't leave the user in the 3D
  // view.
  const Json back = context.addin("show_2d_board", way_back);

  if (model_3d["success"].is_false())
    return failure("no_3d_board", fill("the 3D read failed: {}", {model_3d["error"].as_text()}), {},
                   {{"returnedTo2d", back["success"]}});
  // A second way to fail: the script ran, but its answer carries an error text.
  if (model_3d["error"].is_text())
    return failure("no_3d_board", model_3d["error"].as_text(), {}, {{"returnedTo2d", back["success"]}});
  Json reply = bodies_reply(model_3d, look.board["board"]);
  copy_known(look.board, {"documentName", "documentId", "boardId", "revision"}, reply);
  // Only a plain false counts as not returned; an answer without the member is taken as returned.
  reply.set("returnedTo2d", !back["success"].is_false());
  return reply;
}

Json handle_bodies(const Json& args, HandlerContext& context) {
  return read_bodies(context, look_at_board(context, args["expectDocument"]));
}
