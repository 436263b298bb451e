// What a product is bought by, and which values mean the same one. fusion/schematic/sch_order_numbers.py does the same
// for parts of a schematic, by the same fusion/data/order_rules.json.
#pragma once

#include <string>
#include <string_view>

#include "core/base/json.h"
#include "lbr/element.h"
#include "lbr/fusion_form.h"

namespace lbr {

/// The maker's number or a shop's, but not who makes or sells it.
bool lbr_is_order_number(std::string_view attribute);

/// {name: number} that a product with the parameters `has` ([{name, value}]) loses when it is given those `wanted`.
/// VALUE and order numbers are one set: whoever replaces one of them by another means another product, which the rest
/// doesn't buy. What the product is `called` can tell its ratings.
Json lbr_numbers_lost(const Json& has, const LbrParameters& wanted, std::string_view called);

/// Whether what is bought as `old` is still right for the value, as 100nF is for 0.1uF, and "10k 1%" for 10k. What else
/// differs must be said by the `product`, this text about it: 10uF/25V isn't 10UF-6.3V, nor BAT54S a BAT54. Its
/// `attributes` may say what is added, but not what is left out, since they may be those of the old value.
bool lbr_means_the_same(std::string_view value, std::string_view old, std::string_view product = {},
                        std::string_view attributes = {});

/// Whether the text is a quantity with a letter, such as 4k7 or "100 nF", and nothing else.
bool lbr_is_quantity(std::string_view text);

/// Adds an order number to {name: number}; those of several products are separated by commas.
void lbr_tell_dropped(Json& dropped, const std::string& name, const Json& number);

/// Takes the order numbers out of a component or device that is another product now. Answers {name: number}.
Json lbr_drop_order_numbers(LbrElement& element);

}  // namespace lbr
