/*
 * Reads XML texts into a tree and writes them back, or checks the sentence with which they are
 * refused. round_trip pairs lbr_parse with lbr_to_xml, and parse_problem returns the refusal,
 * which is empty for a text that parses. The tables hold texts that must survive and texts that
 * must fail; the tests after them cover where a fault is placed and the limits on nesting and
 * entity expansion.
 */
#include "lbr/xml.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "tests/lbr/refusal.h"

using namespace lbr;

namespace {

/// What comes after the declaration when `text` is read and written back.
std::string round_trip(std::string_view text) {
  const std::string written = lbr_to_xml(lbr_parse(text));
  // The declaration ends at the first line break. Without one, npos + 1 wraps to 0 and the whole
  // text is compared.
  return written.substr(written.find('\n') + 1);
}

std::string parse_problem(std::string_view text) {
  return refusal([&] { lbr_parse(text); });
}

std::string repeated(std::string_view piece, int count) {
  std::string text;
  for (int i = 0; i < count; ++i) text += piece;
  return text;
}

struct RoundTripCase {
  const char* name;
  const char* text;
  const char* written;
};

// Line breaks are normalised as XML asks: CR LF becomes LF, and a raw line break in an attribute
// becomes a blank. One given as a character reference is kept, so it has to be written as a
// reference again.
const RoundTripCase kRoundTripCases[] = {
    {"layout survives, what is outside the root doesn't",
     "\xEF\xBB\xBF<?xml version=\"1.0\"?>\n<!-- by hand -->\n<!DOCTYPE eagle SYSTEM \"eagle.dtd\">\n"
     "<eagle version=\"9.6.2\">\n  <drawing/>\r\n</eagle>\n",
     "<eagle version=\"9.6.2\">\n  <drawing />\n</eagle>"},
    {"attribute values", "<a x='&amp;&lt;&gt;&quot;&apos;&#10;&#9;&#233;' b='&#0013;\n'></a>",
     "<a x=\"&amp;&lt;&gt;&quot;'&#10;&#09;é\" b=\"&#13; \" />"},
    {"character data", "<a>\"\t&amp;&lt;<![CDATA[<b>&]]>></a>", "<a>\"\t&amp;&lt;&lt;b&gt;&amp;&gt;</a>"},
    {"text around comments joins", "<a>x<!-- c -->y<b/>z<?p i?><!-- c -->w</a>", "<a>xy<b />zw</a>"},
    {"no prefixes or namespaces", "<e:a xmlns:e='urn:x' xmlns='urn:y' e:k='1' n='2'><b xml:lang='en'/></e:a>",
     "<a k=\"1\" n=\"2\"><b lang=\"en\" /></a>"},
    {"entities of the internal subset", "<!DOCTYPE a PUBLIC 'p' \"s\" [<!ENTITY ohm 'Ω'>]><a v='&ohm;'>&ohm;</a>",
     "<a v=\"Ω\">Ω</a>"},
};

TEST(lbr_parse, ReadsWhatIsWrittenBack) {
  for (const RoundTripCase& c : kRoundTripCases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(round_trip(c.text), c.written);
    // The written form must be stable, or a library would change with each save.
    EXPECT_EQ(round_trip(c.written), c.written);
  }
}

TEST(lbr_to_xml, LeavesOutTheTailOfTheRoot) {
  LbrElement root = lbr_element_new("a");
  // A tail is the text after an element's end tag; for the root that is outside the document.
  root.tail = "\n";
  EXPECT_EQ(lbr_to_xml(root), "<?xml version='1.0' encoding='utf-8'?>\n<a />");
}

struct BadTextCase {
  const char* name;
  std::string text;
};

// An entity that isn't declared in the text itself is refused even where an external DTD might
// declare it. Passing over it would lose characters without notice.
const BadTextCase kBadTextCases[] = {
    {"empty", ""},
    {"not XML", "PK\x03\x04"},
    {"two roots", "<a/><a/>"},
    {"mismatched tags", "<a><b></a></b>"},
    {"attribute twice", "<a x='1' x='2'/>"},
    {"invalid UTF-8", "<a>\xFF</a>"},
    {"unknown entity", "<!DOCTYPE eagle SYSTEM \"eagle.dtd\"><eagle>&copy;</eagle>"},
    {"unknown entity in an attribute", "<!DOCTYPE eagle PUBLIC 'p' 'eagle.dtd'><eagle a='&copy;'/>"},
    {"unknown entity behind a parameter entity", "<!DOCTYPE a [%x;]><a b='&copy;'/>"},
    {"external entity", "<!DOCTYPE a [<!ENTITY x SYSTEM 'file:///etc/passwd'>]><a>&x;</a>"},
    {"external parameter entity", "<!DOCTYPE a [<!ENTITY % x SYSTEM 'file:///etc/passwd'> %x;]><a/>"},
    {"unclosed DOCTYPE", "<!DOCTYPE a SYSTEM \"x"},
};

TEST(lbr_parse, RefusesWhatIsNotWellFormed) {
  for (const BadTextCase& c : kBadTextCases)
    EXPECT_TRUE(parse_problem(c.text).starts_with("not an EAGLE library: ")) << c.name;
}

TEST(lbr_parse, SaysWhereTheFaultIs) {
  EXPECT_EQ(parse_problem("<!DOCTYPE eagle\nSYSTEM 'eagle.dtd'>\n<eagle>\n </x>"),
            "not an EAGLE library: mismatched tag (line 4, column 4)");
}

TEST(lbr_parse, RefusesEndlessNesting) {
  // None of the tags is closed, so the message shows that the depth stopped the parse before the
  // end of the text did.
  EXPECT_TRUE(contains(parse_problem(repeated("<a>", 400'000)), "nested more than 256 deep"));
}

TEST(lbr_parse, RefusesEndlessExpansion) {
  std::string text = "<!DOCTYPE a [<!ENTITY x0 'xxxxxxxxxx'>";
  // Every entity repeats the one before it ten times, so x9 would stand for ten billion characters
  // in a text of well under a thousand. The cast is needed because i - 1 is an int.
  for (char i = '1'; i <= '9'; ++i) {
    const std::string before = std::string("&x") + static_cast<char>(i - 1) + ";";
    text += std::string("<!ENTITY x") + i + " '" + repeated(before, 10) + "'>";
  }
  EXPECT_TRUE(parse_problem(text + "]><a>&x9;</a>").starts_with("not an EAGLE library: "));
}

}  // namespace
