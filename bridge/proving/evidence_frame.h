// An evidence frame: a picture of Fusion's window together with the facts that make it
// worth trusting. One that is rejected stays in the record, with `ok` false.
#pragma once

#include <string>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// A step of a proof, and where in Fusion it is seen.
struct EvidenceStep {
  std::string_view name, view, workspace;
};

inline constexpr EvidenceStep kSymbolStep{"symbol", "symbol-editor", "Electronics Library"};
inline constexpr EvidenceStep kFootprintStep{"footprint", "footprint-editor", "Electronics Library"};
inline constexpr EvidenceStep kPackage3dStep{"package3d", "3d-editor", "Design"};
inline constexpr EvidenceStep kGangedStep{"ganged", "library-manager", "Electronics Library"};

/// Waits until Fusion is free and photographs it. Every problem ends up in the frame.
Json capture_evidence_frame(HandlerContext& context, const EvidenceStep& step);
/// The frame for an answer of screenshot_fusion; `workspace` is empty when Fusion named none.
Json judge_evidence_frame(const EvidenceStep& step, const std::string& workspace, const Json& shot);

/// The frame of a step that never came to a picture; `more` tells why.
Json failed_frame(const EvidenceStep& step, std::initializer_list<Json::Member> more);
void reject_frame(Json& frame, std::string_view why);
bool is_captured(const Json& frame);
