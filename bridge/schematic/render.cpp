// render_schematic: a sheet as a picture, and baselines that later renders are
// compared with. A baseline is two files beside the renders: its picture, and a
// record of how that was made.

#include <cstdint>
#include <stdexcept>
#include <vector>

#include "bridge/common/design_files.h"
#include "bridge/common/open_designs.h"
#include "bridge/common/output_folders.h"
#include "bridge/schematic/picture_changes.h"
#include "bridge/schematic/schematic.h"
#include "core/base/arguments.h"
#include "core/base/names.h"
#include "core/base/numbers.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/system/files.h"

namespace {

/// A sheet named by its description has files of its own, apart from sheet 1.
std::string sheet_word(const Json& sheet) {
  // Text that is blank is no description and falls through to the number. What is neither a
  // description nor a number from 0 up counts as sheet 1.
  if (sheet.is_text() && !ascii_trim(sheet.as_text()).empty()) return file_word(ascii_trim(sheet.as_text()));
  return sheet.as_double(-1) >= 0 ? fixed_text(sheet.as_double(), 0) : "1";  // 2.0 is sheet 2
}

// All four paths grow from one base, so a later call with the same name, sheet and folder finds
// the baseline again. `all` lists whatever a render may write, for the guards in render_schematic
// that take the files before the work starts.
struct RenderFiles {
  explicit RenderFiles(const std::string& base)
      : picture(base + ".png"),
        baseline(base + ".baseline.png"),
        record(base + ".baseline.json"),
        diff(base + ".diff.png") {}

  std::vector<std::string> all() const { return {picture, baseline, record, diff}; }

  std::string picture, baseline, record, diff;
};

// Goes into a baseline's record when the caller gave no width, so that a comparison has a width to
// ask for.
constexpr double kUsualWidth = 2000;

Json set_baseline(const RenderFiles& files, const Json& args, Json reply) {
  const FileText picture = read_file(files.picture);
  // `requestedWidth` is what was asked for and `width` what came out. A comparison renders with
  // the first and checks its result against the second.
  const Json record = Json::object({
      {"requestedWidth", static_cast<std::int64_t>(number_arg(args, "width", kUsualWidth))},
      {"width", reply["width"]},
      {"height", reply["height"]},
      {"dpi", reply["dpi"]},
      {"extentMm", reply["extentMm"]},
      {"fusionVersion", reply["fusionVersion"]},
      {"revision", reply["revision"]},
  });
  // The picture goes first and the record only after it succeeded. A comparison starts from the
  // record, so a first baseline whose picture couldn't be stored isn't taken for one.
  std::string problem = picture ? write_file(files.baseline, picture.text) : picture.problem;
  if (problem.empty()) problem = write_file(files.record, json_pretty_text(record));
  if (!problem.empty()) return failure("write_failed", "could not store the baseline: " + problem);
  reply.set("baseline", files.baseline);
  return reply;
}

// Throws for a missing, unreadable or undecodable file, with the path in front of the reason.
// compare_with_baseline turns that into its failure reply.
Picture load_picture(const std::string& path) {
  const FileText file = read_file(path);
  if (!file) throw std::runtime_error(path + ": " + (file.problem.empty() ? "no such file" : file.problem));
  try {
    return read_png(file.text);
  } catch (const std::exception& error) {
    throw std::runtime_error(path + ": " + error.what());
  }
}

/// What saving alone changes, such as the frame's date, is no change of the sheet.
void ignore_saving(Picture& picture, const Picture& baseline, const Json& reply) {
  // The sheet's y points up and the picture's rows go down, so the box's upper edge, its fourth
  // number, gives the top row. At 254 dpi a millimetre is 10 pixels: with x0 = 0 and y1 = 200, the
  // box 150, 5, 180, 10 becomes columns 1500 to 1800 and rows 1900 to 1950.
  const double per_mm = reply["dpi"].as_double() / 25.4;
  const double x0 = reply["extentMm"][0].as_double(), y1 = reply["extentMm"][3].as_double();
  for (const Json& box : reply["ignoredMm"].items())
    take_over(picture, baseline,
              {(box[0].as_double() - x0) * per_mm, (y1 - box[3].as_double()) * per_mm,
               (box[2].as_double() - x0) * per_mm, (y1 - box[1].as_double()) * per_mm});
}

/// The changed pixels' box on the sheet, whose y points up.
Json region_mm(const PictureChanges& changes, const Json& reply) {
  if (!changes.box) return {};
  // Without a dpi in the reply, 100 dpi is assumed: 25.4 / 100 = 0.254 mm for each pixel.
  const double step = reply["dpi"].is_number() ? 25.4 / reply["dpi"].as_double() : 0.254;
  const double x0 = reply["extentMm"][0].as_double(), y1 = reply["extentMm"][3].as_double();
  const auto [left, top, right, bottom] = *changes.box;
  const auto across = [&](std::size_t column) { return round_to(x0 + step * static_cast<double>(column), 4); };
  const auto up = [&](std::size_t row) { return round_to(y1 - step * static_cast<double>(row), 4); };
  // The lowest row has the smallest y, so `bottom` comes before `top` and the result runs from the
  // lower left to the upper right. At 254 dpi, with x0 = 0 and y1 = 200, columns 1500 to 1799 and
  // rows 1900 to 1949 give 150, 5.1, 179.9, 10.
  return Json::array({across(left), up(bottom), across(right), up(top)});
}

Json compare_with_baseline(const RenderFiles& files, const Json& args, const Json& record, Json reply) {
  // In percent of all pixels; at the default of 0 a single changed pixel fails the comparison.
  const double most_changed = number_arg(args, "threshold", 0);
  try {
    const Picture baseline = load_picture(files.baseline);
    Picture picture = load_picture(files.picture);
    // The new picture takes the baseline's pixels in the ignored boxes, so these can't differ
    // below. The file on disk keeps what was rendered.
    ignore_saving(picture, baseline, reply);
    const PictureChanges changes = compare_pictures(baseline, picture);
    // Nothing is marked when no pixel changed or when the sizes differ. No diff is written then,
    // and `diffPng` is null.
    if (changes.marked)
      if (const std::string problem = write_file(files.diff, write_png(*changes.marked)); !problem.empty())
        throw std::runtime_error(files.diff + ": " + problem);
    reply.set("driftPercent", round_to(changes.percent, 3));
    // Judged by the unrounded share: 0.0004 percent shows as a drift of 0 and still fails a
    // threshold of 0.
    reply.set("pass", changes.percent <= most_changed);
    reply.set("changedRegionMm", region_mm(changes, reply));
    reply.set("diffPng", changes.marked ? Json(files.diff) : Json());
    reply.set("rendererChanged", record["fusionVersion"] != reply["fusionVersion"]);
    reply.set("sizeChanged", record["width"] != Json(picture.width) || record["height"] != Json(picture.height));
    reply.set("baseline", files.baseline);
    return reply;
  } catch (const std::exception& error) {
    return failure("compare_failed", error.what());
  }
}

Json render(const Json& args, HandlerContext& context, const RenderFiles& files) {
  const std::string baseline = word_arg(args, "baseline", {"set", "compare"});
  Json request = args;
  std::optional<Json> record;
  if (baseline == "compare") {
    // Read before anything is rendered, so a missing baseline is told without the work in Fusion.
    // The width from the record then replaces the caller's, since pictures of different sizes
    // would count as changed throughout.
    record = read_json_file(files.record);
    if (!record)
      return failure("no_baseline", "No baseline at " + files.baseline,
                     "Set one first: render_schematic {baseline:\"set\"} (same name, sheet and outputDir).");
    request.set("width", (*record)["requestedWidth"]);
  }
  // Set after the arguments were copied, so a `png` from the caller doesn't count: the steps below
  // read the picture from this path.
  request.set("png", files.picture);
  Json reply = run_sch_verb(context, "sch_render", request);
  if (!reply["success"].is_true()) return reply;
  if (baseline == "set") reply = set_baseline(files, args, std::move(reply));
  // `record` is filled only for "compare", so a call either stores a baseline, compares with one,
  // or does neither.
  if (record) reply = compare_with_baseline(files, args, *record, std::move(reply));
  if (reply["success"].is_true())
    reply.set(
        "_hint",
        "changedRegionMm maps the changed pixels back to the sheet through the drawn extent (mm, y up), to within a "
        "text's overhang. A paper or extent change reads as a size change; rendererChanged means Fusion's version "
        "changed since the baseline. ignoredMm has what saving alone changes, such as the frame's date.");
  return reply;
}

}  // namespace

Json render_schematic(const Json& args, HandlerContext& context) {
  const std::string folder = export_output_dir(context, args, "zurn-schematic-renders");
  const std::string name = text_arg(args, "name"), sheet = "-s" + sheet_word(args["sheet"]);
  DesignFiles of_design(context, docs_script_call(context, "asked_design", args));
  // A caller's own name is taken as it is. Without one, another design's baseline may be there.
  const std::string picture = name.empty() ? of_design.path(fill("{}/schematic{}.png", {folder, sheet}))
                                           : fill("{}/{}{}.png", {folder, file_word(name), sheet});
  // The ending is cut off because RenderFiles adds its own: "x/schematic-s1.png" gives the base
  // "x/schematic-s1", and from that "x/schematic-s1.baseline.png" and the others.
  const RenderFiles files(picture.substr(0, picture.size() - std::string_view(".png").size()));
  // Wrapped up rather than run here, so that rendering, storing and comparing all happen inside
  // whichever guard the next line picks, with the four paths known to it beforehand.
  const auto write = [&] { return render(args, context, files); };
  return name.empty() ? of_design.let_write(files.all(), write) : keeping_changes(context, files.all(), write);
}
