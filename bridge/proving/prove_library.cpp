/*
 * Proves one part of a library by opening it in Fusion, photographing it in up to four kinds of
 * view and weighing the frames against what the part needs. The handler reads the part from disk,
 * takes the editor's turn, opens the library and lets a `Proof` gather frames; `record()` and
 * `verdict()` then judge the same state, which is the part's missing items, the evidence and the
 * skipped steps. Frames need the editor's turn, while the wait for the cloud comes after it is
 * given back and before the record is built. A chain can repeat the checks of the file alone,
 * without the editor.
 */
#include "bridge/proving/prove_library.h"

#include <algorithm>

#include "bridge/common/bodies_on_pads.h"
#include "bridge/common/documents_of_files.h"
#include "bridge/common/front_document.h"
#include "bridge/opening/open_library.h"
#include "bridge/proving/cloud_thumbnail.h"
#include "bridge/proving/evidence_3d.h"
#include "bridge/proving/evidence_frame.h"
#include "bridge/proving/part_to_prove.h"
#include "bridge/views/library_in_front.h"
#include "bridge/views/library_view.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/editor_turn.h"
#include "core/held_tab.h"
#include "core/records/run_registry.h"
#include "core/system/files.h"
#include "core/system/paths.h"

namespace {

// Counts kinds of view, not pictures: a part with two packages needs six frames, which
// `required()` works out. It is also the number demanded when every step is skipped.
constexpr int kKindsOfFrames = 4;
constexpr int kFrontSeconds = 45;
// Handed to the wait for each package anew, so the waits for three packages may add up to 540 s.
constexpr double kThumbnailSeconds = 180;
// 1 MiB from the end of the sink is enough to find its last line. A longer line would come without
// its beginning and not be recognised as a frame.
constexpr std::size_t kLongestFrameBytes = 1 << 20;

constexpr const char* kNoPathHint =
    "If a library IS open on screen, the bridge probably respawned since it was opened (kelo auto-updates on publish, "
    "even mid-run) and forgot it. Pass libraryPath explicitly - for a bundle install it is "
    "C:/Users/<user>/Documents/ZurnLibraries/<bundle>/<Library>.lbr.";
constexpr const char* kNoPackage =
    "Cannot resolve a package to prove: {} is neither a deviceset nor a package in this library.";
constexpr const char* kNoPackageHint =
    "Pass the DEVICESET name (the part), not the library name. This library has devicesets {} and packages {}.";
constexpr const char* kOtherDocument = "wrong_document_captured: the {} frame shows another document, not the library";
constexpr const char* kNoPackage3d =
    "No package3d bound - the 3D editor would only show Fusion's grey Placeholder, which is not evidence.";
constexpr const char* kThumbnailNote =
    "The cloud thumbnail could not be observed (APS not signed in on this box) - the 4-frame local evidence stands, "
    "but verify the Library Manager preview by eye or sign in APS and run fusion_check_3d_thumbnail.";
constexpr const char* kProvenHint =
    "PROVEN: all three artifacts exist and all FOUR evidence frames were captured app-sized - symbol editor, footprint "
    "editor, 3D editor, and the ganged Library Manager view with pin connections. Attach evidence[].screenshot in that "
    "order.";
constexpr const char* kProvenInPartHint =
    "PROVEN as far as asked: all three artifacts exist and every frame that was not skipped was captured app-sized. "
    "The steps in stepsSkipped have no frame here. Attach evidence[].screenshot in that order.";
constexpr const char* kNotProvenHint =
    "Do NOT present these frames as proof. A missing package3d renders as a grey Placeholder that photographs like a "
    "real chip, and a frame that failed its size check is not evidence of anything. Bind the 3D with "
    "fusion_bind_library_3d {libraryPath, stepPath, deviceset} and re-run.";

// A given path gets forward slashes, so C:\Lib\a.lbr becomes C:/Lib/a.lbr. An empty one counts as
// not given and falls back to the remembered library; if the result is still empty, the handler
// refuses.
std::string library_path_of(const Json& args, const HandlerContext& context) {
  const std::string given = replace_all(arg_str(args, {"libraryPath", "filePath"}).value_or(""), "\\", "/");
  return given.empty() ? last_library_path(context) : given;
}

// Keeps a hint short by naming at most eight. The minimum matters for short lists: a plain resize
// to 8 would pad three names with five empty ones.
std::string quoted_name_list(std::vector<std::string> names) {
  names.resize(std::min<std::size_t>(names.size(), 8));
  return py_literal(names);
}

Json open_library(HandlerContext& context, const std::string& path) {
  return handle_open_lbr(Json::object({{"filePath", path}}), context);
}

// An empty file or a last line that is no JSON becomes a null value, whose members are no texts,
// so the answer is no and the caller leaves the file alone.
bool ends_with_frame(const std::filesystem::path& path) {
  const std::vector<std::string> lines = split_lines(read_file_tail(path, kLongestFrameBytes).text);
  const Json last = lines.empty() ? Json() : parse_json(lines.back()).value_or(Json());
  return last["step"].is_text() && last["view"].is_text();
}

/// Whoever follows the proof reads the frames from that file as they come. A file that holds
/// something else is left alone.
void frame_sink_append(const std::filesystem::path& sink, const Json& frame) {
  // The error code keeps a file system fault from throwing in the middle of a proof. The path is
  // made absolute first because a bare file name has no parent folder to look for; a folder that
  // doesn't exist is not created.
  std::error_code error;
  if (sink.empty() || !std::filesystem::is_directory(absolute_path(sink).parent_path(), error)) return;
  // If the size can't be read, `file_size` gives the largest number and not 0, so the file counts
  // as old and has to end with a frame.
  const bool is_new = !std::filesystem::exists(sink, error) || std::filesystem::file_size(sink, error) == 0;
  if (is_new || ends_with_frame(sink)) (void)append_line(sink, json_text(frame));
}

BoundModel body_of(const PartToProve& part, const std::optional<std::string>& package, const std::string& f3d_urn) {
  return find_bound_model(part.library, package, part.component, f3d_urn);
}

/// A picture shows a body, and not whether it was put there by guesswork, or on other pads.
void check_standing(const std::filesystem::path& settings_dir, PartToProve& part, const std::string& f3d_urn) {
  // Refers into `part.library`; the loop may add to `part.missing` but must leave the library as
  // it is.
  const lbr::LbrElements& footprints = lbr::lbr_contents(lbr::lbr_library_elem(part.library), "packages");
  for (const auto& package : part.packages) {
    const Json pads = pads_under_model(lbr::lbr_find_named(footprints, "package", package.value_or("")));
    const std::string why = why_body_is_doubtful(settings_dir, body_of(part, package, f3d_urn).urn, pads);
    // Going into `missing` and not into `notes`, a doubtful body prevents the proof even when
    // every frame is fine. An entry without a package is reported under the part's own name.
    if (!why.empty()) part.missing.push_back(fill("standing({}: {})", {package.value_or(part.name), why}));
  }
}

/// One part's way through Fusion's editors, and the verdict at its end.
class Proof {
 public:
  // The context and the arguments are kept by reference and must outlive the proof; the path and
  // the part are taken over.
  Proof(HandlerContext& context, const Json& args, std::string path, PartToProve part)
      : context_(context), args_(args), path_(std::move(path)), part_(std::move(part)) {
    // Makes `stepsSkipped` read the same in whatever order the caller named the steps. `wants()`
    // searches one by one and doesn't depend on it.
    std::ranges::sort(skipped_);
  }

  // Keeps the order in which the hints tell the caller to attach the pictures: all footprints come
  // before the first 3D view, and the ganged view, which opens the library again, comes last.
  void capture_frames() {
    if (wants(kSymbolStep)) keep(editor_frame(kSymbolStep, part_.symbol, "sym"));
    if (wants(kFootprintStep))
      for (const auto& package : part_.packages) keep(footprint_frame(package));
    if (wants(kPackage3dStep)) capture_models();
    if (wants(kGangedStep)) capture_ganged_view();
  }

  /// Those of this part's own packages, up to the first that isn't rendered.
  void check_thumbnails() {
    if (!has_package3d()) return;
    Json answer;
    for (const auto& package : part_.packages) {
      const BoundModel model = model_of(package);
      // Without a URN the package's name is withheld too, so the design is asked for with two
      // empty texts.
      const PackageDesign design = bound_design(model.urn, model.urn.empty() ? "" : model.package);
      answer = wait_for_thumbnail(context_, design, Json::object(), kThumbnailSeconds);
      if (!answer["success"].is_true()) break;
    }
    // `answer` is now that of the first package that failed, or of the last one when all
    // succeeded, so a single state stands for the whole part.
    const Json& state = answer["thumbnail"]["state"];
    // An unreachable cloud is no fault of the part: it is marked as unverified and explained in
    // the record, but it adds nothing to `missing`. Other failures do, with the state if it is a
    // text, else the error code: a state of "pending" gives "thumbnail(pending)".
    cloud_is_unavailable_ = answer["errorCode"].as_text() == "no_work_folder";
    part_.artifacts.member("package3d").set("thumbnail", cloud_is_unavailable_ ? "unverified(aps_unavailable)" : state);
    if (!answer["success"].is_true() && !cloud_is_unavailable_)
      part_.missing.push_back(
          fill("thumbnail({})", {state.is_text() ? state.as_text() : text_member(answer, "errorCode", "unknown")}));
  }

  Json record() const {
    Json record = Json::object({{"success", is_proven()},
                                {"proven", is_proven()},
                                {"libraryPath", path_},
                                {"deviceset", part_.name},
                                {"artifacts", part_.artifacts},
                                {"missing", missing()},
                                {"stepsSkipped", skipped_},
                                {"sharedPackageProof", args_["_sharedWith"]},
                                {"evidence", evidence_},
                                {"imagesCaptured", captured()},
                                {"imagesRequired", kKindsOfFrames},
                                {"notes", part_.notes}});
    if (cloud_is_unavailable_)
      record.merge(Json::object({{"thumbnailUnverified", "aps_unavailable"}, {"_thumbnailNote", kThumbnailNote}}));
    return record;
  }

  /// What the answer says beyond the record.
  Json verdict() const {
    // Skipped steps change the hint and not the verdict, so that a proof in part isn't taken for
    // one with all four kinds of view.
    const bool is_whole = wants(kSymbolStep) && wants(kFootprintStep) && wants(kPackage3dStep) && wants(kGangedStep);
    if (is_proven()) return Json::object({{"_hint", is_whole ? kProvenHint : kProvenInPartHint}});
    std::vector<std::string> reasons;
    if (!missing().empty()) reasons.push_back("missing artifacts: " + join(missing(), ", "));
    // A failed frame usually shows up in both reasons: with one package and one failed frame of
    // four, its entry stands among the missing artifacts and the count says 3 of 4.
    if (captured() != required())
      reasons.push_back(
          fill("only {} of {} evidence frames captured", {std::to_string(captured()), std::to_string(required())}));
    return Json::object({{"error", "NOT proven - " + join(reasons, "; ")},
                         {"errorCode", "library_not_proven"},
                         {"_hint", kNotProvenHint}});
  }

 private:
  bool wants(const EvidenceStep& step) const { return std::ranges::find(skipped_, step.name) == skipped_.end(); }
  // Asks about the whole library's listing. Which body belongs to a package of this part is looked
  // up by `model_of()`.
  bool has_package3d() const { return !part_.names.packages3d.empty(); }

  // An `f3dUrn` from the caller is applied to each of the part's packages alike.
  BoundModel model_of(const std::optional<std::string>& package) const {
    return body_of(part_, package, text_arg(args_, "f3dUrn"));
  }

  // The sink comes first because the frame is moved into the evidence right after. Without
  // `_frameSink` the path is empty and nothing is written.
  void keep(Json frame) {
    frame_sink_append(trim(text_arg(args_, "_frameSink")), frame);
    evidence_.push_back(std::move(frame));
    give_user_his_tab();
  }

  /// Until the next view brings its document forward. He gets it after any command while this thread doesn't hold it.
  void give_user_his_tab() {
    const ReleasedTab released(context_);
    // Has to run while `released` lives; its answer isn't needed.
    context_.addin("get_app_state");
  }

  /// `about` are the members that say what the frame is of.
  Json editor_frame(const EvidenceStep& step, const std::string& name, std::string_view view,
                    std::initializer_list<Json::Member> about = {}) {
    // If the view doesn't open, no picture is taken: what is on screen would be something else.
    // The failed frame keeps the first 160 characters of the reason.
    const Json shown = open_library_view(context_, name, view, path_);
    if (!shown["success"].is_true()) {
      Json frame = failed_frame(step, about);
      reject_frame(frame, first_chars(text_member(shown, "error", "None"), 160));
      return frame;
    }
    Json frame;
    // Looked up after the view has opened, so that the documents are those of the moment of the
    // picture.
    const Json library = document_of_library(front_document(context_).documents, path_)["documentId"];
    const bool seen = look_at(context_, library, [&] { frame = capture_evidence_frame(context_, step); });
    // A frame that failed by itself keeps its own error; only one that looks good is rejected for
    // showing another document.
    if (frame["ok"].is_true() && !seen) reject_frame(frame, fill(kOtherDocument, {step.view}));
    return frame.merge(Json::object(about));
  }

  Json footprint_frame(const std::optional<std::string>& package) {
    // A part without a footprint still yields a frame, a failed one, so the gap appears in the
    // evidence and prevents the proof.
    if (!package)
      return failed_frame(kFootprintStep, {{"package", nullptr},
                                           {"error", fill(kNoPackage, {py_str_literal(part_.name)})},
                                           {"_hint", fill(kNoPackageHint, {quoted_name_list(part_.names.devicesets),
                                                                           quoted_name_list(part_.names.packages)})}});
    Json frame = editor_frame(kFootprintStep, *package, "pac", {{"package", *package}});
    if (frame.contains("screenshot") && !part_.package_note.empty()) frame.set("_note", part_.package_note);
    return frame;
  }

  void capture_models() {
    // One failed frame stands for all packages, while `required()` still counts one for each: with
    // two packages six are required and at most four can be captured.
    if (!has_package3d()) return keep(failed_frame(kPackage3dStep, {{"error", kNoPackage3d}}));
    for (const auto& package : part_.packages)
      prove_bound_model(context_, model_of(package), package, [&](Json frame) { keep(std::move(frame)); });
  }

  void capture_ganged_view() {
    // A failure here isn't returned. The frame is tried all the same, and its own error then tells
    // what went wrong.
    if (open_library(context_, path_)["success"].is_true()) ensure_library_in_front(context_, path_, kFrontSeconds);
    Json frame = editor_frame(kGangedStep, part_.name, "dev");
    // A frame without a picture joins the evidence, where `missing()` finds it, but isn't written
    // to the sink.
    if (frame.contains("screenshot"))
      keep(std::move(frame));
    else
      evidence_.push_back(std::move(frame));
  }

  std::size_t captured() const { return static_cast<std::size_t>(std::ranges::count_if(evidence_, is_captured)); }

  /// Skipping every step doesn't make a proof out of nothing.
  std::size_t required() const {
    // Each wanted step adds 1 and each skipped one 0. With nothing skipped, one package gives 2 +
    // 2 * 1 = 4 and three give 2 + 2 * 3 = 8. As `packages` is never empty, 0 comes out only when
    // all four steps are skipped; then 4 are required and none is captured.
    const std::size_t of_part = wants(kSymbolStep) + wants(kGangedStep);
    const std::size_t of_each_package = wants(kFootprintStep) + wants(kPackage3dStep);
    const std::size_t frames = of_part + of_each_package * part_.packages.size();
    return frames > 0 ? frames : kKindsOfFrames;
  }

  // Put together anew at each call, so it follows the evidence gathered so far: first what the
  // file lacks, then each frame that wasn't captured, with its error.
  std::vector<std::string> missing() const {
    std::vector<std::string> missing = part_.missing;
    for (const Json& frame : evidence_)
      if (!is_captured(frame))
        missing.push_back(fill("frame:{}({})", {frame["step"].as_text(), py_literal(frame["error"])}));
    return missing;
  }

  // Both halves are needed: the first finds frames that failed, the second those that never
  // arrived.
  bool is_proven() const { return missing().empty() && captured() == required(); }

  HandlerContext& context_;
  const Json& args_;
  std::string path_;
  PartToProve part_;
  // Reads `args_`, so it has to stay declared after it: members are initialised in the order of
  // their declaration.
  std::vector<std::string> skipped_ = texts_arg(args_, "_skipSteps");
  Json::Array evidence_;
  // Set by `check_thumbnails()`; a record built earlier would lack the note on the cloud.
  bool cloud_is_unavailable_ = false;
};

}  // namespace

Json handle_prove_library(const Json& args, HandlerContext& context) {
  const std::string path = library_path_of(args, context);
  if (path.empty())
    return failure("library_path_required", "libraryPath required (or open a library first).", kNoPathHint);
  // Read before the turn is taken, so that an unreadable file or an unknown library costs nobody
  // the editor.
  std::optional<PartToProve> part = read_part_to_prove(path, text_arg(args, "name"));
  if (!part) return failure("library_unreadable", "Could not read or parse that .lbr: " + path);

  // An optional, so that the turn can be given back before the function ends. The early return
  // below gives it back too.
  std::optional<EditorTurn> turn(std::in_place);
  if (const Json opened = open_library(context, path); !opened["success"].is_true())
    return failure("library_open_failed", "open_lbr failed: " + text_member(opened, "error", "None"), {},
                   {{"artifacts", part->artifacts}});
  // Only a library that did open is remembered for later calls without a path.
  remember_library(context, path);

  // Has to come before the part is moved into the proof, which carries the doubts along in
  // `missing`.
  check_standing(context.settings_dir(), *part, text_arg(args, "f3dUrn"));
  Proof proof(context, args, path, std::move(*part));
  proof.capture_frames();
  // Still within the turn, since closing documents is work in the editor.
  const bool closed = close_library_copies(context, path);
  turn.reset();  // the cloud may take minutes, and needs no editor
  proof.check_thumbnails();

  Json record = proof.record();
  record.set("scratchDocClosed", closed);
  // Gets the record with the verdict's `error`, `errorCode` and `_hint` not yet merged in.
  prove_last_write(context.host(), record);
  return record.merge(proof.verdict());
}

// An empty list means that nothing is lacking. An unreadable file therefore gives a sentence of
// its own, or it would pass for a complete part.
std::vector<std::string> faults_in_file(const std::filesystem::path& settings_dir, const std::string& library_path,
                                        const std::string& part) {
  std::optional<PartToProve> now = read_part_to_prove(library_path, part);
  if (!now) return {"the library can't be read any more"};
  check_standing(settings_dir, *now, "");
  return now->missing;
}
