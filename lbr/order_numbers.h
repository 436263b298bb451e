// What a product is bought by. fusion/schematic/sch_order_numbers.py does the same for parts of a schematic, by the
// same fusion/data/order_rules.json.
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

/// Whether the text is a quantity with a letter, such as 4k7 or "100 nF", and nothing else.
bool lbr_is_quantity(std::string_view text);

/// Adds an order number to {name: number}; those of several products are separated by commas.
void lbr_tell_dropped(Json& dropped, const std::string& name, const Json& number);

/// Takes the order numbers out of a component or device that is another product now. Answers {name: number}.
Json lbr_drop_order_numbers(LbrElement& element);

}  // namespace lbr
