// Which attributes of a part say what to buy. They are those of one product, on its footprint.
#pragma once

#include <string_view>

#include "core/base/json.h"
#include "lbr/element.h"
#include "lbr/fusion_form.h"

namespace lbr {

/// Whether the name has a word that stands for what a part is ordered by, or who makes or sells it. For parts of a
/// schematic, sch_products.py has the same list; a test holds the two against each other.
bool lbr_is_order_number(std::string_view attribute);

/// {name: number} that a product with the parameters `has` ([{name, value}]) loses when it is given those `wanted`:
/// what still buys another product. numbers_lost and attributes_after in sch_products.py tell the rules.
Json lbr_numbers_lost(const Json& has, const LbrParameters& wanted);

/// Takes them out of a component or device that is another product now. Answers {name: number}.
Json lbr_drop_order_numbers(LbrElement& element);

}  // namespace lbr
