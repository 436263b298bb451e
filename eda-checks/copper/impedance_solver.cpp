#include "eda-checks/copper/impedance_solver.h"

#include <cmath>
#include <numbers>

#include "core/base/numbers.h"
#include "core/base/text.h"

namespace eda {
namespace {

using std::numbers::pi;

constexpr double kLeastWidth = 0.01, kMostWidth = 20;
constexpr int kBisections = 80;

/// A microstrip of no thickness in air; u is its width over its height.
double microstrip_z01(double u) {
  const double f = 6 + (2 * pi - 6) * std::exp(-std::pow(30.666 / u, 0.7528));
  return 60 * std::log(f / u + std::sqrt(1 + 4 / (u * u)));
}

/// A strip in the middle between two planes at distance b: Wheeler, 1978.
double centred_stripline_z0(double w, double b, double t, double er) {
  const double x = t / b;
  double wider = 0;  // what the thickness adds to the width
  if (x > 0) {
    const double m = 2 / (1 + 2 * x / (3 * (1 - x)));
    const double inner = std::pow(x / (2 - x), 2) + std::pow(0.0796 * x / (w / b + 1.1 * x), m);
    wider = (b - t) * (x / (pi * (1 - x))) * (1 - 0.5 * std::log(inner));
  }
  const double ratio = (w + wider) / (b - t);
  const double k = 8 / (pi * ratio);
  return 30 / std::sqrt(er) * std::log(1 + 4 / (pi * ratio) * (k + std::sqrt(k * k + 6.27)));
}

/// One layer's surroundings, as the formulas want them.
struct TrackModel {
  bool stripline;
  double h1, h2;  // a microstrip has h1 only
  double t, er;

  double z0(double w) const { return stripline ? stripline_z0(w, h1, h2, t, er) : microstrip_z0(w, h1, t, er); }

  /// Edge-coupled tracks: the approximations of IPC-2141.
  double zdiff(double w, double gap) const {
    const double coupling = stripline ? 0.374 * std::exp(-2.9 * gap / (h1 + h2)) : 0.48 * std::exp(-0.96 * gap / h1);
    return 2 * z0(w) * (1 - coupling);
  }
};

std::optional<TrackModel> track_model(const StackLayer& layer) {
  const auto &above = layer.dielectric_above, &below = layer.dielectric_below;
  if (above && below) {
    const double h1 = above->thickness_mm, h2 = below->thickness_mm;
    return TrackModel{true, h1, h2, layer.copper_mm, (above->dk * h1 + below->dk * h2) / (h1 + h2)};
  }
  if (!above && !below) return std::nullopt;
  const Dielectric& only = above ? *above : *below;
  return TrackModel{false, only.thickness_mm, 0, layer.copper_mm, only.dk};
}

/// The width at which an impedance that falls with the width meets the target;
/// nothing when none does.
template <typename Impedance>
std::optional<double> width_for(double target, Impedance impedance) {
  if (target > impedance(kLeastWidth) || impedance(kMostWidth) > target) return std::nullopt;
  double low = kLeastWidth, high = kMostWidth;
  for (int i = 0; i < kBisections; ++i) {
    const double middle = (low + high) / 2;
    if (impedance(middle) > target)
      low = middle;
    else
      high = middle;
  }
  const double width = (low + high) / 2;
  // Impossible stack-up values, such as a dielectric constant of 0, give no
  // number at any width: the search then ends at the least one, which is no answer.
  if (!std::isfinite(impedance(width))) return std::nullopt;
  return width;
}

void solve_single(const TrackModel& model, double target, Json& entry) {
  const auto width = width_for(target, [&](double w) { return model.z0(w); });
  if (!width) {
    entry.set("z0Error", fill("{} ohm is out of reach on this layer (0.01 to 20 mm)", {plain_number_text(target)}));
    return;
  }
  entry.set("width", round_to(*width, 3));
  entry.set("z0", round_to(model.z0(*width), 1));
}

void solve_pair(const TrackModel& model, double target, std::optional<double> gap, Json& entry) {
  const auto zdiff = [&](double w) { return model.zdiff(w, gap.value_or(w)); };
  // The formulas know no tracks that touch, and would give a width for them too.
  const bool apart = !gap || *gap > 0;
  const auto width = apart ? width_for(target, zdiff) : std::nullopt;
  if (!width) {
    entry.set("diffError",
              fill("{} ohm differential is out of reach on this layer with that gap", {plain_number_text(target)}));
    return;
  }
  entry.set("diffWidth", round_to(*width, 3));
  entry.set("diffGap", round_to(gap.value_or(*width), 3));
  entry.set("zdiff", round_to(zdiff(*width), 1));
  entry.set("diffZ0", round_to(model.z0(*width), 1));
}

Json thickness_json(const std::optional<Dielectric>& dielectric) {
  return dielectric ? Json(round_to(dielectric->thickness_mm, 3)) : Json();
}

Json solve_layer(const StackLayer& layer, const ImpedanceTargets& targets) {
  const std::optional<TrackModel> model = track_model(layer);
  if (!model) {
    return Json::object({{"layer", layer.name}, {"error", "no dielectric next to this layer in the stack"}});
  }
  Json entry =
      Json::object({{"layer", layer.name},
                    {"model", model->stripline ? "stripline" : "microstrip"},
                    {"copperUm", round_to(layer.copper_mm * 1000, 1)},
                    {"dielectricMm",
                     Json::array({thickness_json(layer.dielectric_above), thickness_json(layer.dielectric_below)})}});
  if (targets.z0) solve_single(*model, *targets.z0, entry);
  if (targets.diff) solve_pair(*model, *targets.diff, targets.gap, entry);
  return entry;
}

}  // namespace

// Hammerstad and Jensen, 1980, with their correction for the thickness.
double microstrip_z0(double w, double h, double t, double er) {
  const double u = w / h, thickness = t / h;
  double wider = 0;  // what the thickness adds to u in air
  if (thickness > 0) {
    const double coth = 1 / std::tanh(std::sqrt(6.517 * u));
    wider = thickness / pi * std::log(1 + 4 * std::numbers::e / (thickness * coth * coth));
  }
  const double u1 = u + wider;
  const double ur = u + 0.5 * (1 + 1 / std::cosh(std::sqrt(er - 1))) * wider;
  const double a = 1 + std::log((std::pow(ur, 4) + std::pow(ur / 52, 2)) / (std::pow(ur, 4) + 0.432)) / 49 +
                   std::log(1 + std::pow(ur / 18.1, 3)) / 18.7;
  const double b = 0.564 * std::pow((er - 0.9) / (er + 3), 0.053);
  const double ee = (er + 1) / 2 + (er - 1) / 2 * std::pow(1 + 10 / ur, -a * b);
  const double z01 = microstrip_z01(ur);
  return z01 / std::sqrt(ee * std::pow(microstrip_z01(u1) / z01, 2));
}

// Off the middle: as two centred strips, one for each plane, side by side.
double stripline_z0(double w, double h1, double h2, double t, double er) {
  const double za = centred_stripline_z0(w, 2 * h1 + t, t, er);
  const double zb = centred_stripline_z0(w, 2 * h2 + t, t, er);
  return 2 * za * zb / (za + zb);
}

Json::Array solve_layer_widths(const std::vector<StackLayer>& layers, const ImpedanceTargets& targets) {
  Json::Array entries;
  for (const StackLayer& layer : layers) entries.push_back(solve_layer(layer, targets));
  return entries;
}

}  // namespace eda
