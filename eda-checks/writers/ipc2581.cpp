// The board as one IPC-2581 revision C document in millimetres, for assembly.
//
// The document's head holds the shapes that its end uses, so the pieces are
// written first and joined last.

#include <re2/re2.h>

#include <algorithm>
#include <map>

#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "eda-checks/checks.h"
#include "eda-checks/engine.h"
#include "eda-checks/writers/ipc_document.h"
#include "eda-checks/writers/part_frame.h"

namespace eda {
namespace {

constexpr std::string_view kNamespace = "http://webstds.ipc.org/2581";
// These stand in where the stack-up tells nothing: the first when it has no total above zero, the
// second for each copper layer beyond the thicknesses it lists.
constexpr double kUsualThicknessMm = 1.6, kUsualCopperUm = 35;

constexpr std::string_view kHint =
    "IPC-2581C written from the board model (valid against the IPC-2581C schema): layers and stack-up, outline, "
    "packages and components, BOM, nets, and on each copper layer the pads, traces, arcs, vias and the poured copper "
    "island by island, plus the drills. Solder mask, paste and silkscreen are not in it: a fab order goes through the "
    "tool's Gerbers or ODB++.";
constexpr std::string_view kHintWithoutPours =
    "IPC-2581C written from the board model, without pours: pass pour_state as pours to add the poured copper island "
    "by island. Solder mask, paste and silkscreen are not in it: a fab order goes through the tool's Gerbers or ODB++.";

// Each character outside the kept set becomes one underscore after folding, so "Main board (v2)"
// gives "Main_board__v2_", and an empty title gives "board". The result goes unescaped into the
// names of the BOM, the Ecad and the Step and into the references to them, so they must all use
// this one string.
std::string ipc_design_name(std::string_view title) {
  std::string name = ascii_fold(title);
  for (char& c : name) {
    const bool kept =
        (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_' || c == '.' || c == '-';
    if (!kept) c = '_';
  }
  return name.empty() ? "board" : name;
}

bool is_placed(const IpcPart* part) { return part->component->placed; }
bool is_bought(const IpcPart* part) { return part->component->bought; }

/// Parts with the same pattern, value and so on share a line. Its quantity is what is bought: some of it may be
/// soldered by hand, and isn't populated.
XmlLines bill_of_materials(IpcDocument& document, std::string_view design) {
  // The map sorts the lines by pattern and then by value, whatever the order of the parts on the
  // board. It keeps pointers into document.parts, so that vector must not grow while the bill is
  // written.
  std::map<std::pair<std::string, std::string>, std::vector<const IpcPart*>> groups;
  for (const IpcPart& part : document.parts)
    groups[{part.component->text("pattern"), part.component->fitted_value()}].push_back(&part);

  XmlLines out;
  if (groups.empty()) return out;  // the schema knows no bill without items
  out.line(2, "<Bom name=\"{}_BOM\">", {design});
  out.line(4, "<BomHeader assembly=\"{}\" revision=\"1\">", {design});
  out.line(6, "<StepRef name=\"{}\"/>", {design});
  out.line(4, "</BomHeader>");
  for (const auto& [kind, parts] : groups) {
    const std::string value = ipc_xml_text(kind.second);
    // The first part can speak for the group, because part_name depends only on the pattern and
    // the fitted value, which are the group's key. The quantity can be below the number of RefDes
    // lines: of three parts with one not bought, it is 2, and all three are still listed.
    out.line(4, "<BomItem OEMDesignNumberRef=\"{}\" quantity=\"{}\" category=\"ELECTRICAL\" description=\"{}\">",
             {document.part_name(*parts.front()->component), std::to_string(std::ranges::count_if(parts, is_bought)),
              value});
    for (const IpcPart* part : parts)
      out.line(6, "<RefDes name=\"{}\" packageRef=\"{}\" populate=\"{}\" layerRef=\"{}\"/>",
               {document.refs.of(document.board.ref(*part->component)), part->package,
                is_placed(part) ? "true" : "false", part->component->bottom ? "BOTTOM" : "TOP"});
    // The element is written even without a value; only the Textual line within it is left out
    // then.
    out.line(6, "<Characteristics category=\"ELECTRICAL\">");
    if (!value.empty())
      out.line(8,
               "<Textual definitionSource=\"board model\" textualCharacteristicName=\"Value\" "
               "textualCharacteristicValue=\"{}\"/>",
               {value});
    out.line(6, "</Characteristics>");
    out.line(4, "</BomItem>");
  }
  out.line(2, "</Bom>");
  return out;
}

/// The copper thicknesses that the stack-up names, in its order.
std::vector<double> copper_thicknesses(const Json& stack) {
  // Layers without a copperUm above zero are skipped, so a position in the result counts copper
  // layers only. Copper of 35, a dielectric and copper of 18 give {35, 18}, where 18 belongs to
  // the second copper layer.
  std::vector<double> thicknesses;
  for (const Json& layer : stack["layers"].items())
    if (layer["copperUm"].as_double() > 0) thicknesses.push_back(layer["copperUm"].as_double());
  return thicknesses;
}

// Copper layers come first, then one drill layer for each span, then the stack-up, which refers to
// the copper layers by the same names. Those names and the drill names have to match the LayerRef
// lines that content() writes.
XmlLines layers_and_stackup(const IpcDocument& document, const Json& stack) {
  XmlLines out;
  const std::size_t count = document.layers.size();
  for (std::size_t layer = 0; layer < count; ++layer)
    out.line(6, "<Layer name=\"{}\" layerFunction=\"SIGNAL\" side=\"{}\" polarity=\"POSITIVE\"/>",
             {document.layer_name(layer), layer == 0           ? "TOP"
                                          : layer + 1 == count ? "BOTTOM"
                                                               : "INTERNAL"});
  for (const IpcSpan& span : document.spans) {
    // The drill layer through the whole board closes its own tag with "/>" and is done. Any other
    // span leaves the tag open, tells its first and last layer in a Span, and needs the closing
    // line below.
    const bool through = span == document.whole_board();
    out.line(6, "<Layer name=\"{}\" layerFunction=\"DRILL\" side=\"ALL\" polarity=\"POSITIVE\"{}>",
             {document.drill_name(span), through ? "/" : ""});
    if (through) continue;
    out.line(8, "<Span fromLayer=\"{}\" toLayer=\"{}\"/>",
             {document.layer_name(span.first), document.layer_name(span.last)});
    out.line(6, "</Layer>");
  }

  const double total_um = stack["totalUm"].as_double();
  // The stack-up counts in micrometres and the document in millimetres: a total of 1600 becomes
  // 1.6. A total of zero or less falls back to the usual thickness.
  const std::string thickness = ipc_number_text(total_um > 0 ? total_um / 1000 : kUsualThicknessMm);
  const std::vector<double> copper = copper_thicknesses(stack);
  out.line(6,
           "<Stackup name=\"PRIMARY\" overallThickness=\"{}\" tolPlus=\"0\" tolMinus=\"0\" whereMeasured=\"METAL\" "
           "stackupStatus=\"PROPOSED\">",
           {thickness});
  out.line(8, "<StackupGroup name=\"PRIMARY\" thickness=\"{}\" tolPlus=\"0\" tolMinus=\"0\">", {thickness});
  // Thicknesses are matched to layers by position. With four layers and only {35, 18} known, the
  // layers get 0.035, 0.018, 0.035 and 0.035 mm. Only copper is listed here, so these lines don't
  // add up to the overall thickness.
  for (std::size_t layer = 0; layer < count; ++layer)
    out.line(
        10, "<StackupLayer layerOrGroupRef=\"{}\" thickness=\"{}\" tolPlus=\"0\" tolMinus=\"0\" sequence=\"{}\"/>",
        {document.layer_name(layer), ipc_number_text((layer < copper.size() ? copper[layer] : kUsualCopperUm) / 1000),
         std::to_string(layer + 1)});
  out.line(8, "</StackupGroup>");
  out.line(6, "</Stackup>");
  return out;
}

XmlLines content(const IpcDocument& document, std::string_view design) {
  XmlLines out;
  out.line(2, "<Content roleRef=\"Owner\">");
  out.line(4, "<FunctionMode mode=\"ASSEMBLY\"/>");
  out.line(4, "<StepRef name=\"{}\"/>", {design});
  for (std::size_t layer = 0; layer < document.layers.size(); ++layer)
    out.line(4, "<LayerRef name=\"{}\"/>", {document.layer_name(layer)});
  for (const IpcSpan& span : document.spans) out.line(4, "<LayerRef name=\"{}\"/>", {document.drill_name(span)});
  // This is the same condition under which bill_of_materials() writes a Bom, since each part lands
  // in some group. If one of them changes, the other must too, or the reference points to nothing.
  if (!document.parts.empty()) out.line(4, "<BomRef name=\"{}_BOM\"/>", {design});
  out.line(4, "<DictionaryStandard units=\"MILLIMETER\">");
  out.append(document.shapes.entries());
  out.line(4, "</DictionaryStandard>");
  out.line(2, "</Content>");
  return out;
}

/// As the schema wants it: a day alone stands for its beginning. Nothing for what is no date.
std::optional<std::string> ipc_date(const std::string& text) {
  // The fourth group takes the whole time of day and stays empty for a day alone; the groups
  // nested in it get no argument, which RE2 allows. The zone is optional, so a time without one
  // passes and is returned as it came. The pattern lets the year 0000 through, hence the separate
  // test for it.
  static const RE2 form(
      R"((\d{4})-(\d\d)-(\d\d)(T([01]\d|2[0-3]):[0-5]\d:[0-5]\d(\.\d+)?(Z|[+-](0\d|1[0-3]):[0-5]\d)?)?)");
  int year = 0;
  unsigned month = 0, day = 0;
  std::string time;
  if (!RE2::FullMatch(text, form, &year, &month, &day, &time) || year == 0) return std::nullopt;
  // The pattern checks digits only. The calendar turns down what can't exist, such as 2026-13-01
  // or 2026-02-30, while 2028-02-29 passes as a leap day.
  if (!(std::chrono::year(year) / std::chrono::month(month) / std::chrono::day(day)).ok()) return std::nullopt;
  return time.empty() ? text + "T00:00:00Z" : text;
}

// The role's id "Owner" is what the roleRef in content() points to, and the Person line refers to
// both the role and the enterprise by id, so an id can only be changed together with its
// references. The one time given serves as origination and as last change.
XmlLines origin(std::string_view when) {
  XmlLines out;
  out.line(2, "<LogisticHeader>");
  out.line(4, "<Role id=\"Owner\" roleFunction=\"SENDER\"/>");
  out.line(4, "<Enterprise id=\"Zurn\" code=\"NONE\"/>");
  out.line(4, "<Person name=\"zurn-eda-checks\" enterpriseRef=\"Zurn\" roleRef=\"Owner\"/>");
  out.line(2, "</LogisticHeader>");
  out.line(2, "<HistoryRecord number=\"1\" origination=\"{}\" software=\"{}\" lastChange=\"{}\">",
           {when, kEngineStamp, when});
  out.line(4, "<FileRevision fileRevisionId=\"1\" comment=\"from the board model\">");
  out.line(6, "<SoftwarePackage name=\"zurn-eda-checks\" revision=\"{}\" vendor=\"Zurn\">", {kEngineVersion});
  out.line(8, "<Certification certificationStatus=\"SELFTEST\"/>");
  out.line(6, "</SoftwarePackage>");
  out.line(4, "</FileRevision>");
  out.line(2, "</HistoryRecord>");
  return out;
}

std::string ipc_document_text(IpcDocument& document, const CheckInput& input, std::string_view title,
                              std::string_view date) {
  const std::string design = ipc_design_name(title);
  // The bill, the step and the layer features are made before anything is joined, because they
  // take names and shapes from the document as they go. The order of the append calls below is the
  // order of the elements in the file and is independent of this one.
  const XmlLines bom = bill_of_materials(document, design);
  const XmlLines step = ipc_step_contents(document), layers = ipc_layer_features(document, engine_pours(input));

  XmlLines out;
  out.line(0, "<?xml version=\"1.0\" encoding=\"UTF-8\"?>");
  out.line(0, "<IPC-2581 revision=\"C\" xmlns=\"{}\">", {kNamespace});
  // content() lists document.shapes as they are at this moment. Called before the step and the
  // layers are written, it would miss the shapes that those refer to.
  out.append(content(document, design));
  out.append(origin(date));
  out.append(bom);
  out.line(2, "<Ecad name=\"{}\">", {design});
  out.line(4, "<CadHeader units=\"MILLIMETER\"/>");
  out.line(4, "<CadData>");
  out.append(layers_and_stackup(document, engine_stack(input)));
  out.line(6, "<Step name=\"{}\">", {design});
  out.append(step);
  out.append(layers);
  out.line(6, "</Step>");
  out.line(4, "</CadData>");
  out.line(2, "</Ecad>");
  out.line(0, "</IPC-2581>");
  return out.text();
}

Json counts_json(const IpcCounts& counts) {
  return Json::object({{"layers", counts.layers},
                       {"packages", counts.packages},
                       {"components", counts.components},
                       {"nets", counts.nets},
                       {"pads", counts.pads},
                       {"traces", counts.traces},
                       {"arcs", counts.arcs},
                       {"vias", counts.vias},
                       {"pourIslands", counts.pour_islands},
                       {"holes", counts.holes}});
}

bool same_pads(const IpcPart& a, const IpcPart& b) {
  if (a.pads.size() != b.pads.size()) return false;
  // Each pad's position is taken back into its own part's frame, so that two parts can match
  // although they sit at different places on the board.
  const PartFrame frame_a(*a.component), frame_b(*b.component);
  for (std::size_t i = 0; i < a.pads.size(); ++i) {
    const Pad &pad_a = *a.pads[i], &pad_b = *b.pads[i];
    const bool same = pad_a.name() == pad_b.name() && pad_a.round == pad_b.round &&
                      std::abs(pad_a.size_x - pad_b.size_x) < 0.005 && std::abs(pad_a.size_y - pad_b.size_y) < 0.005 &&
                      distance(frame_a.footprint_point(pad_a.at), frame_b.footprint_point(pad_b.at)) < 0.005;
    if (!same) return false;
  }
  return true;
}

/// Libraries use one name for different footprints, so a name alone doesn't tell the package.
void name_packages(const BoardModel& board, std::vector<IpcPart>& parts, IpcNames& names) {
  // For each name, the first part of every distinct footprint, in the order found. Later parts are
  // compared with these only, so small differences can't add up from part to part. The pointers
  // lead into parts, which must not be resized during the loop.
  std::map<std::string, std::vector<const IpcPart*>> footprints;
  for (IpcPart& part : parts) {
    const std::string& pattern = part.component->text("pattern");
    // A part without a pattern gets a name from its own reference, so it doesn't share a package
    // with other nameless parts.
    const std::string name = pattern.empty() ? "PKG_" + board.ref(*part.component) : pattern;
    std::vector<const IpcPart*>& variants = footprints[name];
    const auto same = std::ranges::find_if(variants, [&](const IpcPart* variant) { return same_pads(*variant, part); });
    // The number is the variant's index, and for a new footprint the index it is about to get. It
    // has to be taken before push_back, which may invalidate the iterator. Two footprints both
    // called SOT23 are told apart by the keys "SOT23\n0" and "SOT23\n1".
    const auto number = std::to_string(same - variants.begin());
    if (same == variants.end()) variants.push_back(&part);
    part.package = names.of(name + '\n' + number, name);
  }
}

/// Null when the file has all copper.
Json left_out(const BoardModel& board) {
  const std::size_t texts = board.copper_texts.size();
  return texts == 0 ? Json() : Json(fill("{} text(s) in copper are not in the file.", {std::to_string(texts)}));
}

}  // namespace

IpcDocument::IpcDocument(const CheckInput& input)
    : board(engine_board(input)), layers(copper_layer_names(board, engine_stack(input))), spans{whole_board()} {
  for (const Via& via : board.vias) spans.insert(span(via));
  const auto pads = pads_by_ref(board);
  for (const Component& component : board.components) {
    const std::vector<const Pad*>& own = pads[component.ref];
    // Components without a positive ref or without pads are dropped here, and so they are missing
    // from the bill and from the component count as well.
    if (component.ref <= 0 || own.empty()) continue;
    parts.push_back({&component, own, {}, has_pins(own)});
  }
  // Runs once all parts are in place, since it holds pointers into the vector and fills the
  // package name left empty above.
  name_packages(board, parts, packages);
  // Drill layers count too: four copper layers with the whole board and one shorter span make 6.
  // The whole board's span is there from the start, even without a via.
  counts.layers = static_cast<std::int64_t>(layers.size() + spans.size());
  counts.components = static_cast<std::int64_t>(parts.size());
}

// Names that aren't copper layers of this board are passed over. Unless exactly two remain, the
// via is taken to go through the whole board. The order in which they are listed doesn't matter:
// the second layer and then the first gives {0, 1}.
IpcSpan IpcDocument::span(const Via& via) const {
  std::vector<std::size_t> found;
  for (const std::string& name : text_items((*via.json)["layers"])) {
    const auto layer = std::ranges::find(layers, name);
    if (layer != layers.end()) found.push_back(static_cast<std::size_t>(layer - layers.begin()));
  }
  if (found.size() != 2) return whole_board();
  return {std::min(found[0], found[1]), std::max(found[0], found[1])};
}

const std::string& IpcDocument::part_name(const Component& component) {
  const std::string &pattern = component.text("pattern"), &value = component.fitted_value();
  const std::string joined = pattern + "_" + value;
  const std::size_t first = joined.find_first_not_of('_');
  // The key keeps pattern and value apart by a line break, because "A_B" with "C" and "A" with
  // "B_C" both join to "A_B_C". Underscores at the ends are cut: "R0603" without a value gives
  // "R0603", a value "10k" alone gives "10k", and "PART" stands in when nothing is left.
  return part_names.of(pattern + '\n' + value, first == std::string::npos
                                                   ? "PART"
                                                   : joined.substr(first, joined.find_last_not_of('_') + 1 - first));
}

// Vias share a padstack only if size, drill, inner sizes and span all agree. The wanted name tells
// just size and drill, with dots replaced: 0.6 and 0.3 give "VIA_0_6_0_3". Vias that differ only
// in span therefore ask for the same name under different keys.
const std::string& IpcDocument::padstack(const Via& via) {
  const std::string size = ipc_number_text(via.size), drill = ipc_number_text(via.drill);
  const std::string inner = json_text((*via.json)["innerSizes"]);
  return padstacks.of(size + " " + drill + " " + inner + " " + drill_name(span(via)),
                      replace_all("VIA_" + size + "_" + drill, ".", "_"));
}

Json engine_export_ipc2581(const CheckInput& input) {
  IpcDocument document(input);
  // Without a date argument, the day comes from the input's clock. A date that can't be read ends
  // the export with an error instead of falling back to that day.
  const auto date = ipc_date(text_arg(input.args(), "date", report_utc_date(input.now())));
  if (!date) return engine_fail("bad_args", "date is a day or a time such as 2026-11-02 or 2026-11-02T09:05:00Z");
  // Has to come before counts_json below: the constructor sets only the counts of layers and
  // components, and the others belong to what is written here.
  const std::string text = ipc_document_text(document, input, text_arg(input.args(), "title", "board"), *date);
  return Json::object({{"success", true},
                       {"text", text},
                       {"counts", counts_json(document.counts)},
                       {"warning", left_out(document.board)},
                       {"format", "IPC-2581 revision C"},
                       {"mode", "ASSEMBLY"},
                       {"units", "mm"},
                       {"writtenFrom", "board model"},
                       {"_hint", engine_pours(input).empty() ? kHintWithoutPours : kHint}});
}

}  // namespace eda
