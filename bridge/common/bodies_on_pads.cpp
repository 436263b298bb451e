/*
 * Remembers, for each 3D body's URN, where the numbered pads lay when it was made, the hash of its
 * STEP model and any doubt about its standing. note_body writes that entry into a JSON file in the
 * settings folder; the other functions read it afresh at each call and compare it with the pads or
 * the hash of today. A body without an entry is unknown, and unknown never counts as outdated or
 * doubtful.
 */
#include "bridge/common/bodies_on_pads.h"

#include <algorithm>
#include <cmath>

#include "core/system/files.h"
#include "lbr/footprint_reader.h"

namespace {

constexpr const char* kFile = "bodies_on_pads.json";  // {urn: {"why", "pads": {number: [x, y]}, "model"}}

constexpr const char* kPadsChanged = "its pads were changed after the body was put on them, so bind the body anew";

/// Holes without copper have no number; a body with pegs has leads as well.
Json places_of(const Json& pads) {
  Json places = Json::object();
  for (const Json& pad : pads.items())
    if (!pad["number"].as_text().empty()) places.set(pad["number"].as_text(), pad["at"]);
  return places;
}

/// A pad may have grown or moved a little: what stood on it still does.
bool is_where_it_was(const Json& pad, const Json& place) {
  // The shift may be up to half the pad's shorter side: a pad of 1.0 x 0.6 mm may move by 0.3 mm.
  // A pad with only one size is taken as equally wide and high. A number that wasn't noted has no
  // array as its place, so it counts as moved.
  const double x = pad["at"][0].as_double() - place[0].as_double(), y = pad["at"][1].as_double() - place[1].as_double();
  const double width = pad["sizeMm"][0].as_double(), height = pad["sizeMm"][1].as_double(width);
  return place.is_array() && std::hypot(x, y) <= std::min(width, height) / 2;
}

bool have_moved(const Json& pads, const Json& places) {
  const auto has_moved = [&](const Json& pad) {
    const std::string& number = pad["number"].as_text();
    return !number.empty() && !is_where_it_was(pad, places[number]);
  };
  // The sizes differ when a number was added or has gone; the search finds those that were renamed
  // or lie elsewhere.
  return places_of(pads).size() != places.size() || std::ranges::any_of(pads.items(), has_moved);
}

/// Null for a body that another program, or another machine, has made.
Json noted_body(const std::filesystem::path& settings_dir, const std::string& urn) {
  // A missing file, unreadable JSON and an unknown URN all end as null.
  return parse_json(read_file(settings_dir / kFile).text).value_or(Json())[urn];
}

}  // namespace

Json pads_under_model(const lbr::LbrElement* footprint) {
  Json pads = Json::array();
  if (!footprint) return pads;
  // Whatever isn't "smd" goes through the board and counts in any case; an "smd" pad counts only
  // on layer 1.
  for (const Json& pad : lbr::lbr_read_pads(*footprint).items())
    if (pad["type"].as_text() != "smd" || pad["layers"][0].as_text() == "1") pads.push_back(pad);
  return pads;
}

void note_body(const std::filesystem::path& settings_dir, const std::string& urn, const Json& standing,
               const Json& pads, const Json& model_hash) {
  // The reason is kept for an unclear standing only; null later reads as an empty text, which
  // means no doubt.
  const Json why = standing["status"].as_text() == "unclear" ? standing["why"] : Json();
  (void)update_json_file(settings_dir / kFile, [&](Json& bodies) {
    bodies.set(urn, Json::object({{"why", why}, {"pads", places_of(pads)}, {"model", model_hash}}));
  });
}

bool is_body_of_another_model(const std::filesystem::path& settings_dir, const std::string& urn,
                              const std::string& model_hash) {
  const Json model = urn.empty() ? Json() : noted_body(settings_dir, urn)["model"];
  return model.is_text() && model.as_text() != model_hash;
}

bool is_outdated_body(const std::filesystem::path& settings_dir, const std::string& urn, const Json& pads,
                      const std::string& model_hash) {
  const Json body = noted_body(settings_dir, urn);
  // Without the is_object check an unknown body would have no places at all, and every footprint
  // with pads would call it outdated.
  return is_body_of_another_model(settings_dir, urn, model_hash) ||
         (body.is_object() && have_moved(pads, body["pads"]));
}

std::string why_body_is_doubtful(const std::filesystem::path& settings_dir, const std::string& urn, const Json& pads) {
  const Json body = noted_body(settings_dir, urn);
  if (!body.is_object()) return {};
  // Changed pads come before the noted reason, since that one was about the old pads.
  return have_moved(pads, body["pads"]) ? kPadsChanged : body["why"].as_text();
}
