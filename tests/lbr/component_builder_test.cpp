/*
 * Exercises the creation and updating of components in a library tree, above all the choice of the
 * device that a request is meant for. Most tests build a small library from XML text, let
 * lbr_create_component change the tree in place, and read the result back as device XML or as a
 * flat list of attribute values. Tables of cases hold either that list or the text of the refusal
 * in one column, so each case starts from a fresh tree. Two smaller functions, lbr_naming and
 * lbr_device_for_package, are tested directly.
 */
#include "lbr/component_builder.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/parts.h"
#include "lbr/product.h"
#include "lbr/xml.h"
#include "tests/lbr/refusal.h"

using namespace lbr;

namespace {

// SOT-23 has a second pad for number 3, written 3@2, which gets the pin of pad 3 when a pinmap
// names only 3. HOLES has a hole and a pad without a name, and so counts as having no pads to
// join.
constexpr std::string_view kPackages =
    "<packages><package name='SOT-23'><smd name='1'/><smd name='2'/><pad name='3'/><smd name='3@2'/><hole/></package>"
    "<package name='HOLES'><hole/><smd/></package></packages>";

/// The first component has no footprint yet, the second has one.
constexpr std::string_view kComponents =
    "<devicesets>"
    "<deviceset name='NEW'><devices><device name='X' package=''><technologies><technology name=''>"
    "<attribute name='ZURN_PINMAP' value='10:G$1.10;2:G$1.2;junk;1:P.V.+' constant='no'/>"
    "</technology></technologies></device></devices></deviceset>"
    "<deviceset name='Q'><devices><device name='A' package='OLD'><connects><connect gate='G$1' pin='C' pad='3  3@2'/>"
    "<connect gate='G$1' pin='B' pad='1'/></connects></device></devices></deviceset>"
    "<deviceset name='BARE'/>"
    "</devicesets>";

// Packages come first, then the given components. An empty string leaves the library without any
// devicesets, which is a refusal of its own.
LbrElement library(std::string_view components = kComponents) {
  return lbr_parse(fill("<eagle><library>{}{}</library></eagle>", {kPackages, components}));
}

// The result points into root, so root must outlive it. The lookup is dereferenced at once, so the
// name must be in the library.
const LbrElement& component(const LbrElement& root, std::string_view name) {
  return *lbr_find_named(lbr_contents(lbr_library_elem(root), "devicesets"), "deviceset", name);
}

// Takes the tree by value, so the caller's tree stays as it was whatever the call does to this
// one.
std::string refused(LbrElement root, const LbrComponentRequest& request) {
  return refusal([&] { lbr_create_component(root, request); });
}

// Writes the devices one after another in their order in the tree, so a comparison also covers
// which device comes last and the order of attributes.
std::string devices(const LbrElement& root, std::string_view name) {
  std::string text;
  for (const LbrElement& device : lbr_contents(component(root, name), "devices")) lbr_write_element(device, text, true);
  return text;
}

TEST(lbr_create_component, GivesTheWaitingDeviceItsFootprint) {
  LbrElement root = library(
      "<devicesets><deviceset name='N'><devices><device name='X'><technologies><technology name=''>"
      "<attribute name='ZURN_PINMAP' value='3:G.C;2:G.B;1:G.A'/></technology></technologies></device>"
      "<device name='Y' package='P'><technologies><technology name='T'/></technologies></device></devices></deviceset>"
      "</devicesets>");
  // The request's fields are the component, its params, a comment, the footprint, a pinmap and the
  // device meant. Here only the footprint is given, in lower case: the result names N, the only
  // component, and spells the footprint as the library does.
  const Json made = lbr_create_component(root, {{}, {}, {}, "sot-23"});
  // The stored pinmap runs 3, 2, 1 but is reported by pad, with 3@2 added: it has no entry of its
  // own and takes G.C from pad 3.
  EXPECT_EQ(json_text(made), R"({"component":"N","paramsSet":0,"footprint":"SOT-23","joined":{"footprint":"SOT-23",)"
                             R"("pinmap":"1:G.A;2:G.B;3:G.C;3@2:G.C","as":"the pin numbers"}})");
  // X stood before Y and now comes last. Its connects go ahead of the technologies, and pads 3 and
  // 3@2 share one connect because they have the same pin.
  EXPECT_EQ(devices(root, "N"),
            R"(<device name="Y" package="P"><technologies><technology name="T" /></technologies></device>)"
            R"(<device name="X" package="SOT-23"><connects><connect gate="G" pin="A" pad="1" />)"
            R"(<connect gate="G" pin="B" pad="2" /><connect gate="G" pin="C" pad="3 3@2" /></connects>)"
            R"(<technologies><technology name=""><attribute name="ZURN_PINMAP" value="3:G.C;2:G.B;1:G.A" />)"
            R"(</technology></technologies></device>)");
}

// The params are JSON text: a quoted string stands for the text form, braces for the object form.
struct ParamsCase {
  const char* name;
  const char* params;
  const char* written;  // the technology's attributes
};

const ParamsCase kParamsCases[] = {
    {"text", R"("mpn = LM358DR ; Manufacturer=T=I;junk")", "MPN=LM358DR,MANUFACTURER=T=I"},
    {"object", R"({"qty": 5, "note": "x", "ok": true, "size": [1, 2.50]})", "QTY=5,NOTE=x,OK=true,SIZE=[1,2.5]"},
    {"neither", "[1]", ""},
    {"twice", R"("a=1;A=2")", "A=2"},
};

TEST(lbr_create_component, ReadsParamsAsTextOrObject) {
  for (const ParamsCase& c : kParamsCases) {
    SCOPED_TRACE(c.name);
    LbrElement root = library();
    lbr_create_component(root, {"Q", *parse_json(c.params), {}, {}});
    std::vector<std::string> written;
    // Q's device starts without attributes, so all that are found here come from the params.
    for (const LbrElement* attribute : lbr_find_all_deep(component(root, "Q"), "attribute"))
      written.push_back(lbr_attr_text(attribute->attributes, "name") + "=" +
                        lbr_attr_text(attribute->attributes, "value"));
    EXPECT_EQ(join(written, ","), c.written);
  }
}

/// "device=MPN" of all devices on SOT-23 and OLD.
std::string part_numbers(const LbrElement& root) {
  // Each attribute gives an entry, whatever its name, so a device with a VALUE and an MPN appears
  // twice, in the order of its attributes.
  std::vector<std::string> numbers;
  for (const LbrElement& device : lbr_contents(component(root, "Q"), "devices"))
    for (const LbrElement* attribute : lbr_find_all_deep(device, "attribute"))
      numbers.push_back(lbr_name(device) + "=" + lbr_attr_text(attribute->attributes, "value"));
  return join(numbers, " ");
}

// A footprint that no device has yet gets a new device, named by a dash and the footprint, and the
// params go to that one alone. If one device is on the footprint already, it gets them; if several
// are, the request must name one. Without a footprint, params go to all devices, except that an
// order number may only go to one, unless all have that number already.
TEST(lbr_create_component, GivesParamsToTheDeviceThatIsMeant) {
  // The devices below have no connects to take pins from, so a request for a new footprint brings
  // its pinmap along.
  const std::string pinmap = "3:G$1.C;1:G$1.B";
  const auto device = [](const char* name, const char* package) {
    return fill(
        "<device name='{}' package='{}'><technologies><technology name=''><attribute name='MPN' value='old'/>"
        "</technology></technologies></device>",
        {name, package});
  };
  // A is on OLD, B on SOT-23, and C joins B there, which is what makes SOT-23 ambiguous in the
  // sets of three.
  const std::string one = device("A", "OLD"), two = one + device("B", "SOT-23"), three = two + device("C", "SOT-23");
  // Puts VALUE ahead of each existing attribute, so a device's value is listed before its MPN.
  const auto valued = [](const std::string& devices, const char* value) {
    return replace_all(devices, "<attribute", fill("<attribute name='VALUE' value='{}'/><attribute", {value}));
  };
  // A new device also takes over the component's value if the others agree on one. From 10uF/25V
  // and 10uF it takes 10uF, the part both share; 3.3V and 5V have nothing in common, so it gets
  // none. With one value for each technology, each is copied to its own technology.
  const struct {
    const char* name;
    std::string devices;
    // A device's name can make a value ambiguous. VALUE=3.3V is refused for devices -1.8V and
    // -3.3, as it can't hold for both ratings. The 0.3 and 0.5 in AXIAL-0.3 and AXIAL-0.5 are not
    // taken as volts, so 5V goes to both, and so does 10uF on -6.3V and -25V, since it says
    // nothing about volts.
    LbrComponentRequest request;
    const char* numbers;  // or why it is refused
  } cases[] = {
      {"a new footprint", one, {"Q", "MPN=new", {}, "SOT-23", pinmap}, "A=old -SOT-23=new"},
      {"which has the component's value",
       valued(one, "10uF"),
       {"Q", "MPN=new", {}, "SOT-23", pinmap},
       "A=10uF A=old -SOT-23=10uF -SOT-23=new"},
      {"the one that says least",
       valued(one, "10uF/25V") + valued(one, "10uF"),
       {"Q", {}, {}, "SOT-23", pinmap},
       "A=10uF/25V A=old A=10uF A=old -SOT-23=10uF"},
      {"each rating's own",
       replace_all(valued(one, "5V"), "</technology>",
                   "</technology><technology name='12'><attribute name='VALUE' value='12V'/></technology>"),
       {"Q", {}, {}, "SOT-23", pinmap},
       "A=5V A=old A=12V -SOT-23=5V -SOT-23=12V"},
      {"none where they differ",
       valued(one, "3.3V") + valued(one, "5V"),
       {"Q", {}, {}, "SOT-23", pinmap},
       "A=3.3V A=old A=5V A=old"},
      {"the device without its dash", one + device("-S", "SOT-23"), {"Q", "MPN=new", {}, {}, {}, "s"}, "A=old -S=new"},
      {"volts in a device's name are a rating",
       device("-1.8V", "OLD") + device("-3.3", "OLD"),
       {"Q", "VALUE=3.3V", {}, {}},
       "'VALUE of Q' fits 2 devices."},
      {"but not lengths",
       device("AXIAL-0.3", "OLD") + device("AXIAL-0.5", "OLD"),
       {"Q", "VALUE=5V", {}, {}},
       "AXIAL-0.3=old AXIAL-0.3=5V AXIAL-0.5=old AXIAL-0.5=5V"},
      {"which another value leaves alone",
       device("-6.3V", "OLD") + device("-25V", "OLD"),
       {"Q", "VALUE=10uF", {}, {}},
       "-6.3V=old -6.3V=10uF -25V=old -25V=10uF"},
      {"so does one that says the same",
       device("-25V", "OLD") + device("-S", "OLD"),
       {"Q", "VALUE=10uF/25V", {}, {}},
       "-25V=old -25V=10uF/25V -S=old -S=10uF/25V"},
      {"one that is there", two, {"Q", "MPN=new", {}, "SOT-23"}, "A=old B=new"},
      {"several products on it", three, {"Q", "MPN=new", {}, "SOT-23"}, "'Q on SOT-23' fits 2 devices."},
      {"the one that is named", three, {"Q", "MPN=new", {}, "SOT-23", {}, "C"}, "A=old B=old C=new"},
      {"a name that none has",
       three,
       {"Q", "MPN=new", {}, "SOT-23", {}, "A"},
       "Q has no device 'A' on SOT-23 (QB, QC)"},
      {"no footprint: all", two, {"Q", "KIND=new", {}, {}}, "A=old A=new B=old B=new"},
      {"but an order number is for one", two, {"Q", "KIND=x;MPN=new", {}, {}}, "'MPN of Q' fits 2 devices."},
      {"unless all have it already", two, {"Q", "KIND=x;MPN=old", {}, {}}, "A=old A=x B=old B=x"},
      {"as it is here", one, {"Q", "MPN=new", {}, {}}, "A=new"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // The pinmap's pins G$1.B and G$1.C exist only through this gate and its symbol.
    LbrElement root = library(
        fill("<symbols><symbol name='T'><pin name='B'/><pin name='C'/></symbol></symbols><devicesets><deviceset "
             "name='Q'><gates><gate name='G$1' symbol='T'/></gates><devices>{}</devices></deviceset></devicesets>",
             {c.devices}));
    // An empty text means that the call went through; only then are the devices read.
    const std::string refused = refusal([&] { lbr_create_component(root, c.request); });
    EXPECT_EQ(refused.empty() ? part_numbers(root) : refused, c.numbers);
  }
}

// Where the footprint doesn't settle which device is meant, devices that have equal values count
// as one product and change together. Naming a device overrides this and changes it alone.
TEST(lbr_create_component, GivesAValueToAllThatHaveTheSame) {
  const auto device = [](const char* name, const char* value) {
    return fill(
        "<device name='{}' package='SOT-23'><technologies><technology name=''><attribute name='VALUE' value='{}'/>"
        "</technology></technologies></device>",
        {name, value});
  };
  // Every call parses its own library, so no expectation depends on an earlier one.
  const auto given = [&](const std::string& devices, std::optional<std::string> footprint,
                         std::optional<std::string> meant) {
    LbrElement root =
        library(fill("<devicesets><deviceset name='Q'><devices>{}</devices></deviceset></devicesets>", {devices}));
    const std::string refused = refusal([&] {
      lbr_create_component(root, {"Q", "VALUE=2V", {}, footprint, {}, meant});
    });
    return refused.empty() ? part_numbers(root) : refused;
  };
  // 100nF and 0.1uF are one value in two spellings, so VALUE=2V reaches both. 3.3V and 5V are two
  // products, and the same request is refused until it names one of them.
  const std::string same = device("A", "100nF") + device("B", "0.1uF"),
                    several = device("A", "3.3V") + device("B", "5V");
  EXPECT_EQ(given(same, {}, {}), "A=2V B=2V");
  EXPECT_EQ(given(same, "SOT-23", {}), "A=2V B=2V");
  EXPECT_EQ(given(same, "SOT-23", "B"), "A=100nF B=2V");
  EXPECT_EQ(given(several, {}, {}), "'VALUE of Q' fits 2 devices.");
  EXPECT_EQ(given(several, "SOT-23", "B"), "A=3.3V B=2V");
}

// An order number belongs to the value it was bought for. When a request changes the value without
// giving a new number, the old one is emptied and reported, but only on the devices that the
// request reaches.
TEST(lbr_create_component, KeepsWhatAnotherFootprintIsOrderedBy) {
  const auto device = [](const char* name, const char* footprint, const char* number) {
    return fill(
        "<device name='{}' package='{}'><technologies><technology name=''><attribute name='VALUE' value='10k'/>"
        "<attribute name='MPN' value='{}'/></technology></technologies></device>",
        {name, footprint, number});
  };
  const auto given = [&](const char* params, std::optional<std::string> footprint) {
    LbrElement root = library(fill("<devicesets><deviceset name='Q'><devices>{}{}</devices></deviceset></devicesets>",
                                   {device("A", "OLD", "a"), device("B", "SOT-23", "b")}));
    const Json made = lbr_create_component(root, {"Q", params, {}, footprint});
    // With nothing dropped the entry is missing, which prints as null.
    return part_numbers(root) + " " + json_text(made["numbersDropped"]);
  };
  // B goes from 10k to 22k, so its number b is emptied; the attribute itself stays, hence the bare
  // B= in the list. A is on the other footprint and keeps both value and number.
  EXPECT_EQ(given("VALUE=22k", "SOT-23"), R"(A=10k A=a B=22k B= {"MPN":"b"})");
  EXPECT_EQ(given("VALUE=22k;MPN=c", "SOT-23"), "A=10k A=a B=22k B=c null");
  // Without a footprint both devices change, and the report joins their old numbers under the one
  // name.
  EXPECT_EQ(given("VALUE=22k", {}), R"(A=22k A= B=22k B= {"MPN":"a, b"})");
  EXPECT_EQ(given("KIND=new", "SOT-23"), "A=10k A=a A=new B=10k B=b B=new null");
  EXPECT_EQ(given("MANUFACTURER=new", "SOT-23"), "A=10k A=a B=10k B=b B=new null");
  // A comment that reads as a value counts as one: 22k contradicts the 10k that B has, so B's
  // number goes although VALUE itself stays 10k. The comment in the next line says nothing about
  // the value and drops nothing.
  EXPECT_EQ(given("COMMENT=22k", "SOT-23"), R"(A=10k A=a B=10k B= B=22k {"MPN":"b"})");
  EXPECT_EQ(given("COMMENT=new", "SOT-23"), "A=10k A=a A=new B=10k B=b B=new null");
  EXPECT_EQ(given("MANUFACTURER=new", {}), "A=10k A=a A=new B=10k B=b B=new null");

  // Here no device has a VALUE, and B's MPN is there but empty. Giving B both must fill the empty
  // attribute instead of adding a second MPN, and must leave A without a value.
  LbrElement no_value =
      library(replace_all(fill("<devicesets><deviceset name='Q'><devices>{}{}</devices></deviceset></devicesets>",
                               {device("A", "OLD", "a"), device("B", "SOT-23", "")}),
                          "<attribute name='VALUE' value='10k'/>", ""));
  lbr_create_component(no_value, {"Q", "VALUE=22k;MPN=c", {}, "SOT-23"});
  EXPECT_EQ(part_numbers(no_value), "A=a B=c B=22k");
  lbr_create_component(no_value, {"Q", "MAKER=x", {}, {}});
  // B's number c is replaced by d in place and its maker becomes y, while A keeps the x from the
  // call without a footprint.
  lbr_create_component(no_value, {"Q", "MAKER=y;MPN=d", {}, "SOT-23"});
  EXPECT_EQ(part_numbers(no_value), "A=a A=x B=d B=22k B=y");
}

TEST(lbr_create_component, TakesABillColumnByColumn) {
  LbrElement root = library(
      "<devicesets><deviceset name='Q'><devices><device name='A' package='OLD'/><device name='B' package='SOT-23'/>"
      "</devices></deviceset></devicesets>");
  // What the first row gives, all have until they get their own.
  lbr_create_component(root, {"Q", "VALUE=10k;MAKER=x", {}, {}});
  // B has no order number yet, so its new value has nothing to drop. A keeps the 10k of the first
  // row, because from here on each request names B's footprint.
  lbr_create_component(root, {"Q", "VALUE=4k7", {}, "SOT-23"});
  lbr_create_component(root, {"Q", "MAKER=y", {}, "SOT-23"});
  lbr_create_component(root, {"Q", "MPN=b", {}, "SOT-23"});
  EXPECT_EQ(part_numbers(root), "A=10k A=x B=4k7 B=y B=b");
}

// The maker's number and the shop's number describe one product. If a request changes one of them,
// or the value, what it doesn't give anew is dropped. Repeating what is already there drops
// nothing.
TEST(lbr_create_component, DropsNumbersOfAnotherProduct) {
  // The device starts with 10k, the maker's number old and the shop's number C1. MPN=new therefore
  // drops C1, also when the library calls the maker's number PN, and then PN's old goes as well.
  // For values, 10 kΩ equals 10k and 10k SOT-23 only adds the device's own footprint, so both keep
  // the numbers. 4.7k differs, and so does 2.10K, although it ends in the same characters.
  const struct {
    const char* maker;  // how the library calls the maker's number
    const char* shop;
    const char* params;
    const char* dropped;
  } cases[] = {
      {"MPN", "LCSC", "MPN=new", R"({"LCSC":"C1"})"},
      {"MPN", "LCSC", "MPN=new;LCSC=C2", "null"},
      {"MPN", "LCSC", "MPN=old", "null"},
      {"MPN", "LCSC", "LCSC=C2", R"({"MPN":"old"})"},
      {"PN", "MOUSER_PART_NUMBER", "MPN=new", R"({"PN":"old","MOUSER_PART_NUMBER":"C1"})"},
      {"PN", "MOUSER_PART_NUMBER", "MPN=old", "null"},
      {"PN", "MOUSER_PART_NUMBER", "MOUSER_PN=C2", R"({"PN":"old","MOUSER_PART_NUMBER":"C1"})"},
      {"PN", "JLCPCB", "LCSC_PN=C2", R"({"PN":"old","JLCPCB":"C1"})"},
      {"MP", "LCSC", "MPN=new", "null"},  // no bill reads MP
      {"MPN", "LCSC", "VALUE=4.7k", R"({"MPN":"old","LCSC":"C1"})"},
      {"MPN", "LCSC", "VALUE=4.7k;MPN=new;LCSC=C2", "null"},
      {"MPN", "LCSC", "VALUE=10 kΩ", "null"},
      {"MPN", "LCSC", "VALUE=10k SOT-23", "null"},  // its own footprint
      {"MPN", "LCSC", "VALUE=2.10K", R"({"MPN":"old","LCSC":"C1"})"},
  };
  for (const auto& c : cases)
    for (const char* footprint : {"", "SOT-23"}) {
      SCOPED_TRACE(std::string(c.maker) + " " + c.params + " " + footprint);
      LbrElement root = library(
          fill("<devicesets><deviceset name='D'><devices><device name='' package='SOT-23'><technologies><technology "
               "name=''><attribute name='VALUE' value='10k'/><attribute name='{}' value='old'/><attribute name='{}' "
               "value='C1'/><attribute "
               "name='MANUFACTURER' value='ACME'/></technology></technologies></device></devices></deviceset>"
               "</devicesets>",
               {c.maker, c.shop}));
      // An empty text stands for no footprint at all. With a single device both ways must reach it
      // and drop the same numbers.
      const auto place = *footprint ? std::optional<std::string>(footprint) : std::nullopt;
      const Json made = lbr_create_component(root, {"D", c.params, {}, place});
      EXPECT_EQ(json_text(made["numbersDropped"]), c.dropped);
      // A dropped number has to be gone from the library too, not just listed in the report.
      if (contains(c.dropped, "C1")) EXPECT_FALSE(contains(devices(root, "D"), "C1"));
    }
}

// The name kind becomes KIND and then matches exactly, so the separate attribute Kind keeps its
// value. Technology A has its KIND changed in place with display="off" intact; B has none and gets
// a new one with constant="no".
TEST(lbr_create_component, SetsAttributesOnEveryTechnology) {
  LbrElement root = library(
      "<devicesets><deviceset name='D'><devices><device name='1' package='P'><technologies><technology name='A'>"
      "<attribute name='KIND' value='old' display='off'/><attribute name='Kind' value='kept'/></technology>"
      "<technology name='B'/></technologies></device></devices></deviceset></devicesets>");
  // An empty comment differs from no comment: it writes an empty COMMENT. The count of 2 is for
  // KIND and COMMENT, not for the four places they are written to.
  const Json made = lbr_create_component(root, {"D", *parse_json(R"({"kind": "new"})"), "", {}});
  EXPECT_EQ(json_text(made), R"({"component":"D","paramsSet":2,"footprint":null})");
  EXPECT_EQ(devices(root, "D"),
            R"(<device name="1" package="P"><technologies><technology name="A">)"
            R"(<attribute name="KIND" value="new" display="off" /><attribute name="Kind" value="kept" />)"
            R"(<attribute name="COMMENT" value="" constant="no" /></technology><technology name="B">)"
            R"(<attribute name="KIND" value="new" constant="no" /><attribute name="COMMENT" value="" constant="no" />)"
            R"(</technology></technologies></device>)");
}

// The space in 50 V doesn't keep it from matching the 50V in the device's name. 10W is only the
// tail of 1/10W there, a different power, so it must not match.
TEST(lbr_naming, GoesByVoltsButNotByWatts) {
  const LbrElement component = lbr_element_with_attrs("deviceset", {{"name", "1KOHM"}});
  const LbrElement device = lbr_element_with_attrs("device", {{"name", "-0603-1/10W-50V"}});
  EXPECT_EQ(lbr_naming("50 V", component, device, ""), LbrNaming::rating);
  EXPECT_EQ(lbr_naming("10W", component, device, ""), LbrNaming::none);
}

// Device T has the technologies 05 and 12, and the star in 78* stands for the technology, so this
// one device is two products, 7805T and 7812T. A number must reach just one of them, so a request
// that leaves the rating open is refused, even if it names T.
TEST(lbr_create_component, GivesANumberToOneRating) {
  const struct {
    const char* params;
    // The device may be given as the full product name in any letter case, as the name without the
    // device (7812), as the rating alone (12 V), or by a number that products have. SHARED is the
    // number of both, so KIND goes to both.
    std::optional<std::string> footprint, device;
    // On SOT-23, where nothing is yet, both ratings are created and neither takes over the number
    // shared, as it belongs to the TO220 parts.
    const char* numbers;  // of the products, or why it is refused
  } cases[] = {
      {"MPN=new", "TO220", {}, "'78* on TO220' fits 2 devices."},
      {"VALUE=12V", "TO220", {}, "'78* on TO220' fits 2 devices."},
      {"MPN=new", {}, "T", "'MPN of 78*' fits 2 devices."},
      {"MPN=new", "TO220", "7812T", "7805T=shared 7812T=new"},
      {"MPN=new", {}, "7812t", "7805T=shared 7812T=new"},
      {"MPN=new", {}, "78*T12", "7805T=shared 7812T=new"},     // as lists of a library have it
      {"MPN=new", "TO220", "7812", "7805T=shared 7812T=new"},  // without its device
      {"MPN=new", {}, "12 V", "7805T=shared 7812T=new"},
      {"KIND=new", {}, "SHARED", "7805T=shared,new 7812T=shared,new"},
      {"VALUE=12V", {}, "7812T", "7805T=shared 7812T=shared,12V"},
      {"KIND=new", {}, {}, "7805T=shared,new 7812T=shared,new"},
      {"MPN=new", {}, "7815T", "78* has no device '7815T' (7805T, 7812T)"},
      {"KIND=new", "SOT-23", {}, "7805T=shared,new 7812T=shared,new 7805-SOT-23=new 7812-SOT-23=new"},
      {"MPN=new", "SOT-23", "7812-SOT-23", "7805T=shared 7812T=shared 7812-SOT-23=new"},
      {"MPN=new", "SOT-23", {}, "'78* on SOT-23' fits 2 devices."},
  };
  // In EAGLE's form and in Fusion's, where a device can have one number for all its ratings.
  for (const char* attributes :
       {"<technologies><technology name='05'><attribute name='MPN' value='shared'/></technology><technology "
        "name='12'><attribute name='MPN' value='shared'/></technology></technologies>",
        "<att_values><att_value name='MPN' value='shared'/></att_values><att_sets><att_set name='05'/><att_set "
        "name='12'/></att_sets>"})
    for (const auto& c : cases) {
      SCOPED_TRACE(fill("{} {} {}", {c.params, c.footprint.value_or(""), c.device.value_or("")}));
      LbrElement root = library(fill(
          "<devicesets><deviceset name='78*'><devices><device name='T' package='TO220'><connects><connect gate='G' "
          "pin='1' pad='1'/></connects>{}</device></devices></deviceset></devicesets>",
          {attributes}));
      // The common packages have no TO220, and a request for a footprint that the library lacks is
      // refused.
      lbr_container_elem(lbr_library_elem(root), "packages")
          .children.push_back(lbr_element_with_attrs("package", {{"name", "TO220"}}));
      const std::string refused = refusal([&] {
        lbr_create_component(root, {"78*", c.params, {}, c.footprint, {}, c.device});
      });
      std::vector<std::string> numbers;
      // Reading through the library's parts gives one variant for each device and technology in
      // either form, so a single expected text serves both.
      const LbrLibraryParts parts = lbr_library_parts(root);
      for (const LbrVariant& variant : parts.devicesets.front().variants) {
        std::vector<std::string> values;
        // The MPN goes first, wherever the variant has it, to keep the listed order the same for
        // both forms.
        for (const auto& [name, value] : variant.attributes)
          values.insert(name == "MPN" ? values.begin() : values.end(), value);
        // Variants without attributes are left out of the list.
        if (!values.empty())
          numbers.push_back(lbr_product_name("78*", variant.device, variant.technology) + "=" + join(values, ","));
      }
      EXPECT_EQ(refused.empty() ? join(numbers, " ") : refused, c.numbers);
    }
}

struct RefusalCase {
  LbrComponentRequest request;
  const char* error;
};

// Each request fails for a different reason: SOT23 lacks the dash of SOT-23, R isn't a component,
// BARE has no device to take pins from, NEW's stored pinmap names a pad 10 that SOT-23 lacks, and
// HOLES has no named pad.
TEST(lbr_create_component, Refuses) {
  const RefusalCase cases[] = {
      {{"Q", {}, {}, "SOT23"}, "no footprint SOT23 in this library"},
      {{"R", {}, {}, "SOT-23"}, "no symbol R"},
      {{"BARE", {}, {}, "sot-23"}, "BARE has no pin numbers to join to SOT-23's pads"},
      {{"NEW", {}, {}, "SOT-23"}, "SOT-23 has no pad 10"},
      {{"BARE", {}, {}, "HOLES"}, "footprint HOLES has no pads to join BARE's pins to"},
  };
  for (const RefusalCase& c : cases) EXPECT_EQ(refused(library(), c.request), c.error);
  EXPECT_EQ(refused(library(""), {}), "the library has no symbols");
}

// A device waits for a footprint if it has no package. One called NO_FOOTPRINT is passed over, and
// a new device is made instead, named by a dash and the package.
TEST(lbr_device_for_package, TakesTheDeviceThatWaitsForIt) {
  const std::pair<const char*, const char*> cases[] = {
      {"<device name=''/>", ""},
      {"<device name='' package='P'/><device name='X'><attribute name='ZURN_PINMAP'/></device>", "X"},
      {"<device name='' package='P'/><device name='NO_FOOTPRINT'/>", "-F"},  // meant to have none
  };
  for (const auto& [devices, name] : cases) {
    // Not const, because the call may add a device to it.
    LbrElement all = lbr_parse(fill("<devices>{}</devices>", {devices}));
    EXPECT_EQ(lbr_name(lbr_device_for_package(all, "F")), name) << devices;
  }
}

}  // namespace
