// The files that an order is placed with: a general bill of materials, JLCPCB's bill
// and placement list, and the uploads of two distributors.
#pragma once

#include <vector>

#include "core/base/json.h"
#include "eda-checks/fabrication/bom_records.h"

namespace eda {

/// [{name, text}]. `lines` are the lines of the bill; quantities that a
/// distributor gets are for `boards` boards.
Json order_files(const Json& lines, const std::vector<BomRecord>& records, std::size_t boards);

}  // namespace eda
