// What a library is bought by: its products. Each is a component in one device, which has the footprint, and in one
// rating, which EAGLE calls a technology: 78* with the device T and the rating 12 is the 7812T.
// fusion/schematic/sch_products.py says the same for the parts of a schematic.
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/value_words.h"
#include "lbr/element.h"

namespace lbr {

/// In one word, as Fusion's editor writes it: what answers call it, and the argument `device` takes.
std::string lbr_product_name(std::string_view component, std::string_view device, std::string_view rating);

/// How exactly a text names a product, in any letter case. Of several, those are meant that it fits best.
enum class LbrNaming {
  none,
  rating,   // that alone, as 12V: another component may have it, too
  loosely,  // without its device, as 7812; by the device without its dash; by an order number
  device,   // the device's own name, which its ratings share
  fully,    // `lbr_product_name`, or the three in a row, as lists of a library have them: 78*T12
};
LbrNaming lbr_naming(std::string_view text, const LbrElement& component, const LbrElement& device,
                     std::string_view rating);

/// The volts, watts, percent ... that the device's name tells, as -1.8V does, and -3.3 of LM1117-3.3. Other bare
/// numbers are lengths: AXIAL-0.3.
std::set<ValueWord> lbr_limits(const LbrElement& device);

/// The ratings that the component has in the device, at least one: mostly that without a name.
std::vector<std::string> lbr_ratings(const LbrElement& component, const LbrElement& device);

}  // namespace lbr
