// scripts/with_wine loads this into Wine's loader. Linux puts the loader's heap at random into the gigabyte behind it,
// and one time in some 7,000 onto the page that every Windows program has at 0x7ffe0000: Wine then ends without a word.
// So the loader is started again, with another heap, when its heap comes near that page.

#include <unistd.h>

#include <cstdint>

namespace {

constexpr std::uintptr_t kSharedPage = 0x7ffe0000, kNear = 0x1000000;

[[gnu::constructor]] void find_another_place(int, char** arguments, char** environment) {
  const auto heap_end = reinterpret_cast<std::uintptr_t>(sbrk(0));
  if (heap_end > kSharedPage - kNear && heap_end < kSharedPage + kNear)
    execve("/proc/self/exe", arguments, environment);
}

}  // namespace
