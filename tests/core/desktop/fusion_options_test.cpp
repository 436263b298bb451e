/*
 * Checks what is read from Fusion's option files: a warning about an indirect display adapter and
 * the modeling orientation. Fusion stays closed, since the tests write the files into the host's
 * roaming folder themselves and then call the readers.
 */
#include "core/desktop/fusion_options.h"

#include <gtest/gtest.h>

#include "core/system/files.h"
#include "os-win/os_host.h"
#include "tests/support/simulator.h"

namespace {

constexpr const char* kDetected =
    "<OptionGroups>\n<driverOptionId ToolTip=\"\" Value=\"Dx12\"/>\n"
    "<IndirectDisplayAdapterDetected ToolTip=\"\"\n Value=\"1\"/></OptionGroups>";

// Puts the little-endian byte order mark first and a zero byte after every character, which is
// right for ASCII text alone.
std::string utf16(std::string_view ascii) {
  std::string bytes = "\xFF\xFE";
  for (const char c : ascii) bytes += {c, '\0'};
  return bytes + "\n";  // half a unit
}

}  // namespace

TEST(display_adapter_warning, ReadsWhatFusionNoted) {
  const Simulator desktop(Simulator::Fusion::closed);
  const auto host = os_host_new();
  const auto options = host->roaming_dir() / "Autodesk/Neutron Platform/Options/NMachineSpecificOptions.xml";
  // Without the file there is no warning, and the hint comes back unchanged.
  EXPECT_FALSE(display_adapter_warning(*host));
  EXPECT_EQ(add_display_warning(*host, Json::object({{"_hint", "Go."}})), Json::object({{"_hint", "Go."}}));
  // The same text has to be understood as plain bytes and as UTF-16 with an odd byte at its end.
  for (const std::string& text : {std::string(kDetected), utf16(kDetected)}) {
    ASSERT_EQ(write_file(options, text), "");
    EXPECT_EQ(display_adapter_warning(*host).value()["graphicsDriver"], Json("Dx12"));
  }
  const std::string hint = add_display_warning(*host, Json::object({{"_hint", "Go."}}))["_hint"].as_text();
  // The warning goes in front of the hint that was there, so "Go." stays last.
  EXPECT_TRUE(hint.starts_with("DisplayLink detected") && hint.ends_with("import. Go.")) << hint;
}

TEST(modeling_orientation, LeavesOtherFoldersAlone) {
  const Simulator desktop(Simulator::Fusion::closed);
  const auto host = os_host_new();
  const auto folder = host->roaming_dir() / "Autodesk/Neutron Platform/Options";
  ASSERT_EQ(write_file(folder / "U1/NGlobalOptions.xml", R"(<sceneUpOptionId Value="0"/>)"), "");
  EXPECT_EQ(modeling_orientation(*host, "U1"), "yup");
  // This path leads to the very file written above, so the empty answer shows that an id with path
  // parts is refused rather than followed.
  EXPECT_EQ(modeling_orientation(*host, "../Options/U1"), std::nullopt);
}
