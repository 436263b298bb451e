// Reading and writing a parts library, beside what the XML reader alone needs.
//
// ZURN_BENCH_LIBRARY names the .lbr file; without it a library is made up.
#include <benchmark/benchmark.h>
#include <expat.h>

#include <cstdlib>
#include <fstream>
#include <iterator>

#include "core/base/text.h"
#include "lbr/copy_footprint.h"
#include "lbr/extract_part.h"
#include "lbr/new_library.h"
#include "lbr/preflight.h"
#include "lbr/xml.h"

namespace {

/// 1000 footprints with 40 pads each, and a component on each.
std::string made_up_library() {
  std::string packages = "<packages>\n";
  std::string devicesets = "<devicesets>\n";
  for (int p = 0; p < 1000; ++p) {
    const std::string number = std::to_string(p);
    std::string pads;
    for (int i = 0; i < 40; ++i)
      pads += fill("<smd name=\"{}\" x=\"{}\" y=\"0\" dx=\"0.6\" dy=\"1.55\" layer=\"1\"/>\n",
                   {std::to_string(i), lbr::lbr_fmt_num(i * 1.27)});
    packages += fill("<package name=\"P{}\">\n{}</package>\n", {number, pads});
    devicesets += fill("<deviceset name=\"U{}\"><devices><device name=\"\" package=\"P{}\"/></devices></deviceset>\n",
                       {number, number});
  }
  return fill_names(lbr::lbr_new_library_xml(lbr::kNewLibraryDescription),
                    {{"<packages>\n", packages}, {"<devicesets>\n", devicesets}});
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

/// What an editing verb does to the text: edit, then check before writing.
void edit_and_check_library(benchmark::State& state) {
  const std::string footprint =
      lbr::lbr_find_all_named(lbr::lbr_find_deep(lbr::lbr_parse(library_text()), "packages")->children, "package")
          .at(0);
  for (auto _ : state) {
    lbr::LbrElement root = lbr::lbr_parse(library_text());
    lbr::lbr_copy_footprint(root, root, footprint, "a new name");
    benchmark::DoNotOptimize(lbr::lbr_preflight_text(lbr::lbr_to_xml(root)));
  }
}
BENCHMARK(edit_and_check_library)->Unit(benchmark::kMillisecond);

void split_library(benchmark::State& state) {
  for (auto _ : state) {
    std::size_t parts = 0, bytes = 0;
    lbr::lbr_extract_part(library_text(), ".", [&](const std::string&, std::string_view text) {
      ++parts;
      bytes += text.size();
      return "";
    });
    state.counters["parts"] = static_cast<double>(parts);
    state.counters["MB"] = static_cast<double>(bytes) / 1e6;
  }
}
BENCHMARK(split_library)->Unit(benchmark::kMillisecond);

}  // namespace
