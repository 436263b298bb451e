#include "designs/showcase.h"

#include <algorithm>

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "designs/board_xml.h"
#include "designs/document_part.h"
#include "designs/templates.h"
#include "lbr/xml.h"

using namespace lbr;

namespace designs {

namespace {

/// The library under its new name. Boards need neither symbols nor components.
std::string embedded_library(const LbrElement& library, std::string_view name, bool for_board) {
  std::string text = fill(R"(<library name="{}">)", {lbr_escape_attr(name)});
  for (const LbrElement& section : library.children)
    if (!for_board || (section.tag != "symbols" && section.tag != "devicesets")) lbr_write_element(section, text, true);
  return text + "</library>";
}

/// Puts parts in a row on the sheet and on the board. Each has a place of a certain width
/// at least, and a gap after it.
class Row {
 public:
  Row(const LbrElement& library, std::string_view library_name, bool silk_labels)
      : library_(library), library_name_(library_name), silk_labels_(silk_labels) {}

  void add(const DevicesetParts& component) {
    designators_.push_back(component.prefix + std::to_string(designators_.size() + 1));
    const std::string urn = package_wip_urn(library_, lbr_name(*component.package));
    add_to_sheet({component, designators_.back(), library_name_, {}, {}});
    add_to_board({component, designators_.back(), library_name_, urn, component.name()});
  }

  Showcase finish() {
    const double width = round_to(board_x_ + 4, 2), height = round_to(height_, 2);
    const LbrElement& library = lbr_library_elem(library_);
    schematic_.libraries = embedded_library(library, library_name_, false);
    board_.libraries = embedded_library(library, library_name_, true);
    board_.plain = outline_rect_wires(width, height) + board_.plain;
    const LbrElement* layers = lbr_find_deep(library_, "layers");
    const std::string layers_text = layers ? element_text(*layers) : std::string();
    return {schematic_document(layers_text, schematic_), board_document(layers_text, board_), std::move(designators_),
            width, height};
  }

 private:
  void add_to_sheet(const DocumentPart& part) {
    const LbrBox symbol = footprint_extents(*part.component.symbol);
    schematic_.parts += schematic_part(part);
    schematic_.instances += schematic_instance(part, xml_number(round_to(sheet_x_ - symbol.low().x, 2)), "40");
    sheet_x_ = round_to(sheet_x_ + std::max(symbol.high().x - symbol.low().x, 10.0) + 25, 2);
  }

  void add_to_board(const DocumentPart& part) {
    const LbrBox box = footprint_extents(*part.component.package);
    const LbrPoint low = box.low(), high = box.high();
    const double height = high.y - low.y;
    const LbrPoint at{board_x_ - low.x, std::max(height, 6.0) / 2 + 10 - (low.y + high.y) / 2};
    board_.elements += board_element(part, at);
    if (silk_labels_)
      board_.plain += component_label(part.component, {at.x + (low.x + high.x) / 2, low.y + at.y - 1.6});
    height_ = std::max(height_, height + 20);
    board_x_ = round_to(board_x_ + std::max(high.x - low.x, 6.0) + 6, 2);
  }

  const LbrElement& library_;
  std::string_view library_name_;
  bool silk_labels_;
  double sheet_x_ = 20;
  double board_x_ = 4;
  double height_ = 10;
  std::vector<std::string> designators_;
  SchematicPieces schematic_;
  BoardPieces board_;
};

}  // namespace

Showcase showcase_documents(const LbrElement& library, std::string_view library_name,
                            const std::vector<DevicesetParts>& parts, bool silk_labels) {
  Row row(library, library_name, silk_labels);
  for (const DevicesetParts& part : parts) row.add(part);
  return row.finish();
}

}  // namespace designs
