/*
 * Writes solids as the text of a STEP file, whose numbered entities refer to each other by number.
 * An entity's parts are written before it, so the text grows from points, vertices and edges to
 * loops, faces, shells and coloured bodies, and then to the representation that lists the bodies.
 * The product and the units come first because later entities name them by fixed numbers. Within a
 * solid, maps of known vertices and edges let neighbouring faces refer to the same entities, which
 * is what joins them into a shell.
 */
#include "eda-checks/writers/step_file.h"

#include <array>
#include <cmath>
#include <cstdio>
#include <map>

#include "core/base/numbers.h"
#include "core/base/text.h"

namespace eda {
namespace {

// Values that would round to zero become 0 first, so that a tiny negative one doesn't come out as
// -0.000000.
std::string step_real(double value) { return fixed_text(std::abs(value) < 5e-7 ? 0 : value, 6); }
std::string step_triple(const SolidPoint& p) {
  return "(" + step_real(p.x) + "," + step_real(p.y) + "," + step_real(p.z) + ")";
}

/// What stands between two apostrophes: everything but plain ASCII in its coded form.
std::string step_string(std::string_view text) {
  std::string out;
  for (const char32_t code : code_points(text)) {
    // Both have a meaning inside a STEP string and stand for themselves when doubled.
    if (code == '\'' || code == '\\') {
      out.append(2, static_cast<char>(code));
    } else if (code >= ' ' && code < 0x7F) {
      out += static_cast<char>(code);
    } else if (code > 0x9F) {
      std::array<char, 32> coded{};
      // The sign µ, U+00B5, comes out as \X2\00B5\X0\; codes of more than four hex digits take the
      // eight-digit form. Control characters match no branch and are left out.
      const char* form = code < 0x10000 ? "\\X2\\%04X\\X0\\" : "\\X4\\%08X\\X0\\";
      std::snprintf(coded.data(), coded.size(), form, static_cast<unsigned>(code));
      out += coded.data();
    }
  }
  return out;
}

SolidPoint difference(const SolidPoint& a, const SolidPoint& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
double length(const SolidPoint& v) { return std::sqrt(v.x * v.x + v.y * v.y + v.z * v.z); }
SolidPoint divided(const SolidPoint& v, double by) { return {v.x / by, v.y / by, v.z / by}; }
// The floor avoids a division by 0; a zero vector stays zero.
SolidPoint direction_of(const SolidPoint& v) { return divided(v, std::max(length(v), 1e-12)); }

SolidPoint face_normal(const BodyFace& face) {
  SolidPoint n;
  for (std::size_t i = 0; i < face.size(); ++i) {
    const SolidPoint &a = face[i], &b = face[(i + 1) % face.size()];
    // Newell's method: a sum over all sides works even where the first three corners lie on one
    // line. Corners counter-clockwise as seen from outside give the outward normal. The unit
    // square (0,0), (1,0), (1,1), (0,1) sums to z = 2, twice its area, before it is scaled to 1.
    n.x += (a.y - b.y) * (a.z + b.z);
    n.y += (a.z - b.z) * (a.x + b.x);
    n.z += (a.x - b.x) * (a.y + b.y);
  }
  return direction_of(n);
}

struct Material {
  const char* name;
  const char* colour;
};
// Indexed by the value of BodyMaterial, as styles_ is too, so the order here has to be that of the
// enum.
constexpr Material kMaterials[] = {{"body", "0.150000,0.150000,0.160000"},
                                   {"lead", "0.800000,0.800000,0.820000"},
                                   {"marking", "0.920000,0.920000,0.900000"}};

class StepWriter {
 public:
  std::string write(std::string_view name, const std::vector<BodySolid>& solids) {
    const std::string part = step_string(name);
    // Has to write first, as its entities must get the numbers 1 to 18. Nothing resets the
    // counter, so a writer is good for one call.
    write_product(part);
    for (const Material& material : kMaterials) styles_.push_back(step_colour_style(material.colour));
    // The placement #18 heads the list, so a comma can go before every body, the first included.
    std::string bodies = "#18", styled;
    for (const BodySolid& solid : solids) {
      const auto material = static_cast<std::size_t>(solid.material);
      const int body = entity("MANIFOLD_SOLID_BREP('{}',{})", {kMaterials[material].name, ref(add_shell(solid))});
      const int style = entity("STYLED_ITEM('color',({}),{})", {ref(styles_[material]), ref(body)});
      bodies += "," + ref(body);
      styled += (styled.empty() ? "" : ",") + ref(style);
    }
    const int shape = entity("ADVANCED_BREP_SHAPE_REPRESENTATION('{}',({}),#14)", {part, bodies});
    entity("SHAPE_DEFINITION_REPRESENTATION(#8,{})", {ref(shape)});
    entity("MECHANICAL_DESIGN_GEOMETRIC_PRESENTATION_REPRESENTATION('',({}),#14)", {styled});
    // The time stamp is constant, so that the same name and solids give the same text.
    return fill(
        "ISO-10303-21;\nHEADER;\nFILE_DESCRIPTION(('quornel generate_body'),'2;1');\n"
        "FILE_NAME('{}.step','2026-01-01T00:00:00',(''),(''),'quornel','quornel','');\n"
        "FILE_SCHEMA(('AUTOMOTIVE_DESIGN { 1 0 10303 214 1 1 1 1 }'));\nENDSEC;\nDATA;\n{}ENDSEC;\n"
        "END-ISO-10303-21;\n",
        {part, text_});
  }

 private:
  static std::string ref(int id) { return "#" + std::to_string(id); }

  /// Writes `pattern` with its values and gives the new entity's number.
  int entity(std::string_view pattern, std::initializer_list<std::string_view> values = {}) {
    // The values of a call, nested entities included, are evaluated before this runs, so an inner
    // entity has the lower number and stands earlier in the text.
    text_.append(ref(++last_id_)).append("=").append(fill(pattern, values)).append(";\n");
    return last_id_;
  }
  int point(const SolidPoint& p) { return entity("CARTESIAN_POINT('',{})", {step_triple(p)}); }
  int direction(const SolidPoint& d) { return entity("DIRECTION('',{})", {step_triple(d)}); }

  /// The entities 1 to 18, which refer to each other by these numbers.
  void write_product(const std::string& part) {
    // Adding or moving an entity here shifts the numbers after it. write refers to #8, #14 and #18
    // as well.
    entity("APPLICATION_CONTEXT('core data for automotive mechanical design processes')");
    entity("APPLICATION_PROTOCOL_DEFINITION('international standard','automotive_design',2000,#1)");
    entity("PRODUCT_CONTEXT('',#1,'mechanical')");
    entity("PRODUCT('{}','{}','',(#3))", {part, part});
    entity("PRODUCT_DEFINITION_FORMATION('','',#4)");
    entity("PRODUCT_DEFINITION_CONTEXT('part definition',#1,'design')");
    entity("PRODUCT_DEFINITION('design','',#5,#6)");
    entity("PRODUCT_DEFINITION_SHAPE('','',#7)");
    entity("PRODUCT_RELATED_PRODUCT_CATEGORY('part',$,(#4))");
    entity("(LENGTH_UNIT()NAMED_UNIT(*)SI_UNIT(.MILLI.,.METRE.))");
    entity("(NAMED_UNIT(*)PLANE_ANGLE_UNIT()SI_UNIT($,.RADIAN.))");
    entity("(NAMED_UNIT(*)SI_UNIT($,.STERADIAN.)SOLID_ANGLE_UNIT())");
    // One unit of the last decimal that step_real writes.
    entity("UNCERTAINTY_MEASURE_WITH_UNIT(LENGTH_MEASURE(1.E-06),#10,'distance_accuracy_value','confusion accuracy')");
    entity(
        "(GEOMETRIC_REPRESENTATION_CONTEXT(3)GLOBAL_UNCERTAINTY_ASSIGNED_CONTEXT((#13))GLOBAL_UNIT_ASSIGNED_CONTEXT(("
        "#10,#11,#12))REPRESENTATION_CONTEXT('Context #1','3D Context with UNIT and UNCERTAINTY'))");
    entity("CARTESIAN_POINT('',(0.,0.,0.))");
    entity("DIRECTION('',(0.,0.,1.))");
    entity("DIRECTION('',(1.,0.,0.))");
    entity("AXIS2_PLACEMENT_3D('',#15,#16,#17)");
  }

  int step_colour_style(std::string_view colour) {
    const int rgb = entity("COLOUR_RGB('',{})", {colour});
    const int fill_colour = entity("FILL_AREA_STYLE_COLOUR('',{})", {ref(rgb)});
    const int fill_style = entity("FILL_AREA_STYLE('',({}))", {ref(fill_colour)});
    const int area = entity("SURFACE_STYLE_FILL_AREA({})", {ref(fill_style)});
    const int side = entity("SURFACE_SIDE_STYLE('',({}))", {ref(area)});
    const int usage = entity("SURFACE_STYLE_USAGE(.BOTH.,{})", {ref(side)});
    return entity("PRESENTATION_STYLE_ASSIGNMENT(({}))", {ref(usage)});
  }

  /// Faces of one solid share their corners and edges; those of two solids never do.
  int add_shell(const BodySolid& solid) {
    // Two solids that touch would otherwise share vertices and edges, and an edge could then
    // belong to more than two faces.
    vertices_.clear();
    edges_.clear();
    std::string faces;
    for (const BodyFace& face : solid.faces) faces += (faces.empty() ? "" : ",") + ref(add_face(face));
    return entity("CLOSED_SHELL('',({}))", {faces});
  }

  int add_face(const BodyFace& face) {
    std::vector<int> corners;
    for (const SolidPoint& p : face) corners.push_back(vertex(p));
    std::string loop;
    for (std::size_t i = 0; i < face.size(); ++i) {
      const std::size_t next = (i + 1) % face.size();
      // Neighbouring faces run along their common side in opposite directions, but the edge is
      // stored once, from the lower vertex number to the higher. A face going from 25 to 27 takes
      // it as .T., and its neighbour going from 27 to 25 takes the same edge as .F.
      const bool forward = corners[i] <= corners[next];
      const int curve = forward ? edge(corners[i], face[i], corners[next], face[next])
                                : edge(corners[next], face[next], corners[i], face[i]);
      const int oriented = entity("ORIENTED_EDGE('',*,*,{},{})", {ref(curve), forward ? ".T." : ".F."});
      loop += (loop.empty() ? "" : ",") + ref(oriented);
    }
    const int edge_loop = entity("EDGE_LOOP('',({}))", {loop});
    const int bound = entity("FACE_OUTER_BOUND('',{},.T.)", {ref(edge_loop)});
    const int origin = point(face[0]), normal = direction(face_normal(face));
    // The plane's x axis runs along the first side, so the first two corners have to differ.
    const int along = direction(direction_of(difference(face[1], face[0])));
    const int axes = entity("AXIS2_PLACEMENT_3D('',{},{},{})", {ref(origin), ref(normal), ref(along)});
    const int plane = entity("PLANE('',{})", {ref(axes)});
    return entity("ADVANCED_FACE('',({}),{},.T.)", {ref(bound), ref(plane)});
  }

  int vertex(const SolidPoint& p) {
    // Corners are compared in steps of 0.00001 mm, so that small rounding differences don't part
    // them: 1.2 and 1.2000000001 both give 120000.
    const auto steps = [](double mm) { return std::llround(mm * 100000); };
    const auto [known, is_new] = vertices_.try_emplace({steps(p.x), steps(p.y), steps(p.z)}, 0);
    if (is_new) known->second = entity("VERTEX_POINT('',{})", {ref(point(p))});
    return known->second;
  }

  /// The curve from the vertex with the lower number to the other.
  int edge(int from, const SolidPoint& start, int to, const SolidPoint& end) {
    // Looks up and reserves the place in one step. The 0 stands there until the curve has its
    // number, as the line it refers to is written first.
    const auto [known, is_new] = edges_.try_emplace({from, to}, 0);
    if (!is_new) return known->second;
    const SolidPoint way = difference(end, start);
    const double size = std::max(length(way), 1e-12);
    const int origin = point(start), along = direction(divided(way, size));
    const int vector = entity("VECTOR('',{},{})", {ref(along), step_real(size)});
    const int line = entity("LINE('',{},{})", {ref(origin), ref(vector)});
    return known->second = entity("EDGE_CURVE('',{},{},{},.T.)", {ref(from), ref(to), ref(line)});
  }

  std::string text_;
  int last_id_ = 0;
  std::vector<int> styles_;  // by material
  std::map<std::array<long long, 3>, int> vertices_;
  std::map<std::pair<int, int>, int> edges_;
};

}  // namespace

std::string body_step_text(std::string_view name, const std::vector<BodySolid>& solids) {
  return StepWriter().write(name, solids);
}

}  // namespace eda
