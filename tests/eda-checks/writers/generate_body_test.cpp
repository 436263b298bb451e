/*
 * Checks the bodies that generate_body makes for package families, both as solids and as STEP
 * text. body() runs the whole operation, with its reading and checking of arguments, while leads()
 * goes to the family table directly and calls its solids function, so it sees the geometry alone.
 * is_closed() and the signed volume together test the surface of each solid. The later tests cover
 * the STEP entities, the marking on top, and how dimensions are read, reported or refused.
 */
#include <map>

#include "core/base/ignored_arguments.h"
#include "core/base/numbers.h"
#include "eda-checks/writers/body_families.h"
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

Json body(std::string_view args) { return run("generate_body", json(fill("{'args': {}}", {args}))); }

std::vector<std::string> lines_of(const Json& answer) { return split_lines(answer["text"].as_text()); }

/// The middles of a body's metal parts, such as "(-2.5, 1.9)", which leads have in common with their pads.
std::string leads(std::string_view family, std::string_view dimensions) {
  // The family must be a name the table knows, since the result is dereferenced unchecked. The
  // given dimensions are laid over the family's defaults, so a test names only what differs.
  const BodyFamily& row = *find_body_family(family);
  Json all = row.dimensions;
  all.merge(json(dimensions));
  std::string out;
  for (const BodySolid& solid : row.solids(all)) {
    if (solid.material != BodyMaterial::metal) continue;
    const BodyBox box = body_bbox(solid);
    // Adding 0.0 turns a negative zero into a plain one, so that a lead in the middle reads 0 and
    // not -0.
    const auto middle = [](double a, double b) { return plain_number_text(round_to((a + b) / 2, 2) + 0.0); };
    out += "(" + middle(box.x0, box.x1) + "," + middle(box.y0, box.y1) + ")";
  }
  return out;
}

/// Whether each edge is used once in either direction.
bool is_closed(const BodySolid& solid) {
  // Each edge adds one for its own direction and takes one from the opposite direction. Where two
  // faces meet and run along their common edge in opposite ways, both sums return to 0; a missing
  // face or one wound the wrong way leaves a 1 or -1 behind.
  std::map<std::string, int> uses;
  const auto key = [](const SolidPoint& p, const SolidPoint& q) {
    std::string text;
    // Five decimals let corners match that were calculated in different ways and differ in the
    // last bits. A tiny negative number still prints as -0.00000 after rounding, which the
    // replacement below evens out.
    for (const double value : {p.x, p.y, p.z, q.x, q.y, q.z}) text += fixed_text(value + 0.0, 5) + " ";
    return replace_all(text, "-0.00000", "0.00000");
  };
  for (const BodyFace& face : solid.faces) {
    for (std::size_t i = 0; i < face.size(); ++i) {
      const SolidPoint &p = face[i], &q = face[(i + 1) % face.size()];
      ++uses[key(p, q)];
      --uses[key(q, p)];
    }
  }
  return std::all_of(uses.begin(), uses.end(), [](const auto& use) { return use.second == 0; });
}

}  // namespace

// Closedness alone would also accept a solid turned inside out, as all its faces would still agree
// with one another. The sign of the volume tells the two apart.
TEST(generate_body, EverySolidIsClosedAndFacesOutwards) {
  for (const BodyFamily& family : body_family_table()) {
    for (const BodySolid& solid : family.solids(family.dimensions)) {
      EXPECT_TRUE(is_closed(solid)) << family.name;
      EXPECT_GT(body_signed_volume(solid), 0) << family.name;
    }
  }
}

// The count of solids shows what a body is made of. The header with 5 pins in 2 rows has 5 pins
// and one base, and the base covers all 2 by 3 places of 2.54 mm, even the one left empty. A D2 of
// 0 takes away the pad under a dfn, while the row with 6 pins has it: 6 leads, the pad and the
// body make 8.
TEST(generate_body, HasTheSizeOfItsPackage) {
  struct {
    const char *args, *family, *size;
    int solids;
  } cases[] = {
      {"{'family': 'chip'}", "chip", "{x:1.6,y:0.8,z:0.45}", 3},
      {"{'family': 'SOIC'}", "soic", "{x:6.0,y:4.9,z:1.75}", 9},
      {"{'family': 'SOT-23-3'}", "sot23", "{x:2.4,y:2.9,z:1.0}", 4},
      {"{'family': 'TQFP', 'dimensionsMm': {'pins': 28}}", "qfp", "{x:9.0,y:9.0,z:1.2}", 29},
      {"{'family': 'qfn'}", "qfn", "{x:4.0,y:4.0,z:0.9}", 18},
      {"{'family': 'WSON', 'dimensionsMm': {'D2': 0}}", "dfn", "{x:3.0,y:3.0,z:0.85}", 9},
      {"{'family': 'dfn', 'dimensionsMm': {'pins': 6, 'D': 2, 'E': 2}}", "dfn", "{x:2.0,y:2.0,z:0.85}", 8},
      {"{'family': 'bga', 'dimensionsMm': {'rows': 1}}", "bga", "{x:4.0,y:4.0,z:1.2}", 5},
      {"{'family': 'Mini-MELF'}", "melf", "{x:3.5,y:1.388,z:1.388}", 3},
      {"{'family': 'Can'}", "ecap", "{x:6.6,y:6.6,z:5.4}", 2},
      {"{'family': 'crystal'}", "crystal", "{x:3.2,y:2.5,z:0.8}", 5},
      {"{'family': 'header', 'dimensionsMm': {'pins': 5, 'rows': 2}}", "header", "{x:5.08,y:7.62,z:11.5}", 6},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.args);
    const Json answer = body(c.args);
    EXPECT_EQ(answer["family"].as_text(), c.family);
    EXPECT_EQ(plain(answer["bboxMm"]), c.size);
    EXPECT_EQ(answer["solids"], Json(c.solids));
  }
}

// The leads are listed in the order the family makes its solids, which isn't always the order of
// the pins: qfp goes around the four sides once for each step along a side. An odd soic leaves its
// gap at the upper right, and sot23 with 5 pins leaves out the middle one on the right. The header
// has its first pin at the origin instead of its centre there. For qfn, D2 is 0 because the pad
// under the body is metal too and would be listed.
TEST(generate_body, LeadsStandWhereThePinsAre) {
  struct {
    const char *family, *dimensions, *leads;
  } cases[] = {
      {"soic", "{'pins': 5}", "(-2.48,1.27)(-2.48,0)(-2.48,-1.27)(2.48,-1.27)(2.48,0)"},
      {"sot23", "{}", "(-0.93,0.95)(-0.93,-0.95)(0.93,0)"},
      {"sot23", "{'pins': 4}", "(-0.93,0.48)(-0.93,-0.48)(0.93,-0.48)(0.93,0.48)"},
      {"sot23", "{'pins': 5}", "(-0.93,0.95)(-0.93,0)(-0.93,-0.95)(0.93,-0.95)(0.93,0.95)"},
      {"sot23", "{'pins': 5, 'E': 2.1, 'E1': 1.25, 'e': 0.65, 'D': 2}",  // SC70-5
       "(-0.84,0.65)(-0.84,0)(-0.84,-0.65)(0.84,-0.65)(0.84,0.65)"},
      {"qfp", "{'pins': 8}", "(-4,0.4)(0.4,-4)(4,-0.4)(0.4,4)(-4,-0.4)(-0.4,-4)(4,0.4)(-0.4,4)"},
      {"qfn", "{'pins': 4, 'D2': 0}", "(-1.8,0)(1.8,0)(0,-1.8)(0,1.8)"},
      {"bga", "{'rows': 1, 'cols': 2}", "(-0.4,0)(0.4,0)"},
      {"crystal", "{}", "(-1.1,0.65)(1.1,0.65)(1.1,-0.65)(-1.1,-0.65)"},
      {"header", "{'pins': 3, 'rows': 2}", "(0,0)(0,-2.54)(2.54,0)"},
  };
  for (const auto& c : cases) EXPECT_EQ(leads(c.family, c.dimensions), c.leads) << c.family << c.dimensions;
}

TEST(generate_body, WritesStep) {
  const std::vector<std::string> lines = lines_of(body("{'family': 'chip'}"));
  // Seven lines come before the entities and two after them. Entity 1 is therefore at index 7,
  // which is what the 6 + id below relies on.
  ASSERT_EQ(lines.size(), 7u + 495 + 2);
  const auto entity = [&](int id) { return lines[static_cast<std::size_t>(6 + id)]; };
  // The time is a constant, so equal arguments give equal text. The entity numbers below are fixed
  // as well: writing one more entity near the start shifts all those after it.
  EXPECT_EQ(lines[3], "FILE_NAME('chip.step','2026-01-01T00:00:00',(''),(''),'quornel','quornel','');");
  EXPECT_EQ(entity(19), "#19=COLOUR_RGB('',0.150000,0.150000,0.160000);");
  // The bottom of the body: its corners, edges and plane.
  EXPECT_EQ(entity(40), "#40=CARTESIAN_POINT('',(-0.500000,0.400000,0.000000));");
  // The corner above comes from the default chip: half of D less one terminal, 0.8 - 0.3 = 0.5,
  // and half of E, 0.4.
  EXPECT_EQ(entity(41), "#41=VERTEX_POINT('',#40);");
  EXPECT_EQ(entity(50), "#50=VECTOR('',#49,1.000000);");
  EXPECT_EQ(entity(52), "#52=EDGE_CURVE('',#41,#43,#51,.T.);");
  // .F. means that the loop runs along edge #70 against the direction in which it was written.
  EXPECT_EQ(entity(71), "#71=ORIENTED_EDGE('',*,*,#70,.F.);");
  EXPECT_EQ(entity(72), "#72=EDGE_LOOP('',(#53,#59,#65,#71));");
  // The bottom's normal points down, out of the body.
  EXPECT_EQ(entity(75), "#75=DIRECTION('',(0.000000,0.000000,-1.000000));");
  EXPECT_EQ(entity(79), "#79=ADVANCED_FACE('',(#73),#78,.T.);");
  // The three solids lie 151 entities apart, and each is followed directly by the entity that
  // gives it its style, as the next line shows: 189 and 190, 340 and 341, 491 and 492.
  EXPECT_EQ(entity(493), "#493=ADVANCED_BREP_SHAPE_REPRESENTATION('chip',(#18,#189,#340,#491),#14);");
  EXPECT_EQ(entity(495), "#495=MECHANICAL_DESIGN_GEOMETRIC_PRESENTATION_REPRESENTATION('',(#190,#341,#492),#14);");
}

TEST(generate_body, TheNameStaysAText) {
  // After C++ and JSON have read their escapes, the name holds single backslashes and a real line
  // break. In STEP a backslash is doubled and the micro sign is written as \X2\00B5\X0\. The line
  // break is dropped; kept, it would put "#1=X;" on a line of its own.
  const std::vector<std::string> lines = lines_of(body("{'family': 'chip', 'name': 'Bob`s 10µF \\\\S\\\\a\\n#1=X;'}"));
  EXPECT_EQ(
      lines[10],
      "#4=PRODUCT('Bob`s 10\\X2\\00B5\\X0\\F \\\\S\\\\a#1=X;','Bob`s 10\\X2\\00B5\\X0\\F \\\\S\\\\a#1=X;','',(#3));");
}

TEST(generate_body, MarksTheTop) {
  const Json raised = body("{'family': 'soic', 'marking': 'LM358'}");
  EXPECT_EQ(raised["solids"], Json(9 + 26));
  EXPECT_EQ(plain(raised["bboxMm"]), "{x:6.0,y:4.9,z:1.75}");  // the marking doesn't count
  EXPECT_EQ(raised["markingStyle"].as_text(), "raised 30 um");
  // The raised letters end at 1.75 + 0.03 = 1.78 mm.
  EXPECT_TRUE(contains(raised["text"].as_text(), ",1.780000)"));

  // Here the marking reaches the operation with a backslash and an n as two characters, which it
  // reads as a line break. The @ is reported and left out, and the rest is still drawn.
  const Json engraved = body("{'family': 'ecap', 'marking': 'a@\\\\n1', 'markingStyle': 'engraved'}");
  EXPECT_EQ(engraved["marking"].as_text(), "a@\n1");
  EXPECT_EQ(engraved["solids"], Json(2 + 7));
  EXPECT_EQ(plain(engraved["notApplied"]), "[marking characters the font does not draw: @]");
  EXPECT_TRUE(contains(engraved["text"].as_text(), ",5.405000)"));  // on the can

  // A marking of blanks draws nothing and is treated as if none had been given.
  const Json blank = body("{'family': 'chip', 'marking': '   ', 'markingStyle': 'engraved'}");
  EXPECT_EQ(blank["solids"], Json(3));
  EXPECT_TRUE(blank["marking"].is_null() && blank["markingStyle"].is_null());
}

TEST(generate_body, TellsWhichDimensionsItUsed) {
  // A number given as text is read as a number, and null keeps the default, here 0.3 for L.
  const Json answer = body("{'family': 'chip', 'dimensionsMm': {'D': '5', 'A': 0.5, 'L': null}}");
  EXPECT_EQ(plain(answer["dimensionsMm"]), "{D:5.0,E:0.8,A:0.5,L:0.3}");

  // This must stand before the call whose ignored names it is asked for. The names pins and A2 are
  // known dimensions, only not of a chip, so they are reported and change nothing; a name no
  // family knows is an error, as tested further down.
  const IgnoredArguments ignored;
  const Json more = body("{'family': 'chip', 'dimensionsMm': {'pins': 4, 'A2': 0.4}}");
  EXPECT_EQ(plain(more["dimensionsMm"]), "{D:1.6,E:0.8,A:0.45,L:0.3,pins:4,A2:0.4}") << "no part of a chip";
  EXPECT_EQ(more["solids"], Json(3));
  EXPECT_EQ(ignored.names(), (std::vector<std::string>{"dimensionsMm.pins", "dimensionsMm.A2"}));
}

TEST(generate_body, TakesTheLettersOfADatasheet) {
  struct {
    const char *family, *given, *used;
  } cases[] = {
      {"chip", "{'L': 3.2, 'W': 1.6, 'H': 1.2}", "{D:3.2,E:1.6,A:1.2,L:0.3}"},
      {"chip", "{'L': 0.5, 'T': 1.2}", "{D:1.6,E:0.8,A:1.2,L:0.5}"},
      {"chip", "{'D': 3.2, 'W': 1.6, 'L': 0.5}", "{D:3.2,E:1.6,A:0.45,L:0.5}"},
      {"chip", "{'D': 0.4, 'E': 0.2}", "{D:0.4,E:0.2,A:0.45,L:0.075}"},  // else it would be all metal
      {"crystal", "{'L': 2.0, 'W': 1.6, 'H': 0.5}", "{D:2.0,E:1.6,A:0.5,b:1.2,L:0.625}"},
      {"ecap", "{'D': 8, 'L': 10.2}", "{D:8,A:10.2,E:6.6}"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(plain(body(fill("{'family': '{}', 'dimensionsMm': {}}", {c.family, c.given}))["dimensionsMm"]), c.used);
}

// In the last row the letters are those of a diameter and a length, but D is the length of a melf
// here. A terminal of 3.5 is more than half of 1.4, so the mix-up is refused and no odd body is
// made.
TEST(generate_body, RefusesDimensionsThatTheBodyWouldNotHave) {
  const std::pair<const char*, const char*> cases[] = {
      {"{'family': 'soic', 'dimensionsMm': {'pin': 14}}", "dimensionsMm.pin isn't known here. Did you mean pins?"},
      {"{'family': 'tqfp', 'dimensionsMm': {'pins': 30}}", "dimensionsMm.pins must be a multiple of 4, not 30"},
      {"{'family': 'soic', 'dimensionsMm': {'pins': 7.5}}",
       "dimensionsMm.pins must be a whole number of 0 or more, not 7.5"},
      {"{'family': 'chip', 'dimensionsMm': {'A': -1}}", "dimensionsMm.A must be 0 or more, not -1"},
      {"{'family': 'melf', 'dimensionsMm': {'D': 1.4, 'L': 3.5}}",
       "dimensionsMm.L must be a terminal's length, at most half of the part's length D, not 3.5"},
  };
  for (const auto& [args, error] : cases) EXPECT_EQ(body(args)["error"].as_text(), error);
}

// The number of leads is limited for the product too: 900 by 900 balls would be 810000. SOT-23-5
// is refused although SOT-23-3 is accepted above; five pins are asked for by the dimension pins.
TEST(generate_body, RefusesWhatItCannotMake) {
  struct {
    const char *args, *error;
  } cases[] = {
      {"{'family': 'SOT-23-5'}", "family \"SOT-23-5\" is not one the engine makes"},
      {"{}", "family null is not one the engine makes"},
      {"{'family': 'soic', 'dimensionsMm': {'pins': 1e9}}", "dimensionsMm asks for more than 4096 leads"},
      {"{'family': 'bga', 'dimensionsMm': {'rows': 900, 'cols': 900}}", "dimensionsMm asks for more than 4096 leads"},
      {"{'family': 'chip', 'dimensionsMm': {'D': 1e300}}", "dimensionsMm.D is beyond 1000 mm"},
  };
  for (const auto& c : cases) EXPECT_EQ(body(c.args)["error"].as_text(), c.error);
  EXPECT_EQ(body(fill("{'family': 'chip', 'marking': '{}'}", {std::string(201, 'A')}))["errorCode"].as_text(),
            "bad_args");
  // The error for an unknown family also lists the families there are, so this number changes when
  // one is added.
  EXPECT_EQ(body("{}")["families"].size(), 11u);
}

}  // namespace eda
