/*
 * Splits small libraries into part files and checks their text, names and listed contents. The
 * extract helper passes a write callback that keeps each text in a map instead of on disk, and
 * returns those texts together with the result of lbr_extract_part. That result is keyed by
 * component, or by component::footprint for a file with a single footprint. The callback reports a
 * failure by returning its reason, and an empty string means success. The last test uses this to
 * provoke a write error.
 */
#include "lbr/extract_part.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "core/base/text.h"
#include "core/system/files.h"
#include "lbr/error.h"
#include "tests/support/temporary_folder.h"

using namespace lbr;

namespace {

using Texts = std::map<std::string, std::string>;

struct Extracted {
  std::filesystem::path folder;  // gone by now
  std::map<std::string, LbrPartFile> files;
  Texts texts;  // by file name
};

Extracted extract(std::string_view text) {
  // The folder is deleted when this function returns, so tests may compare its path but can't open
  // anything in it.
  const TemporaryFolder temporary;
  Extracted extracted;
  extracted.folder = temporary.path() / "parts";
  const auto write = [&](const std::string& path, std::string_view part) {
    // Texts are keyed by bare file name, so two parts written to one file would leave a single
    // entry. The size check in GivesEachPartAFileOfItsOwn relies on that.
    extracted.texts[std::filesystem::path(path).filename().string()] = part;
    return "";
  };
  extracted.files = lbr_extract_part(text, extracted.folder.string(), write);
  return extracted;
}

/// A library of components, each with one device on each of its footprints.
std::string library_of(std::initializer_list<std::pair<std::string_view, std::vector<std::string_view>>> components) {
  std::string devicesets;
  for (const auto& [name, footprints] : components) {
    std::string devices;
    for (const std::string_view footprint : footprints) devices += fill("<device package='{}'/>", {footprint});
    devicesets += fill("<deviceset name='{}'><devices>{}</devices></deviceset>", {name, devices});
  }
  return fill("<library><devicesets>{}</devicesets></library>", {devicesets});
}

TEST(lbr_extract_part, KeepsWhatThePartNeeds) {
  // The library holds more than LM358 needs: an unused package and symbol, 3D data, a device
  // without a package and a gate whose symbol doesn't exist. The packages stand in another order
  // than the devices that use them.
  const Extracted extracted = extract(
      R"(<eagle><layers/><library><description>d</description><packages><package name="DIP8"/><package name="SOIC8"/>
      <package name="other"/></packages><packages3d/><symbols><symbol name="other"/><symbol name="OPAMP"/></symbols>
      <devicesets><deviceset name="LM358"><gates><gate symbol="OPAMP"/><gate symbol="OPAMP"/><gate symbol="gone"/></gates>
      <devices><device name="D" package="SOIC8"><package3dinstances/><connects/></device><device name="N" package="DIP8"/>
      <device name="X"/></devices></deviceset></devicesets><note/></library></eagle>)");

  // The note, which came last in the source, now stands before the packages, while the packages3d
  // container is gone.
  const std::string head =
      "<?xml version='1.0' encoding='utf-8'?>\n<eagle><layers /><library><description>d</description>"
      "<note /><packages>";
  const std::string gates =
      "<symbols><symbol name=\"OPAMP\" /></symbols><devicesets><deviceset name=\"LM358\"><gates><gate "
      "symbol=\"OPAMP\" /><gate symbol=\"OPAMP\" /><gate symbol=\"gone\" /></gates>\n      <devices>";
  const std::string end = "</devices></deviceset></devicesets></library></eagle>";
  const std::string soic = "<device name=\"D\" package=\"SOIC8\"><connects /></device>";
  const std::string dip = "<device name=\"N\" package=\"DIP8\" />";
  // One file holds the whole component, and one more is written per footprint with just the
  // devices on it. Packages follow the order of the devices, so SOIC8 comes before DIP8. The line
  // break after an element travels with it, which explains the odd white space here.
  EXPECT_EQ(
      extracted.texts,
      (Texts{{"LM358.lbr", head + "<package name=\"SOIC8\" />\n      <package name=\"DIP8\" /></packages>" + gates +
                               soic + dip + "\n      <device name=\"X\" />" + end},
             {"LM358__SOIC8.lbr", head + "<package name=\"SOIC8\" />\n      </packages>" + gates + soic + end},
             {"LM358__DIP8.lbr", head + "<package name=\"DIP8\" /></packages>" + gates + dip + "\n      " + end}}));

  const LbrPartFile& whole = extracted.files.at("LM358");
  EXPECT_EQ(whole.path, path_text(extracted.folder / "LM358.lbr"));
  // The component's own file names the footprint of its first device.
  EXPECT_EQ(whole.footprint, "SOIC8");
  EXPECT_EQ(whole.packages, (std::vector<std::string>{"SOIC8", "DIP8"}));
  // OPAMP is used by two gates but listed once. The missing symbol is listed too, although the
  // file has no element for it.
  EXPECT_EQ(whole.symbols, (std::vector<std::string>{"OPAMP", "gone"}));
  EXPECT_EQ(extracted.files.at("LM358::DIP8").packages, std::vector<std::string>{"DIP8"});
}

TEST(lbr_extract_part, KeepsTheOrderOfFusionsSections) {
  const Extracted extracted = extract(
      "<library><packages/><symbols/><atts><att name='MPN'/></atts><devicesets><deviceset name='A'/>"
      "<deviceset name='B'/></devicesets></library>");
  for (const auto& [name, text] : extracted.texts)
    EXPECT_TRUE(contains(text, "<library><packages /><symbols /><atts><att name=\"MPN\" /></atts><devicesets>"))
        << text;
}

TEST(lbr_extract_part, GivesEachPartAFileOfItsOwn) {
  const Extracted extracted =
      extract(library_of({{"A/B", {"S/1", "S_1"}}, {"A_B", {}}, {"a_b", {}}, {"A_B__S_1", {}}, {"", {}}}));
  Texts names;  // by key
  for (const auto& [key, file] : extracted.files) names[key] = file.path.substr(file.path.rfind('/') + 1);
  // File names must differ even when case is ignored. A_B finds A_B.lbr taken and becomes A_B-2.
  // Then a_b collides with both and becomes a_b-3. An empty name falls back to part.
  EXPECT_EQ(names, (Texts{{"", "part.lbr"},
                          {"A/B", "A_B.lbr"},
                          {"A/B::S/1", "A_B__S_1.lbr"},
                          {"A/B::S_1", "A_B__S_1-2.lbr"},
                          {"A_B", "A_B-2.lbr"},
                          {"A_B__S_1", "A_B__S_1-3.lbr"},
                          {"a_b", "a_b-3.lbr"}}));
  EXPECT_EQ(extracted.texts.size(), names.size());
}

TEST(lbr_extract_part, NamesNoFileAfterADevice) {
  // Windows reserves AUX as a device name even with an extension, so the file gets a leading
  // underscore.
  EXPECT_TRUE(extract(library_of({{"AUX", {}}})).texts.contains("_AUX.lbr"));
}

TEST(lbr_safe_name, KeepsWhatEveryFileSystemTakes) {
  // A run of unsuitable characters becomes one underscore, and so does µ, which takes two bytes in
  // UTF-8. An empty name stays empty here.
  const std::pair<const char*, const char*> cases[] = {{"LM358/N", "LM358_N"},   {"A  B", "A_B"}, {"+5V", "_5V"},
                                                       {"1.8V-REG", "1.8V-REG"}, {"µ", "_"},      {"", ""}};
  for (const auto& [name, safe] : cases) EXPECT_EQ(lbr_safe_name(name), safe);
}

struct FailureCase {
  const char* name;
  std::string text, folder, problem;
};

TEST(lbr_extract_part, SaysWhatFailed) {
  const TemporaryFolder temporary;
  const std::string folder = path_text(temporary.path());
  // A plain file stands where the folder should be, so creating the folder fails. The library of
  // that case has no components, which shows that the folder is made before any part is written.
  const std::string file = path_text(temporary.write("file", ""));
  const FailureCase cases[] = {
      {"no XML", "<a>", folder, "no element"},
      {"no library", "<eagle/>", folder, "not an EAGLE library: no <library>"},
      {"no folder", "<library/>", file, "not an EAGLE library: cannot create " + file + ": "},
      {"disk full", library_of({{"A", {}}}), folder,
       "not an EAGLE library: cannot write " + folder + "/A.lbr: disk full"},
  };
  for (const FailureCase& c : cases) {
    SCOPED_TRACE(c.name);
    try {
      lbr_extract_part(c.text, c.folder, [](const std::string&, std::string_view) { return "disk full"; });
      ADD_FAILURE();
    } catch (const LbrError& error) {
      // Only a part of the message is compared, because the system adds its own reason after
      // "cannot create".
      EXPECT_TRUE(contains(error.what(), c.problem)) << error.what();
    }
  }
}

}  // namespace
