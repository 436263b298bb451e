#include "lbr/request.h"

namespace lbr {

std::vector<Json> lbr_requests(const Json& args, std::string_view list) {
  if (!args[list].is_array()) return {args};
  Json shared = args;
  shared.erase(list);
  std::vector<Json> requests;
  for (const Json& own : args[list].items()) requests.push_back(Json(shared).merge(own));
  return requests;
}

}  // namespace lbr
