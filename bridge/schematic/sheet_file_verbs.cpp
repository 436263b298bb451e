// Schematics as they were saved, read without Fusion: parts and pins, and the netlist,
// which can also come from the open board.

#include "bridge/common/refusal.h"
#include "bridge/schematic/schematic.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "designs/netlist.h"
#include "designs/sheet_document.h"
#include "designs/sheet_parts.h"
#include "lbr/xml.h"
#include "version.h"

using designs::NetMap;
using lbr::LbrElement;

namespace {

constexpr const char* kSheetHint =
    "The saved file, not the live sheet: unsaved edits in an open Fusion are not in it. Pins carry electrical (input, "
    "output, io, open_collector, passive, hiz, power, supply, not_connected) for a schematic review; nets come from "
    "fusion_netlist {schPath}.";

/// The drawing in an EAGLE or Fusion file, as XML.
std::string sheet_open_schematic(const std::string& path) {
  FileText file = read_file(path);
  if (!file)
    refuse("file_not_found", fill("cannot read {}: {}", {path, file.problem}),
           "Pass path: an EAGLE .sch or a Fusion .fsch on this machine (fusion_export_eagle_source writes one from the "
           "open design).");
  return or_refuse("unsupported_document", [&] { return designs::sheet_document_text(path, std::move(file.text)); });
}

/// `malformed` is the verb's sentence for a document that is no XML, to be filled with the path and with what the
/// reader said.
LbrElement parse_document(const std::string& path, std::string_view malformed) {
  // Both documents that can fail here leave by a refusal: one that can't be opened, from the call
  // above, and one that is no XML, from the catch below. `refuse` must not return, as nothing
  // follows it.
  const std::string text = sheet_open_schematic(path);
  try {
    return lbr::lbr_parse(text);
  } catch (const lbr::LbrError& error) {
    refuse("unsupported_document", fill(malformed, {path, error.detail()}));
  }
}

// Returns a reference into `document`, so the caller must keep the document alive while it uses
// the result. `question` is put straight after the tag, which is why the text from read_sheet_file
// begins with a colon.
const LbrElement& schematic_in(const LbrElement& document, const std::string& path, std::string_view question = {}) {
  if (const LbrElement* schematic = lbr::lbr_find_deep(document, "schematic")) return *schematic;
  refuse("not_a_schematic", fill("{} has no <schematic>{}", {path, question}));
}

// Cuts off the fraction: 1.2345 seconds give 1234.
long long milliseconds_since(double started) { return static_cast<long long>((now_secs() - started) * 1000); }

Json handle_read_sheet_file(const Json& args, HandlerContext&) {
  const double started = now_secs();
  const std::optional<std::string> path = arg_str(args, {"path", "filePath", "schPath"});
  if (!path)
    refuse(
        "bad_args", "path (an EAGLE .sch or Fusion .fsch) is required",
        "fusion_export_eagle_source {outputPath:'C:/.../design.sch'} with the schematic in front writes one from the "
        "open design.");
  const LbrElement document = parse_document(*path, "{}: not well-formed XML ({})");
  const LbrElement& schematic = schematic_in(document, *path, ": is it a board (.brd) or a library (.lbr)?");
  // Pins are listed unless the caller passes a literal false, parameters only when it passes a
  // literal true.
  const designs::SheetParts parts =
      designs::read_sheet_parts(schematic, {.pins = !args["pins"].is_false(), .params = args["params"].is_true()});

  const std::string* version = lbr::lbr_attr(document.attributes, "version");
  // `complete` turns false with the first module or unknown deviceset, and the two checks below
  // add the detail. With 2 modules and every deviceset known, the reply has complete false, a note
  // with the number 2 and no unknownDevicesets.
  Json reply = success({{"path", *path},
                        {"components", parts.components},
                        {"count", parts.components.size()},
                        {"sheets", parts.sheets},
                        {"elapsedMs", milliseconds_since(started)},
                        {"format", version ? fill("EAGLE {} XML", {*version}) : "EAGLE XML"},
                        {"complete", parts.modules == 0 && parts.unknown_devicesets.empty()},
                        {"_hint", kSheetHint}});
  if (parts.modules > 0)
    reply.set("notes", Json::array({fill("{} hierarchical module(s): their inner parts are not listed yet (module "
                                         "instances read as their top-level parts only)",
                                         {std::to_string(parts.modules)})}));
  if (!parts.unknown_devicesets.empty()) reply.set("unknownDevicesets", parts.unknown_devicesets);
  return reply;
}

/// The nets of that name; all of them when the caller names none.
NetMap selected_nets(const NetMap& nets, const std::optional<std::string>& name) {
  if (!name) return nets;
  NetMap selected;
  // Goes through all nets instead of looking the name up, since case is ignored: "gnd" selects
  // both GND and Gnd if the map holds both.
  for (const auto& net : nets)
    if (ascii_iequals(net.first, *name)) selected.insert(net);
  if (selected.empty())
    throw Refusal{failure("no_such_net", fill("no net named {}", {*name}), {}, {{"netCount", nets.size()}})};
  return selected;
}

/// The nets that the caller expects; their pads may be a text, as fusion_build_board takes them.
Json expected_nets(const Json& args) {
  const Json& expect = object_arg(args, "expect");
  // A null result means that nothing is to be compared. An empty object does go on, and
  // handle_netlist then compares with a circuit that has no nets.
  if (!expect.is_object()) return {};
  Json nets = Json::object();
  for (const auto& [net, pads] : expect.members()) {
    // A text such as "U1.3,R2.1" becomes a list of U1.3 and R2.1, so that compare_nets gets arrays
    // in either case.
    const std::vector<std::string> names = names_arg(expect, net, ",");
    nets.set(net, Json::Array(names.begin(), names.end()));
  }
  return nets;
}

/// The verb's answer, whatever the nets come from; `more` is what their source says besides.
Json handle_netlist(const NetMap& nets, const Json& args, const Json& more) {
  // The name narrows down only what is listed. Of 40 nets, with net "GND", the reply may list one,
  // but netCount is 40 and the comparison covers all 40.
  const NetMap selected = selected_nets(nets, arg_str(args, "net"));
  Json reply = success({{"mutated", false}, {"nets", designs::nets_json(selected)}, {"netCount", nets.size()}});
  const Json expected = expected_nets(args);
  const bool compares = expected.is_object();
  if (compares) {
    const Json mismatches = designs::compare_nets(nets, expected);
    reply.set("mismatches", mismatches);
    reply.set("ok", mismatches.empty());
  }
  // `more` should bring no key that is set above, which is why board_netlist erases those from its
  // answer first. The hint comes after the merge, so it is this function's own.
  reply.merge(more);
  reply.set("_hint", compares
                         ? "mismatches lists each net whose pads differ from what you expected (missing, extra) "
                           "and nets you did not expect."
                         : "Every net with its pads as Designator.Pad. Pass expect {net:[\"U1.3\",...]} to compare "
                           "with the circuit you meant.");
  return reply;
}

Json file_netlist(const std::string& path, const Json& args) {
  const double started = now_secs();
  const LbrElement document = parse_document(path, "{}: {}");
  const designs::SheetNetlist netlist = designs::sheet_compile_netlist(schematic_in(document, path));
  const Json::Array without_pad(netlist.pins_without_pad.begin(), netlist.pins_without_pad.end());
  return handle_netlist(netlist.nets, args,
                        Json::object({{"source", path + " (the schematic file, by pad)"},
                                      {"pinsWithoutPad", without_pad},
                                      {"elapsedMs", milliseconds_since(started)}}));
}

/// `expect` with the pads of pins that the caller has given by name, as sch_connect takes them.
Json in_pads(const Json& expect, const Json& document, HandlerContext& context) {
  // The pins of all nets are collected first, so that one call to the live schematic resolves them
  // together.
  Json pins = Json::array();
  for (const auto& [net, list] : expect.members())
    for (const std::string& pin : text_items(list)) pins.push_back(pin);
  const Json meant = run_sch_verb(context, "pads_of", Json::object({{"expectDocument", document}, {"pins", pins}}));
  Json known = Json::object();
  for (const auto& [net, list] : expect.members()) {
    Json pads = Json::array();
    for (const std::string& pin : text_items(list)) {
      // One pin can have several pads: if U1.GND has U1.3 and U1.8, both go into the net. A name
      // for which no list comes back is kept as given, so that a pad's own name still takes part
      // in the comparison.
      const Json& its_pads = meant["pads"][pin];
      for (const Json& pad : its_pads.is_array() ? its_pads.items() : Json::Array{pin}) pads.push_back(pad);
    }
    known.set(net, pads);
  }
  return known;
}

/// Fusion keeps board and schematic in sync, so the board's nets are the circuit's.
Json board_netlist(const Json& args, HandlerContext& context) {
  Json answer = live_module_call(context, "netlist", args);
  // Without a net or an expected circuit the module's answer goes back as it is, and so does a
  // failure.
  const bool asks_more = arg_str(args, "net") || object_arg(args, "expect").is_object();
  if (!answer["success"].is_true() || !asks_more) return answer;
  const NetMap nets = designs::read_nets(answer["nets"]);
  // handle_netlist sets these itself from the nets read above. What remains, documentId among it,
  // is merged into its reply.
  for (const char* own : {"success", "nets", "netCount", "_hint"}) answer.erase(own);
  Json compared = handle_netlist(nets, args, answer);
  // `ok` is false only after a comparison that found mismatches, and absent when just a net was
  // asked for. Pads that match at once thus spare the second live call.
  if (!compared["ok"].is_false()) return compared;
  Json in_numbers = args;
  // The caller may have named pins. With U1.VSS expected on GND and U1.3 on the board's GND, the
  // first comparison fails; in_pads turns U1.VSS into U1.3, and the second one matches.
  in_numbers.set("expect", in_pads(expected_nets(args), answer["documentId"], context));
  return handle_netlist(nets, in_numbers, answer);
}

Json netlist(const Json& args, HandlerContext& context) {
  const std::string path = text_arg(args, "schPath");
  return path.empty() ? board_netlist(args, context) : file_netlist(path, args);
}

/// The answers name the program's version, failures too.
template <VerbHandler verb>
Json with_version(const Json& args, HandlerContext& context) {
  // Relies on `refuses` to hand back a refusal as a reply; an exception that got through would
  // skip the version.
  Json reply = refuses<verb>(args, context);
  reply.set("bridgeVersion", kVersion);
  return reply;
}

}  // namespace

// netlist may call the live program, so it is entered with a turn for reading; read_sheet_file
// works from the saved file alone.
VerbTable sheet_file_verbs() {
  return {
      {.name = "netlist", .handler = with_version<netlist>, .turn = Turn::reads},
      {.name = "read_sheet_file", .handler = with_version<handle_read_sheet_file>, .only_reads = true},
  };
}
