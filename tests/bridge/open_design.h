// A small amplifier, open in a simulated Fusion as a schematic with its board. U1 sits
// in the middle; C1 is its capacitor, far away; OUT runs from U1 to R1 and J1, SIG isn't
// routed, nor is the pair from J2 to J3. The designators of C1 and R1 lie on their own pads.
#pragma once

#include <gtest/gtest.h>

#include <map>
#include <string>

#include "core/system/files.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

// Supplies a small Eagle design as board and schematic text and opens both in a simulated Fusion
// for the tests that derive from the fixture. The two texts share these packages, so that pads
// agree on both sides. A verb run through the fixture carries the id of the board's document as
// expectDocument; open replaces a document and remembers the new id, so later calls follow the
// replacement. routed_board adds tracks to design_board, so the two differ in copper alone.
inline constexpr std::string_view kDesignPackages = R"xml(<packages>
<package name="QFN"><smd name="1" x="-2" y="0.4" dx="0.8" dy="0.4" layer="1"/>
<smd name="2" x="-2" y="-0.4" dx="0.8" dy="0.4" layer="1"/>
<smd name="3" x="-0.4" y="-2" dx="0.4" dy="0.8" layer="1"/><smd name="4" x="0.4" y="-2" dx="0.4" dy="0.8" layer="1"/>
<smd name="5" x="2" y="-0.4" dx="0.8" dy="0.4" layer="1"/><smd name="6" x="2" y="0.4" dx="0.8" dy="0.4" layer="1"/>
<smd name="7" x="0.4" y="2" dx="0.4" dy="0.8" layer="1"/><smd name="8" x="-0.4" y="2" dx="0.4" dy="0.8" layer="1"/>
<smd name="9" x="0" y="0" dx="2.4" dy="2.4" layer="1"/><text x="-2" y="3" size="1" layer="25">&gt;NAME</text>
</package>
<package name="0603"><smd name="1" x="-0.85" y="0" dx="1" dy="1.1" layer="1"/>
<smd name="2" x="0.85" y="0" dx="1" dy="1.1" layer="1"/>
<text x="-1" y="-0.5" size="1" layer="25">&gt;NAME</text></package>
<package name="PIN"><pad name="1" x="0" y="0" drill="1" diameter="1.8"/>
<text x="1.5" y="0" size="1" layer="25">&gt;NAME</text></package>
<package name="PAIR"><smd name="1" x="-0.5" y="0" dx="0.6" dy="1" layer="1"/>
<smd name="2" x="0.5" y="0" dx="0.6" dy="1" layer="1"/><text x="2" y="0" size="1" layer="25">&gt;NAME</text></package>
</packages>)xml";

// Lengths are in millimetres and the outline is 40 by 30, so the text "draft" at x = 60 lies
// outside it. C1 is 15 to the right of U1 and 10 above, about 18 away. The name of an 0603 starts
// at (-1, -0.5), on pad 1, which reaches from -1.35 to -0.35 in x.
inline std::string design_board() {
  // A pad lies at its element's place plus its offset in the package: U1 at (20, 15) has pad 5 at
  // (2, -0.4), so OUT starts at (22, 14.6). It ends on pad 1 of R1 at (30 - 0.85, 8). Whoever
  // moves an element must move its tracks too, here and in routed_board.
  return R"xml(<eagle version="9.6.2"><drawing><grid distance="0.1" unitdist="mm" unit="mm"/>
<layers><layer number="1" name="Top" color="4" fill="1"/><layer number="16" name="Bottom" color="1" fill="1"/>
<layer number="20" name="Dimension" color="24" fill="1"/><layer number="21" name="tPlace" color="7" fill="1"/>
<layer number="25" name="tNames" color="7" fill="1"/></layers><board><plain>
<wire x1="0" y1="0" x2="40" y2="0" width="0" layer="20"/><wire x1="40" y1="0" x2="40" y2="30" width="0" layer="20"/>
<wire x1="40" y1="30" x2="0" y2="30" width="0" layer="20"/><wire x1="0" y1="30" x2="0" y2="0" width="0" layer="20"/>
<text x="60" y="5" size="1" layer="21">draft</text></plain>
<libraries><library name="parts">)xml" +
         std::string(kDesignPackages) + R"xml(</library></libraries>
<classes><class number="0" name="default" width="0" drill="0"/></classes>
<designrules name="mine"><param name="layerSetup" value="(1*16)"/><param name="mdWireWire" value="0.2mm"/>
<param name="msWidth" value="0.15mm"/><param name="msDrill" value="0.3mm"/>
<param name="mtCopper" value="0.035mm 0.035mm"/>
<param name="mtIsolate" value="1.5mm"/></designrules>
<elements>
<element name="U1" library="parts" package="QFN" value="AMP" x="20" y="15" package3d_urn="urn:adsk.eagle:package:1"/>
<element name="C1" library="parts" package="0603" value="100n" x="35" y="25" package3d_urn="urn:adsk.eagle:package:2"/>
<element name="R1" library="parts" package="0603" value="1k" x="30" y="8" package3d_urn="urn:adsk.eagle:package:2"/>
<element name="J1" library="parts" package="PIN" value="PIN" x="5" y="5"/>
<element name="J2" library="parts" package="PAIR" value="PAIR" x="8" y="15"/>
<element name="J3" library="parts" package="PAIR" value="PAIR" x="8" y="25"/></elements>
<signals><signal name="VCC"><contactref element="U1" pad="1"/><contactref element="C1" pad="1"/></signal>
<signal name="GND"><contactref element="U1" pad="9"/><contactref element="C1" pad="2"/></signal>
<signal name="OUT"><contactref element="U1" pad="5"/><contactref element="R1" pad="1"/>
<wire x1="22" y1="14.6" x2="29.15" y2="14.6" width="0.25" layer="1"/>
<wire x1="29.15" y1="14.6" x2="29.15" y2="8" width="0.25" layer="1"/></signal>
<signal name="SIG"><contactref element="R1" pad="2"/><contactref element="J1" pad="1"/></signal>
<signal name="D_P"><contactref element="J2" pad="1"/><contactref element="J3" pad="1"/></signal>
<signal name="D_N"><contactref element="J2" pad="2"/><contactref element="J3" pad="2"/></signal></signals>
</board></drawing></eagle>)xml";
}

/// With all its nets routed.
inline std::string routed_board() {
  std::string board = design_board();
  const auto route = [&](const std::string& last_pad, const char* tracks) {
    // Goes from the given pad to the end of its signal and inserts the tracks there. The elements
    // section writes name= and not element=, so the first match is a contactref. If the pad isn't
    // found, both searches give npos and insert throws std::out_of_range.
    board.insert(board.find("</signal>", board.find(last_pad)), tracks);
  };
  // From pad 1 of U1 at (18, 15.4) up to y = 25, then across to pad 1 of C1 at 35 - 0.85 = 34.15.
  route(R"(element="C1" pad="1")", R"(<wire x1="18" y1="15.4" x2="18" y2="25" width="0.25" layer="1"/>
<wire x1="18" y1="25" x2="34.15" y2="25" width="0.25" layer="1"/>)");
  // Leaves the middle pad of U1 through the corner between pads 6 and 7. Straight to the right,
  // the track would pass between pads 5 and 6 with 0.075 on either side.
  route(R"(element="C1" pad="2")", R"(<wire x1="20" y1="15" x2="23" y2="18" width="0.25" layer="1"/>
<wire x1="23" y1="18" x2="35.85" y2="18" width="0.25" layer="1"/><wire x1="35.85" y1="18" x2="35.85" y2="25" width="0.25" layer="1"/>)");
  // Drops to y = 5 before it turns left, because at y = 8 it would run over pad 1 of R1, where OUT
  // ends.
  route(R"(element="J1" pad="1")", R"(<wire x1="30.85" y1="8" x2="30.85" y2="5" width="0.25" layer="1"/>
<wire x1="30.85" y1="5" x2="5" y2="5" width="0.25" layer="1"/>)");
  // The pair runs in parallel at x = 7.5 and 8.5, each track 10 long from J2 at y = 15 to J3 at y
  // = 25.
  route(R"(element="J3" pad="1")", R"(<wire x1="7.5" y1="15" x2="7.5" y2="25" width="0.25" layer="1"/>)");
  route(R"(element="J3" pad="2")", R"(<wire x1="8.5" y1="15" x2="8.5" y2="25" width="0.25" layer="1"/>)");
  return board;
}

// Wires meet pins by their coordinates: U1 at (20.32, 20.32) has VCC at -5.08, so that wire starts
// at (15.24, 20.32). Places are multiples of 2.54 mm, which is 0.1 inch, the declared grid. Parts
// and nets have the names of the board's elements and signals and must be changed together with
// them.
inline std::string design_schematic() {
  // C1 uses the deviceset R just as R1 does, so its name and value are what tell it apart. AMP
  // connects pads 1, 9 and 5; the other six pads of the QFN have no pin.
  return R"xml(<eagle version="9.6.2"><drawing><grid distance="0.1" unitdist="inch" unit="inch"/><layers/>
<schematic><libraries><library name="parts">)xml" +
         std::string(kDesignPackages) + R"xml(
<symbols><symbol name="TWO"><pin name="1" x="-5.08" y="0" direction="pas"/>
<pin name="2" x="5.08" y="0" direction="pas" rot="R180"/></symbol>
<symbol name="ONE"><pin name="1" x="-5.08" y="0" direction="pas"/></symbol>
<symbol name="AMP"><pin name="VCC" x="-5.08" y="0" direction="pwr"/>
<pin name="GND" x="5.08" y="0" direction="pwr" rot="R180"/>
<pin name="OUT" x="5.08" y="5.08" direction="out" rot="R180"/></symbol></symbols>
<devicesets><deviceset name="R" prefix="R"><gates><gate name="G$1" symbol="TWO" x="0" y="0"/></gates><devices>
<device name="" package="0603"><connects><connect gate="G$1" pin="1" pad="1"/><connect gate="G$1" pin="2" pad="2"/>
</connects>
<technologies><technology name=""/></technologies></device></devices></deviceset>
<deviceset name="PIN" prefix="J"><gates><gate name="G$1" symbol="ONE" x="0" y="0"/></gates><devices>
<device name="" package="PIN"><connects><connect gate="G$1" pin="1" pad="1"/></connects>
<technologies><technology name=""/></technologies></device></devices></deviceset>
<deviceset name="PAIR" prefix="J"><gates><gate name="G$1" symbol="TWO" x="0" y="0"/></gates><devices>
<device name="" package="PAIR"><connects><connect gate="G$1" pin="1" pad="1"/><connect gate="G$1" pin="2" pad="2"/></connects>
<technologies><technology name=""/></technologies></device></devices></deviceset>
<deviceset name="AMP" prefix="U"><gates><gate name="G$1" symbol="AMP" x="0" y="0"/></gates><devices>
<device name="" package="QFN"><connects><connect gate="G$1" pin="VCC" pad="1"/><connect gate="G$1" pin="GND" pad="9"/>
<connect gate="G$1" pin="OUT" pad="5"/></connects><technologies><technology name=""/></technologies></device>
</devices></deviceset>
</devicesets></library></libraries><attributes/><variantdefs/><classes>
<class number="0" name="default" width="0" drill="0"/></classes>
<parts><part name="U1" library="parts" deviceset="AMP" device=""/>
<part name="C1" library="parts" deviceset="R" device="" value="100n"/>
<part name="R1" library="parts" deviceset="R" device="" value="1k"/>
<part name="J1" library="parts" deviceset="PIN" device=""/>
<part name="J2" library="parts" deviceset="PAIR" device=""/><part name="J3" library="parts" deviceset="PAIR" device=""/></parts>
<sheets><sheet><plain/><instances><instance part="U1" gate="G$1" x="20.32" y="20.32"/>
<instance part="C1" gate="G$1" x="20.32" y="40.64"/>
<instance part="R1" gate="G$1" x="40.64" y="25.4"/><instance part="J1" gate="G$1" x="60.96" y="25.4"/>
<instance part="J2" gate="G$1" x="60.96" y="50.8"/><instance part="J3" gate="G$1" x="60.96" y="60.96"/></instances>
<busses/>
<nets><net name="VCC" class="0"><segment><pinref part="U1" gate="G$1" pin="VCC"/>
<pinref part="C1" gate="G$1" pin="1"/>
<wire x1="15.24" y1="20.32" x2="15.24" y2="40.64" width="0.1524" layer="91"/></segment></net>
<net name="GND" class="0"><segment><pinref part="U1" gate="G$1" pin="GND"/><pinref part="C1" gate="G$1" pin="2"/>
<wire x1="25.4" y1="20.32" x2="27.94" y2="20.32" width="0.1524" layer="91"/>
<wire x1="27.94" y1="20.32" x2="27.94" y2="40.64" width="0.1524" layer="91"/>
<wire x1="27.94" y1="40.64" x2="25.4" y2="40.64" width="0.1524" layer="91"/></segment></net>
<net name="OUT" class="0"><segment><pinref part="U1" gate="G$1" pin="OUT"/><pinref part="R1" gate="G$1" pin="1"/>
<wire x1="25.4" y1="25.4" x2="35.56" y2="25.4" width="0.1524" layer="91"/></segment></net>
<net name="SIG" class="0"><segment><pinref part="R1" gate="G$1" pin="2"/><pinref part="J1" gate="G$1" pin="1"/>
<wire x1="45.72" y1="25.4" x2="55.88" y2="25.4" width="0.1524" layer="91"/></segment></net>
<net name="D_P" class="0"><segment><pinref part="J2" gate="G$1" pin="1"/><pinref part="J3" gate="G$1" pin="1"/>
<wire x1="55.88" y1="50.8" x2="55.88" y2="60.96" width="0.1524" layer="91"/></segment></net>
<net name="D_N" class="0"><segment><pinref part="J2" gate="G$1" pin="2"/><pinref part="J3" gate="G$1" pin="2"/>
<wire x1="66.04" y1="50.8" x2="66.04" y2="60.96" width="0.1524" layer="91"/></segment></net></nets></sheet></sheets>
</schematic></drawing></eagle>)xml";
}

class OpenDesign : public testing::Test {
 protected:
  // The board comes last, so it is the current document when a test begins.
  OpenDesign() {
    open("amp.sch", design_schematic());
    open("amp.brd", design_board());
  }

  /// On the board that is open.
  Json run(std::string_view verb, std::string_view args = "{}") const { return run_with(*parse_json(args), verb); }
  Json run_with(Json args, std::string_view verb) const {
    // Replaces an expectDocument that the caller passed. The id is looked up on each call, since
    // open may have changed it.
    args.set("expectDocument", documents_.at("amp.brd"));
    return program.run(verb, args);
  }

  /// A handler's surroundings in which Fusion is too busy for one action of its modules.
  HandlerContext busy_on(const std::string& action) const {
    HandlerContext context = program.context();
    // The action is captured by value because the context outlives this call. The fixture is
    // captured by pointer, so the context mustn't outlive the test.
    context.send_addin_commands_with([this, action](std::string_view command, const Json& args) {
      const std::string& script = args["script"].as_text();
      // Searches after the last line that starts with "result = ", since the script text ahead of
      // it may contain the same name. Without such a line rfind gives npos, nothing matches and
      // the command goes through.
      const bool is_meant = script.find(action, script.rfind("\nresult = ")) != std::string::npos;
      // Other commands go through a new context; the one being set up here would call this
      // function again.
      return is_meant ? Json::object({{"success", false}, {"error", "busy"}}) : program.context().addin(command, args);
    });
    return context;
  }

  const Simulator fusion;
  const TemporaryProgram program{fusion};

  /// In place of the document that was opened from that file before.
  void open(const std::string& name, std::string_view text) const {
    // Null on the first opening of a name, so nothing is closed then.
    Json& document = documents_[name];
    // Closed without saving before the file is overwritten, so the old document can't end up in
    // the new text's place.
    if (document.is_text()) program.run("close_document", Json::object({{"name", document}, {"save", false}}));
    const std::string path = path_text(fusion.home() / name);
    EXPECT_EQ(write_file(path, text), "");
    fusion.control("open_document", Json::object({{"path", path}}));
    document = program.run("get_app_state")["data"]["documentId"];
  }

 private:
  // Mutable because open is const and still has to record the new id.
  mutable std::map<std::string, Json> documents_;  // by file: the documentId
};
