/*
 * Builds the text of an empty library from fixed pieces. The first piece runs from the XML
 * declaration into the layer table, the symbol layers complete that table, and the last piece
 * closes what is still open behind the description. The pieces are no XML on their own: each
 * relies on its neighbours and on the few tags that the function puts between them.
 */
#include "lbr/new_library.h"

#include "core/base/text.h"

namespace lbr {

namespace {

// Ends within <layers>, with a line break behind the last layer, and leaves <drawing> and <eagle>
// open too. A layer added here must not be one of the symbol layers as well, or the new file would
// have it twice.
constexpr std::string_view kLbrHeaderTemplate = R"(<?xml version="1.0" encoding="utf-8"?>
<!DOCTYPE eagle SYSTEM "eagle.dtd">
<eagle version="9.6.2">
<drawing>
<settings><setting alwaysvectorfont="no"/></settings>
<grid distance="0.1" unitdist="inch" unit="inch" style="lines" multiple="1" display="no" altdistance="0.01" altunitdist="inch" altunit="inch"/>
<layers>
<layer number="1" name="Top" color="4" fill="1" visible="yes" active="yes"/>
<layer number="16" name="Bottom" color="1" fill="1" visible="yes" active="yes"/>
<layer number="17" name="Pads" color="2" fill="1" visible="yes" active="yes"/>
<layer number="18" name="Vias" color="2" fill="1" visible="yes" active="yes"/>
<layer number="19" name="Unrouted" color="6" fill="1" visible="yes" active="yes"/>
<layer number="20" name="Dimension" color="15" fill="1" visible="yes" active="yes"/>
<layer number="21" name="tPlace" color="7" fill="1" visible="yes" active="yes"/>
<layer number="22" name="bPlace" color="7" fill="1" visible="yes" active="yes"/>
<layer number="23" name="tOrigins" color="15" fill="1" visible="yes" active="yes"/>
<layer number="24" name="bOrigins" color="15" fill="1" visible="yes" active="yes"/>
<layer number="25" name="tNames" color="7" fill="1" visible="yes" active="yes"/>
<layer number="26" name="bNames" color="7" fill="1" visible="yes" active="yes"/>
<layer number="27" name="tValues" color="7" fill="1" visible="yes" active="yes"/>
<layer number="28" name="bValues" color="7" fill="1" visible="yes" active="yes"/>
<layer number="29" name="tStop" color="7" fill="3" visible="no" active="yes"/>
<layer number="30" name="bStop" color="7" fill="6" visible="no" active="yes"/>
<layer number="31" name="tCream" color="7" fill="4" visible="no" active="yes"/>
<layer number="32" name="bCream" color="7" fill="5" visible="no" active="yes"/>
<layer number="33" name="tFinish" color="6" fill="3" visible="no" active="yes"/>
<layer number="34" name="bFinish" color="6" fill="6" visible="no" active="yes"/>
<layer number="35" name="tGlue" color="7" fill="4" visible="no" active="yes"/>
<layer number="36" name="bGlue" color="7" fill="5" visible="no" active="yes"/>
<layer number="37" name="tTest" color="7" fill="1" visible="no" active="yes"/>
<layer number="38" name="bTest" color="7" fill="1" visible="no" active="yes"/>
<layer number="39" name="tKeepout" color="4" fill="11" visible="no" active="yes"/>
<layer number="40" name="bKeepout" color="1" fill="11" visible="no" active="yes"/>
<layer number="41" name="tRestrict" color="4" fill="10" visible="no" active="yes"/>
<layer number="42" name="bRestrict" color="1" fill="10" visible="no" active="yes"/>
<layer number="43" name="vRestrict" color="2" fill="10" visible="no" active="yes"/>
<layer number="44" name="Drills" color="7" fill="1" visible="no" active="yes"/>
<layer number="45" name="Holes" color="7" fill="1" visible="no" active="yes"/>
<layer number="46" name="Milling" color="3" fill="1" visible="no" active="yes"/>
<layer number="47" name="Measures" color="7" fill="1" visible="no" active="yes"/>
<layer number="48" name="Document" color="7" fill="1" visible="yes" active="yes"/>
<layer number="49" name="Reference" color="7" fill="1" visible="yes" active="yes"/>
<layer number="51" name="tDocu" color="7" fill="1" visible="yes" active="yes"/>
<layer number="52" name="bDocu" color="7" fill="1" visible="yes" active="yes"/>
)";

// Begins with the end tag of the description, directly, so that no white space gets into the text.
// The sections are empty but present, in the order in which EAGLE's DTD wants them, and the end
// tags match what the first piece and the function have opened.
constexpr std::string_view kLbrTailTemplate = R"(</description>
<packages>
</packages>
<symbols>
</symbols>
<devicesets>
</devicesets>
</library>
</drawing>
</eagle>
)";

}  // namespace

// Stands outside the unnamed namespace because the header offers it to other files. The `extern`
// declaration there gives it external linkage, which a constant wouldn't have by itself. The
// literals join into one string without white space between the elements.
constexpr std::string_view kSymbolLayers =
    R"(<layer number="91" name="Nets" color="2" fill="1" visible="yes" active="yes"/>)"
    R"(<layer number="92" name="Busses" color="1" fill="1" visible="yes" active="yes"/>)"
    R"(<layer number="93" name="Pins" color="2" fill="1" visible="no" active="yes"/>)"
    R"(<layer number="94" name="Symbols" color="4" fill="1" visible="yes" active="yes"/>)"
    R"(<layer number="95" name="Names" color="7" fill="1" visible="yes" active="yes"/>)"
    R"(<layer number="96" name="Values" color="7" fill="1" visible="yes" active="yes"/>)"
    R"(<layer number="97" name="Info" color="7" fill="1" visible="yes" active="yes"/>)"
    R"(<layer number="98" name="Guide" color="6" fill="1" visible="yes" active="yes"/>)";

std::string lbr_new_library_xml(std::string_view description) {
  // The ampersand goes first, otherwise that of a new "&lt;" would be escaped again. "R&D <5"
  // becomes "R&amp;D &lt;5". Quotes can stay, since this is the text of an element and not an
  // attribute.
  const std::string escaped = replace_all(replace_all(description, "&", "&amp;"), "<", "&lt;");
  // Each "><" between two symbol layers becomes a line break, which puts them on lines of their
  // own like the layers before them. No break follows the last one, so the pattern brings its own
  // before </layers>.
  return fill("{}{}\n</layers>\n<library>\n<description>{}{}",
              {kLbrHeaderTemplate, replace_all(kSymbolLayers, "><", ">\n<"), escaped, kLbrTailTemplate});
}

}  // namespace lbr
