#include "designs/footprint_row.h"

#include <algorithm>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "designs/board_xml.h"
#include "lbr/error.h"

using namespace lbr;

namespace designs {

namespace {

constexpr double kGap = 3;

/// The number in "U12" for the prefix "U"; 0 for other names.
long long number_of(std::string_view name, std::string_view prefix) {
  if (!name.starts_with(prefix)) return 0;
  const std::string_view digits = name.substr(prefix.size());
  const bool is_number = digits.size() <= 10 && digits.find_first_not_of("0123456789") == std::string_view::npos;
  return is_number ? parse_integer(digits).value_or(0) : 0;
}

/// How far the element reaches to the right.
double right_edge(const LbrElement& element, const LbrElement& board) {
  const double x = lbr_attr_f64(element.attributes, "x");
  const LbrElement* package = package_of_part(board, element);
  return package ? x + rotated_package_extents(*package, element_rotation(element.attributes)).high().x : x;
}

}  // namespace

RowStart row_after(const LbrElement& board_document, std::string_view prefix) {
  RowStart start;
  const LbrElement* board = lbr_find_deep(board_document, "board");
  if (!board) return start;
  for (const LbrElement& element : lbr_contents(*board, "elements")) {
    if (element.tag != "element") continue;
    const double free_from = right_edge(element, *board) + kGap;
    if (start.existing_parts++ == 0 || free_from > start.at.x)
      start.at = {free_from, lbr_attr_f64(element.attributes, "y")};
    start.number = std::max(start.number, number_of(lbr_name(element), prefix) + 1);
  }
  return start;
}

FootprintRow footprint_row(const LbrElement& library, const std::vector<std::string>& footprints,
                           std::string_view prefix, const RowStart& start) {
  const LbrElements& packages = library_packages(library).children;
  FootprintRow row;
  row.end = start.at.x;
  long long number = start.number;
  for (const std::string& footprint : footprints) {
    const LbrElement* package = lbr_find_named_ci(packages, "package", footprint);
    if (!package) throw LbrError::refused(fill("footprint {} is not in the library", {footprint}));
    const LbrBox box = package_extents(*package);
    const LbrPoint at{row.end - box.low().x, start.at.y - (box.low().y + box.high().y) / 2};
    row.parts.push_back(
        {std::string(prefix) + std::to_string(number++), lbr_name(*package), lbr_name(*package), at, 0});
    row.end += box.high().x - box.low().x + kGap;
    row.tallest = std::max(row.tallest, box.high().y - box.low().y);
  }
  return row;
}

}  // namespace designs
