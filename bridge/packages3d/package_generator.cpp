// The verb that makes a package's body with Fusion's own package generator, an add-in that Fusion brings along. The
// work is done inside Fusion, by fusion/packages3d/generate_package.py.

#include <algorithm>
#include <cmath>
#include <iterator>

#include "bridge/common/design_files.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/context.h"
#include "version.h"

namespace {

/// The generator's modules, one for each family of packages.
constexpr std::string_view kFamilies[] = {"axial_diode",
                                          "axial_fuse",
                                          "axial_polarized_capacitor",
                                          "axial_resistor",
                                          "bga",
                                          "chip",
                                          "chiparray2sideconvex",
                                          "chiparray2sideflat",
                                          "chiparray4sideflat",
                                          "chip_led",
                                          "cornerconcave",
                                          "crystal",
                                          "dfn2",
                                          "dfn3",
                                          "dfn4",
                                          "dip",
                                          "dip_socket",
                                          "dip_socket_dual_leaf",
                                          "dpak",
                                          "ecap",
                                          "female_standoff",
                                          "hc49",
                                          "header_right_angle",
                                          "header_right_angle_socket",
                                          "header_straight",
                                          "header_straight_socket",
                                          "male_female_standoff",
                                          "melf",
                                          "molded",
                                          "oscillator_j",
                                          "oscillator_l",
                                          "plcc",
                                          "qfn",
                                          "qfp",
                                          "radial_dipped_rect",
                                          "radial_ecap",
                                          "radial_inductor",
                                          "radial_round_led",
                                          "snap_lock",
                                          "sod",
                                          "sodfl",
                                          "soic",
                                          "soj",
                                          "son",
                                          "sot143",
                                          "sot223",
                                          "sot23",
                                          "sotfl",
                                          "surface_mount_header_female",
                                          "surface_mount_pin_header_right_angle",
                                          "surface_mount_pin_header_straight"};
/// Parameters that aren't lengths.
constexpr std::string_view kCounts[] = {"DPins", "EPins", "color_b", "color_g", "color_r", "pins", "thermal"};

// Refers to supportedTypes, which unknown_type puts into the same answer; the two have to stay
// together.
constexpr const char* kUnknownTypeHint =
    "Pass type as one of supportedTypes (EPG Scripts3d module names). Common: chip (0402/0603/0805 passives), "
    "soic, qfn, qfp, bga, sot23, dfn2, melf, ecap, crystal, header_straight.";
// Goes out only with the error code epg_not_found.
constexpr const char* kNoGeneratorHint =
    "Fusion's built-in ElectronicsPackageGenerator add-in was not found in this install (ships with 2024+ Fusion "
    "under webdeploy .../Api/InternalAddins). Update Fusion, or build the part with fusion_make_3d_package from "
    "a STEP instead.";
// The two places behind "EPG" are filled by generated_hint, the marking first and the STEP file
// second. Either may be empty, so the sentence has to read well without them, and what is filled
// in brings its own comma.
constexpr const char* kGeneratedHint =
    "Generated an IPC-compliant parametric package via Fusion's built-in EPG{}{}. NEXT: fusion_screenshot_fusion "
    "for a visual check; pull_file the STEP for KiCad. HOW THE MARKING WORKS: the top surface is found from the "
    "WHOLE-chip bounding box - only upward planar faces in the top 5% height band count, largest area wins - and "
    "the text is laid out with a 10% margin inside that face, auto-fit width-aware (override with etchHeightMm). "
    "Default style is raised+white for CONTRAST (humans can't read a dark-on-dark emboss); pass "
    "etchStyle:'engraved' for a sunken laser cut. The text ALWAYS runs along the LONGEST axis of the top face "
    "(rotated 90deg when needed) for maximum room; the 10% margin is ENFORCED by measuring the placed text bbox "
    "and shrink-to-fitting (see fitIterations in the manifest). Multi-line markings work - join lines with a "
    "newline (e.g. 'LM358' + newline + 'ZURN-A' for MPN + variant; per-line auto-fit). SIDECAR MANIFEST: when "
    "outputStep is set, <step>.manifest.json records every setting picked + WHY + the calculated bboxes (chip "
    "bbox, top band, face extents, text box, height, rotation) - to refresh a marking (add a variant line), "
    "re-call this verb with the manifest's type + paramsCm (unitsCm:true) + the new etch text; generation is "
    "deterministic so placement reproduces exactly. The manifest is also returned inline as 'manifest'. "
    "PITFALLS: params are mm by default (unitsCm:true for EPG-native cm); dimension names follow each EPG "
    "generator (chip: D/E/A/L/L1; soic: A/A1/b/D/E/E1/e/L/DPins); raised markings are separate 'Marking' bodies "
    "(white in Fusion + colored STEP).";

// Shows the type as it was looked up, trimmed and in lower case, and gives the whole list, so that
// a caller can choose again without another question.
Json unknown_type(const std::string& type) {
  return plain_failure(fill("Unknown package type: {}", {py_str_literal(type)}),
                       {{"errorCode", "unknown_package_type"},
                        {"supportedTypes", std::vector<std::string>(std::begin(kFamilies), std::end(kFamilies))},
                        {"_hint", kUnknownTypeHint}});
}

/// A number may stand in quotes. The generator's own words, such as a colour's name, pass as they are.
Json read_param(const Json& params, std::string_view name) {
  const Json& value = params[name];
  // find_first_of gives 0 only for a text that begins with a sign, a point or a digit. For "red"
  // or an empty text it gives something else, and the value is returned as it came.
  if (trim(value.as_text()).find_first_of("+-.0123456789") != 0) return value;
  const double number = *exact_number(params, name);
  // A whole number is passed on as an integer, so a count given as "8" arrives as 8 and not as
  // 8.0, while "0.50" arrives as 0.5.
  return number == std::trunc(number) ? Json(static_cast<std::int64_t>(number)) : Json(number);
}

/// The generator reckons in cm, its callers in mm unless they say so.
Json params_in_cm(const Json& args) {
  // Only a literal true means cm; a missing unitsCm, or one of another type, leaves the lengths in
  // mm.
  const bool are_mm = !args["unitsCm"].is_true();
  Json converted = Json::object();
  const Json& params = object_arg(args, "params");
  for (const auto& [name, given] : params.members()) {
    // Read before the units are converted, so that a length in quotes is divided like a bare one:
    // "1.6" becomes 0.16.
    const Json value = read_param(params, name);
    // The name must match an entry of kCounts exactly, capitals included. With D = 5 and DPins = 8
    // in mm, D becomes 0.5 and DPins stays 8. A new parameter that isn't a length has to be added
    // to kCounts, or it arrives as a tenth of its value.
    const bool is_length = value.is_number() && std::ranges::find(kCounts, name) == std::end(kCounts);
    converted.set(name, is_length && are_mm ? Json(value.as_double() / 10) : value);
  }
  return converted;
}

// What is to be written on the package's top, with the defaults already filled in by read_marking,
// so that the request and the hint tell the same.
struct Marking {
  std::string text;  // empty for none
  std::string style;
  // In the generator's unit, whereas callers give etchDepthMm.
  double depth_cm;
};

// Brings the marking's arguments together. A missing style becomes "raised", which generated_hint
// relies on when it treats all but "engraved" as raised.
Marking read_marking(const Json& args) {
  const std::string style = word_arg(args, "etchStyle", {"raised", "engraved"});
  const double depth_mm = exact_number(args, "etchDepthMm", 0);
  // A depth of 0 stands for one not given and becomes 0.003 cm, which is 0.03 mm. A given 0.05 mm
  // becomes 0.005 cm.
  return {text_arg(args, "etch"), style.empty() ? "raised" : style, depth_mm != 0 ? depth_mm / 10 : 0.003};
}

// Fits the hint to what was asked for: the text "LM358", engraved and without a STEP file, adds ",
// marked 'LM358' on the chip top as an engraved cut" and nothing about an export.
std::string generated_hint(const Marking& marking, const std::string& step) {
  const char* how = marking.style == "engraved"
                        ? "an engraved cut"
                        : "RAISED WHITE text (silkscreen-style - high contrast on the dark body)";
  return fill(kGeneratedHint,
              {marking.text.empty() ? "" : fill(", marked '{}' on the chip top as {}", {marking.text, how}),
               step.empty() ? "" : fill(", exported STEP to {}", {step})});
}

// Checks the type before anything is sent to Fusion, then converts the arguments, runs the script
// and dresses its answer. A failed answer is returned early, so the success hint is never attached
// to it.
Json handle_generate_package(const Json& args, HandlerContext& context) {
  // " SOIC " is found as "soic"; the names in kFamilies must therefore be in lower case.
  const std::string type = lower(trim(text_arg(args, "type")));
  if (std::ranges::find(kFamilies, type) == std::end(kFamilies)) return unknown_type(type);

  const Marking marking = read_marking(args);
  const std::string step = text_arg(args, "outputStep");
  // The units are mixed: params and etchDepthCm are in cm by now, but etchHeightMm goes out in mm,
  // as its name says. A change of unit has to be made on both sides, here and in the script.
  const Json request = Json::object({{"type", type},
                                     {"params", params_in_cm(args)},
                                     {"etch", marking.text},
                                     {"etchStyle", marking.style},
                                     {"etchDepthCm", marking.depth_cm},
                                     {"etchHeightMm", exact_number(args, "etchHeightMm")},
                                     {"outputStep", step},
                                     {"bridgeVersion", kVersion}});
  // Names both files of an export: for "out/u1.step" also "out/u1.step.manifest.json", the name
  // that the hint promises. The lambda may capture by reference, because its result is needed
  // before this statement ends.
  Json made = keeping_changes(context, {step, step + ".manifest.json"}, [&] {
    return run_module(context, "packages3d/generate_package.py", "generate", request);
  });
  // Only an explicit false is a failure; an answer without "success" is handled like a good one.
  if (made["success"].is_false()) {
    // The missing add-in is recognised by this word in the error's text, so the script's wording
    // matters here. Other failures go back just as the script told them.
    if (contains(made["error"].as_text(), "EPG_NOT_FOUND")) {
      made.set("errorCode", "epg_not_found");
      made.set("_hint", kNoGeneratorHint);
    }
    return made;
  }
  // "output" is the script's whole answer as text, taken before the merge. The same fields are
  // then merged into the reply, so a caller can read them singly too.
  Json reply = success({{"output", json_text(made)}});
  reply.merge(made);
  // Set after the merge, so that this hint stands even if the script's answer has a _hint of its
  // own.
  reply.set("_hint", generated_hint(marking, step));
  return reply;
}

}  // namespace

// The handler has no linkage outside this file and is reached through this table alone.
VerbTable package_generator_verbs() { return {{.name = "generate_package", .handler = handle_generate_package}}; }
