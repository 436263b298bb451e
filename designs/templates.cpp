#include "designs/templates.h"

#include <utility>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "lbr/new_library.h"
#include "lbr/xml.h"

namespace designs {

namespace {

constexpr std::string_view kEagleHeadTemplate = R"(<?xml version="1.0" encoding="utf-8"?>
<!DOCTYPE eagle SYSTEM "eagle.dtd">
<eagle version="9.6.2">
<drawing>
<settings><setting alwaysvectorfont="no"/></settings><grid distance="0.1" unitdist="inch" unit="inch" style="lines" multiple="1" display="no" altdistance="0.01" altunitdist="inch" altunit="inch"/>)";

constexpr std::string_view kEmptySchematicTemplate =
    R"(<schematic xreflabel="%F%N/%S.%C%R" xrefpart="/%S.%C%R"><libraries/><attributes>{}</attributes>)"
    R"(<variantdefs/><classes><class number="0" name="default" width="0" drill="0"/></classes><parts/>)"
    R"(<sheets><sheet><plain/><instances/><busses/><nets/></sheet></sheets></schematic>)";

constexpr std::string_view kEmptyBoardTemplate =
    R"(<board><plain/><libraries/><attributes/><variantdefs/><classes>)"
    R"(<class number="0" name="default" width="0" drill="0"/></classes><designrules name="default">)"
    R"(<param name="layerSetup" value="{}"/></designrules><autorouter/><elements/><signals/></board>)";

constexpr std::string_view kSchematicTemplate =
    R"(<schematic xreflabel="%F%N/%S.%C%R" xrefpart="/%S.%C%R"><libraries>{}</libraries><attributes/><variantdefs/>)"
    R"(<classes><class number="0" name="default" width="0" drill="0"/></classes><parts>{}</parts><sheets><sheet>)"
    R"(<plain>{}</plain><instances>{}</instances><busses/><nets>{}</nets></sheet></sheets></schematic>)";

constexpr std::string_view kBoardTemplate =
    R"(<board><plain>{}</plain><libraries>{}</libraries><attributes/><variantdefs/>)"
    R"(<classes><class number="0" name="default" width="0" drill="0"/></classes><designrules name="default"/>)"
    R"(<autorouter/><elements>{}</elements><signals>{}</signals></board>)";

constexpr std::string_view kPackages3dTemplate =
    R"(<packages3d><package3d name="{}" urn="" wip_urn="{}" locally_modified="yes" type="model">)"
    R"(<packageinstances><packageinstance name="{}"/></packageinstances></package3d></packages3d>)";

/// W and H stand for the board's width and height.
constexpr std::string_view kOutlineTemplate = R"(<wire x1="0" y1="0" x2="W" y2="0" width="0.2" layer="20"/>)"
                                              R"(<wire x1="W" y1="0" x2="W" y2="H" width="0.2" layer="20"/>)"
                                              R"(<wire x1="W" y1="H" x2="0" y2="H" width="0.2" layer="20"/>)"
                                              R"(<wire x1="0" y1="H" x2="0" y2="0" width="0.2" layer="20"/>)";

constexpr std::string_view kLayerRowColorTemplate =
    R"(<layer number="{}" name="{}" color="{}" fill="1" visible="yes" active="yes"/>)";

constexpr int kBottom = 16;

/// The layers of a board besides copper. EAGLE's own numbers; the gaps are right.
constexpr std::pair<int, std::string_view> kBoardLayers[] = {
    {17, "Pads"},     {18, "Vias"},     {19, "Unrouted"},  {20, "Dimension"}, {21, "tPlace"},    {22, "bPlace"},
    {23, "tOrigins"}, {24, "bOrigins"}, {25, "tNames"},    {26, "bNames"},    {27, "tValues"},   {28, "bValues"},
    {29, "tStop"},    {30, "bStop"},    {31, "tCream"},    {32, "bCream"},    {35, "tGlue"},     {36, "bGlue"},
    {39, "tKeepout"}, {40, "bKeepout"}, {41, "tRestrict"}, {42, "bRestrict"}, {43, "vRestrict"}, {44, "Drills"},
    {45, "Holes"},    {46, "Milling"},  {47, "Measures"},  {48, "Document"},  {49, "Reference"}, {51, "tDocu"},
    {52, "bDocu"}};

std::string layer_row(int number, std::string_view name, std::string_view color) {
  return fill(kLayerRowColorTemplate, {std::to_string(number), name, color});
}

std::string copper_layer_row(int number) {
  if (number == 1) return layer_row(number, "Top", "4");
  if (number == kBottom) return layer_row(number, "Bottom", "1");
  return layer_row(number, "Route" + std::to_string(number), "6");
}

}  // namespace

std::string eagle_document(std::string_view layers, std::string_view drawing) {
  return fill("{}{}{}</drawing></eagle>\n", {kEagleHeadTemplate, layers, drawing});
}

std::string board_layers_block() {
  std::string rows = "<layers>";
  for (int number = 1; number <= kBottom; ++number) rows += copper_layer_row(number);
  for (const auto& [number, name] : kBoardLayers) rows += layer_row(number, name, "7");
  return rows.append(lbr::kSymbolLayers) + "</layers>";
}

std::optional<std::string_view> layer_setup(long long copper_layers) {
  switch (copper_layers) {
    case 2: return "(1*16)";
    case 4: return "(1+2*15+16)";
    case 6: return "(1+2*3+14*15+16)";
    case 8: return "(1+2*3+4*13+14*15+16)";
    default: return std::nullopt;
  }
}

std::string schematic_layers_block() { return fill("<layers>{}</layers>", {lbr::kSymbolLayers}); }

std::string empty_schematic(std::string_view attributes) {
  return eagle_document(schematic_layers_block(), fill(kEmptySchematicTemplate, {attributes}));
}

std::string empty_board(std::string_view layer_setup) {
  return eagle_document(board_layers_block(), fill(kEmptyBoardTemplate, {layer_setup}));
}

std::string schematic_document(std::string_view layers, const SchematicPieces& pieces) {
  return eagle_document(
      layers, fill(kSchematicTemplate, {pieces.libraries, pieces.parts, pieces.plain, pieces.instances, pieces.nets}));
}

std::string board_document(std::string_view layers, const BoardPieces& pieces) {
  return eagle_document(layers,
                        fill(kBoardTemplate, {pieces.plain, pieces.libraries, pieces.elements, pieces.signals}));
}

std::string xml_number(double value) {
  const std::string text = plain_number_text(value);
  return contains(text, ".") ? text : text + ".0";
}

std::string outline_rect_wires(double width, double height) {
  return fill_names(kOutlineTemplate, {{"W", xml_number(width)}, {"H", xml_number(height)}});
}

std::string packages3d_block(std::string_view name, std::string_view urn, std::string_view package) {
  return urn.empty() ? std::string() : fill(kPackages3dTemplate, {name, urn, package});
}

std::string element_text(const lbr::LbrElement& element) {
  std::string text;
  lbr::lbr_write_element(element, text, true);
  return text;
}

}  // namespace designs
