/*
 * Flattens a netlist into one text by putting a file's lines where an .inc or .lib line names it.
 * add() and add_file() call each other, so nested mentions unfold depth first and the text keeps
 * its order. Byte and file counts run on over the whole deck, so one Includer serves one netlist.
 * A separate check looks through ngspice's start-up files.
 */
#include "bridge/simulation/spice_includes.h"

#include <re2/re2.h>

#include <vector>

#include "bridge/common/refusal.h"
#include "bridge/simulation/spice_netlist.h"
#include "core/base/text.h"
#include "core/system/files.h"

namespace fs = std::filesystem;

namespace {

constexpr int kMostDepth = 16;
constexpr std::size_t kMostBytes = std::size_t{256} << 20;
constexpr int kMostFiles = 1000;  // each mention counts: fifteen files that name each other twice make 32,000

/// `.include file`, `.lib file section`, `.lib file`, or `.lib section` where that section begins.
struct Mention {
  std::string command, name, section;
};

// At most one of the three name groups matches, so joining them gives the name: `.lib "a.lib" tt`
// becomes .lib, a.lib and tt. Other lines leave all fields empty.
Mention mention_in(const std::string& line) {
  static const RE2 pattern(
      R"re((?i)^(\.inc|\.lib|\.endl)\S*\s*(?:"([^"]*)"|'([^']*)'|([^\s;]*))\s*["']?([^\s;$*"']*))re");
  std::string command, quoted, single_quoted, bare, section;
  RE2::PartialMatch(line, pattern, &command, &quoted, &single_quoted, &bare, &section);
  return {ascii_lower(command), quoted + single_quoted + bare, section};
}

class Includer {
 public:
  explicit Includer(fs::path netlist_folder) : netlist_folder_(std::move(netlist_folder)) {}

  void add(const std::vector<std::string>& lines, const fs::path& folder, int depth) {
    for (const std::string& line : lines) {
      const Mention mention = mention_in(line);
      if (mention.command == ".inc" || mention.command == ".lib")
        add_file(find(mention.name, folder), mention.command == ".lib" ? mention.section : "", depth + 1);
      else
        text += line + "\n";
    }
  }

  std::string text;

 private:
  /// ngspice looks beside the netlist first, then beside the file that has the line.
  fs::path find(const std::string& name, const fs::path& folder) const {
    const fs::path path = replace_all(name, "\\", "/");
    std::error_code ignored;
    // An absolute name replaces the folder in front of it. An error while looking counts as not
    // found.
    return fs::exists(netlist_folder_ / path, ignored) ? netlist_folder_ / path : folder / path;
  }

  void add_file(const fs::path& path, const std::string& section, int depth) {
    const FileText file = read_file(path);
    if (!file) fail(path, read_problem(file));
    bytes_read_ += file.text.size();
    // Depth belongs to one chain of files, while the other two add up over all branches. This must
    // come before add(), which recurses.
    if (depth > kMostDepth || bytes_read_ > kMostBytes || ++files_read_ > kMostFiles)
      fail(path, "the netlist's files include each other without end");
    // Vendors' remarks are often Latin-1.
    const std::vector<std::string> lines = netlist_lines(to_utf8(without_byte_order_mark(file.text)));
    // Names inside this file are looked up beside it, hence its own parent folder.
    add(section.empty() ? lines : section_of(lines, section, path), path.parent_path(), depth);
  }

  static std::vector<std::string> section_of(const std::vector<std::string>& lines, const std::string& section,
                                             const fs::path& path) {
    auto first = lines.end();
    for (auto line = lines.begin(); line != lines.end(); ++line) {
      const Mention mention = mention_in(*line);
      // An .endl before the section begins belongs to another one and is passed over. The result
      // leaves out both the .lib and the .endl line.
      if (mention.command == ".endl" && first != lines.end()) return {first + 1, line};
      if (mention.command == ".lib" && mention.section.empty() && ascii_iequals(mention.name, section)) first = line;
    }
    fail(path, fill("it has no section {}", {section}));
  }

  [[noreturn]] static void fail(const fs::path& path, const std::string& problem) {
    refuse("netlist_unreadable", fill("{}: {}", {path_text(path), problem}));
  }

  fs::path netlist_folder_;
  std::size_t bytes_read_ = 0;
  int files_read_ = 0;
};

}  // namespace

std::string with_included_files(std::string_view netlist, const fs::path& folder) {
  Includer includer(folder);
  includer.add(netlist_lines(netlist), folder, 0);
  return std::move(includer.text);
}

bool has_startup_commands(const fs::path& folder) {
  // Lets through blank lines, remarks and `set ngbehavior=ltpsa`. A "#" counts even in a remark,
  // because ngspice runs what follows "*#".
  static const RE2 harmless(R"(\s*(\*.*|set\s+ngbehavior\s*=\s*\w+)?\s*)");
  for (const char* name : {".spiceinit", "spice.rc"})
    for (const std::string& line : split_lines(read_file(folder / name).text))
      if (!RE2::FullMatch(line, harmless) || contains(line, "#")) return true;
  return false;
}
