#include "lbr/product.h"

#include "core/base/text.h"
#include "lbr/fusion_form.h"

namespace lbr {

std::string lbr_product_name(std::string_view component, std::string_view device, std::string_view rating) {
  std::string name(component);
  // Without their signs, both come at the end.
  for (const auto& [sign, text] : {std::pair("*", rating), {"?", device}})
    name = contains(name, sign) ? replace_all(name, sign, text) : name + std::string(text);
  return name;
}

bool lbr_is_product_name(std::string_view text, std::string_view component, std::string_view device,
                         std::string_view rating) {
  return ascii_iequals(text, lbr_product_name(component, device, rating)) ||
         ascii_iequals(text, fill("{}{}{}", {component, device, rating}));
}

std::vector<std::string> lbr_ratings(const LbrElement& component, const LbrElement& device) {
  std::vector<std::string> ratings;
  for (const LbrElement& technology : lbr_technologies(component, device).children)
    ratings.push_back(lbr_name(technology));
  return ratings;
}

}  // namespace lbr
