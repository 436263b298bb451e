/*
 * Builds the sorted list of verbs and answers how their arguments may be called. The constructor
 * parses the embedded files, gathers their verbs, and adds second names for arguments and then
 * standard names for verbs. It sorts last, because find is a binary search by name. Second names
 * are marked inside a verb's own `input` by sameAs and whichWins, and the free functions read
 * those marks back.
 */
#include "bridge/catalog.h"

#include <algorithm>
#include <array>
#include <stdexcept>

#include "bridge/standard_verbs.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "embedded/catalog.h"

namespace {

constexpr std::array<std::string_view, 3> kDocumentNames = {"expectDocument", "documentName", "documentId"};

/// What answers call one thing, so that callers post it by the same name.
struct OneThing {
  std::vector<std::string_view> names;
  /// A verb that has one of so many first names takes them all: others alone may be something else there.
  std::size_t telling;
  /// Of two that differ, the verb's own counts.
  bool own_wins = false;
};
// The order of the rows counts, as a row sees the names that earlier ones added. A verb with `urn`
// gets `id` as a second name of it, and the folder row then leaves that `id` alone.
const OneThing kThings[] = {
    {{kDocumentNames.begin(), kDocumentNames.end()}, 3},
    {{"urn", "fileId", "versionId", "itemUrn", "lineageUrn", "wip_urn", "id"}, 2, true},  // before a folder's `id`
    {{"folderPath", "folderId", "folder", "id"}, 2, true},
    {{"projectName", "projectId", "project"}, 2, true},
    {{"hubId", "hub"}, 1, true},
    {{"libraryPath", "lbrPath"}, 2},
    {{"libraryPath", "library"}, 1, true},  // which may also be its name, beside the path
    {{"footprint", "footprintName", "packageName"}, 3},
    {{"footprint", "package", "pattern"}, 1, true},  // of a listed part, which may be to get another one
    {{"symbolName", "symbol", "deviceset", "libref", "libReference", "component"}, 3, true},
    {{"device", "product"}, 1, true},
    {{"ref", "designator"}, 2},
    {{"refs", "references", "designators"}, 3},
};

}  // namespace

// Follows a single step, which is enough for the marks that add_second_names sets. The answer is a
// view into `verb` or of `name` itself, so it lives no longer than they do.
std::string_view first_name(const VerbSpec& verb, std::string_view name) {
  const Json& first = verb["input"][name]["sameAs"];
  return first.is_text() ? std::string_view(first.as_text()) : name;
}

bool first_name_wins(const VerbSpec& verb, std::string_view name) { return verb["input"][name]["whichWins"].is_true(); }

// Asks the first name, because the entry of a second one holds sameAs and no flag.
bool is_flag(const VerbSpec& verb, std::string_view name) {
  return verb["input"][first_name(verb, name)].contains("flag");
}

// A second name reads "the same as urn, which wins", or without the last part where neither wins.
std::string help_text(const VerbSpec& verb, std::string_view name) {
  const Json& argument = verb["input"][name];
  if (argument.contains("flag")) return argument["flag"].as_text();
  if (!argument.contains("sameAs")) return argument.as_text();
  return fill("the same as {}{}", {first_name(verb, name), first_name_wins(verb, name) ? ", which wins" : ""});
}

Json described(const VerbSpec& verb) {
  Json input = Json::object();
  for (const auto& [name, argument] : verb["input"].members()) input.set(name, help_text(verb, name));
  Json entry = verb;
  entry.set("input", std::move(input));
  return entry;
}

bool is_document_name(std::string_view argument) { return std::ranges::count(kDocumentNames, argument) > 0; }

Catalog::Catalog() {
  for (const EmbeddedFile& file : embedded_catalog()) {
    std::string problem;
    const std::optional<Json> parsed = parse_json(file.text, &problem);
    // One file that doesn't parse ends the construction, so there is no catalogue with a part of
    // its verbs.
    if (!parsed) throw std::runtime_error("frozen verb catalog: " + std::string(file.name) + ": " + problem);
    if (file.name == "catalog.json") {
      contract = text_member(*parsed, "contract");
      frozen = text_member(*parsed, "frozen");
    }
    for (const Json& verb : (*parsed)["verbs"].items()) verbs.push_back(verb);
  }
  // Before the standard names, whose entries are copies and so take the second names along.
  add_second_names();
  add_standard_names();
  std::sort(verbs.begin(), verbs.end(),
            [](const Json& a, const Json& b) { return a["name"].as_text() < b["name"].as_text(); });
}

// lower_bound gives the first verb not below the name, which may be another one, so the name is
// compared again. The pointer is into `verbs` and holds until that changes.
const VerbSpec* Catalog::find(std::string_view name) const {
  const auto found = std::lower_bound(verbs.begin(), verbs.end(), name, [](const Json& verb, std::string_view wanted) {
    return verb["name"].as_text() < wanted;
  });
  return found != verbs.end() && (*found)["name"].as_text() == name ? &*found : nullptr;
}

void Catalog::add_second_names() {
  for (VerbSpec& verb : verbs) {
    Json& input = verb.member("input");
    for (const OneThing& thing : kThings) {
      const auto end = thing.names.begin() + static_cast<std::ptrdiff_t>(thing.telling);
      // The first telling name in the row's order becomes the main one. A verb that has only names
      // from behind the telling ones is passed over.
      const auto known = std::find_if(thing.names.begin(), end, [&](auto name) { return input.contains(name); });
      if (known == end) continue;
      // `known` may be a second name from an earlier row. A verb with only `lbrPath` first gets
      // `libraryPath` as the same; the next row finds `libraryPath`, and `library` is then marked
      // as the same as `lbrPath`.
      Json same = Json::object({{"sameAs", first_name(verb, *known)}});
      if (thing.own_wins) same.set("whichWins", true);
      for (const std::string_view name : thing.names)
        if (!input.contains(name)) input.set(name, same);
    }
  }
}

void Catalog::add_standard_names() {
  // The count is taken before the loop, so the copies appended here aren't gone through
  // themselves. push_back may move the entries, hence the index and the copied name instead of
  // references.
  for (std::size_t i = 0, count = verbs.size(); i < count; ++i) {
    const std::string target = verbs[i]["name"].as_text();
    for (const std::string& standard_name : verb_aliases_of(target)) {
      VerbSpec verb = verbs[i];
      verb.set("name", "fusion_" + standard_name);
      verb.set("summary", fill("The standard's name for {}; the answer is marked aliasOf", {target}));
      verb.member("example").set("command", "fusion_" + standard_name);
      verbs.push_back(std::move(verb));
    }
  }
}
