// A library of two components, and STEP models for them, beside a simulated Fusion.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "bridge/views/part_in_3d.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "lbr/xml.h"
#include "tests/support/simulator.h"
#include "tests/support/temporary_program.h"

inline constexpr const char* kTwoParts = R"(<?xml version="1.0" encoding="utf-8"?>
<eagle version="9.6.2"><drawing><layers/><library>
<!-- drawn by hand -->
<packages>
<package name="SO8" urn="urn:adsk.eagle:footprint:1/1"><smd x="-2" y="2" name="1" dx="1" dy="1" layer="1"/></package>
<package name="R0603"><smd name="1" x="0.8" y="0" dx="1" dy="1" layer="1"/></package>
</packages>
<symbols><symbol name="S"><pin name="A" x="0" y="0"/></symbol></symbols>
<devicesets>
<deviceset name="LM358"><gates><gate name="G" symbol="S" x="0" y="0"/></gates><devices>
<device name="" package="SO8"><connects><connect gate="G" pin="A" pad="1"/></connects>
<technologies><technology name=""/></technologies></device></devices></deviceset>
<deviceset name="R/10K"><gates><gate name="G" symbol="S" x="0" y="0"/></gates><devices>
<device name="" package="R0603"><connects><connect gate="G" pin="A" pad="1"/></connects>
<technologies><technology name=""/></technologies></device></devices></deviceset>
</devicesets></library></drawing></eagle>
)";

/// The library's text with one more device of a component, ahead of its others.
inline std::string with_device(std::string text, std::string_view component, std::string_view device) {
  constexpr std::string_view kDevices = "<devices>";
  const std::size_t begin = text.find(fill(R"(<deviceset name="{}")", {component}));
  return text.insert(text.find(kDevices, begin) + kDevices.size(), device);
}

/// The 3D package of a component's first footprint in that file; empty without one.
inline std::string urn_in(const std::string& library, const std::string& component) {
  const lbr::LbrElement root = lbr::lbr_parse(read_file(library).text);
  const lbr::LbrElement* device = find_device_with_footprint(root, component);
  return linked_package3d_urn(root, component, lbr::lbr_attr_text(device->attributes, "package"));
}

class TwoParts : public testing::Test {
 protected:
  TwoParts() { EXPECT_EQ(write_file(library, kTwoParts), ""); }

  /// A chip of the simulator's `write_step`: {"size", "mark", "groups"}.
  std::string model(const std::string& name, const char* shape = "{}") const {
    const std::string path = path_text(fusion.home() / (name + ".step"));
    fusion.control("write_step", parse_json(shape)->merge(Json::object({{"path", path}})));
    return path;
  }

  /// With `more` as JSON text beside the arguments that hold paths.
  Json run(std::string_view verb, std::initializer_list<Json::Member> args, const char* more = "{}") const {
    return program.run(verb, Json::object(args).merge(*parse_json(more)));
  }

  const Simulator fusion{Simulator::Fusion::running, 40};
  const TemporaryProgram program{fusion};
  const std::string library = path_text(fusion.home() / "parts.lbr");
};
