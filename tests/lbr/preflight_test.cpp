/*
 * Runs the preflight of a library over texts and files and compares its checks, in their order,
 * with what is expected. The helper library() wraps a fragment in a root, lbr_preflight_text turns
 * the text into a report, and checks_text or check_named reads that report. Later checks build on
 * earlier ones, so a failed read, size or parse ends the report early. The last tests cover what
 * is made of a report: a summary that tolerates an unfinished library, and JSON that omits what
 * wasn't set.
 */
#include "lbr/preflight.h"

#include <gtest/gtest.h>

#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/temporary_folder.h"

using namespace lbr;

namespace {

/// "check: detail" of the checks, failed ones marked, one a line.
std::string checks_text(const LbrPreflightReport& report) {
  std::string lines;
  for (const LbrCheck& check : report.checks)
    lines += fill("{}{}: {}\n", {check.ok ? "" : "FAILED ", check.check, check.detail});
  return lines;
}

/// A library whose file is just large enough.
std::string library(std::string_view content) {
  // With an opening packages tag as content the text has 50 + 10 + 200 = 260 bytes and passes
  // size-sane, which fails a file of 150 bytes. The blanks come after the root, so they add no
  // text to an element.
  return fill("<eagle version=\"9.6.2\"><library>{}</library></eagle>{}", {content, std::string(200, ' ')});
}

const LbrCheck& check_named(const LbrPreflightReport& report, std::string_view name) {
  // Static because a reference is returned. A check that didn't run yields an empty detail, so the
  // caller's expectation fails instead of reading a dead object. A check that is found lives in
  // the report, which must outlive the reference.
  static const LbrCheck kNone;
  for (const LbrCheck& check : report.checks)
    if (check.check == name) return check;
  return kNone;
}

TEST(lbr_preflight, AcceptsAWorkingLibrary) {
  const std::string text = library(
      R"(<packages><package name="P"><smd name="1"/></package></packages>
      <symbols><symbol name="S"><pin name="A"/><text align="center"/></symbol></symbols><devicesets><deviceset name="U1">
      <gates><gate name="G" symbol="S"/></gates><devices><device package="P"><connects><connect gate="G" pin="A" pad="1"/>
      </connects></device></devices></deviceset></devicesets>)");
  const LbrPreflightReport report = lbr_preflight_text(text);
  EXPECT_TRUE(report.ok);
  // The size-sane detail reads the same for a pass as for a failure; the missing FAILED mark shows
  // that it passed.
  EXPECT_EQ(checks_text(report), fill("file-readable: {} bytes\n"
                                      "size-sane: {} bytes - a real EAGLE library is never this small (truncated "
                                      "transfer?)\n"
                                      "xml-parses: \n"
                                      "root-is-eagle: root is <eagle>\n"
                                      "packages-nonempty: 1 package(s)\n"
                                      "symbols-present: 1 symbol(s)\n"
                                      "text-align-valid: all <text> align values are EAGLE values\n"
                                      "devicesets-present: 1 deviceset(s)\n"
                                      "connects-resolve: 1 connect(s), all resolving\n"
                                      "pads-unique: all pad names unique per package\n",
                                      {std::to_string(text.size()), std::to_string(text.size())}));
  // Compared with false because the value is optional: an unset one fails here too. Poor part
  // metadata leaves report.ok true.
  EXPECT_EQ(report.metadata_ok, false);
  EXPECT_TRUE(report.metadata_hint->starts_with("The library will open, but 3 part-metadata warning(s) mean"));
}

TEST(lbr_preflight, ReadsFiles) {
  const TemporaryFolder temporary;
  const std::string small = path_text(temporary.write("Größe/small.lbr", std::string(150, ' ')));
  const std::string folder = path_text(temporary.path() / "Größe");
  // No such file is made. The apostrophe makes the message quote the name with double quotes, and
  // the backslash is doubled, as in Python's repr; the folder has no apostrophe and gets single
  // quotes.
  const std::string missing = folder + "/a'b\\c.lbr";

  EXPECT_EQ(checks_text(lbr_preflight(missing)),
            fill("FAILED file-readable: [Errno 2] No such file or directory: \"{}\"\n",
                 {replace_all(missing, "\\", "\\\\")}));
  EXPECT_EQ(checks_text(lbr_preflight(folder)),
            fill("FAILED file-readable: [Errno 21] Is a directory: '{}'\n", {folder}));
  // 150 blanks are no XML either, but the report ends at the size, before the parse.
  EXPECT_EQ(checks_text(lbr_preflight(small)),
            "file-readable: 150 bytes\n"
            "FAILED size-sane: 150 bytes - a real EAGLE library is never this small (truncated transfer?)\n");
}

TEST(lbr_preflight, StopsAtBrokenXml) {
  const LbrPreflightReport report = lbr_preflight_text(library("<packages>"));
  // The open packages element meets the end tag of library, so the third check fails and those
  // that need a tree don't run.
  ASSERT_EQ(report.checks.size(), 3u);
  EXPECT_TRUE(report.errors.at(0).starts_with("xml-parses: mismatched tag"));
  EXPECT_EQ(json_text(preflight_report_to_json(report)["metadataOk"]), "null");
  // The three keys are ok, checks and errors; the metadata key looked up above is absent and reads
  // as null.
  EXPECT_EQ(preflight_report_to_json(report).size(), 3u);
}

TEST(lbr_preflight, NamesBadAlignsAndDuplicatePads) {
  // A pad and an smd share one set of names, so 1 is a duplicate, while 7 occurs once. With 2 and
  // a to f that makes eight duplicates, of which the detail lists six, from 1 to d.
  std::string pads = "<smd name='7'/><pad name='1'/><pad name='2'/><pad name='2'/><smd name='1'/>";
  // A single char has no terminator, so address and length together make the text.
  for (const char c : std::string("abcdef")) pads += fill("<pad name='{}'/><pad name='{}'/>", {{&c, 1}, {&c, 1}});
  const LbrPreflightReport report = lbr_preflight_text(
      library(fill("<text align='centre'/><text align='Center'/><text align='centre'/><package name='P'>{}</package>"
                   "<package><pad name='1'/></package>",
                   {pads})));
  // Three elements but two distinct values, the capital first. Center is refused because the
  // comparison heeds case.
  EXPECT_TRUE(check_named(report, "text-align-valid")
                  .detail.starts_with("3 <text> element(s) carry a non-EAGLE align value (['Center', 'centre']); "));
  EXPECT_TRUE(
      contains(check_named(report, "pads-unique").detail, ": P/1 x2, P/2 x2, P/a x2, P/b x2, P/c x2, P/d x2. "));
}

struct SummaryCase {
  const char* name;
  const char* library;
  std::vector<std::string> problems;
};

// Missing packages, symbols or devicesets are no problem for the summary. A connect that names
// neither pin nor pad is one.
const SummaryCase kSummaryCases[] = {
    {"empty", "", {}},
    {"a footprint alone", "<package name='P'><smd name='1'/></package>", {}},
    {"nothing connected yet", "<package/><symbol/>", {}},
    {"a connect to nowhere",
     "<package/><symbol/><devicesets><deviceset><devices><device><connects><connect/></connects></device></devices>"
     "</deviceset></devicesets>",
     {"connects-resolve: connects reference missing pins"}},
};

TEST(lbr_preflight_summary, AllowsALibraryInTheMaking) {
  for (const SummaryCase& c : kSummaryCases)
    EXPECT_EQ(lbr_preflight_summary(lbr_preflight_text(library(c.library))), c.problems) << c.name;
}

TEST(preflight_report_to_json, LeavesOutWhatDidNotRun) {
  LbrPreflightReport report;
  // The JSON says ok is false although this check passed: the field is copied, not worked out from
  // the checks.
  report.checks = {{"size-sane", true, "9 bytes"}};
  EXPECT_EQ(json_text(preflight_report_to_json(report)),
            R"({"ok":false,"checks":[{"check":"size-sane","ok":true,"detail":"9 bytes"}],"errors":[]})");
  report.metadata_ok = true;
  // A list that is set but empty is written as [], while the unset one above was left out.
  report.metadata_warnings.emplace();
  report.part_totals = PartTotals{3, 5, 4, 2};
  EXPECT_TRUE(json_text(preflight_report_to_json(report))
                  .ends_with(R"("errors":[],"metadataOk":true,"metadataWarnings":[],)"
                             R"("partTotals":{"devicesets":3,"variants":5,"withMpn":4,"withDistributor":2}})"));
}

}  // namespace
