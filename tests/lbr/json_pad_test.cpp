#include "lbr/json_pad.h"

#include <gtest/gtest.h>

#include "lbr/error.h"
#include "lbr/xml.h"

using namespace lbr;

namespace {

/// The new pad number 3 as XML, or why there is none.
std::string pad_or_problem(const char* pad) {
  try {
    std::string out;
    lbr_write_element(new_pad(*parse_json(pad), "3", "16"), out, true);
    return out;
  } catch (const std::runtime_error& error) {
    return error.what();
  }
}

struct NewPadCase {
  const char* pad;
  const char* result;
};

const NewPadCase kNewPadCases[] = {
    {R"({"type":"smd","at":[1,2],"sizeMm":[0.6,1.2]})", R"(<smd name="3" x="1" y="2" dx="0.6" dy="1.2" layer="1" />)"},
    {R"({"type":"SMD","at":[1,"0"],"sizeMm":[1,1],"shape":"rect","layers":["B.Cu"],"rotation":0})",
     R"(<smd name="3" x="1" y="0" dx="1" dy="1" layer="16" />)"},
    {R"({"at":[0,0],"sizeMm":[1,1],"shape":"oval","layers":["F.Cu","B.Cu"],"rotation":-90})",
     R"(<smd name="3" x="0" y="0" dx="1" dy="1" layer="1" roundness="100" rot="R-90" />)"},
    {R"({"at":[0,0],"sizeMm":[1,1],"shape":"roundrect","rotation":22.5})",
     R"(<smd name="3" x="0" y="0" dx="1" dy="1" layer="1" roundness="25" rot="R22.5" />)"},
    {R"({"type":"thru","at":[0,0],"drillMm":"0.8"})", R"(<pad name="3" x="0" y="0" drill="0.8" />)"},
    {R"({"type":"tht","at":[0,0],"drillMm":1,"sizeMm":[1.8],"shape":"oval","rotation":90})",
     R"(<pad name="3" x="0" y="0" drill="1" diameter="1.8" shape="long" rot="R90" />)"},
    {R"({"type":"thru","at":"1,2"})", "at must be a list of 2 numbers, not \"1,2\""},
    {R"({"type":"thru"})", "a new pad needs at [x, y]"},
    {R"({"type":"pad","at":[0,0],"drillMm":"0,95"})", "drillMm must be a number, not \"0,95\""},
    {R"({"type":"npth","at":[0,0],"drillMm":1})", "type must be one of smd, thru, tht, pad, not \"npth\""},
    {R"({"at":[0,0],"sizeMm":[1,1],"drillMm":0.5})", "a pad with drillMm needs type thru"},
    {R"({"at":[0,0],"sizeMm":[1,0]})", "sizeMm must be above 0, not [1,0]"},
    {R"({"at":[0,0]})", "an SMD pad needs sizeMm [w, h]"},
    {R"({"at":[0,0],"sizeMm":[1]})", "an SMD pad needs sizeMm [w, h]"},
    {R"({"type":"pad","at":[0,0],"drillMm":1,"sizeMm":[]})", "sizeMm must be a list of 2 numbers, not []"},
};

TEST(new_pad, WritesWhatEagleReads) {
  for (const NewPadCase& c : kNewPadCases) EXPECT_EQ(pad_or_problem(c.pad), c.result) << c.pad;
}

}  // namespace
