/*
 * Applies JSON edit requests to one package and checks its pads, the connects of the devices that
 * use it and the summary. The edit helper parses a fresh library for each request, so no case sees
 * the changes of another. Pads, numbers and connects are then read back from the changed tree as
 * short strings, which lets the tables state whole results on one line. The cases also pin down
 * the order of work: edits of single pads come first, then added pads, then renumbering by map,
 * and last sequential renumbering.
 */
#include "lbr/footprint_editor.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/footprint_reader.h"
#include "lbr/xml.h"

using namespace lbr;

namespace {

// Pad 1 belongs to two pins, A and B, and pin B has two pads. The device on Q also uses a pad 1,
// so a change that wrongly reached beyond the devices of P would show up there.
constexpr std::string_view kLibrary =
    "<eagle><library><packages><package name='P'>\n"
    "<smd name='1' x='1.27' y='0' dx='1' dy='1' layer='1' stop='no'/>\n"
    "<smd name='2' x='2.54' y='0' dx='1' dy='1' layer='1'/>\n"
    "<pad name='3' x='5' y='0' drill='1'/>\n"
    "<wire x1='0' y1='0' x2='1' y2='0' width='0.1' layer='21'/>\n"
    "</package><package name='Q'/></packages><devicesets><deviceset name='D'><devices>"
    "<device package='P'><connects><connect gate='G' pin='A' pad='1'/><connect gate='G' pin='B' pad='2 1'/>"
    "<connect gate='G' pin='C' pad='3'/></connects></device>"
    "<device package='Q'><connects><connect gate='G' pin='A' pad='1'/></connects></device>"
    "</devices></deviceset></devicesets></library></eagle>";

struct Edited {
  std::string problem;
  Json summary;
  LbrElement root;

  // This is the first package in the document, which is P even when the request edited Q.
  const LbrElement& package() const { return *lbr_find_deep(root, "package"); }
  std::string pads() const {
    std::string out;
    for (const LbrElement& child : package().children)
      if (child.tag == "smd" || child.tag == "pad") lbr_write_element(child, out, true);
    return out;
  }
  /// The numbers of the pads in their order.
  std::string numbers() const {
    std::vector<std::string> numbers;
    // Everything but a wire is listed, so an element added in the wrong place would show up in the
    // result.
    for (const LbrElement& child : package().children)
      if (child.tag != "wire") numbers.push_back(lbr_attr_text(child.attributes, "name"));
    return join(numbers, " ");
  }
  /// "pin=pads" of all connects, those of package Q's device last.
  std::string connects() const {
    std::vector<std::string> connects;
    for (const LbrElement* connect : lbr_find_all_deep(root, "connect"))
      connects.push_back(lbr_attr_text(connect->attributes, "pin") + "=" + lbr_attr_text(connect->attributes, "pad"));
    return join(connects, ",");
  }
  std::string changes() const {
    std::vector<std::string> changes;
    for (const Json& change : summary["changed"].items()) changes.push_back(change["what"].as_text());
    return join(changes, ", ");
  }
};

Edited edit(const char* request, std::string_view name = "P", std::string_view library = kLibrary) {
  Edited edited{{}, {}, lbr_parse(library)};
  try {
    // The request has to be valid JSON, because the parse result is dereferenced unchecked. If the
    // edit throws, the summary stays empty and only the problem is set.
    edited.summary = lbr_edit_footprint(edited.root, name, *parse_json(request));
  } catch (const std::runtime_error& error) {
    edited.problem = error.what();
  }
  return edited;
}

TEST(lbr_edit_footprint, MarksThePackageEvenWhenNothingChanged) {
  const Edited edited = edit("{}");
  EXPECT_EQ(json_text(edited.summary), R"({"changed":[],"connectsDropped":[],"renamed":[]})");
  // An empty request changes no pad, yet the package still gets this mark.
  EXPECT_EQ(lbr_attr_text(edited.package().attributes, "locally_modified"), "yes");
}

struct PadEditCase {
  const char* name;
  const char* edits;
  // Compared as a prefix of the written pads, so that the cases needn't repeat the pads after the
  // first.
  const char* first_pad;  // as it is then
  const char* changes;
};

// Changes are reported in a fixed order, whatever the order of the keys in the request. Attributes
// that are already there keep their place and new ones go to the end. A change of kind writes a
// new element, so stop="no" is gone after it. An open mask removes that attribute, while closed
// paste adds cream="no". A null drill is ignored, and delete wins over any set beside it. A
// through pad takes a single size as its diameter and ignores a copper side without reporting it.
const PadEditCase kPadEditCases[] = {
    {"every key of an smd, in a fixed order",
     R"([{"number":1,"set":{"layers":["B.Cu"],"shape":"rect","rotation":0,"sizeMm":[2,3],"at":[1.5,-1]}}])",
     R"(<smd name="1" x="1.5" y="-1" dx="2" dy="3" layer="16" stop="no" rot="R0" roundness="0" />)",
     "at, size, rotation, shape, layer"},
    {"to a through pad at the same place", R"([{"number":"1","set":{"type":"thru","drillMm":0.8,"sizeMm":[1.4,1.4]}}])",
     R"(<pad name="1" x="1.27" y="0" drill="0.8" diameter="1.4" />)", "type thru, size, drill"},
    {"the same kind again", R"([{"number":"1","set":{"type":"SMD"}}])",
     R"(<smd name="1" x="1.27" y="0" dx="1" dy="1" layer="1" stop="no" />)", ""},
    {"a roundness without a shape, an open mask and closed paste",
     R"([{"number":1,"set":{"roundness":30,"mask":true,"paste":false}}])",
     R"(<smd name="1" x="1.27" y="0" dx="1" dy="1" layer="1" roundness="30" cream="no" />)", "shape, mask, paste"},
    {"numbers may stand in quotes", R"([{"number":1,"delete":false,"set":{"at":["1",2],"rotation":"90"}}])",
     R"(<smd name="1" x="1" y="2" dx="1" dy="1" layer="1" stop="no" rot="R90" />)", "at, rotation"},
    {"a pad as it is listed, with another size",
     R"([{"number":"1","type":"smd","at":[1.27,0],"sizeMm":[1.2,1.1],"drillMm":null,"shape":"rect"}])",
     R"(<smd name="1" x="1.27" y="0" dx="1.2" dy="1.1" layer="1" stop="no" roundness="0" />)", "at, size, shape"},
    {"a through pad has no side",
     R"([{"number":1,"delete":true,"set":{"rotation":9}},{"number":2,"delete":true},)"
     R"({"number":3,"set":{"shape":"Oval","layers":["B.Cu"],"drillMm":1.1,"rotation":45.5,"sizeMm":[2]}}])",
     R"(<pad name="3" x="5" y="0" drill="1.1" diameter="2" rot="R45.5" shape="long" />)",
     "deleted, deleted, size, drill, rotation, shape"},
};

TEST(lbr_edit_footprint, EditsPads) {
  for (const PadEditCase& c : kPadEditCases) {
    SCOPED_TRACE(c.name);
    const Edited edited = edit(("{\"pads\":" + std::string(c.edits) + "}").c_str());
    EXPECT_EQ(edited.problem, "");
    // On a mismatch the message prints all the pads, since the prefix alone wouldn't show what was
    // written.
    EXPECT_TRUE(edited.pads().starts_with(c.first_pad)) << edited.pads();
    EXPECT_EQ(edited.changes(), c.changes);
  }
}

// For an upright pad of 1 by 2 the quarter turn is added to the rotation, so 45 becomes R135.
// Equal sides win over an oval shape. A size of 0.8 equals what the pad had when it was read, so
// no diameter is written. Once the drill changes as well, the same 0.8 has to be stated.
const std::pair<const char*, const char*> kSizes[] = {
    // A pad with a hole is as wide as high, or twice as wide.
    {R"({"sizeMm":[2,1],"shape":"oval"})", R"(drill="0.5" diameter="1" shape="long")"},
    {R"({"sizeMm":[1,2]})", R"(drill="0.5" diameter="1" rot="R90" shape="long")"},
    {R"({"sizeMm":[1,2],"rotation":45})", R"(drill="0.5" diameter="1" rot="R135" shape="long")"},
    {R"({"sizeMm":[1.2,1.2],"shape":"oval"})", R"(drill="0.5" diameter="1.2" shape="round")"},
    {R"({"sizeMm":[1.2,1]})", R"(drill="0.5" diameter="1.2")"},
    {R"({"sizeMm":[0.8,0.8]})", R"(drill="0.5")"},  // as it was read: the design rules still decide
    {R"({"sizeMm":[0.8,0.8],"drillMm":0.4})", R"(drill="0.4" diameter="0.8")"},
};

TEST(lbr_edit_footprint, GivesPadsWithAHoleTheSizeThatIsAskedFor) {
  for (const auto& [set, written] : kSizes) {
    // The pad starts with a drill of 0.5 and no diameter.
    const Edited edited = edit(fill(R"({"pads":[{"number":"1","set":{}}]})", {set}).c_str(), "P",
                               "<eagle><library><packages><package name='P'><pad name='1' x='0' y='0' drill='0.5'/>"
                               "</package></packages></library></eagle>");
    EXPECT_EQ(edited.pads(), fill(R"(<pad name="1" x="0" y="0" {} />)", {written})) << set << edited.problem;
  }
}

TEST(lbr_edit_footprint, AddsPadsAfterTheLastOne) {
  const char* request = R"({"addPads":[{"number":4,"at":[0,0],"sizeMm":[1,1]}]})";
  const Edited edited = edit(request);
  // Pad 4 comes right after pad 3 and before the wire, which therefore stays last.
  EXPECT_EQ(edited.numbers(), "1 2 3 4");
  EXPECT_EQ(edited.package().children.back().tag, "wire");
  EXPECT_EQ(json_text(edited.summary["changed"]), R"([{"pad":"4","what":"added"}])");
  // Q has no pad to follow. The three smds are the two of P and the new one in Q.
  EXPECT_EQ(lbr_find_all_deep(edit(request, "Q").root, "smd").size(), 3u);
}

TEST(lbr_edit_footprint, TakesItsPadsBackAsTheyWereRead) {
  // A hole has no number to be found by, and these coordinates have many decimals. The pads as
  // lbr_read_footprint lists them must still match the hole they came from.
  constexpr std::string_view library =
      "<eagle><library><packages><package name='P'><hole x='2.74301875' y='-2.48028125' drill='0.7'/></package>"
      "</packages></library></eagle>";
  const Json read = lbr_read_footprint(library, {}, "P");
  EXPECT_EQ(edit(json_text(Json::object({{"pads", read["pads"]}})).c_str(), "P", library).problem, "");
}

struct FollowCase {
  const char* name;
  const char* request;
  const char* numbers;
  // The connects of the device on P, then the single one of the device on Q, which is A=1
  // throughout.
  const char* connects;
  const char* renamed;
};

// Renames take effect together: swapping 1 and 2 turns the pads "2 1" of pin B into "1 2". A new
// 3@2 joins pin C, where pad 3 is, but 1@2 joins none because pad 1 is on two pins. A pad deleted
// and added again under its number keeps its pin. If another pad takes the number of a deleted one
// instead, it brings its own pins along, so pin C disappears. A number changed by an edit and then
// by the map is reported as two steps, even though the request names the map first.
const FollowCase kFollowCases[] = {
    {"a new number", R"({"pads":[{"number":1,"set":{"newNumber":"A1"}}]})", "A1 2 3", "A=A1,B=2 A1,C=3,A=1", "1>A1"},
    {"a deleted pad leaves the others on their pin", R"({"pads":[{"number":2,"delete":true}]})", "1 3",
     "A=1,B=1,C=3,A=1", ""},
    {"a new pad goes with those of its number",
     R"({"addPads":[{"number":"3@2","at":[9,9],"sizeMm":[1,1]},{"number":"1@2","at":[9,5],"sizeMm":[1,1]}]})",
     "1 2 3 3@2 1@2", "A=1,B=2 1,C=3 3@2,A=1", ""},  // 1 is on two pins here
    {"a pad that is replaced keeps its pin",
     R"({"pads":[{"number":3,"delete":true}],"addPads":[{"number":3,"at":[9,9],"sizeMm":[1,1]}]})", "1 2 3",
     "A=1,B=2 1,C=3,A=1", ""},
    {"also when all are renumbered then",
     R"({"pads":[{"number":1,"delete":true}],"addPads":[{"number":1,"at":[9,9],"sizeMm":[1,1]}],)"
     R"("renumber":{"map":{"1":"7"}}})",
     "2 3 7", "A=7,B=2 7,C=3,A=1", "1>7"},
    {"swapped", R"({"renumber":{"map":{"1":"2","2":1}}})", "2 1 3", "A=2,B=1 2,C=3,A=1", "1>2 2>1"},
    {"sequential from 0", R"({"renumber":{"sequential":true,"start":0}})", "0 1 2", "A=0,B=1 0,C=2,A=1", "1>0 2>1 3>2"},
    {"the map goes before sequential", R"({"renumber":{"map":{"1":"1"},"sequential":true}})", "1 2 3",
     "A=1,B=2 1,C=3,A=1", ""},
    {"a number that changes twice", R"({"renumber":{"map":{"X":"9"}},"pads":[{"number":1,"set":{"newNumber":"X"}}]})",
     "9 2 3", "A=9,B=2 9,C=3,A=1", "1>X X>9"},
    {"a number that another pad takes over",
     R"({"pads":[{"number":1,"set":{"newNumber":"X"}},{"number":2,"set":{"newNumber":1}}]})", "X 1 3",
     "A=X,B=1 X,C=3,A=1", "1>X 2>1"},
    {"swapped pad by pad", R"({"pads":[{"number":1,"set":{"newNumber":2}},{"number":2,"set":{"newNumber":1}}]})",
     "2 1 3", "A=2,B=1 2,C=3,A=1", "1>2 2>1"},
    {"a number that a deleted pad had", R"({"pads":[{"number":3,"delete":true},{"number":1,"set":{"newNumber":3}}]})",
     "3 2", "A=3,B=2 3,A=1", "1>3"},
};

TEST(lbr_edit_footprint, TakesTheDevicesAlong) {
  for (const FollowCase& c : kFollowCases) {
    SCOPED_TRACE(c.name);
    const Edited edited = edit(c.request);
    EXPECT_EQ(edited.problem, "");
    EXPECT_EQ(edited.numbers(), c.numbers);
    EXPECT_EQ(edited.connects(), c.connects);
    std::vector<std::string> renamed;
    // Each step is written as from>to, in the order in which it was reported.
    for (const Json& pair : edited.summary["renamed"].items())
      renamed.push_back(pair["from"].as_text() + ">" + pair["to"].as_text());
    EXPECT_EQ(join(renamed, " "), c.renamed);
  }
  // Pin B loses pad 2 but keeps pad 1. The lost pad is reported although the connect itself
  // remains.
  EXPECT_EQ(json_text(edit(R"({"pads":[{"number":2,"delete":true}]})").summary["connectsDropped"]),
            R"([{"pin":"B","pad":"2"}])");
  // A pad mapped to its own number still counts as renumbered, though it adds nothing to the
  // renamed list.
  EXPECT_EQ(edit(R"({"renumber":{"map":{"1":"1"}}})").changes(), "renumbered 1 pads");
}

struct RefusalCase {
  const char* request;
  const char* problem;
};

// A pad number may be text or a whole number of 0 or more, so 3.0 and -3 count as no number at
// all. An smd needs both sizes, unlike a through pad. Mapping 1 to 2 fails because pad 2 keeps its
// number, whereas a swap of the two is fine. A key that isn't known is refused and not skipped, so
// a misspelt edit can't pass as done.
const RefusalCase kRefusalCases[] = {
    {R"({"models":[]})",
     "models: Fusion links a package to its 3D model by cloud URN (package3d); edit it in Fusion's 3D package editor "
     "(fusion_show_3d_package)"},
    {R"({"pads":[{"number":3.0}]})", "each pad edit needs number"},
    {R"({"pads":[{"number":-3}]})", "each pad edit needs number"},
    {R"({"pads":[{"number":9}]})", "no pad 9 in P"},
    {R"({"pads":[{"number":1,"colour":"red"}]})", "pad 1: nothing of what is to change is known here"},
    {R"({"pads":[{"number":1,"set":{"colour":"red"}}]})", "pad 1: nothing of what is to change is known here"},
    {R"({"pads":[{"number":"","type":"npth","at":[1,1],"drillMm":1}]})", "no pad  in P"},
    {R"({"pads":[{"number":1,"set":{"drillMm":1}}]})", "pad 1 is SMD: drillMm needs type thru"},
    {R"({"pads":[{"number":1,"set":{"type":"thru"}}]})", "a through pad needs drillMm"},
    {R"({"pads":[{"number":1,"set":{"at":[1]}}]})", "pads[0].at must be a list of 2 numbers, not [1]"},
    {R"({"pads":[{"number":1,"set":{"sizeMm":[1]}}]})", "pad 1: sizeMm needs two numbers"},
    {R"({"pads":[{"number":3,"set":{"sizeMm":[]}}]})", "pads[0].sizeMm must be a list of 2 numbers, not []"},
    {R"({"pads":[{"number":1,"set":{"size":[1,1]}}]})", "pads[0].size isn't known here. Did you mean sizeMm?"},
    {R"({"pads":[{"number":1,"set":{"number":2}}]})", "pad 1: newNumber gives it another number"},
    {R"({"pads":[{"number":1,"set":{"type":"npth","drillMm":1}}]})",
     "pad 1: a hole has no number: delete the pad, and add one of type npth"},
    {R"({"addPads":[{"at":[0,0]}]})", "a new pad needs number"},
    {R"({"addPads":[{"number":"3","at":[0,0]}]})", "pad 3 already exists in P"},
    {R"({"renumber":{"map":{"9":"1"}}})", "renumber: no pad 9"},
    {R"({"renumber":{"map":{"1":"2"}}})", "renumber gives two pads the number 2"},
    {R"({"graphics":[{"layer":"none"}]})", "unknown layer none"},
};

TEST(lbr_edit_footprint, RefusesWhatCantBeDone) {
  for (const RefusalCase& c : kRefusalCases) EXPECT_EQ(edit(c.request).problem, c.problem) << c.request;
  // A null counts as not given, so it doesn't bring up the refusal about 3D models.
  EXPECT_EQ(edit(R"({"models":null})").problem, "");
  // An existing footprint is found by its exact name only. Creating one, by contrast, ignores case
  // when it looks for a clash.
  EXPECT_EQ(edit("{}", "p").problem, "no footprint p");
  EXPECT_EQ(edit("{}", "P", "<eagle/>").problem, "no <library>");
  EXPECT_EQ(edit("{}", "P", "<eagle><library/></eagle>").problem, "no <packages>");
}

}  // namespace
