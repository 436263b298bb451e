// An open design as it was at one moment: what the checks, the comparison, the bill of materials and orders know of it.
// Whoever has one doesn't go to Fusion for these. Its board model says who is bought and who is placed.
#pragma once

#include <memory>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// Each half is what Fusion answered for it, a failure included.
struct DesignLook {
  /// The keys of each board answer, and `board` (the check engine's model), stack, pours, rules and silk. A look at the
  /// whole design has also drawing, `file` (its place in the cloud and the version), in `board` the parts for the bill
  /// and what is still unconnected, and `drc` where that was asked for, or why its pours could not be computed.
  Json board;
  /// All parts with their parameters, nets, sheetDrawing, variants. Null where only the board was read.
  Json schematic{};
  /// Of a board without one: the schematic with which it is compared all the same. Mostly null.
  Json namesake{};
  /// Of a panel: the board that it was made of, while that is open. What a schematic tells is told there.
  std::shared_ptr<const DesignLook> of{};

  /// The one that may have a schematic.
  const DesignLook& drawn() const { return of ? of->drawn() : *this; }
  bool has_no_schematic() const { return drawn().schematic["errorCode"] == Json("no_schematic"); }
  /// A panel of a board that isn't open.
  bool lacks_its_board() const { return !of && !board["board"]["panel"]["of"].is_null(); }
};

/// Both halves of the design that `expect_document` names. `first` is what Fusion does with the board before: {after:
/// "pour"} pours it, {after: "drc", limit} runs the rule check, which pours it as well.
DesignLook look_at_design(HandlerContext& context, const Json& expect_document, const Json& first = Json::object());
/// For checks of the board alone. `poured`: once its pours are computed, as they would be for Gerbers, since stored
/// ones are shorted by the vias placed since.
DesignLook look_at_board(HandlerContext& context, const Json& expect_document, bool poured = false);

/// Writes files of a design, and answers for them. Throws a Refusal.
using DesignWriter = Json (*)(const DesignLook& look, const Json& args, HandlerContext& context);
/// The verb that does so for the design that `expectDocument` names.
template <DesignWriter write>
Json writes(const Json& args, HandlerContext& context) {
  return write(look_at_design(context, args["expectDocument"]), args, context);
}

/// What the board module answers a verb. Its components are marked by what the board itself says.
/// Of a panel, the verb's answer tells when it is older than its board.
Json ask_board(HandlerContext& context, std::string_view action, const Json& args);

/// What every answer about the board says of it.
Json board_keys(const DesignLook& look);
