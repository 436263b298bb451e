// Fusion writes libraries in a form of its own (version 9.7), beside EAGLE 9's:
//
//   attributes   att_sets and att_values      for technologies
//   polygons     polygonshape                 for polygon
//   pads         solderMask, solderPaste      for stop, cream
//   the bottom   layer 304, on some files     for 16, which is an inner layer there
//
// Code that only reads gets EAGLE 9's form from `lbr_parse_to_read`, and never meets the other.
// A file that is changed keeps its form: for that, there are the other functions.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "lbr/element.h"

namespace lbr {

/// `lbr_parse`, with the libraries in EAGLE 9's form whichever they had. Not to be written over the file.
LbrElement lbr_parse_to_read(std::string_view text);

/// The device's attributes as EAGLE 9's `technologies`, with those that it inherits from its component.
LbrElement lbr_technologies(const LbrElement& component, const LbrElement& device);

/// Names and values.
using LbrParameters = std::vector<std::pair<std::string, std::string>>;

/// Gives every technology of the device these attributes; a device without a technology gets one.
void lbr_set_parameters(LbrElement& library, LbrElement& device, const LbrParameters& parameters);
/// Gives them to the technology of that name alone, beside what it inherits.
void lbr_set_parameters_of(LbrElement& library, LbrElement& device, std::string_view technology,
                           const LbrParameters& parameters);
/// Gives a device that has no technologies yet those of these names.
void lbr_add_technologies(LbrElement& library, LbrElement& device, const std::vector<std::string>& names);
/// Replaces the values that `owner`, a component or a device, hands down under these names. A component's are replaced
/// once all its devices have the new ones.
void lbr_replace_inherited(LbrElement& owner, const LbrParameters& parameters);
/// Writes what the component and its devices hand down under that name into the technologies that have it from there.
void lbr_end_inheritance(LbrElement& library, LbrElement& component, const std::string& name);

/// Takes the attributes for which `goes` is true out of the element and of all below it.
void lbr_remove_attributes(LbrElement& element, const std::function<bool(const LbrElement&)>& goes);

/// The children of a device that hold its attributes.
inline constexpr std::string_view kLbrAttributeTags[] = {"technologies", "att_values", "att_sets"};
bool lbr_holds_attributes(std::string_view tag);

bool lbr_is_polygon(const LbrElement& element);

/// Whether a layer is one of the copper layers that Fusion has beyond EAGLE's 16.
inline bool lbr_is_extended_layer(double number) { return number >= 257 && number <= 304; }

enum class LbrOpening { mask, paste };
/// Leaves or closes the opening in the solder mask or paste over a pad of the document `root`.
void lbr_set_opening(LbrElement& pad, LbrOpening opening, bool open, const LbrElement& root);

/// The number of the document's bottom copper layer, as attributes hold it.
std::string_view lbr_bottom_layer(const LbrElement& root);

/// A copy of a package of the document `source`, for the document `destination`.
LbrElement lbr_package_for(const LbrElement& destination, const LbrElement& package, const LbrElement& source);

}  // namespace lbr
