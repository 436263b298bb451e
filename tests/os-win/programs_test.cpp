/*
 * Runs small scripts through run_program and start_program, and checks what reaches them and what
 * comes back: arguments, output, exit code, time limit, search path, folder and log. The scripts
 * are written as "tool" into a folder whose name isn't ASCII, so starting them covers such paths
 * too.
 */
#include "os-win/programs.h"

#include <gtest/gtest.h>

#include "core/base/json.h"
#include "core/system/files.h"
#include "tests/support/eventually.h"
#include "tests/support/own_variables.h"
#include "tests/support/scripts.h"
#include "tests/support/temporary_folder.h"

namespace {

class Programs : public testing::Test {
 protected:
  std::string program(std::string_view script) const { return write_program(home / "tool", script).string(); }

  const TemporaryFolder folder;
  const std::filesystem::path home = folder.path() / "Jürgen 李";
};

}  // namespace

TEST_F(Programs, GetTheirArgumentsAsTheyAre) {
  const std::vector<std::string> arguments = {
      "",      "two words", R"({"a": "b \"c\""})", R"(C:\a b\)", R"(\\server\share)",
      R"(\")", R"(a\\"b)",  "tab\there",           "two\nlines", "%PATH% & ^| >",
      "*",     "µ😀"};
  std::vector<std::string> command = {
      program("#!/usr/bin/env python3\nimport json, sys\nprint(json.dumps(sys.argv[1:]))\nsys.exit(3)\n")};
  command.insert(command.end(), arguments.begin(), arguments.end());
  const ProgramResult result = run_program(command, 300);
  EXPECT_EQ(parse_json(result.output), Json(arguments)) << result.output << result.problem;
  EXPECT_EQ(result.exit_code, 3);
}

TEST_F(Programs, MayPrintMoreThanAPipeHolds) {
  // A Linux pipe holds 64 KiB by default, so the script would block forever unless its output is
  // read while it runs.
  EXPECT_EQ(run_program({program("#!/bin/sh\nyes | head -c 1000000\n")}, 300).output.size(), 1'000'000u);
}

TEST_F(Programs, AreKilledWhenTheirTimeIsUp) {
  // With exec, sleep takes the shell's place, so no child is left behind holding the output open.
  const ProgramResult result = run_program({program("#!/bin/sh\nexec sleep 1000\n")}, 0.5);
  EXPECT_TRUE(result.timed_out);
  EXPECT_EQ(result.exit_code, -1);
}

TEST_F(Programs, AreFoundOnThePathAndRunInTheirFolder) {
  program("#!/bin/sh\ncat here.txt\n");
  EXPECT_NE(start_program({{"tool"}}).problem, "");

  OwnVariables variables;
  variables.set("PATH", search_path_with(home));
  const auto place = folder.write("place/here.txt", "second\n").parent_path();
  const auto log = folder.write("tool.log", "first\n");
  EXPECT_EQ(start_program({.command = {"tool"}, .folder = place, .output = log}).problem, "");
  // "first\n" is 6 bytes long, so anything more comes from the script, and the old text must have
  // been kept.
  EXPECT_TRUE(eventually([&] { return read_file(log).text.size() > 6; }));
  EXPECT_EQ(read_file(log).text, "first\nsecond\n");
}
