/*
 * Checks how import_svg turns SVG artwork into filled board regions, and tests two of its parts,
 * svg_shape_rings and svg_transform, on their own. import() wraps shapes in a document in which
 * one unit is one millimetre, and points() writes the regions it gets back as short text. SVG's y
 * axis points down and the board's points up, so the expected points are flipped. The tests go
 * from holes and placement over fills, paths and curves to errors and overlaps.
 */
#include "core/base/numbers.h"
#include "eda-checks/writers/svg_shapes.h"
#include "eda-checks/writers/svg_syntax.h"
#include "tests/eda-checks/input.h"

namespace eda {
namespace {

/// Artwork in millimetres, 100 by 100.
Json import(std::string_view shapes, std::string_view args = "{'at': [0, 100]}") {
  // The artwork's upper left corner goes to (0, 100), so for shapes that begin at the origin a y
  // in the SVG becomes 100 - y on the board.
  Json input = Json::object({{"args", json(args)}});
  input.set("svg", fill("<svg width='100mm' viewBox='0 0 100 100'>{}</svg>", {shapes}));
  return run("import_svg", input);
}

/// The points of all regions, on a board whose y axis points up from the artwork's lower edge.
std::string points(const Json& answer) {
  std::string out;
  for (const Json& region : answer["regions"].items()) out += (out.empty() ? "" : " ") + plain(region["points"]);
  // Whole numbers lose their ".0" so that the expected lists stay short; it is cut only before a
  // comma or a bracket, which leaves 0.05 alone.
  return replace_all(replace_all(out, ".0,", ","), ".0]", "]");
}

}  // namespace

TEST(import_svg, JoinsHolesBySlits) {
  const Json answer =
      import("<path d='M0 0H100V100H0Z M20 20H80V80H20Z M40 40h20v20h-20z'/>", "{'at': [0, 100], 'layer': 'F.Cu'}");
  // Each hole is reached from the nearest corner; what stands in a hole is a region of its own.
  EXPECT_EQ(points(answer),
            "[[0,0],[100,0],[100,100],[0,100],[20,80],[80,80],[80,20],[20,20],[20,80],[0,100]] "
            "[[40,40],[60,40],[60,60],[40,60]]");
  EXPECT_EQ(answer["polygons"], Json(2));
  EXPECT_EQ(answer["holes"], Json(1));
  // A hole costs its own points and two more, as the slit returns to both of its ends: 4 + 4 + 2
  // for the first region and 4 for the second. The outer ring runs counter-clockwise and the hole
  // clockwise.
  EXPECT_EQ(answer["points"], Json(14));
  EXPECT_EQ(answer["regions"][0]["layer"].as_text(), "F.Cu");
}

// A slit must not run through another hole.
TEST(import_svg, SlitsGoAroundOtherHoles) {
  const Json answer = import("<path d='M0 0H100V10H0Z M2 2V8H4V2Z M6 4V6H8V4Z'/>", "{'at': [0, 10]}");
  // The second hole is joined to the first one, not to the outline. From (4, 8) to (6, 6) and from
  // (4, 2) to (6, 4) it is equally far, so either slit is right.
  EXPECT_EQ(answer["points"], Json(4 + 6 + 6));
  const std::string region = points(answer);
  EXPECT_TRUE(contains(region, "[6,6],[8,6],[8,4],[6,4],[6,6],[4,8]") ||
              contains(region, "[6,4],[6,6],[8,6],[8,4],[6,4],[4,2]"))
      << region;
}

// The box of the drawn shape is placed, not the viewBox: the flag begins at (10, 20) in the SVG,
// yet its upper left corner lands on 'at'. In the last row widthMm wins over scale: 4 mm become 1,
// a factor of 0.25, so the height is 0.5.
TEST(import_svg, PlacesTheArtwork) {
  const char* flag = "<path d='M10 20h4v2h-4z'/>";
  struct {
    const char *args, *points, *size;
  } cases[] = {
      {"{'at': [1, 1]}", "[[1,-1],[5,-1],[5,1],[1,1]]", "[4.0,2.0]"},
      {"{'at': [1, 1], 'anchor': 'center', 'scale': 2}", "[[-3,-1],[5,-1],[5,3],[-3,3]]", "[8.0,4.0]"},
      {"{'at': [0, 0], 'widthMm': 1, 'scale': 9}", "[[0,-0.5],[1,-0.5],[1,0],[0,0]]", "[1.0,0.5]"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.args);
    const Json answer = import(flag, c.args);
    EXPECT_EQ(points(answer), c.points);
    EXPECT_EQ(plain(answer["sizeMm"]), c.size);
  }
  // Bottom layers are seen from behind.
  const char* corner = "<polygon points='0 0 2 0 0 1'/>";
  // Mirrored within its own width of 2, x becomes 2 - x. Both results run counter-clockwise, so
  // the one without the mirror has its points in reverse order.
  EXPECT_EQ(points(import(corner, "{'at': [0, 0], 'layer': 'B.SilkS'}")), "[[2,0],[0,0],[2,-1]]");
  EXPECT_EQ(points(import(corner, "{'at': [0, 0], 'layer': 'B.SilkS', 'mirror': false}")), "[[0,-1],[2,0],[0,0]]");
}

// A shape can override the fill or visibility of its group, but nothing inside display='none'
// comes back. Hidden shapes and the content of defs are left out without a word, while what was
// meant to be seen and can't be imported is listed with a reason. A path or transform that can't
// be read costs only its own element or group, and the rest is imported.
TEST(import_svg, ReadsWhatIsDrawnFilled) {
  struct {
    const char* shapes;
    int polygons;
    const char* skipped;
  } cases[] = {
      {"<g fill='none'><rect id='a' width='9' height='9'/><rect width='9' height='9' style='fill: red'/></g>", 1,
       "[{element:rect,id:a,why:no fill (stroke only): give the SVG filled shapes}]"},
      {"<g visibility='hidden'><rect width='9' height='9'/><rect width='9' height='9' "
       "visibility='visible'/><line/></g>",
       1, "[{element:line,why:a line has no area}]"},
      {"<g display='none'><rect width='9' height='9'/><text/></g><circle r='1'/>", 1, "[]"},
      {"<defs><circle r='1'/></defs><use href='#x'/><text>A</text><circle r='1'/>", 1,
       "[{element:use,why:not imported},{element:text,why:text: convert it to paths first}]"},
      {"<circle r='1'/><path d='M0 0 L1'/><g transform='rotate('><circle r='1'/></g>", 1,
       "[{element:path,why:path data not read: no path command at character 6},"
       "{element:g,why:transform not read: no transform at character 1}]"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.shapes);
    const Json answer = import(c.shapes);
    EXPECT_EQ(answer["polygons"], Json(c.polygons)) << answer;
    EXPECT_EQ(plain(answer["skipped"]), c.skipped);
  }
}

// In the row with q and t, the first curve's middle is half of (2, 0) plus a quarter of (2, 2),
// which is (1.5, 0.5). Then t mirrors the control point at (2, 2) to (2, 4), so the second middle
// is (2.5, 3.5). In the last row two points and a lone move enclose no area, which gives no ring
// but is no error.
TEST(svg_shape_rings, FollowsPathData) {
  const std::pair<const char*, const char*> cases[] = {
      {"M0 0 2 0 2 2", "0,0 2,0 2,2"},                       // lines without their letter
      {"m0 0h2v2zl-2 2 4 0", "0,0 2,0 2,2 | 0,0 -2,2 2,2"},  // goes on from where the last part began
      {"M0,0L2-1L2.5.5,0,2Z", "0,0 2,-1 2.5,0.5 0,2"},       // numbers that touch
      {"M0 0c0 0 2 0 2 0s0 2 0 2Z", "0,0 1,0 2,0 2,1 2,2"},  // each curve in two pieces
      {"M0 0q2 0 2 2t2 2", "0,0 1.5,0.5 2,2 2.5,3.5 4,4"},
      {"M0 0l1 1zM5 5", ""},
  };
  for (const auto& [data, expected] : cases) {
    std::string problem, text;
    // No value means that the path can't be read, with the reason in problem; a path without area
    // gives an empty list.
    const auto rings = svg_shape_rings({"path", {{"d", data}}, {}}, 99, problem);
    ASSERT_TRUE(rings) << data << ": " << problem;
    for (const Ring& ring : *rings) {
      text += text.empty() ? "" : " |";
      for (const Point p : ring) text += " " + plain_number_text(p.x) + "," + plain_number_text(p.y);
    }
    EXPECT_EQ(trim(text), expected) << data;
  }
}

TEST(import_svg, CurvesStayWithinTheTolerance) {
  // The same circle as an element, as two arcs, and in larger units.
  for (const char* circle : {"<circle cx='50' cy='50' r='5'/>", "<path d='M45 50a5 5 0 0110 0A5,5 0 1 1 45 50'/>",
                             "<g transform='scale(.5)'><ellipse cx='100' cy='100' rx='10' ry='10'/></g>"}) {
    // The small square fixes the artwork's upper left corner at the SVG's origin, so the circle's
    // centre lands on (50, 50); it also makes the circle the second region.
    const Json answer = import(std::string("<rect width='1' height='1'/>") + circle);
    const Json& points = answer["regions"][1]["points"];
    // The distances below are measured only at the points, so the number of points has to limit
    // the chords between them. With 40 even steps a chord is 5 * (1 - cos(4.5 degrees)) = 0.015 mm
    // off the circle at most.
    EXPECT_GE(points.size(), 40u) << circle;
    for (const Json& p : points.items())
      EXPECT_NEAR(std::hypot(p[0].as_double() - 50, p[1].as_double() - 50), 5, 0.02) << circle;
  }
}

TEST(import_svg, SaysWhatIsMissing) {
  const auto fails = [](const Json& input) {
    const Json answer = run("import_svg", input);
    return answer["errorCode"].as_text() + ": " + answer["error"].as_text();
  };
  // Several things can be missing at once, and the order of the checks decides which is named:
  // first the SVG text, then the position, then the document. The text may stand beside args or
  // within them.
  EXPECT_EQ(fails(json("{}")), "bad_args: svg (the SVG text) is required");
  EXPECT_EQ(fails(json("{'svg': '<svg/>', 'args': {}}")), "bad_args: args.at [x, y] in mm is required");
  EXPECT_EQ(fails(json("{'svg': '<html/>', 'args': {'at': [5, 5]}}")), "bad_svg: the document's root is not <svg>");
  EXPECT_EQ(fails(json("{'svg': '<svg><g></svg>', 'args': {'at': [5, 5]}}")),
            "bad_svg: not an SVG: mismatched tag (line 1, column 11)");
  EXPECT_EQ(fails(json("{'args': {'svg': '<svg><line/></svg>', 'at': [5, 5]}}")),
            "nothing_to_import: the SVG has no filled shape");
  EXPECT_EQ(import("<circle r='1e300'/>")["errorCode"].as_text(), "bad_svg");
}

// In the first row (1, 1) is doubled to (2, 2) and then moved to (12, 2); the other order would
// give (22, 2). Turning about (1, 0) takes the point, which is (0, 1) from there, to (-1, 0) from
// there, the origin. An empty text changes nothing.
TEST(svg_transform, AppliesTheLastOneFirst) {
  const std::pair<const char*, Point> cases[] = {{"translate(10 0) scale(2)", {12, 2}},
                                                 {"rotate(90)", {-1, 1}},
                                                 {"rotate(90,1,0)", {0, 0}},
                                                 {"skewX(45)", {2, 1}},
                                                 {" matrix(1,0,0,1,5,6) ", {6, 7}},
                                                 {"", {1, 1}}};
  for (const auto& [text, expected] : cases) {
    std::string problem;
    const auto transform = svg_transform(text, problem);
    ASSERT_TRUE(transform) << text << problem;
    EXPECT_NEAR(transform->apply({1, 1}).x, expected.x, 1e-9) << text;
    EXPECT_NEAR(transform->apply({1, 1}).y, expected.y, 1e-9) << text;
  }
}

// The first pair overlaps only in part: the corner (4, 1) lies within the other rectangle, but the
// shape reaches far beyond it, so one corner inside isn't enough to make a hole. The second pair
// is the same rectangle twice, and both remain polygons.
TEST(import_svg, OverlappingShapesAreNoHoles) {
  for (const char* second : {"<rect x='4' y='1' width='2' height='9'/>", "<rect width='10' height='2'/>"}) {
    const Json answer = import(std::string("<rect width='10' height='2'/>") + second);
    EXPECT_EQ(answer["polygons"], Json(2)) << second;
    EXPECT_EQ(answer["holes"], Json(0)) << second;
  }
}

}  // namespace eda
