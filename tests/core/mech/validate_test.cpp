/*
 * Checks the argument validator and the schemas it is given. Small schemas first pin down its
 * messages and the order of its checks, then real requests go through the mechanical schemas.
 * Last, every schema is walked to find mistakes the validator itself wouldn't report, and the
 * operations are grouped by the envelope fields they require.
 */
#include "core/mech/validate.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>

#include "core/mech/schemas.h"
#include "tests/core/mech/support.h"

namespace {

// An empty message stands for a value that passes.
std::string complaint(const Json& value, const Json& schema) {
  return mech_validate_args(value, schema, "args").value_or(ValidationFailure()).message;
}

TEST(mech_validate_args, NamesTheFirstThingThatIsWrong) {
  // Each row holds schema, value and message. Limits and required names have no effect without a
  // type. Declared properties are checked before additional ones, so b is reported and not a.
  // oneOf wants exactly one match: 1.5 is only a number, but 1 is also an integer and fails. A
  // match there doesn't end the checks, as enum still applies.
  const char* cases[][3] = {
      {"{'type': 'integer'}", "3", ""},
      {"{'type': 'integer'}", "3.0", "args must be integer"},
      {"{'type': 'number', 'minimum': 1}", "'0'", "args must be number"},
      {"{'type': 'number', 'minimum': 1, 'maximum': 1}", "1", ""},
      {"{'type': 'number', 'exclusiveMinimum': 0}", "0", "args is too small"},
      {"{'type': 'number', 'maximum': 1}", "1.5", "args is too large"},
      {"{'type': 'number', 'maximum': 'ten'}", "1", "args is too large"},
      {"{'minimum': 1, 'required': ['a']}", "0", ""},
      {"{'type': 'string', 'maxLength': 1}", "'long'", ""},
      {"{'type': 'null'}", "null", "'null'"},
      {"{'enum': [1]}", "1.0", ""},
      {"{'enum': [1]}", "'1'", "args has an unsupported value"},
      {"{'type': 'array', 'minItems': 2}", "[1]", "args has an invalid item count"},
      {"{'type': 'array', 'items': {'type': 'boolean'}}", "[true, 1]", "args[1] must be boolean"},
      {"{'type': 'object', 'minProperties': 1, 'required': ['a']}", "{}", "args requires at least one property"},
      {"{'type': 'object', 'properties': {'b': {'enum': []}}, 'additionalProperties': {'type': 'string'}}",
       "{'a': 1, 'b': 1}", "args.b has an unsupported value"},
      {"{'type': 'object', 'additionalProperties': {'type': 'string'}}", "{'{}': 1}", "args.{} must be string"},
      {"{'oneOf': [{'type': 'number'}, {'type': 'integer'}]}", "1.5", ""},
      {"{'oneOf': [{'type': 'number'}, {'type': 'integer'}]}", "1",
       "args must match exactly one supported schema variant"},
      {"{'oneOf': [{'type': 'number'}], 'enum': [2]}", "1", "args has an unsupported value"},
  };
  for (const auto& [schema, value, message] : cases)
    EXPECT_EQ(complaint(value_of(value), value_of(schema)), message) << schema;
  // 10,000 items is the limit even where the schema sets none.
  EXPECT_EQ(complaint(Json::Array(10'000), value_of("{'type': 'array'}")), "");
  EXPECT_EQ(complaint(Json::Array(10'001), value_of("{'type': 'array'}")), "args has an invalid item count");
}

TEST(mechanical_schemas, JudgeRequests) {
  // Where the type or action picks out a variant, the complaint is that variant's own, such as the
  // radius of a circle. An oval fits none, so only the general message is left.
  const char* cases[][3] = {
      {"new_design", "{'box': {'width': 1, 'height': 2, 'depth': 0.5}}", ""},
      {"new_design", "{'box': {'width': 1, 'height': 2}}", "args.box.depth is required"},
      {"new_design", "{'box': {'width': 1, 'height': 2, 'depth': 3, 'x': 0}}", "args.box has unknown fields"},
      {"sketch_geometry", "{'items': [{'type': 'circle', 'center': [0, 0], 'radius': 0}]}",
       "args.items[0].radius is too small"},
      {"sketch_geometry", "{'items': [{'type': 'oval'}]}",
       "args.items[0] must match exactly one supported schema variant"},
      {"parameter_batch", "{'changes': [{'action': 'delete', 'name': 'a'}, {'action': 'set', 'name': 'b'}]}",
       "args.changes[1].expression is required"},
      {"feature_create", "{'definition': {'type': 'fillet', 'edges': [{}], 'radius': 1}}",
       "args.definition.edges[0].documentId is required"},
      {"plane_create", "{'definition': {'type': 'offset', 'plane': 'xy', 'distance': '2 * wall'}}", ""},
  };
  for (const auto& [op, own, message] : cases) {
    // One envelope serves every operation. Members that a schema doesn't declare, such as the
    // sketch for new_design, pass at the top level.
    Json request = value_of(
        "{'op': '', 'sessionId': 's', 'operationId': 'o', 'target': {},"
        " 'sketch': {'documentId': 'd', 'revision': 'r', 'objectType': 't'}}");
    EXPECT_EQ(complaint(request.merge(value_of(own)), mechanical_schemas()[op]), message) << own;
  }
}

/// Finds what the validator would pass over in silence: a misspelt keyword, a requirement that nothing can meet.
void expect_well_formed(const Json& schema, const std::string& where) {
  static const std::set<std::string> keywords = {
      "type",      "required", "description", "properties", "additionalProperties", "enum",          "items",
      "minItems",  "oneOf",    "minimum",     "maximum",    "exclusiveMinimum",     "minProperties", "minLength",
      "maxLength", "maxItems", "default"};
  // Ends only this level of the walk; the callers go on with the other schemas.
  ASSERT_TRUE(schema.is_object()) << where;
  for (const auto& [keyword, value] : schema.members()) EXPECT_TRUE(keywords.contains(keyword)) << where << keyword;
  // The validator looks at properties only under type object, so without it they would go
  // unchecked.
  if (schema.contains("properties")) EXPECT_EQ(schema["type"], Json("object")) << where;
  if (schema.contains("default")) EXPECT_EQ(complaint(schema["default"], schema), "") << where;
  // Turns the required names into the keys of an object, so that the validator's own search for
  // unknown fields finds any name the schema doesn't declare.
  Json required;
  for (const Json& name : schema["required"].items()) required.set(name.as_text(), true);
  EXPECT_EQ(mech_unknown_field(required, schema), std::vector<std::string>()) << where;

  for (const auto& [name, member] : schema["properties"].members()) expect_well_formed(member, where + name + ".");
  for (const Json& variant : schema["oneOf"].items()) expect_well_formed(variant, where);
  // Asked for first, because a missing schema is not an object and would fail the assertion above.
  if (schema.contains("items")) expect_well_formed(schema["items"], where);
}

TEST(mechanical_schemas, AreWellFormedAndAskForTheirEnvelope) {
  std::map<std::string, std::string> by_envelope;
  int writes = 0;
  for (const auto& [name, schema] : mechanical_schemas().members()) {
    expect_well_formed(schema, name + ": ");
    // Unknown members at the top level are thus never refused by the schema itself.
    EXPECT_FALSE(schema.contains("additionalProperties")) << name;
    // Built in a fixed order with a space after each name, so the strings below must end in one
    // too.
    std::string envelope;
    for (const char* key : {"op", "sessionId", "operationId", "target"})
      if (std::ranges::count(schema["required"].items(), Json(key))) envelope += std::string(key) + " ";
    by_envelope[envelope] += name + " ";
    writes += mech_is_write(Json::object({{"op", name}}), schema);
  }
  EXPECT_EQ(mechanical_schemas().size(), 68u);
  // As many as the 50 operations with the full envelope plus new_design, which has no target yet
  // to name.
  EXPECT_EQ(writes, 51);
  EXPECT_EQ(split_words(by_envelope["op sessionId operationId target "]).size(), 50u);
  // A group that doesn't exist reads as an empty string, so a changed envelope shows up as a
  // failed comparison.
  EXPECT_EQ(by_envelope["op sessionId operationId "], "new_design ");
  EXPECT_EQ(by_envelope["op "], "inspect mcmaster_discover cam_tools ");
  EXPECT_EQ(by_envelope["op sessionId "], "exploded_preview_inspect ");
  EXPECT_EQ(by_envelope["op sessionId target "], "render_scene_inspect exploded_view_plan ");
}

}  // namespace
