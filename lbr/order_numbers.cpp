#include "lbr/order_numbers.h"

#include <algorithm>
#include <string>

#include "core/base/text.h"

namespace lbr {

bool lbr_is_order_number(std::string_view attribute) {
  constexpr std::string_view kWords[] = {"ARROW", "DIGI", "DIGIKEY",      "DIST",      "FARNELL",    "JLC", "JLCPCB",
                                         "LCSC",  "MANU", "MANUFACTURER", "MF",        "MFG",        "MFR", "MOUSER",
                                         "MP",    "MPN",  "NEWARK",       "PART",      "PARTNUMBER", "PN",  "PROD",
                                         "SF",    "SKU",  "STORE",        "STOREFRONT"};
  std::string words = upper(attribute);
  for (char& letter : words)
    if ((letter < 'A' || letter > 'Z') && (letter < '0' || letter > '9')) letter = ' ';
  return std::ranges::any_of(split_words(words),
                             [&](const std::string& word) { return std::ranges::count(kWords, word) > 0; });
}

}  // namespace lbr
