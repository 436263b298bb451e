// For tests that play narration.
#pragma once

#include <gtest/gtest.h>

#include "bridge/show/narration.h"
#include "core/base/hashes.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/eventually.h"
#include "tests/support/own_variables.h"
#include "tests/support/scripts.h"
#include "tests/support/temporary_folder.h"

/// Clips beside the test program, and a PowerShell that notes its id and its script and plays until it is stopped.
class TestWithClips : public testing::Test {
 protected:
  TestWithClips() {
    const std::string player =
        fill("#!/bin/sh\nprintf '%s\\n' \"$$ $3\" >> '{}'\nexec sleep 300\n", {path_for_linux(log_)});
    write_program(folder_.path() / "powershell", player);
    variables.set("PATH", search_path_with(folder_.path()));
  }
  ~TestWithClips() override {
    narration_stop();
    for (const std::filesystem::path& clip : clips_) std::filesystem::remove(clip);
  }

  /// Tests that run side by side share the folder of clips, and under Wine also their process ids.
  static std::string own(std::string_view name) {
    static const std::string id = random_hex_id();
    return fill("test{}{}", {id, name});
  }
  std::string add_clip(std::string_view name) {
    EXPECT_EQ(write_file(clips_.emplace_back(demo_audio_dir() / (own(name) + ".mp3")), "ID3"), "");
    return own(name);
  }
  /// The line of the player that was started as the n-th, from 0.
  std::string player(std::size_t n) const {
    eventually([&] { return split_lines(read_file(log_).text).size() > n; });
    return split_lines(read_file(log_).text).at(n);
  }

  OwnVariables variables;

 private:
  const TemporaryFolder folder_;
  const std::filesystem::path log_ = folder_.path() / "played";
  std::vector<std::filesystem::path> clips_;
};
