// eda-check NAME: reads one input object from standard input, prints the answer.

#include <chrono>
#include <iostream>
#include <iterator>
#include <string>

#include "core/base/ignored_arguments.h"
#include "eda-checks/engine.h"

int main(int argc, char** argv) {
  if (argc != 2) {
    std::cerr << "usage: eda-check NAME < input.json\n";
    return 2;
  }
  const std::string text(std::istreambuf_iterator<char>(std::cin), {});
  std::string problem;
  const std::optional<Json> input = parse_json(text, &problem);
  if (!input) {
    std::cerr << "eda-check: the input is no JSON: " << problem << "\n";
    return 2;
  }
  const auto now = std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now());
  // Stands before the engine call and is asked for its names after it, so it covers the whole run.
  // The answer gets the list only when it isn't empty.
  const IgnoredArguments ignored;
  Json answer = eda::engine_run(argv[1], *input, now);
  if (!ignored.names().empty()) answer.set("ignoredArguments", ignored.names());
  std::cout << json_pretty_text(answer) << "\n";
  // Status 1 means that the check ran but its answer has no true `success`; 2 is kept for a wrong
  // argument count or input that can't be parsed.
  return answer["success"].is_true() ? 0 : 1;
}
