// Which attributes of a part say what to order. Libraries have many names for them. The modules below fusion/ go by the
// same fusion/data/order_rules.json.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "core/base/json.h"

const Json& order_rules();

/// The attributes from which a line of the bill has its `member`, such as "mpn" or "lcsc", the preferred ones first.
std::span<const std::string_view> names_on_bill(std::string_view member);

/// How an attribute is called, whatever its library writes between the words: "Mfr. Part #" is MFRPART.
std::string plain_name(std::string_view attribute);

/// Whose order number an attribute holds: MAKER, STORE or a shop, as MOUSER; MOUSER2 is that of a second product. ""
/// for one that holds none.
std::string order_number_source(std::string_view attribute);

/// The number with which a link to a shop's page ends, or "": people keep such links as order numbers.
std::string shop_page_number(std::string_view text);

/// Whether the attribute says who makes the part, as MFR does.
bool names_manufacturer(std::string_view attribute);

/// The unit of what the attribute holds: % of a TOLERANCE, "" of a DIELECTRIC. Nothing for one that holds no rating.
std::optional<std::string> rating_unit(std::string_view attribute);
