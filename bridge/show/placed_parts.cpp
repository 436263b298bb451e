/*
 * Asks the verb electronics_query for the name, value and position of one entity's items in a
 * document, limited to 600, and turns the rows into TourPart records.
 */
#include "bridge/show/placed_parts.h"

#include "bridge/verbs.h"
#include "core/context.h"

std::vector<TourPart> list_design_parts(HandlerContext& context, const Json& document_id, std::string_view entity) {
  const Json query = Json::object({{"entity", entity},
                                   {"fields", Json::array({"name", "value", "x", "y"})},
                                   {"limit", 600},
                                   {"documentName", document_id}});
  const Json answer = run_other_verb("electronics_query", query, context);
  std::vector<TourPart> parts;
  // A row without numeric x and y is skipped, so an unknown position doesn't become 0,0.
  for (const Json& row : answer["items"].items())
    if (row["x"].is_number() && row["y"].is_number())
      parts.push_back({row["name"].as_text(), row["value"].as_text(), row["x"].as_double(), row["y"].as_double()});
  return parts;
}
