/*
 * Mints the 3D package of a library's first footprint: it opens the library, starts the package
 * generator, has the add-in place the STEP and save the design, and turns the outcome into one
 * answer. Mint holds the state of one run; its steps fill the members in a fixed order, and later
 * steps read what earlier ones left. A step that can't go on throws Refusal, which run() turns
 * into the answer. One entry point first puts a requested footprint at the head of a library, the
 * other closes the unsaved design of a failed mint. Both hold an EditorTurn until they return.
 */
#include "bridge/packages3d/make_package.h"

#include "bridge/common/bodies_on_pads.h"
#include "bridge/common/documents_of_files.h"
#include "bridge/common/front_document.h"
#include "bridge/common/library_edit.h"
#include "bridge/common/refusal.h"
#include "bridge/opening/open_library.h"
#include "bridge/packages3d/mint_request.h"
#include "bridge/packages3d/package_environment.h"
#include "bridge/packages3d/package_upload.h"
#include "bridge/packages3d/texts.h"
#include "bridge/packages3d/work_folder.h"
#include "bridge/views/library_in_front.h"
#include "core/base/arguments.h"
#include "core/base/hashes.h"
#include "core/base/json_copy.h"
#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/cloud/hubs.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/open_documents.h"
#include "core/desktop/screenshot_files.h"
#include "core/editor_turn.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace {

/// The resistor of the generated test projects, which take their 3D package from "r3d-urn.json".
constexpr std::string_view kSampleResistor = "0603WAF3300T5E";
// Counted from the moment the answer was lost, not from the start of the mint.
constexpr double kLongestMintSeconds = 900;

const std::string& text(std::string_view key) { return package_text("make", key); }

// An unreadable file doesn't stop the mint here: its record has "error" in place of the size and
// the hash.
Json step_source_record(const std::string& path) {
  const FileText file = read_file(path);
  if (!file) return Json::object({{"path", path}, {"error", read_problem(file)}});
  return Json::object({{"path", path},
                       {"bytes", file.text.size()},
                       {"sha256", sha256_hex(file.text)},
                       {"preserved", true},
                       {"note", "the STEP is imported as-is; the bridge never rewrites it"}});
}

// An explicit placement gives no warnings, whatever the standing. With orient off there is just
// that one; otherwise the heuristic warning comes first and that of the standing, if it has one,
// second.
Json warnings(const MintRequest& request, const Json& standing) {
  if (!request.placement.is_null()) return Json::array();
  if (!request.orient) return Json::array({text("orient_off_warning")});
  Json warnings = Json::array({text("heuristic_warning")});
  if (const std::string warning = standing_warning(standing); !warning.empty()) warnings.push_back(warning);
  return warnings;
}

/// One mint, step by step. A step that can't go on throws Refusal.
class Mint {
 public:
  Mint(HandlerContext& context, const Json& args) : context_(context), args_(args), request_(args) {}

  /// The verb's answer, also when a step refused.
  Json run() try { return mint(); } catch (Refusal& refusal) {
    // The members filled so far survive the refusal, so discard_design() can still find the design
    // by generator_.
    return std::move(refusal.reply);
  }

  /// Only the design that this mint has begun. One that was saved may still be on its way to the cloud.
  void discard_design() {
    // The open documents are read afresh, because design_ dates from before the save. A row that
    // doesn't say outright that it is unsaved is left open.
    for (const Json& document : front_document(context_).documents)
      if (document["documentId"] == generator_ && document["isSaved"].is_false())
        close_unless_work(context_, document, context_.addin_call());
  }

 private:
  Json mint() {
    // Found before Fusion is touched, though only upload() reads it.
    work_folder_ = mint_work_folder(context_, args_);
    source_ = step_source_record(request_.model);
    start_generator();
    const lbr::LbrElement library = read_library_tree(request_.library);
    const lbr::LbrElement* footprint = first_footprint(library);
    // Stays empty for a library without footprints, and check_loaded_footprint() then lets any
    // design pass.
    if (footprint) footprint_ = lbr::lbr_name(*footprint);
    check_loaded_footprint(footprint_);
    // Has to come before place_and_save(), or the picture would already show the model.
    before_ = capture_footprint();
    pads_ = pads_under_model(footprint);
    Json answer = place_and_save();
    // With commandRan set, the command did run and only its result is missing, so the result is
    // asked for instead of minting again.
    if (answer["commandRan"].is_true()) answer = late_answer(std::move(answer));
    // Taken before the outcome is judged, as the failure answers carry it too, and before upload()
    // closes the design.
    after_ = capture("after");

    const Json& result = answer["data"]["result"];
    // Judged before the file id is looked at: a refusal here keeps the package from being noted or
    // uploaded.
    refuse_misfit(result["standing"]);
    const std::string& file_id = result["path"].as_text();
    // The order of these cases matters. A cloud id wins. A caller who named a project then gets a
    // failure, even when a .f3d lies on disk, so the package doesn't end up in the work folder
    // instead. Only without a project name does a local .f3d get uploaded.
    if (const auto urn = aps_first_version_id(file_id)) return saved(*urn, result);
    if (!request_.project_name.empty()) return not_in_project(result, answer);
    if (result["errorCode"].as_text() == "no_cloud_project") return no_project(result);
    if (file_id.ends_with(".f3d")) return upload(file_id, result);
    return not_saved(result, answer);
  }

  void start_generator() {
    const Json opened = handle_open_lbr(Json::object({{"filePath", request_.library}}), context_);
    if (!opened["success"].is_true()) throw Refusal{stage_failure("open_lbr", opened)};
    sleep_secs(1);
    // The state before the generator adds its own design; the check for a free name below needs
    // this list, not a later one.
    const FrontDocument earlier = front_document(context_);
    const Json started = require_library_active(context_, request_.library, opened["data"]["documentId"]);
    if (!started["success"].is_true())
      throw Refusal{stage_failure("Create3DPackage", started, text("not_generated_hint"))};
    generator_ = generator_of(started);
    // Without the id, no later step could address the design, so the mint ends here.
    if (generator_.is_null()) refuse_plainly(kNoGenerator, {{"_hint", text("not_generated_hint")}});
    sleep_secs(2);
    design_ = document_opened_by(context_, started);
    // When the list of documents isn't known, the name counts as taken.
    name_is_free_ = earlier.is_known && documents_named_after(earlier.documents, request_.document_name).empty();
  }

  /// Fusion names the generator's design after its footprint, or not at all.
  void check_loaded_footprint(const std::string& expected) {
    // Refuses only on a clear mismatch, before anything is imported. With "R0603" expected, an
    // empty name or "Untitled2" passes, since neither says which footprint was loaded.
    const std::string& loaded = design_["name"].as_text();
    if (loaded.empty() || expected.empty() || is_called(design_, expected) || lower(loaded).starts_with("untitled"))
      return;
    refuse("wrong_footprint_loaded", fill(text("wrong_footprint"), {py_str_literal(loaded), py_str_literal(expected)}),
           text("wrong_footprint_hint"));
  }

  // Null without a label or when the generator's design can't be looked at; a missing picture
  // doesn't fail the mint. The label "r1" gives "r1_before" and "r1_after".
  Json capture(std::string_view stage) {
    if (request_.capture_label.empty()) return {};
    std::optional<std::string> picture;
    const auto photograph = [&] {
      picture = save_screenshot_png(context_, fill("{}_{}", {request_.capture_label, stage}));
    };
    return look_at(context_, generator_, photograph) ? Json(picture) : Json();
  }

  // Checks the label itself, so that without pictures the view isn't changed and no time is spent
  // waiting.
  Json capture_footprint() {
    if (request_.capture_label.empty()) return {};
    in_package_environment(context_, generator_, "fit");
    sleep_secs(0.4);
    return capture("before");
  }

  // Import, placement and save go to the add-in as one command, so a single result tells of all of
  // them: mint() reads the standing and the saved path from it.
  Json place_and_save() {
    return in_package_environment(context_, generator_, "mint",
                                  Json::object({{"modelPath", request_.model},
                                                {"orient", request_.orient},
                                                {"placement", request_.placement},
                                                {"pads", pads_},
                                                {"layersOff", layers_off(args_)},
                                                {"name", request_.document_name},
                                                {"nameAtOnce", name_is_free_},
                                                {"task", request_.task},
                                                {"workFolder", kWorkFolderName},
                                                {"projectName", request_.project_name},
                                                {"folderPath", text_arg(args_, "folderPath")},
                                                {"defaultProjectId", default_project_id()}}),
                                  true);
  }

  /// A mint that outlasts its time has lost its answer, not its design: a second one would lie beside it in the hub.
  Json late_answer(Json lost) {
    // Asks at least once, then every 2 seconds while the add-in says that the report wasn't run:
    // at most about 450 times in 900 seconds. Any other reply ends the wait, be it good or bad.
    const double deadline = now_secs() + kLongestMintSeconds;
    Json report = in_package_environment(context_, generator_, "report");
    while (report["notRun"].is_true() && now_secs() < deadline) {
      sleep_secs(2);
      report = in_package_environment(context_, generator_, "report");
    }
    // The caller gets the failure of the mint itself, not that of the report.
    if (!report["success"].is_true()) throw Refusal{std::move(lost)};
    return report;
  }

  // The add-in's own record wins. Without one, the answer tells which heuristics were at work;
  // centering counts as done only when the standing was "moved".
  Json placement_record(const Json& result) const {
    if (result["placement"].is_object()) return result["placement"];
    const Json heuristics = Json::object({{"orient", request_.orient},
                                          {"centering", result["standing"]["status"].as_text() == "moved"},
                                          {"pin1", result["pin1"]["status"]}});
    return Json::object({{"requested", nullptr},
                         {"heuristics", heuristics},
                         {"verification", "heuristic (no explicit placement to verify against)"}});
  }

  // Notes the standing, the pads and the hash of the STEP under the URN. `wip_urn` is the first
  // version derived from the saved path, `lineageUrn` that path itself.
  Json saved(const std::string& urn, const Json& result) const {
    note_body(context_.settings_dir(), urn, result["standing"], pads_, source_["sha256"]);
    // Written only when the library's path contains the sample's name. The result is ignored, so a
    // failed write doesn't turn a saved package into a failure.
    if (contains(request_.library, kSampleResistor))
      (void)write_file(context_.settings_dir() / "r3d-urn.json",
                       json_text(Json::object({{std::string(kSampleResistor), urn}})));
    return success({{"wip_urn", urn},
                    {"footprint", footprint_},
                    {"lineageUrn", result["path"]},
                    {"dims_mm", result["dims"]},
                    {"standing", result["standing"]},
                    {"pin1", result["pin1"]},
                    {"placement", placement_record(result)},
                    {"source", source_},
                    {"warnings", warnings(request_, result["standing"])},
                    {"bodies", result["bodies"]},
                    {"renamedTo", result["renamedTo"]},
                    {"fileName", request_.file_name()},
                    {"savedTo", result["savedTo"].is_object() ? result["savedTo"] : "cloud (Zurn AI Workspace)"},
                    {"before", before_},
                    {"after", after_},
                    {"_hint", text("saved_hint")}});
  }

  /// Fusion has the design on disk, but its own upload doesn't get through.
  Json upload(const std::string& local_path, const Json& result) {
    // The design stays open on this way out, unlike after an attempted upload.
    if (!work_folder_.folder_id)
      return with_pictures(
          failure("no_work_folder", fill(text("no_work_folder"), {first_chars(py_literal(result), 120)})),
          "no_work_folder_hint");
    // The file of the first name holds an older model.
    const std::string file_name = text_member(result, "renamedTo", request_.document_name) + ".f3d";
    // Declared outside the try, so that a finished and a refused upload both reach the closing
    // below.
    Json reply;
    try {
      const std::string urn =
          upload_package(context_, work_folder_.project_id, *work_folder_.folder_id, local_path, file_name);
      note_body(context_.settings_dir(), urn, result["standing"], pads_, source_["sha256"]);
      reply = success({{"wip_urn", urn},
                       {"footprint", footprint_},
                       {"dims_mm", result["dims"]},
                       {"standing", result["standing"]},
                       {"warnings", warnings(request_, result["standing"])},
                       {"f3d", local_path},
                       {"before", before_},
                       {"after", after_},
                       {"_hint", fill(text("uploaded_hint"), {urn, urn})}});
    } catch (Refusal& refusal) {
      reply = std::move(refusal.reply);
    }
    // The answer no longer needs the open design: the upload was made from the file on disk, which
    // `f3d` names.
    close_unless_work(context_, design_, context_.addin_call());
    return reply;
  }

  Json not_in_project(const Json& result, const Json& answer) const {
    const std::string code = text_member(result, "errorCode", "cloud_save_failed");
    // The closest reason wins: the save's error, then the project's, then the add-in's, then a
    // fixed text.
    const std::string why =
        text_member(result, "err",
                    text_member(result, "projErr", text_member(answer, "error", "Fusion's in-app cloud save failed")));
    const std::string error = code == "project_not_found"
                                  ? fill(text("project_not_found"), {request_.project_name})
                                  : fill("The model could not be saved into {}: {}", {request_.project_name, why});
    return Json::object({{"success", false},
                         {"errorCode", code},
                         {"projectName", request_.project_name},
                         {"folderPath", args_["folderPath"]},
                         {"detail", result},
                         {"error", error},
                         {"_hint", text("project_hint")}});
  }

  // Passes on the errors of the single attempts, as far as the result has them.
  Json no_project(const Json& result) const {
    Json errors = Json::object();
    copy_known(result, {"projErr", "projErr2", "createErr"}, errors);
    const std::string detail = errors.empty() ? "(no per-step detail)" : py_literal(errors);
    return with_pictures(failure("no_cloud_project", fill(text("no_project"), {detail})), "no_project_hint");
  }

  // The last resort, when the path is neither a cloud id nor a .f3d. The add-in's error is cut to
  // 200 characters, and its code is kept if there is one.
  Json not_saved(const Json& result, const Json& answer) const {
    std::string error = "f3d saveAs did not produce a .f3d path: " + py_literal(result);
    if (const std::string& of_addin = answer["error"].as_text(); !of_addin.empty())
      error += " | addin: " + first_chars(of_addin, 200);
    Json reply = plain_failure(error);
    copy_known(answer, {"errorCode"}, reply);
    return with_pictures(std::move(reply), "not_saved_hint");
  }

  // `hint` is a key of the "make" texts, not the text itself.
  Json with_pictures(Json reply, std::string_view hint) const {
    return reply.merge(Json::object({{"before", before_}, {"after", after_}, {"_hint", text(hint)}}));
  }

  HandlerContext& context_;
  // Only a reference: the arguments have to outlive the Mint.
  const Json& args_;
  const MintRequest request_;
  WorkFolder work_folder_;
  Json source_;
  Json pads_;                  // on which the model has to stand
  std::string footprint_;      // on which the model lands: the library's first
  Json generator_;             // the id of its design
  Json design_;                // that design's row; null once it is closed
  bool name_is_free_ = false;  // no open document has the requested name
  // Null when no capture label was given.
  Json before_, after_;
};

}  // namespace

Json handle_make_3d_package(const Json& args, HandlerContext& context) try {
  const EditorTurn turn;
  const std::string library = MintRequest(args).library, footprint = text_arg(args, "footprint");
  // Without a requested footprint, the library's first one is minted.
  if (footprint.empty()) return Mint(context, args).run();
  const std::vector<std::string> names = list_library_file(library).packages;
  // Case doesn't matter here: "r0603" finds "R0603". An unknown name is refused before a library
  // is prepared or opened, with the list of those there are.
  if (!lbr::str_list_find_ci(names, footprint))
    refuse_plainly(fill("no footprint {}; the library has {}", {footprint, join(names, ", ")}));
  // Mint takes the first footprint of a file, so the requested one has to stand first. The path
  // that comes back may be the caller's own.
  const std::string source = library_beginning_with(context, library, footprint);
  // Mint refers to these merged arguments, a temporary that lives until the end of this statement,
  // so it has to be built and run in one expression.
  Json reply = Mint(context, Json(args).merge(Json::object({{"lbrPath", source}}))).run();
  // The comparison keeps the caller's own library from being closed as a copy. After a failure the
  // copies stay open.
  if (source != library && reply["success"].is_true()) close_library_copies(context, source);
  return reply;
} catch (Refusal& refusal) {  // of what the caller has asked for
  // run() answers the refusals of its own steps; this catches those from outside it, such as the
  // unknown footprint above.
  return std::move(refusal.reply);
}

// Doesn't look at a requested footprint: the first one in the library counts, so the caller has to
// pass a fitting file.
Json make_3d_package_or_leave_nothing(HandlerContext& context, const Json& args) try {
  const EditorTurn turn;
  Mint mint(context, args);
  Json reply = mint.run();
  // Has to be the same Mint that ran, since only it knows the id of the design it began.
  if (!reply["success"].is_true()) mint.discard_design();
  return reply;
} catch (Refusal& refusal) {
  return std::move(refusal.reply);
}
