#include "designs/test_project.h"

#include <algorithm>
#include <vector>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "designs/board_xml.h"
#include "designs/templates.h"
#include "lbr/xml.h"

using namespace lbr;

namespace designs {

namespace {

constexpr std::string_view test_resistor_package =
    R"(<package name="ZURNR0603"><description>Resistor 0603</description>)"
    R"(<smd name="1" x="-0.85" y="0" dx="1" dy="1" layer="1"/>)"
    R"(<smd name="2" x="0.85" y="0" dx="1" dy="1" layer="1"/>)"
    R"(<wire x1="-0.4" y1="0.5" x2="0.4" y2="0.5" width="0.127" layer="21"/>)"
    R"(<wire x1="-0.4" y1="-0.5" x2="0.4" y2="-0.5" width="0.127" layer="21"/>)"
    R"(<text x="-1" y="0.8" size="0.8" layer="25">&gt;NAME</text></package>)";

constexpr std::string_view test_resistor_symbol =
    R"(<symbol name="ZURNR"><wire x1="-2.54" y1="1.016" x2="2.54" y2="1.016" width="0.254" layer="94"/>)"
    R"(<wire x1="2.54" y1="1.016" x2="2.54" y2="-1.016" width="0.254" layer="94"/>)"
    R"(<wire x1="2.54" y1="-1.016" x2="-2.54" y2="-1.016" width="0.254" layer="94"/>)"
    R"(<wire x1="-2.54" y1="-1.016" x2="-2.54" y2="1.016" width="0.254" layer="94"/>)"
    R"(<pin name="1" x="-5.08" y="0" visible="off" length="short"/>)"
    R"(<pin name="2" x="5.08" y="0" visible="off" length="short" rot="R180"/>)"
    R"(<text x="-2.54" y="1.524" size="1.778" layer="95">&gt;NAME</text>)"
    R"(<text x="-2.54" y="-3.302" size="1.778" layer="96">&gt;VALUE</text></symbol>)";

constexpr std::string_view test_resistor_deviceset =
    R"(<deviceset name="ZURNR" prefix="R"><description>generated test resistor</description><gates>)"
    R"(<gate name="G$1" symbol="ZURNR" x="0" y="0"/></gates><devices><device name="" package="ZURNR0603">)"
    R"(<connects><connect gate="G$1" pin="1" pad="1"/><connect gate="G$1" pin="2" pad="2"/></connects>)"
    R"(<technologies><technology name=""/></technologies></device></devices></deviceset>)";

constexpr double kMargin = 3;
constexpr double kResistorStrip = 7;  // left of the component
constexpr double kResistorX = 3.5;
constexpr double kTrackStart = 4.35;  // the generated resistor's second pad

/// Where things lie on the board, in millimetres.
struct TestLayout {
  double width;
  double height;
  LbrPoint part;
  double track_end;
  double middle;  // the height of resistor and track
};

TestLayout test_layout(const LbrBox& footprint, bool with_resistor) {
  const LbrPoint low = footprint.low(), high = footprint.high();
  const double strip = with_resistor ? kResistorStrip : 0;
  TestLayout layout{};
  layout.width = round_to(high.x - low.x + strip + 2 * kMargin, 2);
  layout.height = round_to(std::max(high.y - low.y + 2 * kMargin, with_resistor ? 9.0 : 0.0), 2);
  layout.part = {round_to(strip + kMargin - low.x, 3), round_to(layout.height / 2 - (low.y + high.y) / 2, 3)};
  layout.track_end = round_to(low.x + layout.part.x - 0.3, 3);
  layout.middle = round_to(layout.height / 2, 3);
  return layout;
}

/// The packages that the component's devices name, or the symbols that its gates name, each once.
std::string used_elements(const ProjectPart& part, std::string_view users, std::string_view key) {
  const LbrElements& container = lbr_contents(lbr_library_elem(part.library), std::string(key) + "s");
  std::string text;
  std::vector<const LbrElement*> seen;
  for (const LbrElement& user : lbr_contents(*part.parts.deviceset, users)) {
    const std::string* name = lbr_attr(user.attributes, key);
    const LbrElement* used = name ? lbr_find_named(container, key, *name) : nullptr;
    if (!used || std::ranges::find(seen, used) != seen.end()) continue;
    seen.push_back(used);
    text += element_text(*used);
  }
  return text;
}

void remove_3d_links(LbrElement& element) {
  element.children.remove_if([](const LbrElement& child) { return child.tag == "package3dinstances"; });
  for (LbrElement& child : element.children) remove_3d_links(child);
}

/// The component's own library. Boards need neither symbols nor components.
std::string library_text(const ProjectPart& part, bool for_board) {
  std::string text = fill(R"(<library name="{}"><packages>{}</packages>{})",
                          {part.library_name, used_elements(part, "devices", "package"),
                           packages3d_block(lbr_escape_attr(part.parts.name()), lbr_escape_attr(part.urn3d),
                                            lbr_escape_attr(lbr_name(*part.parts.package)))});
  if (!for_board) {
    LbrElement deviceset = *part.parts.deviceset;
    remove_3d_links(deviceset);
    text += fill("<symbols>{}</symbols><devicesets>{}</devicesets>",
                 {used_elements(part, "gates", "symbol"), element_text(deviceset)});
  }
  return text + "</library>";
}

struct Designator {
  std::string text;  // as an attribute holds it
  const ProjectPart& part;
};

Designator designator_of(const ProjectPart& part, bool with_resistor) {
  const bool is_resistor_too = with_resistor && upper(part.parts.prefix) == "R";  // R1 is taken
  return {lbr_escape_attr(part.parts.prefix) + (is_resistor_too ? "2" : "1"), part};
}

std::string schematic_part(const Designator& ref, std::string_view more = {}) {
  return fill(R"(<part name="{}" library="{}" deviceset="{}" device="{}"{}/>)",
              {ref.text, ref.part.library_name, lbr_escape_attr(ref.part.parts.name()),
               lbr_escape_attr(ref.part.parts.device), more});
}

std::string instance(const Designator& ref, std::string_view x) {
  return fill(R"(<instance part="{}" gate="{}" x="{}" y="12.7"/>)",
              {ref.text, lbr_escape_attr(ref.part.parts.gate), x});
}

std::string pin_reference(const Designator& ref, const PinPads& pin) {
  return fill(R"(<pinref part="{}" gate="{}" pin="{}"/>)",
              {ref.text, lbr_escape_attr(ref.part.parts.gate), lbr_escape_attr(pin.pin)});
}

std::string contacts(const Designator& ref, const PinPads& pin) {
  std::string text;
  for (const std::string& pad : pin.pads)
    text += fill(R"(<contactref element="{}" pad="{}"/>)", {ref.text, lbr_escape_attr(pad)});
  return text;
}

std::string board_element(const Designator& ref, std::string_view value, LbrPoint at) {
  const std::string& urn = ref.part.urn3d;
  return fill(
      R"(<element name="{}" library="{}" package="{}" value="{}" x="{}" y="{}"{}/>)",
      {ref.text, ref.part.library_name, lbr_escape_attr(lbr_name(*ref.part.parts.package)), value, xml_number(at.x),
       xml_number(at.y), urn.empty() ? std::string() : fill(R"( package3d_urn="{}")", {lbr_escape_attr(urn)})});
}

/// The component's name under its footprint.
std::string label(const ProjectPart& part, const LbrBox& footprint, LbrPoint at) {
  const double x = at.x + (footprint.low().x + footprint.high().x) / 2;
  const double y = std::max(at.y + footprint.low().y - 1.6, 0.8);
  return fill(R"(<text x="{}" y="{}" size="1" layer="21" ratio="12" align="center">{}</text>)",
              {xml_number(round_to(x, 3)), xml_number(round_to(y, 3)), lbr_escape_text(part.parts.name())});
}

std::string title(std::string_view y, std::string_view text) {
  return fill(R"(<text x="0" y="{}" size="2.54" layer="97">{}</text>)", {y, lbr_escape_text(text)});
}

std::string net(std::string_view name, std::string_view segment) {
  return fill(R"(<net name="{}" class="0"><segment>{}</segment></net>)", {name, segment});
}

std::string signal(std::string_view name, std::string_view content) {
  return fill(R"(<signal name="{}">{}</signal>)", {name, content});
}

/// Joins the resistor to the component's first two pins.
void add_circuit(SchematicPieces& schematic, BoardPieces& board, const Designator& ref, const Designator& resistor,
                 const TestLayout& layout) {
  const std::vector<PinPads>& pins = ref.part.parts.connects;
  const std::vector<PinPads>& ends = resistor.part.parts.connects;
  const PinPads& n1_end = ends.size() > 1 ? ends[1] : ends[0];

  schematic.libraries += library_text(resistor.part, false);
  schematic.parts += schematic_part(resistor, R"( value="330")");
  schematic.instances = instance(resistor, "12.7") + instance(ref, "38.1");
  schematic.nets = net("N1", R"(<wire x1="17.78" y1="12.7" x2="25.4" y2="12.7" width="0.1524" layer="91"/>)" +
                                 pin_reference(resistor, n1_end) + pin_reference(ref, pins[0])) +
                   net("VCC", R"(<wire x1="7.62" y1="12.7" x2="2.54" y2="12.7" width="0.1524" layer="91"/>)" +
                                  pin_reference(resistor, ends[0]));

  board.libraries += library_text(resistor.part, true);
  board.elements = board_element(resistor, "330", {kResistorX, layout.middle}) + board.elements;
  const std::string middle = xml_number(layout.middle);
  board.signals = signal("N1", contacts(resistor, n1_end) + contacts(ref, pins[0]) +
                                   fill(R"(<wire x1="{}" y1="{}" x2="{}" y2="{}" width="0.3" layer="1"/>)",
                                        {xml_number(kTrackStart), middle, xml_number(layout.track_end), middle})) +
                  signal("VCC", contacts(resistor, ends[0]));
  if (pins.size() < 2) return;  // its only pin is on N1
  schematic.nets += net("GND", pin_reference(ref, pins[1]));
  board.signals += signal("GND", contacts(ref, pins[1]));
}

}  // namespace

TestProject test_project_documents(const ProjectPart& part, const std::optional<ProjectPart>& resistor,
                                   bool silk_label) {
  const LbrBox footprint = footprint_extents(*part.parts.package);
  const TestLayout layout = test_layout(footprint, resistor.has_value());
  const Designator ref = designator_of(part, resistor.has_value());
  const std::string& name = part.parts.name();

  SchematicPieces schematic{library_text(part, false),
                            schematic_part(ref),
                            resistor ? title("30.48", "Zurn generated test circuit: " + name)
                                     : title("25.4", name + " - Zurn component demo"),
                            instance(ref, "25.4"),
                            {}};
  BoardPieces board{outline_rect_wires(layout.width, layout.height),
                    library_text(part, true),
                    board_element(ref, "", layout.part),
                    {}};
  if (silk_label) board.plain += label(part, footprint, layout.part);
  if (resistor) add_circuit(schematic, board, ref, {"R1", *resistor}, layout);

  const LbrElement* layers = lbr_find_deep(part.library, "layers");
  return {schematic_document(schematic_layers_fragment, schematic),
          board_document(layers ? element_text(*layers) : std::string(), board)};
}

const LbrElement& generated_resistor_library() {
  static const LbrElement library =
      lbr_parse(fill("<library><packages>{}</packages><symbols>{}</symbols><devicesets>{}</devicesets></library>",
                     {test_resistor_package, test_resistor_symbol, test_resistor_deviceset}));
  return library;
}

}  // namespace designs
