/*
 * Feeds hand-written answers of the checks to report_section and compares the title, summary,
 * verdict and rows it makes of them. No check is run: the name of the check picks the form of the
 * section, and the answer alone supplies its content. Many answers are incomplete on purpose,
 * since a section must still be made when members are missing.
 */
#include "eda-checks/report_sections.h"

#include "tests/eda-checks/input.h"

namespace eda {
namespace {

// One answer of one check and the section expected from it. The same check appears in several rows
// where its answer can take different forms.
struct SectionCase {
  const char* check;
  const char* answer;
  const char* title;
  const char* summary;
  // The cases tell three outcomes apart: info stands for an answer that judges nothing, such as
  // one without fits, with no parts checked or from a failed run.
  Verdict verdict;
  const char* rows;  // "label: value" with " | " between them
};

// Missing numbers leave a blank in the summary, as in "15 warnings,  pins on  nets", and
// review_board without counts needs work rather than passing. A fab's name is cut to 40
// characters, and its vendor goes before its name. Long lists stop at twelve: 14 unconnected pins
// give twelve and "and 2 more". Measured values come in a fixed order, track before boardSize,
// whatever the order in the answer. Of the three parts in noBody only R1 is counted; TP3 and SJ1
// need no body.
const SectionCase kCases[] = {
    {"fab_check",
     "{'fits': false, 'outsideLimits': [{'limit': 'minTrack', 'boardMm': 0.1, 'limitMm': 0.127, 'source': {'name': "
     "'JLC'}}],"
     " 'measured': {'boardSize': {'mm': [20.0, 10.5]}, 'track': {'mm': 0.1}}}",
     "Fab limits (JLC)", "1 outside the fab's limits", Verdict::needs_work,
     "minTrack: board 0.1 mm, limit 0.127 mm | measured track: 0.1 mm | measured boardSize: 20.0, 10.5 mm"},
    {"fab_check", "{'fits': false, 'outsideLimits': [{'limit': 'maxLayers', 'board': 4, 'limit_': 2}]}", "Fab limits",
     "1 outside the fab's limits", Verdict::needs_work, "maxLayers: board 4, limit 2"},
    {"fab_check", "{'fits': true, 'fab': {'vendor': 'jlcpcb', 'name': 'x'}}", "Fab limits (jlcpcb)",
     "0 outside the fab's limits", Verdict::pass, ""},
    {"fab_check", "{'fab': {'name': '12345678901234567890123456789012345678901234567890'}}",
     "Fab limits (1234567890123456789012345678901234567890)", "0 outside the fab's limits", Verdict::info, ""},
    {"assembly_check",
     "{'service': 'standard', 'economic': {'rules': [{'rule': 'size', 'ok': false, 'detail': '5 mm'}, {'ok': true}]}}",
     "JLCPCB assembly", "tier: standard", Verdict::pass, "economic: size: 5 mm"},
    {"assembly_check",
     "{'service': 'economic', 'faults': [{'check': 'bom', 'severity': 'error', 'message': 'R3 has the number of C1'}]}",
     "JLCPCB assembly", "tier: economic", Verdict::needs_work, "bom: R3 has the number of C1"},
    {"assembly_check", "{'service': null}", "JLCPCB assembly", "none passes yet", Verdict::needs_work, ""},
    {"schematic_review",
     "{'ok': false, 'summary': [{'check': 'short', 'net': 'A'}, {'check': 'open', 'ics': ['U1', 'U2'], "
     "'pin': 'U1.3'}, {'check': 'led', 'nets': ['A'], 'message': 'no resistor'}],"
     " 'counts': {'error': 1, 'warning': 2}, 'pins': 12, 'nets': 4}",
     "Schematic review", "1 errors, 2 warnings, 12 pins on 4 nets", Verdict::needs_work,
     "short: A | open: U1.3 U1, U2 | led: no resistor"},
    {"schematic_review",
     "{'ok': true, 'summary': [{'check': 'no_decoupling', 'net': 'VCC'}, {'check': 'unconnected_pin', "
     "'count': 14, 'of': [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14]}], 'counts': {'error': 0, 'warning': 15}}",
     "Schematic review", "0 errors, 15 warnings,  pins on  nets", Verdict::pass,
     "no_decoupling: VCC | unconnected_pin, 14 times: 1; 2; 3; 4; 5; 6; 7; 8; 9; 10; 11; 12 and 2 more"},
    {"comparison",
     "{'inStep': false, 'faults': [{'check': 'cross_check', 'severity': 'error', 'message': 'R1 is 1k there'}]}",
     "Board against schematic", "the board isn't what its schematic means", Verdict::needs_work,
     "cross_check: R1 is 1k there"},
    {"pin_pad_check",
     "{'ok': true, 'matching': 1, 'partsChecked': 2, 'mismatches': [{'ref': 'U1', 'pinsWithoutPad': ['3'], "
     "'padsWithoutPin': []}]}",
     "Symbols against footprints", "1 of 2 parts match", Verdict::pass, "U1: pins without pad 3 / pads without pin "},
    {"pin_pad_check", "{'ok': true, 'matching': 0, 'partsChecked': 0}", "Symbols against footprints",
     "0 of 0 parts match", Verdict::info, ""},
    {"height_check", "{'bodies': 0, 'noBody': ['R1']}", "3D heights and clearance",
     "not checked: no part has a 3D body", Verdict::info, ""},
    {"review_board",
     "{'counts': {'error': 0}, 'summary': [{'check': 'noPower', 'message': {'ref': 'U1', 'at': [1, 2]}}]}",
     "Design review", "0 errors,  warnings,  notes", Verdict::pass, "noPower (): ref U1, at 1, 2"},
    {"impedance",
     "{'layers': [{'layer': 'Top', 'model': 'microstrip', 'width': 0.3, 'diffWidth': 0.2, 'diffGap': 0.15}]}",
     "Controlled impedance (50 ohm, 90 ohm pairs)", "track widths from the stack-up", Verdict::info,
     "Top: microstrip: 50 ohm 0.3 mm; 90 ohm pair 0.2 / 0.15 mm"},
    {"return_path",
     "{'ok': false, 'nets': [{'net': 'CLK', 'layer': 'F.Cu', 'unreferencedMm': 2.0, 'lengthMm': 8, 'percent': 25}]}",
     "Return paths", "1 net-layer runs over a gap in the reference copper", Verdict::needs_work,
     "CLK on F.Cu: 2.0 mm of 8 mm (25%)"},
    {"copper_balance", "{'balanced': true, 'layers': [{'layer': 'F.Cu', 'percent': 61.5, 'copperMm2': 120}]}",
     "Copper balance", "copper share per layer; mirrored pairs within 20 points", Verdict::pass,
     "F.Cu: 61.5% (120 mm2)"},
    {"height_check",
     "{'bodies': 2, 'noBody': ['R1', 'TP3', 'SJ1'], 'heights': [{'ref': 'U1', 'heightMm': 1.5, 'side': 'top'}],"
     " 'collisions': [{'parts': ['C1', 'U1'], 'overlapMm': 0.2}]}",
     "3D heights and clearance", "2 bodies; 1 parts without a 3D body", Verdict::needs_work,
     "U1: 1.5 mm, top | collision: C1, U1 by 0.2 mm"},
    {"review_board",
     "{'counts': {'error': 0, 'warning': 1, 'info': 0}, 'summary': [{'check': 'c', 'severity': 'warning', 'message': "
     "'m'}]}",
     "Design review", "0 errors, 1 warnings, 0 notes", Verdict::pass, "c (warning): m"},
    {"review_board", "{}", "Design review", " errors,  warnings,  notes", Verdict::needs_work, ""},
    {"impedance", "{'success': false, 'error': 'the stack has no layers'}", "Controlled impedance",
     "not run: the stack has no layers", Verdict::info, ""},
};

// The verdict follows the answer's own judgement and not the number of rows: the pin_pad_check row
// with a mismatch passes because its ok is true, and a standard assembly tier passes although an
// economic rule failed.
TEST(report_section, TellsWhatACheckFound) {
  for (const SectionCase& c : kCases) {
    // Check names repeat in the table, so the answer is added to tell which row failed.
    SCOPED_TRACE(std::string(c.check) + " " + c.answer);
    // Called directly and not through run, so the section is seen as a ReportSection, with a
    // Verdict in place of the ok that the report shows.
    const ReportSection section = report_section(c.check, json(c.answer));
    std::vector<std::string> rows;
    // Joined into one text, the rows are checked for number and order as well as content, and a
    // section without rows gives an empty string.
    for (const Row& row : section.rows) rows.push_back(row.label + ": " + row.value);
    // The title depends on the answer too: impedance adds its 50 and 90 ohm targets when it has
    // layers, and keeps the bare title when the check failed.
    EXPECT_EQ(section.title, c.title);
    EXPECT_EQ(section.summary, c.summary);
    EXPECT_EQ(section.verdict, c.verdict);
    EXPECT_EQ(join(rows, " | "), c.rows);
  }
}

}  // namespace
}  // namespace eda
