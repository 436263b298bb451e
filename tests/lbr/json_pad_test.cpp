/*
 * Checks how a pad described in JSON becomes an EAGLE smd, pad or hole element, and that unusable
 * descriptions are refused with a message. One table covers descriptions as a user may write them,
 * with types, layers or sizes left out. The other test goes full circle: an element is read by the
 * footprint reader, its JSON is given to new_pad, and the same XML must come out.
 */
#include "lbr/json_pad.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/footprint_reader.h"
#include "lbr/xml.h"

using namespace lbr;

namespace {

// Parsed during static initialisation, outside any test, so an exception here would end the
// program and not fail a single test. Layer 16 has a name of its own, which lets a case refer to
// it as Under as well as B.Cu.
const LbrElement kRoot =
    lbr_parse("<eagle><layers><layer number='1' name='Top'/><layer number='16' name='Under'/></layers></eagle>");

/// The new pad number 3 as XML, or why there is none.
std::string pad_or_problem(const char* pad) {
  try {
    std::string out;
    lbr_write_element(new_pad(*parse_json(pad), "3", kRoot), out, true);
    return out;
  } catch (const std::runtime_error& error) {
    return error.what();
  }
}

struct NewPadCase {
  const char* pad;
  const char* result;
};

// Without a type, drillMm decides: with it the result is a through pad, otherwise an smd. One size
// is enough for a through pad, where it becomes the diameter, but an smd needs both. Oval turns
// into roundness 100 on an smd and into shape long on a through pad; roundrect without a roundness
// gets 25. A rotation of 0 writes no rot.
const NewPadCase kNewPadCases[] = {
    {R"({"type":"smd","at":[1,2],"sizeMm":[0.6,1.2]})", R"(<smd name="3" x="1" y="2" dx="0.6" dy="1.2" layer="1" />)"},
    {R"({"type":"SMD","at":[1,"0"],"sizeMm":[1,1],"shape":"rect","layers":["B.Cu"],"rotation":0})",
     R"(<smd name="3" x="1" y="0" dx="1" dy="1" layer="16" />)"},
    {R"({"at":[0,0],"sizeMm":[1,1],"shape":"oval","layers":["F.Cu","F.Mask"],"rotation":-90})",
     R"(<smd name="3" x="0" y="0" dx="1" dy="1" layer="1" roundness="100" rot="R-90" />)"},
    {R"({"at":[0,0],"sizeMm":[1,1],"shape":"roundrect","rotation":22.5})",
     R"(<smd name="3" x="0" y="0" dx="1" dy="1" layer="1" roundness="25" rot="R22.5" />)"},
    {R"({"type":"thru","at":[0,0],"drillMm":"0.8"})", R"(<pad name="3" x="0" y="0" drill="0.8" />)"},
    {R"({"type":"tht","at":[0,0],"drillMm":1,"sizeMm":[1.8],"shape":"oval","rotation":90})",
     R"(<pad name="3" x="0" y="0" drill="1" diameter="1.8" shape="long" rot="R90" />)"},
    {R"({"type":"thru","at":"1,2"})", "a new pad needs at [x, y]"},
    {R"({"type":"thru"})", "a new pad needs at [x, y]"},
    {R"({"type":"pad","at":[0,0],"drillMm":"0,95"})", "drillMm must be a number, not \"0,95\""},
    {R"({"at":[0,0],"sizeMm":[1,1],"drillMm":0.5})", R"(<pad name="3" x="0" y="0" drill="0.5" diameter="1" />)"},
    {R"({"type":"smd","at":[0,0],"sizeMm":[1,1],"drillMm":0.5})", "a pad with drillMm needs type thru"},
    {R"({"type":"npth","at":[0,0]})", "a hole needs drillMm"},
    {R"({"type":"thru","at":[0,0],"drillMm":0})", "a through pad needs drillMm, above 0"},
    {R"({"type":"thru","at":[0,0],"drillMm":1,"plated":false})", "plated is false: such a hole has type npth"},
    {R"({"at":[0,0],"sizeMm":[1,1],"layers":["F.Cu","Under"]})", "layers: an SMD pad is on one side"},
    {R"({"at":[0,0],"sizeMm":[1,1],"shape":"rect","roundness":25})", "roundness is 25, which no rect pad has"},
    {R"({"at":[0,0],"sizeMm":[1,0]})", "sizeMm must be above 0, not [1,0]"},
    {R"({"at":[0,0]})", "an SMD pad needs sizeMm [w, h]"},
    {R"({"at":[0,0],"sizeMm":[1]})", "an SMD pad needs sizeMm [w, h]"},
    {R"({"type":"pad","at":[0,0],"drillMm":1,"sizeMm":[]})", "sizeMm must be a list of 2 numbers, not []"},
};

TEST(new_pad, WritesWhatEagleReads) {
  for (const NewPadCase& c : kNewPadCases) EXPECT_EQ(pad_or_problem(c.pad), c.result) << c.pad;
}

/// As a file has them, but for what the reader's defaults leave out.
const char* const kElements[] = {
    R"(<smd name="3" x="1.27" y="-1" dx="0.6" dy="1.2" layer="1" />)",
    R"(<smd name="3" x="0" y="0" dx="1" dy="2" layer="16" roundness="33" rot="R45" stop="no" cream="no" />)",
    R"(<smd name="3" x="0" y="0" dx="1" dy="2" layer="1" roundness="100" cream="no" />)",
    R"(<pad name="3" x="0" y="0" drill="1" diameter="1.8" shape="square" stop="no" />)",
    R"(<pad name="3" x="0" y="0" drill="1" diameter="1.8" shape="octagon" />)",
    R"(<pad name="3" x="0" y="0" drill="1" diameter="1.5" shape="long" rot="R90" />)",
    R"(<pad name="3" x="0" y="0" drill="1" diameter="1.5" shape="offset" rot="R270" />)",
    R"(<hole x="2" y="0" drill="3.2" />)",
};

// Guards the agreement between reader and writer: a change to the keys or units of one breaks this
// test until the other follows.
TEST(new_pad, TakesWhatTheReaderTells) {
  // The elements are named 3 because the helper gives that number to every new pad; the hole has
  // no name and must not gain one.
  for (const std::string_view element : kElements) {
    const Json footprint = lbr_read_footprint(
        fill(
            "<eagle><layers><layer number='1' name='Top'/><layer number='16' name='Under'/></layers><library><packages>"
            "<package name='P'>{}</package></packages></library></eagle>",
            {element}),
        std::nullopt, "P");
    // The comparison is by exact text, so values have to be undone precisely. A long pad of
    // diameter 1.5 is read as [3.0,1.5] and must return to 1.5, not 3. Likewise a roundness of 0
    // and a rotation of 0 must leave no attribute behind.
    EXPECT_EQ(pad_or_problem(json_text(footprint["pads"][0]).c_str()), element);
  }
}

}  // namespace
