/*
 * Checks the functions that tie 3D bodies to footprints and components by editing the XML text of
 * a library. Small libraries are put together from strings, and most results are compared whole,
 * so that any change to spacing or to a neighbouring element shows. A binding leaves its mark in
 * two places, which have to agree: a package3d element, and a link with the same urn in each
 * device that uses the footprint.
 */
#include "lbr/bind_package3d.h"

#include <gtest/gtest.h>

#include "core/base/text.h"

using namespace lbr;

namespace {

// The comparison is by exact text, so the order of the attributes matters here. The name serves as
// body name, description and footprint alike.
std::string new_package3d(std::string_view name, std::string_view urn) {
  return fill(
      R"(<package3d name="{}" urn="" wip_urn="{}" locally_modified="yes" type="model">)"
      R"(<description>{}</description><packageinstances><packageinstance name="{}"/></packageinstances></package3d>)",
      {name, urn, name, name});
}

std::string link(std::string_view urn) {
  return fill(R"(<package3dinstances><package3dinstance package3d_urn="{}"/></package3dinstances>)", {urn});
}

struct BindCase {
  const char* name;
  std::string before;
  std::vector<Package3dBinding> bindings;
  std::string after;
};

// Has its urn in `urn` where the bound bodies have theirs in `wip_urn`, and has to survive the
// binding of another footprint.
const std::string kOfTheMaker =
    R"(<package3d urn="urn:1" name="QFN" type="model"><packageinstances><packageinstance name="QFN"/></packageinstances></package3d>)";
// One body for two footprints: binding A must not replace it, or B would lose its body. The new
// one therefore gets the free name A_2.
const std::string kShared =
    R"(<package3d name="A" wip_urn="urn:1"><packageinstance name="A"/><packageinstance name="B"/></package3d>)";

// Named A but made for footprint P, so a footprint called A has no claim to it.
const std::string kOfComponentA =
    R"(<package3d name="A" wip_urn="urn:1"><packageinstances><packageinstance name="P"/></packageinstances></package3d>)";

// A new body replaces the older one of its footprint in place, while one without a predecessor
// goes to the end: C is bound first and still comes after B. Every device with that footprint gets
// the link, behind its connects, and one that closes itself is opened to hold it. Without a real
// packages section to follow, nothing changes, even with a binding. Quotes are escaped in
// attributes but stay plain in the description's text.
const BindCase kBindCases[] = {
    {"first 3D package",
     "<packages>\n</packages>\n<symbols/><device package=\"SOIC8\">\n<connects>\n</connects>\n</device>"
     "<device package=\"SOIC8\"><connects/></device><device package=\"DIP8\"><connects>\n</connects></device>",
     {{"SOIC8", "U"}},
     "<packages>\n</packages>\n<packages3d>\n" + new_package3d("SOIC8", "U") +
         "\n</packages3d>\n\n<symbols/><device package=\"SOIC8\">\n<connects>\n</connects>\n" + link("U") +
         "\n</device><device package=\"SOIC8\"><connects/>\n" + link("U") +
         "</device><device package=\"DIP8\"><connects>\n</connects></device>"},
    {"a new body takes the older one's place",
     "<packages></packages>\n<packages3d>\n" + new_package3d("A", "1") + "\n" + new_package3d("B", "2") +
         "\n</packages3d>\n<device package=\"A\"><connects></connects>\n" + link("1") + "</device>",
     {{"C", "3"}, {"A", "4"}},
     "<packages></packages>\n<packages3d>\n" + new_package3d("A", "4") + "\n" + new_package3d("B", "2") + "\n" +
         new_package3d("C", "3") + "\n</packages3d>\n<device package=\"A\"><connects></connects>\n" + link("4") +
         "</device>"},
    {"others keep their 3D packages and links",
     "<packages></packages><packages3d>" + kOfTheMaker + kShared +
         "</packages3d><device package='QFN'><connects></connects>" + link("urn:1") + "</device>",
     {{"A", "2"}},
     "<packages></packages>\n<packages3d>\n" + kOfTheMaker + "\n" + kShared + "\n" +
         replace_all(new_package3d("A", "2"), R"(package3d name="A")", R"(package3d name="A_2")") +
         "\n</packages3d>\n<device package='QFN'><connects></connects>" + link("urn:1") + "</device>"},
    {"a component's body is none of the footprint that has its name",
     "<packages></packages>\n<packages3d>\n" + kOfComponentA + "\n</packages3d>\n<device package='A'></device>",
     {},
     "<packages></packages>\n<packages3d>\n" + kOfComponentA + "\n</packages3d>\n<device package='A'></device>"},
    {"a device without connects, which closes itself",
     "<packages></packages><device name='' package='A'/><device package='B'><connects></connects></device>",
     {{"A", "1"}},
     "<packages></packages>\n<packages3d>\n" + new_package3d("A", "1") +
         "\n</packages3d>\n<device name='' package='A'>" + link("1") +
         "</device><device package='B'><connects></connects></device>"},
    {"names are escaped",
     "<packages></packages><device package='R&amp;D&quot;&lt;'><connects></connects></device>",
     {{"R&D\"<", "1"}},
     "<packages></packages>\n<packages3d>\n" +
         replace_all(new_package3d("R&amp;D&quot;&lt;", "1"), "D&quot;&lt;</description>", "D\"&lt;</description>") +
         "\n</packages3d>\n<device package='R&amp;D&quot;&lt;'><connects></connects>\n" + link("1") + "</device>"},
    {"comments hold no elements",
     "<!-- </packages> <packages></packages> --><packages></packages>",
     {},
     "<!-- </packages> <packages></packages> --><packages></packages>\n<packages3d>\n\n</packages3d>\n"},
    {"no footprints", "<packages/><packages3d>", {{"A", "1"}}, "<packages/><packages3d>"},
};

TEST(lbr_bind_package3d_text, ChangesOnlyWhatItBinds) {
  for (const BindCase& c : kBindCases) {
    SCOPED_TRACE(c.name);
    const std::string bound = lbr_bind_package3d_text(c.before, c.bindings);
    EXPECT_EQ(bound, c.after);
    // Binding nothing to a finished text has to return it as it is, so repeated runs don't add
    // blank lines or sections.
    EXPECT_EQ(lbr_bind_package3d_text(bound, {}), bound);
  }
}

TEST(lbr_bind_component_text, LeavesOtherComponentsWhatTheyHave) {
  const auto body = [](std::string_view name, std::string_view urn) {
    return fill(R"(<package3d name="{}" urn="" wip_urn="{}" locally_modified="yes" type="model">)"
                R"(<packageinstances><packageinstance name="P"/></packageinstances></package3d>)",
                {name, urn});
  };
  // The byte B5 is not valid UTF-8 by itself and has to come through unchanged. With no link for
  // the second component, its device closes itself.
  const auto library = [](const std::string& bodies, const std::string& of_a, const std::string& of_b) {
    return fill(
        "<packages>\xB5</packages>{}<deviceset name='A'><device package='P'>{}<technologies/></device></deviceset>"
        "<deviceset name='B&amp;'><device package='P'{}<device package='Q'/></deviceset>",
        {bodies.empty() ? "" : "\n<packages3d>\n" + bodies + "\n</packages3d>\n", of_a,
         of_b.empty() ? "/>" : ">" + of_b + "</device>"});
  };
  // The component is given as plain text, B&, and has to be found under its escaped name. A's
  // older body is removed when no one else links to it; in the last case B still uses urn 1, so
  // that body stays and the new one becomes A_2.
  const struct {
    const char *name, *component;
    std::string before, after;
  } kCases[] = {
      {"the second component", "B&", library("", "", ""), library(body("B&amp;", "new"), "", link("new"))},
      {"its older body goes", "A", library(body("P", "1"), link("1"), ""), library(body("A", "new"), link("new"), "")},
      {"one that another uses stays", "A", library(body("A", "1"), link("1"), link("1")),
       library(body("A", "1") + "\n" + body("A_2", "new"), link("new"), link("1"))},
  };
  for (const auto& c : kCases)
    EXPECT_EQ(lbr_bind_component_text(c.before, c.component, {"P", "new"}), c.after) << c.name;
  // Q is a device of the other component, so there is nothing to bind in A, and the answer is
  // nullopt, not an unchanged text.
  EXPECT_EQ(lbr_bind_component_text(library("", "", ""), "A", {"Q", "new"}), std::nullopt);
}

TEST(lbr_rebind_footprints_text, KeepsOnlyBodiesThatComponentsWereGivenByThemselves) {
  const auto component = [](std::string_view name, std::string_view footprint, std::string_view urn) {
    return fill("<deviceset name='{}'><device package='{}'><connects/>\n{}</device></deviceset>",
                {name, footprint, link(urn)});
  };
  const auto of_fusion = [](std::string_view name, std::string_view footprint, std::string_view urn) {
    return fill(
        R"(<package3d name="{}" wip_urn="{}"><description>x</description><packageinstance name="{}"/></package3d>)",
        {name, urn, footprint});
  };
  // A and B both use footprint P. A is first given body 1 by itself, and P is then bound anew: B
  // has to follow from 2 to the new body, while A keeps 1. C uses Q and stays as it is.
  const std::string library = "<packages><package name='P'/><package name='Q'/></packages><packages3d>" +
                              of_fusion("CHIP", "P", "2") + of_fusion("BOX", "Q", "3") + "</packages3d>" +
                              component("A", "P", "") + component("B", "P", "2") + component("C", "Q", "3");
  const std::string own = lbr_bind_component_text(library, "A", {"P", "1"}).value();
  const std::string bound = lbr_rebind_footprints_text(own, {{"P", "new"}});
  EXPECT_TRUE(bound.ends_with(component("B", "P", "new") + component("C", "Q", "3"))) << bound;
  EXPECT_TRUE(contains(bound, link("1"))) << bound;
  EXPECT_TRUE(contains(bound, of_fusion("BOX", "Q", "3"))) << bound;
}

TEST(lbr_carry_bindings_text, LeavesWhatTheNewVersionHas) {
  // The description is made to differ from what a binding would write, so replacing the body with
  // an equal binding would show in the text. Both arguments are the same library, which leaves
  // nothing to carry over.
  const std::string library =
      "<packages><package name='A'/></packages><packages3d>" +
      replace_all(new_package3d("A", "1"), ">A</description>", ">from the maker</description>") +
      "</packages3d><device package='A'><connects/>\n" + link("1") + "</device>";
  const CarriedBindings carried = lbr_carry_bindings_text(library, library);
  EXPECT_EQ(carried.text, library);
  EXPECT_EQ(carried.count, 0u);
}

}  // namespace
