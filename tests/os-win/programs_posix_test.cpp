/*
 * Leaves a descriptor open without close-on-exec and has a shell started by run_program check that
 * it didn't inherit it.
 */
#include "os-win/programs.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

TEST(run_program, LeavesNoOpenFileToTheProgram) {
  constexpr int kOpen = 77;
  const int file = ::open("/dev/null", O_RDONLY);
  ASSERT_EQ(::dup2(file, kOpen), kOpen);
  EXPECT_EQ(run_program({"sh", "-c", "[ ! -e /proc/self/fd/77 ]"}, 30).exit_code, 0);
  ::close(kOpen);
  ::close(file);
}
