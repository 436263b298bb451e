#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>

#include "bridge/show/narration.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/temporary_folder.h"

/// Clips beside the test program, and a PowerShell that notes its id and its script and plays until it is stopped.
class TestWithClips : public testing::Test {
 protected:
  TestWithClips() {
    const std::string player = fill("#!/bin/sh\necho \"$$ $3\" >> '{}'\nexec sleep 300\n", {log_.string()});
    std::filesystem::permissions(folder_.write("powershell", player), std::filesystem::perms::owner_all);
    ::setenv("PATH", (folder_.path().string() + ":" + path_before_).c_str(), 1);
  }
  ~TestWithClips() override {
    narration_stop();
    ::setenv("PATH", path_before_.c_str(), 1);
    for (const std::filesystem::path& clip : clips_) std::filesystem::remove(clip);
  }

  /// Tests that run side by side share the folder of clips.
  static std::string own(std::string_view name) { return fill("test{}{}", {std::to_string(::getpid()), name}); }
  std::string add_clip(std::string_view name) {
    EXPECT_EQ(write_file(clips_.emplace_back(demo_audio_dir() / (own(name) + ".mp3")), "ID3"), "");
    return own(name);
  }
  /// The line of the player that was started as the n-th, from 0.
  std::string player(std::size_t n) const {
    for (int look = 0; look < 3000 && split_lines(read_file(log_).text).size() <= n; ++look) ::usleep(10'000);
    return split_lines(read_file(log_).text).at(n);
  }

 private:
  const TemporaryFolder folder_;
  const std::filesystem::path log_ = folder_.path() / "played";
  const std::string path_before_ = std::getenv("PATH");
  std::vector<std::filesystem::path> clips_;
};
