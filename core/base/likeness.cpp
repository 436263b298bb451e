/*
 * Scores two names by decoding them to code points, finding their longest shared run, and
 * repeating that on what lies to either side of it.
 */
#include "core/base/likeness.h"

#include <string>
#include <vector>

#include "core/base/text.h"

namespace {

constexpr std::size_t kLongestName = 200;  // comparing takes time that grows with the square

struct Run {
  std::size_t in_a = 0, in_b = 0, length = 0;
};

/// The first of the longest runs that both have.
Run longest_common_run(std::u32string_view a, std::u32string_view b) {
  Run best;
  // Two rows suffice, since a cell needs only its upper left neighbour; cell 0 stays 0 in both.
  std::vector<std::size_t> before(b.size() + 1), now(b.size() + 1);  // lengths of the runs that end here
  for (std::size_t i = 1; i <= a.size(); ++i) {
    for (std::size_t j = 1; j <= b.size(); ++j) {
      now[j] = a[i - 1] == b[j - 1] ? before[j - 1] + 1 : 0;
      if (now[j] > best.length) best = {i - now[j], j - now[j], now[j]};
    }
    std::swap(before, now);
  }
  return best;
}

std::size_t common_letters(std::u32string_view a, std::u32string_view b) {
  const Run run = longest_common_run(a, b);
  // Ends the recursion, also when either side is empty.
  if (run.length == 0) return 0;
  return run.length + common_letters(a.substr(0, run.in_a), b.substr(0, run.in_b)) +
         common_letters(a.substr(run.in_a + run.length), b.substr(run.in_b + run.length));
}

}  // namespace

double likeness(std::string_view a, std::string_view b) {
  const std::u32string left = code_points(a), right = code_points(b);
  const std::size_t letters = left.size() + right.size();
  // Two empty names score 0 here, before the division by zero.
  if (letters == 0 || left.size() > kLongestName || right.size() > kLongestName) return 0;
  // R0603 and R0805 share "R0", then "0": 2 * 3 / 10 = 0.6.
  return 2 * static_cast<double>(common_letters(left, right)) / static_cast<double>(letters);
}
