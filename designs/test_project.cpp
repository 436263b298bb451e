#include "designs/test_project.h"

#include <algorithm>
#include <vector>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "designs/board_xml.h"
#include "designs/document_part.h"
#include "designs/templates.h"
#include "lbr/xml.h"

using namespace lbr;

namespace designs {

namespace {

constexpr std::string_view kTestResistorPackage =
    R"(<package name="ZURNR0603"><description>Resistor 0603</description>)"
    R"(<smd name="1" x="-0.85" y="0" dx="1" dy="1" layer="1"/>)"
    R"(<smd name="2" x="0.85" y="0" dx="1" dy="1" layer="1"/>)"
    R"(<wire x1="-0.4" y1="0.5" x2="0.4" y2="0.5" width="0.127" layer="21"/>)"
    R"(<wire x1="-0.4" y1="-0.5" x2="0.4" y2="-0.5" width="0.127" layer="21"/>)"
    R"(<text x="-1" y="0.8" size="0.8" layer="25">&gt;NAME</text></package>)";

constexpr std::string_view kTestResistorSymbol =
    R"(<symbol name="ZURNR"><wire x1="-2.54" y1="1.016" x2="2.54" y2="1.016" width="0.254" layer="94"/>)"
    R"(<wire x1="2.54" y1="1.016" x2="2.54" y2="-1.016" width="0.254" layer="94"/>)"
    R"(<wire x1="2.54" y1="-1.016" x2="-2.54" y2="-1.016" width="0.254" layer="94"/>)"
    R"(<wire x1="-2.54" y1="-1.016" x2="-2.54" y2="1.016" width="0.254" layer="94"/>)"
    R"(<pin name="1" x="-5.08" y="0" visible="off" length="short"/>)"
    R"(<pin name="2" x="5.08" y="0" visible="off" length="short" rot="R180"/>)"
    R"(<text x="-2.54" y="1.524" size="1.778" layer="95">&gt;NAME</text>)"
    R"(<text x="-2.54" y="-3.302" size="1.778" layer="96">&gt;VALUE</text></symbol>)";

constexpr std::string_view kTestResistorDeviceset =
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

/// R1 is the resistor.
std::string designator(const DevicesetParts& component, bool with_resistor) {
  return component.prefix + (with_resistor && upper(component.prefix) == "R" ? "2" : "1");
}

std::string pin_reference(const DocumentPart& part, const PinPads& pin) {
  return fill(R"(<pinref part="{}" gate="{}" pin="{}"/>)",
              {lbr_escape_attr(part.designator), lbr_escape_attr(part.component.gate), lbr_escape_attr(pin.pin)});
}

std::string contacts(const DocumentPart& part, const PinPads& pin) {
  std::string text;
  for (const std::string& pad : pin.pads)
    text += fill(R"(<contactref element="{}" pad="{}"/>)", {lbr_escape_attr(part.designator), lbr_escape_attr(pad)});
  return text;
}

/// Under the footprint, but not below the board.
LbrPoint label_place(const LbrBox& footprint, LbrPoint at) {
  return {at.x + (footprint.low().x + footprint.high().x) / 2, std::max(at.y + footprint.low().y - 1.6, 0.8)};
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
void add_circuit(SchematicPieces& schematic, BoardPieces& board, const DocumentPart& part, const DocumentPart& resistor,
                 const TestLayout& layout) {
  const std::vector<PinPads>& pins = part.component.connects;
  const std::vector<PinPads>& ends = resistor.component.connects;
  const PinPads& n1_end = ends.size() > 1 ? ends[1] : ends[0];

  schematic.parts += schematic_part(resistor);
  schematic.instances = schematic_instance(resistor, "12.7", "12.7") + schematic_instance(part, "38.1", "12.7");
  schematic.nets = net("N1", R"(<wire x1="17.78" y1="12.7" x2="25.4" y2="12.7" width="0.1524" layer="91"/>)" +
                                 pin_reference(resistor, n1_end) + pin_reference(part, pins[0])) +
                   net("VCC", R"(<wire x1="7.62" y1="12.7" x2="2.54" y2="12.7" width="0.1524" layer="91"/>)" +
                                  pin_reference(resistor, ends[0]));

  board.elements = board_element(resistor, {kResistorX, layout.middle}) + board.elements;
  const std::string middle = xml_number(layout.middle);
  board.signals = signal("N1", contacts(resistor, n1_end) + contacts(part, pins[0]) +
                                   fill(R"(<wire x1="{}" y1="{}" x2="{}" y2="{}" width="0.3" layer="1"/>)",
                                        {xml_number(kTrackStart), middle, xml_number(layout.track_end), middle})) +
                  signal("VCC", contacts(resistor, ends[0]));
  if (pins.size() < 2) return;  // its only pin is on N1
  schematic.nets += net("GND", pin_reference(part, pins[1]));
  board.signals += signal("GND", contacts(part, pins[1]));
}

}  // namespace

TestProject test_project_documents(const ProjectPart& main, const std::optional<ProjectPart>& resistor,
                                   bool silk_label) {
  const LbrBox footprint = footprint_extents(*main.parts.package);
  const TestLayout layout = test_layout(footprint, resistor.has_value());
  const DocumentPart part{main.parts, designator(main.parts, resistor.has_value()), main.library_name, main.urn3d, {}};
  const std::string& name = main.parts.name();

  SchematicPieces schematic{library_text(main, false),
                            schematic_part(part),
                            resistor ? title("30.48", "Zurn generated test circuit: " + name)
                                     : title("25.4", name + " - Zurn component demo"),
                            schematic_instance(part, "25.4", "12.7"),
                            {}};
  BoardPieces board{
      outline_rect_wires(layout.width, layout.height), library_text(main, true), board_element(part, layout.part), {}};
  if (silk_label) board.plain += component_label(main.parts, label_place(footprint, layout.part));
  if (resistor) {
    schematic.libraries += library_text(*resistor, false);
    board.libraries += library_text(*resistor, true);
    add_circuit(schematic, board, part, {resistor->parts, "R1", resistor->library_name, resistor->urn3d, "330"},
                layout);
  }

  const LbrElement* layers = lbr_find_deep(main.library, "layers");
  return {schematic_document(schematic_layers_block(), schematic),
          board_document(layers ? element_text(*layers) : std::string(), board)};
}

const LbrElement& generated_resistor_library() {
  static const LbrElement library =
      lbr_parse(fill("<library><packages>{}</packages><symbols>{}</symbols><devicesets>{}</devicesets></library>",
                     {kTestResistorPackage, kTestResistorSymbol, kTestResistorDeviceset}));
  return library;
}

}  // namespace designs
