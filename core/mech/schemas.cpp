/*
 * Builds the table of operation schemas from the embedded files once, at the first call of
 * `mechanical_schemas`. `load_schemas` merges the subject files, takes names and order from the
 * order file, and lets `written_out` replace each shape name by its shape. `mech_is_write` reads a
 * finished schema to tell writes from reads.
 */
#include "core/mech/schemas.h"

#include <algorithm>
#include <stdexcept>

#include "embedded/schemas.h"

namespace {

constexpr std::string_view kOrderFile = "order.json";
constexpr std::string_view kShapesFile = "shapes.json";

Json parsed(std::string_view text) {
  std::optional<Json> value = parse_json(text);
  if (!value) throw std::logic_error("mechanical schema.json is valid JSON");
  return *std::move(value);
}

const Json& named(const Json& table, const std::string& name) {
  const Json* found = table.find(name);
  if (!found) throw std::logic_error("no mechanical schema is called " + name);
  return *found;
}

Json written_out(const Json& schema, const Json& shapes) {
  // Shapes must not name each other in a circle: the recursion ends only at a schema that names
  // none.
  if (schema.is_text()) return written_out(named(shapes, schema.as_text()), shapes);
  // The shape comes first and the schema's own keywords go over it. If "length" were {"type":
  // "number", "maximum": 9}, {"is": "length", "maximum": 5} would give type number and maximum 5.
  Json whole = schema.contains("is") ? written_out(schema["is"], shapes) : Json::object();
  for (const auto& [keyword, value] : schema.members()) {
    if (keyword == "required") {
      for (const Json& name : value.items()) whole.member(keyword).push_back(name);
    } else if (keyword == "properties") {
      for (const auto& [name, member] : value.members()) whole.member(keyword).set(name, written_out(member, shapes));
    } else if (keyword == "oneOf") {
      for (const Json& variant : value.items()) whole.member(keyword).push_back(written_out(variant, shapes));
    } else if (keyword == "items" || (keyword == "additionalProperties" && !value.is_bool())) {
      whole.set(keyword, written_out(value, shapes));
    } else if (keyword != "is") {
      // Copied as it stands: text here, such as a type, isn't taken for a shape name.
      whole.set(keyword, value);
    }
  }
  return whole;
}

Json load_schemas() {
  Json written = Json::object();
  for (const EmbeddedFile& file : embedded_schemas())
    if (file.name != kOrderFile && file.name != kShapesFile) written.merge(parsed(file.text));
  const Json shapes = parsed(embedded_file(embedded_schemas(), kShapesFile));
  Json schemas = Json::object();
  // A listed name without a schema throws; a schema that isn't listed is left out.
  for (const Json& name : parsed(embedded_file(embedded_schemas(), kOrderFile)).items()) {
    Json& schema = schemas.set(name.as_text(), written_out(named(written, name.as_text()), shapes));
    if (!schema.contains("properties")) schema.set("properties", Json::object());
  }
  return schemas;
}

}  // namespace

const Json& mechanical_schemas() {
  static const Json* const schemas = new Json(load_schemas());  // requests may still read it while the process ends
  return *schemas;
}

bool mech_is_write(const Json& request, const Json& schema) {
  if (request["op"] == Json("health")) return json_truthy(request["recompute"]);
  // Needs the written-out schema, since the requirement may come from a shape.
  return std::ranges::count(schema["required"].items(), Json("operationId")) > 0;
}
