/*
 * Finds the 3D design that a part's footprint is linked to, opens it in Fusion and judges one
 * picture of it. find_bound_model settles the footprint, the URN and the names the design may go
 * by, and prove_bound_model works from that result. The judging functions add facts to the
 * captured frame and can reject it, but can't make a rejected one good again. The caller gets a
 * frame either way; a design that can't be opened gives a failed one without a picture.
 */
#include "bridge/proving/evidence_3d.h"

#include <algorithm>
#include <vector>

#include "bridge/common/front_document.h"
#include "bridge/packages3d/bind_library.h"
#include "bridge/packages3d/build_library.h"
#include "bridge/proving/evidence_frame.h"
#include "bridge/views/body_count.h"
#include "bridge/views/part_in_3d.h"
#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/context.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/open_documents.h"
#include "core/log.h"
#include "core/system/clock.h"
#include "lbr/listing.h"

namespace {

constexpr int kOpenAttempts = 3;
constexpr int kCloseSeconds = 30;

constexpr const char* kNotOpenableLog =
    "bound f3d not openable yet (attempt {}) - waiting 15s for the lineage to commit";
constexpr const char* kWrongDocument = "wrong_document_captured: the 3D frame shows {}, not this part's design {}";
constexpr const char* kWrongWorkspace =
    "package3d frame captured in workspace {}, not the Design 3D canvas - a 2D package sheet is not evidence of a 3D "
    "chip (the workspace switch did not take).";
constexpr const char* kNoBodies =
    "The bound f3d opened but contains NO bodies - an empty viewport is not evidence of a 3D chip.";

/// The add-in's last answer. A design that was saved a moment ago takes a while to be found.
Json open_design(HandlerContext& context, const std::string& urn) {
  // Three attempts with two pauses of 15 seconds between them. The last failure is returned at
  // once, so that its error can be told.
  for (int attempt = 1;; ++attempt) {
    Json answer = context.addin("open_by_urn", Json::object({{"urn", urn}}));
    if (answer["success"].is_true() || attempt == kOpenAttempts) return answer;
    log_line(fill(kNotOpenableLog, {std::to_string(attempt)}));
    sleep_secs(15);
  }
}

Json not_opened(const std::string& urn, const Json& answer) {
  // Cutting by code points keeps a multi-byte character whole. The min keeps the start from
  // falling below zero: 50 letters start at 20, 12 letters at 0.
  const std::u32string letters = code_points(urn);
  const std::string end = from_code_points(letters.substr(letters.size() - std::min<std::size_t>(letters.size(), 30)));
  const std::string why = first_chars(text_member(answer, "error", "None"), 100);
  return failed_frame(kPackage3dStep,
                      {{"error", fill("Could not open the bound f3d ({}): {}", {urn.empty() ? "no urn" : end, why})}});
}

std::vector<std::string> design_names(const lbr::LbrElement& library, const BoundModel& model) {
  std::vector<std::string> names = {built_design_name(model.package)};
  const lbr::LbrListing listing = lbr::lbr_list_library(library);
  // A design may be named after any component on this footprint, not just the part in question.
  for (const auto& [component, packages] : listing.device_packages)
    if (lbr::str_list_find_ci(packages, model.package)) names.push_back(bound_design_name(component));
  // The 3D package keeps the name that its footprint or component had when the design was made.
  for (const lbr::LbrElement* package3d : lbr::lbr_find_all_deep(library, "package3d"))
    if (const std::string& name = lbr::lbr_name(*package3d); !name.empty() && package3d_urn(*package3d) == model.urn)
      names.insert(names.end(), {built_design_name(name), bound_design_name(name)});
  return names;
}

bool is_named_after(const std::string& document, const BoundModel& model) {
  // Case and apostrophes don't count, and the document may carry more than the name: "SOT23 v3"
  // fits "sot23".
  const auto comparable = [](const std::string& name) { return lower(replace_all(name, "'", "")); };
  return std::ranges::any_of(model.names,
                             [&](const std::string& name) { return contains(comparable(document), comparable(name)); });
}

// What isn't known isn't held against the frame: without a footprint or a document name the
// comparison is skipped, and so is the workspace check when none is named. Each rejection
// overwrites "error", so of several faults the last one judged is told.
void judge_document(const FrontDocument& front, const BoundModel& model, Json& frame) {
  const std::string document = front.name, expected = built_design_name(model.package);
  frame.set("activeDocument", document);
  frame.set("expectedDocument", model.package.empty() ? Json() : Json(expected));
  if (!model.package.empty() && !document.empty() && !is_named_after(document, model))
    reject_frame(frame, fill(kWrongDocument, {py_str_literal(document), py_str_literal(expected)}));

  frame.set("activeWorkspace", front.workspace);
  if (!front.workspace.empty() && !contains(lower(front.workspace), "design"))
    reject_frame(frame, fill(kWrongWorkspace, {py_str_literal(front.workspace)}));
}

void judge_bodies(const BodyCount& count, Json& frame) {
  frame.set("bodies", count.bodies);
  frame.set("bboxMm3", count.volume_mm3);
  // Zero is a real count and rejects the frame. A negative one means that the bodies could not be
  // counted, so the frame is only marked as unverified.
  if (count.bodies == 0) reject_frame(frame, kNoBodies);
  if (count.bodies < 0) frame.set("bodiesUnverified", true);
}

}  // namespace

BoundModel find_bound_model(const lbr::LbrElement& library, const std::optional<std::string>& package,
                            const std::string& part, const std::string& fallback_urn) {
  BoundModel model;
  // A package from the caller is taken as it is, without checking that the library has it.
  if (package)
    model.package = *package;
  else if (const lbr::LbrElement* device = find_device_with_footprint(library, part))
    model.package = lbr::lbr_attr_text(device->attributes, "package");

  // Once a footprint is named, only its own link counts. If it has none the URN stays empty and
  // the fallback is not used, as it could belong to another footprint.
  model.urn =
      model.package.empty() ? std::string(trim(fallback_urn)) : linked_package3d_urn(library, part, model.package);
  // Has to come last, since the names are derived from both the package and the URN.
  model.names = design_names(library, model);
  return model;
}

void prove_bound_model(HandlerContext& context, const BoundModel& model, const std::optional<std::string>& package,
                       const std::function<void(Json frame)>& take) {
  // `take` is called once on each path, so the caller can rely on getting a frame even when there
  // is nothing to open.
  if (model.urn.empty()) return take(not_opened(model.urn, {}));
  const Json opened = open_design(context, model.urn);
  if (!opened["success"].is_true()) return take(not_opened(model.urn, opened));

  Json frame;
  // Everything that describes the picture is gathered inside this callback, while the design is
  // the one being looked at. The solid is shown before the capture, and the judging comes after it
  // because the capture creates the frame.
  look_at(context, opened["data"]["documentId"], [&] {
    run_module(context, "documents/show_solid.py", "show", Json::object());
    frame = capture_evidence_frame(context, kPackage3dStep);
    frame.set("package", package);
    judge_document(front_document(context), model, frame);
    judge_bodies(prove_count_f3d_bodies(context), frame);
  });
  // The frame is handed over before the design is closed, so trouble in closing can't cost the
  // evidence.
  take(std::move(frame));

  close_opened(context, opened, kCloseSeconds);
}
