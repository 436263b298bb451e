#include "designs/document_part.h"

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "designs/templates.h"
#include "lbr/xml.h"

using namespace lbr;

namespace designs {

namespace {

/// ` name="value"`, or nothing for an empty value.
std::string optional_attribute(std::string_view name, std::string_view value) {
  return value.empty() ? std::string() : fill(R"( {}="{}")", {name, lbr_escape_attr(value)});
}

std::string rounded(double value) { return xml_number(round_to(value, 3)); }

}  // namespace

std::string schematic_part(const DocumentPart& part) {
  return fill(R"(<part name="{}" library="{}" deviceset="{}" device="{}"{}{}/>)",
              {lbr_escape_attr(part.designator), lbr_escape_attr(part.library), lbr_escape_attr(part.component.name()),
               lbr_escape_attr(part.component.device), optional_attribute("technology", part.component.rating),
               optional_attribute("value", part.value)});
}

std::string schematic_instance(const DocumentPart& part, std::string_view x, std::string_view y) {
  return fill(R"(<instance part="{}" gate="{}" x="{}" y="{}"/>)",
              {lbr_escape_attr(part.designator), lbr_escape_attr(part.component.gate), x, y});
}

std::string board_element(const DocumentPart& part, LbrPoint at) {
  return fill(R"(<element name="{}" library="{}" package="{}" value="{}" x="{}" y="{}"{}/>)",
              {lbr_escape_attr(part.designator), lbr_escape_attr(part.library),
               lbr_escape_attr(lbr_name(*part.component.package)), lbr_escape_attr(part.value), rounded(at.x),
               rounded(at.y), optional_attribute("package3d_urn", part.urn3d)});
}

std::string component_label(const DevicesetParts& component, LbrPoint at) {
  return fill(R"(<text x="{}" y="{}" size="1" layer="21" ratio="12" align="center">{}</text>)",
              {rounded(at.x), rounded(at.y), lbr_escape_text(component.name())});
}

}  // namespace designs
