// Reading and writing a parts library, beside what the XML reader alone needs.
//
// ZURN_BENCH_LIBRARY names the .lbr file; without it a library is made up.
#include <benchmark/benchmark.h>
#include <expat.h>

#include <cstdlib>
#include <fstream>
#include <iterator>

#include "lbr/new_library.h"
#include "lbr/xml.h"

namespace {

std::string made_up_library() {
  lbr::LbrElement root = lbr::lbr_parse(lbr::lbr_new_library_xml(lbr::kNewLibraryDescription));
  lbr::LbrElement& packages = lbr::lbr_container_elem(lbr::lbr_library_elem(root), "packages");
  for (int p = 0; p < 1000; ++p) {
    lbr::LbrElement& package =
        packages.children.emplace_back(lbr::lbr_element_with_attrs("package", {{"name", "P" + std::to_string(p)}}));
    for (int i = 0; i < 40; ++i) {
      const std::string x = lbr::lbr_fmt_num(i * 1.27);
      package.children.push_back(lbr::lbr_element_with_attrs(
          "smd", {{"name", std::to_string(i)}, {"x", x}, {"y", "0"}, {"dx", "0.6"}, {"dy", "1.55"}, {"layer", "1"}}));
      package.children.back().tail = "\n";
    }
  }
  return lbr::lbr_to_xml(root);
}

const std::string& library_text() {
  static const std::string text = [] {
    const char* path = std::getenv("ZURN_BENCH_LIBRARY");
    if (!path) return made_up_library();
    std::ifstream file(path, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
  }();
  return text;
}

void expat_alone(benchmark::State& state) {
  const std::string& text = library_text();
  for (auto _ : state) {
    XML_Parser parser = XML_ParserCreate(nullptr);
    if (!XML_Parse(parser, text.data(), static_cast<int>(text.size()), XML_TRUE)) state.SkipWithError("not XML");
    XML_ParserFree(parser);
  }
}
BENCHMARK(expat_alone)->Unit(benchmark::kMillisecond);

void read_library(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(lbr::lbr_parse(library_text()));
}
BENCHMARK(read_library)->Unit(benchmark::kMillisecond);

void read_and_write_library(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(lbr::lbr_to_xml(lbr::lbr_parse(library_text())));
}
BENCHMARK(read_and_write_library)->Unit(benchmark::kMillisecond);

}  // namespace
