#include "bridge/chains/install_bundle.h"

#include "bridge/chains/bundle_files.h"
#include "bridge/chains/bundle_pairing.h"
#include "bridge/chains/create_library.h"
#include "bridge/chains/create_library_run.h"
#include "bridge/common/metadata_coverage.h"
#include "bridge/common/refusal.h"
#include "core/base/arguments.h"
#include "core/base/hashes.h"
#include "core/base/json_copy.h"
#include "core/base/numbers.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "lbr/extract_part.h"
#include "lbr/preflight.h"
#include "os-win/os_host.h"

namespace {

constexpr const char* kHowMinted =
    "each part minted on its own single-deviceset library so the generator loads that part's footprint; its STEP is "
    "turned and moved onto the pads, and one that can't belong there is left out";
constexpr const char* kNotSplit = "could not split this deviceset into its own library (no package on its devices?)";
constexpr const char* kInstallOnlyHint =
    "capture:false - the library is placed at libraryPath and nothing was opened in Fusion. Call fusion_create_library "
    "{libraryPath, parts} later to bind and prove.";
constexpr const char* kNothingToBindHint =
    "Installed, but no deviceset could be paired with a STEP, so there is nothing to bind or prove. Add STEPs "
    "named like the deviceset or its package and call again.";
constexpr const char* kProvingHint =
    "Installed to libraryPath. The bind chain runs in the background, then PROVE captures four evidence frames per "
    "part (about {} s more): poll fusion_prove_result {runId}. From an AI thread pass prove:false to skip proof (bind "
    "and place only).";
constexpr const char* kBindOnlyHint =
    "Installed to libraryPath. The bind chain runs in the background (bind and place only, no proof frames: {}): poll "
    "fusion_prove_result {runId} for partsBound and the library path; "
    "fusion_capture_library_views {packages} shows one part when you want to look; prove:true re-runs with the frames.";

/// A bundle in its place, ready for the chain.
struct Install {
  std::string library_name, library_path;
  InstalledBundle files;
  std::string parts_folder;  // for the libraries of single parts
  std::size_t devicesets = 0;
  ModelPairing pairing;
  Json mint_parts = Json::array();
  std::vector<std::string> other_libraries;
};

std::vector<lbr::LbrPartsDeviceset> check_library(const StagedBundle& bundle) {
  if (!library_name_usable(bundle.library_name()))
    refuse("bad_name", "Library name not usable: " + py_str_literal(bundle.library_name()),
           "Letters, digits, space, dot, dash, underscore; up to 64 chars.");
  const lbr::LbrPreflightReport report = lbr::lbr_preflight(bundle.library_file());
  if (!report.ok)
    throw Refusal{failure("lbr_preflight_failed",
                          "The .lbr will not open in Fusion: " + first_chars(join(report.errors, "; "), 300), {},
                          {{"preflight", lbr::preflight_report_to_json(report)}})};
  return or_refuse("library_unreadable",
                   [&] { return lbr::lbr_library_parts(read_file(bundle.library_file()).text).devicesets; });
}

/// Fusion's generator of 3D packages works on the first footprint of the open library, so
/// each part is minted on a library of its own.
void split_into_parts(Install& install) {
  const auto files = or_refuse("split_failed", [&] {
    return lbr::lbr_extract_part(read_file(install.library_path).text, install.parts_folder, write_file_copy);
  });
  for (const PartPairing& part : install.pairing.paired) {
    auto file = files.find(part.deviceset + "::" + part.package);
    if (file == files.end()) file = files.find(part.deviceset);
    if (file == files.end() || !file->second.footprint) {
      install.pairing.unbound.push_back({part.deviceset, "", part.deviceset, kNotSplit});
      continue;
    }
    install.mint_parts.push_back(Json::object({{"deviceset", part.deviceset.empty() ? part.package : part.deviceset},
                                               {"package", file->second.footprint},
                                               {"lbrPath", file->second.path},
                                               {"component", part.is_own ? Json(part.deviceset) : Json()},
                                               {"modelPath", install.files.copy_of(part.model_path)},
                                               {"doubt", part.doubt.empty() ? Json() : Json(part.doubt)}}));
  }
}

/// Its parts would be bound by halves: some from the old files, some from the new.
void refuse_while_it_is_bound(OsHost& os, const std::string& library) {
  const std::optional<ChainInFlight> chain = chain_in_flight(os);
  if (chain && chain->library_path == library) throw Refusal{wait_for_chain(*chain, "installed")};
}

Install install_bundle(OsHost& os, const Json& args) {
  const StagedBundle bundle(os, args);
  const std::vector<lbr::LbrPartsDeviceset> devicesets = check_library(bundle);
  refuse_while_it_is_bound(os, place_of_bundle(os, bundle).copy_of(bundle.library_file()));

  Install install;
  install.library_name = bundle.library_name();
  install.files = install_bundle_library(os, bundle);
  install.library_path = install.files.copy_of(bundle.library_file());
  install.parts_folder =
      path_text(os.temp_dir() / ("zurn-lib-parts-" + std::to_string(siphash13(install.library_path))));
  install.devicesets = devicesets.size();
  install.pairing = pair_devicesets_with_steps(devicesets, bundle.models());
  install.other_libraries = bundle.other_libraries();
  split_into_parts(install);
  return install;
}

// The answer

template <typename Items, typename Convert>
Json list_of(const Items& items, const Convert& convert) {
  Json list = Json::array();
  for (const auto& item : items) list.push_back(convert(item));
  return list;
}

std::string file_name(const std::string& path) { return std::filesystem::path(path).filename().string(); }

/// Can be posted back as one of fusion_create_library's `parts`, which calls `mintedOn` lbrPath.
Json part_to_json(const Json& part) {
  Json told = Json::object({{"deviceset", part["deviceset"]},
                            {"package", part["package"]},
                            {"modelPath", part["modelPath"]},
                            {"mintedOn", part["lbrPath"]},
                            {"lbrPath", part["lbrPath"]}});
  copy_known(part, {"component", "doubt"}, told);
  return told;
}

Json unbound_to_json(const UnboundPart& part) {
  return Json::object(
      {{"package", part.package}, {"deviceset", part.deviceset}, {"device", part.device}, {"why", part.why}});
}

Json shared_to_json(const SharedPackage& part) {
  return Json::object({{"deviceset", part.deviceset}, {"package", part.package}, {"via", part.via}});
}

Json bodies_to_look_at(const Json& parts) {
  Json bodies = Json::array();
  for (const Json& part : parts.items())
    if (part["doubt"].is_text()) bodies.push_back(Json::object({{"package", part["package"]}, {"why", part["doubt"]}}));
  return bodies;
}

Json installed_reply(const Install& install, const Json& plan) {
  return success({{"installed", true},
                  {"libraryName", install.library_name},
                  {"libraryPath", install.library_path},
                  {"installDir", path_text(install.files.folder)},
                  {"backup", install.files.backup},
                  {"partsTotal", install.devicesets},
                  {"partsToBind", install.mint_parts.size()},
                  {"parts", list_of(install.mint_parts.items(), part_to_json)},
                  {"mint", kHowMinted},
                  {"unbound", list_of(install.pairing.unbound, unbound_to_json)},
                  {"modelsUnused", list_of(install.pairing.models_left, file_name)},
                  {"shared", list_of(install.pairing.shared, shared_to_json)},
                  {"partMetadata", bom_metadata_coverage(install.library_path)},
                  {"fusion", plan["fusion"]},
                  {"plan", plan["plan"]},
                  {"estimatedSec", plan["estimatedSec"]},
                  {"otherLbrsInBundle", list_of(install.other_libraries, file_name)},
                  {"owner", "exe"},
                  {"bodiesToLookAt", bodies_to_look_at(install.mint_parts)}});
}

// The chain

Json chain_arguments(const Install& install, const Json& args) {
  return Json::object({{"libraryPath", install.library_path},
                       {"parts", install.mint_parts},
                       {"prove", args["prove"]},
                       {"allowRestart", args["allowRestart"]},
                       {"restartReason", args["restartReason"]},
                       {"_keepOwnBodies", true},
                       {"_cleanupAfterBind", Json::array({install.parts_folder})},
                       {"_publishToCloud", Json::object({{"name", install.library_name},
                                                         {"folder", "Zurn Libraries"},
                                                         {"replaceExisting", flag_arg(args, "replaceExisting")}})}});
}

double proof_seconds(const Json& plan) {
  for (const Json& stage : plan["plan"].items())
    if (stage["stage"] == Json("prove")) return stage["estimatedSec"].as_double(kTypicalProofSeconds);
  return kTypicalProofSeconds;
}

const char* decided_by_text(ProofDecision::By by) {
  if (by == ProofDecision::By::argument) return "argument";
  return by == ProofDecision::By::anonymous_caller ? "caller: web control / anonymous, proves"
                                                   : "caller: AI thread, bind only";
}

std::string started_hint(const ProofDecision& proof, double seconds) {
  if (proof.planned) return fill(kProvingHint, {fixed_text(seconds, 0)});
  const bool was_asked_so = proof.by == ProofDecision::By::argument;
  return fill(kBindOnlyHint, {was_asked_so ? "prove was false" : "this call came from an AI thread"});
}

/// What the answer gains by it.
Json start_chain(const std::shared_ptr<ChainHost>& host, const Install& install, const Json& args, const Json& plan) {
  const ProofDecision proof = decide_on_proof(*host, args);
  const Json chain = handle_create_library(host, chain_arguments(install, args));
  const bool started = chain["success"].is_true();
  Json outcome;
  for (const char* key : {"started", "attached", "runId", "statusVerb", "stage"}) outcome.set(key, chain[key]);
  if (!started) outcome.merge(plain_failure(chain["error"], {{"errorCode", chain["errorCode"]}}));

  const double seconds = proof_seconds(plan);
  outcome.set("prove", Json::object({{"planned", proof.planned},
                                     {"decidedBy", decided_by_text(proof.by)},
                                     {"estimatedSec", proof.planned ? Json(seconds) : Json(0)}}));
  outcome.set("_hint", started ? Json(started_hint(proof, seconds)) : chain["_hint"]);
  return outcome;
}

}  // namespace

Json handle_install_library_bundle(const std::shared_ptr<ChainHost>& host, const Json& args) {
  const Install install = install_bundle(host->os(), args);
  const Json plan = host->run_step("plan_library_import", Json::object({{"parts", install.mint_parts}}), 20);
  Json reply = installed_reply(install, plan);
  if (args["capture"].is_false())
    return reply.merge(Json::object({{"started", false}, {"statusVerb", nullptr}, {"_hint", kInstallOnlyHint}}));
  if (install.mint_parts.empty())
    return reply.merge(
        Json::object({{"started", false}, {"errorCode", "nothing_to_bind"}, {"_hint", kNothingToBindHint}}));
  return reply.merge(start_chain(host, install, args, plan));
}
