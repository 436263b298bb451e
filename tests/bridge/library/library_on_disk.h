// A library file, and a program whose verbs read and change it.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "core/system/files.h"
#include "tests/support/temporary_program.h"

class LibraryOnDisk : public testing::Test {
 protected:
  explicit LibraryOnDisk(std::string_view library) : path(path_text(folder.write("parts.lbr", library))) {}

  Json run(std::string_view verb, std::string_view args = "{}") const {
    Json all = *parse_json(args);
    all.set("libraryPath", path);
    return program.run(verb, all);
  }
  /// The `data` of a verb that has to succeed.
  Json change(std::string_view verb, std::string_view args = "{}") const {
    const Json reply = run(verb, args);
    EXPECT_TRUE(reply["success"].is_true()) << verb << reply;
    return reply["data"];
  }
  std::string text() const { return read_file(path).text; }

  const TemporaryProgram program;
  const TemporaryFolder folder;
  const std::string path;
};
