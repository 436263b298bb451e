/*
 * Splits a call into separate requests, erasing the list from the shared members first so that the
 * copies do not carry the whole list along.
 */
#include "lbr/request.h"

namespace lbr {

std::vector<Json> lbr_requests(const Json& args, std::string_view list) {
  const bool is_one = args[list].size() == 0 && args["name"].is_text();  // whose optional list was filled in
  if (!args[list].is_array() || is_one) return {args};
  Json shared = args;
  shared.erase(list);
  std::vector<Json> requests;
  for (const Json& own : args[list].items()) requests.push_back(Json(shared).merge(own));
  return requests;
}

}  // namespace lbr
