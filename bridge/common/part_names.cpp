/*
 * Turns a name as a caller wrote it into one that the library really has, or into a refusal,
 * before any EDIT is sent. The names come from a library file, or from a temporary copy of the
 * library in front that Fusion exports. `LibraryNames::resolve` picks the list for the view, tries
 * the certain matches first, then the probable ones, and otherwise refuses with suggestions. A
 * match by likeness or by stem counts only when it is the single one and its numbers don't
 * contradict the wanted name.
 */
#include "bridge/common/part_names.h"

#include <algorithm>
#include <cctype>
#include <filesystem>
#include <functional>
#include <map>
#include <set>

#include "bridge/common/documents_of_files.h"
#include "bridge/common/front_document.h"
#include "bridge/common/library_edit.h"
#include "core/base/likeness.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/log.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "lbr/error.h"
#include "os-win/os_host.h"

namespace {

constexpr double kSimilarEnough = 0.6;
// Keep this above 1: `probable_name` accepts a list with a single entry, so a cut to one would
// make several candidates look like a sure match.
constexpr std::size_t kClosestMatches = 5;
// Bounds `available` in the refusal, so that a large library doesn't flood the answer.
constexpr std::size_t kListedNames = 40;

constexpr const char* kUnreadable =
    "Cannot read any {} names from {} - the library is unparseable or empty, so EDIT was NOT issued (it would "
    "certainly raise Fusion's Create-new prompt).";
constexpr const char* kUnreadableHint =
    "Validate the .lbr first (fusion_open_lbr now refuses garbage with lbr_invalid + the file size/head). Re-stage the "
    "file from its source and compare hashes.";
constexpr const char* kNotThere = "No {} named {} in that library, so the EDIT was NOT issued.";
constexpr const char* kNotThereHint =
    "Deliberately refused BEFORE touching Fusion: EDIT on a name that isn't there pops a 'Create new ...?' modal that "
    "blocks the add-in's main thread. Pick a name from `available` (the symbol, package and deviceset name attributes "
    "of the .lbr are the source of truth) and re-call. Nothing was opened and no dialog was raised.";

// The part of a library that one EDIT ending can reach, with the word for it in messages.
struct View {
  std::string_view noun;
  std::vector<std::string> names;
  lbr::LbrListing::NamesByDeviceset by_component;  // empty for components themselves
};

// For symbols and footprints the map leads from a deviceset to the names it uses, which lets a
// caller give the component's name instead. Devicesets are looked up by their own names alone.
View names_in_view(const lbr::LbrListing& library, std::string_view view) {
  if (view == "sym") return {"symbol", library.symbols, library.gate_symbols};
  if (view == "pac") return {"footprint", library.packages, library.device_packages};
  if (view == "dev") return {"device", library.devicesets, {}};
  return {view, {}, {}};
}

/// The names that pass, in the library's order; a name that stands there twice counts once.
std::vector<std::string> names_where(const View& view, const std::function<bool(const std::string&)>& passes) {
  std::vector<std::string> found;
  for (const std::string& name : view.names)
    if (passes(name) && std::ranges::find(found, name) == found.end()) found.push_back(name);
  return found;
}

/// LM358 is not LM324, and R0402 is not R0603, however much the names look alike.
bool may_be_same_part(std::string_view a, std::string_view b) {
  // Each run of digits becomes a word of its own, as everything else turns into a blank. The
  // multiset keeps repeated numbers and has them sorted, which `std::ranges::includes` needs.
  const auto numbers = [](std::string_view name) {
    std::string digits;
    for (const char c : name) digits += std::isdigit(static_cast<unsigned char>(c)) ? c : ' ';
    const std::vector<std::string> found = split_words(digits);
    return std::multiset<std::string>(found.begin(), found.end());
  };
  const auto of_a = numbers(a), of_b = numbers(b);
  // One name may have more numbers than the other, but not different ones: "SOT23-5" gives {23, 5}
  // and "SOT23" gives {23}, which passes. A name without digits passes against any other. The
  // numbers are compared as text, so "0402" and "402" differ.
  return std::ranges::includes(of_a, of_b) || std::ranges::includes(of_b, of_a);
}

/// A component's own parts when it has several, else the names that look alike.
std::vector<std::string> closest_matches(const View& view, const std::string& wanted) {
  if (const auto component = view.by_component.find(wanted);
      component != view.by_component.end() && component->second.size() > 1) {
    const std::vector<std::string>& own = component->second;
    return {own.begin(), own.begin() + static_cast<std::ptrdiff_t>(std::min(own.size(), kClosestMatches))};
  }
  // Sorted from the most alike down; names of equal likeness stay in the library's order, since a
  // multimap keeps the order of insertion among equal keys.
  std::multimap<double, std::string, std::greater<>> by_similarity;
  for (const std::string& name : names_where(view, [](const std::string&) { return true; })) {
    if (const double similarity = likeness(wanted, name); similarity >= kSimilarEnough)
      by_similarity.emplace(similarity, name);
  }
  std::vector<std::string> closest;
  for (const auto& [similarity, name] : by_similarity)
    if (closest.size() < kClosestMatches) closest.push_back(name);
  return closest;
}

/// The names that begin as the wanted one does, without its last two letters.
std::vector<std::string> stem_matches(const View& view, const std::string& wanted) {
  // Without a "/", `rfind` gives `npos`, and adding 1 wraps it to 0, so the whole name is taken.
  const std::string last = wanted.substr(wanted.rfind('/') + 1);
  const std::size_t dot = last.rfind('.');
  // The folder and the ending are dropped only when there is a dot in the last part; otherwise the
  // name is used whole, slashes included.
  const std::string stem = dot == std::string::npos ? wanted : last.substr(0, dot);
  // The inner `min` keeps the unsigned subtraction from wrapping for stems shorter than two
  // letters. "LM358DR" has 7 letters, so 5 are compared, "lm358"; a stem of 5 would leave 3, and
  // the lower bound raises that to 4.
  const std::size_t length = std::max<std::size_t>(4, stem.size() - std::min<std::size_t>(stem.size(), 2));
  const std::string prefix = first_chars(lower(stem), length);
  return names_where(view, [&](const std::string& name) { return lower(name).starts_with(prefix); });
}

// Several candidates count as none, so that a guess is never made between them.
std::optional<std::string> only_one(const std::vector<std::string>& names) {
  return names.size() == 1 ? std::optional(names.front()) : std::nullopt;
}

/// The name that `wanted` stands for beyond doubt.
std::optional<std::string> known_name(const View& view, const std::string& wanted, std::string_view ending) {
  // The exact spelling goes first, so a name still resolves when another in the library differs
  // from it only in letter case.
  if (std::ranges::find(view.names, wanted) != view.names.end()) return wanted;
  const auto component = view.by_component.find(wanted);
  // The deviceset's single part must also be among the view's names, as a deviceset can refer to
  // something that the list doesn't hold, and EDIT would then meet an unknown name.
  if (component != view.by_component.end() && component->second.size() == 1 &&
      std::ranges::find(view.names, component->second.front()) != view.names.end()) {
    log_line(fill("resolved {}.{} via its deviceset -> {}", {wanted, ending, component->second.front()}));
    return component->second.front();
  }
  // Letter case is forgiven only if one name is left: with both "LED" and "Led" in the library,
  // "led" isn't settled here.
  return only_one(names_where(view, [&](const std::string& name) { return lower(name) == lower(wanted); }));
}

/// The name that was probably meant.
std::optional<std::string> probable_name(const View& view, const std::string& wanted,
                                         const std::vector<std::string>& closest) {
  // Both ways of guessing pass through the same two checks, a single match and agreeing numbers,
  // and each accepted guess is logged because the caller gets another name than it wrote.
  const auto resolved = [&](std::string_view how, const std::vector<std::string>& matches) {
    const std::optional<std::string> match = only_one(matches);
    if (!match || !may_be_same_part(wanted, *match)) return std::optional<std::string>();
    log_line(fill("resolved {} {} -> {} (issue #42)", {how, json_text(wanted), json_text(*match)}));
    return match;
  };
  const std::optional<std::string> near_miss = resolved("near-miss", closest);
  // The stem is tried only when likeness gave no acceptable match, for instance because several
  // names were close.
  return near_miss ? near_miss : resolved("by stem", stem_matches(view, wanted));
}

Json no_names(const View& view, const std::string& library_path) {
  return failure("library_unreadable", fill(kUnreadable, {view.noun, library_path}), kUnreadableHint);
}

// Gives the caller something to choose from: the first names in the library's order, and the
// closest ones, which may be an empty list.
Json not_there(const View& view, const std::string& wanted, const std::vector<std::string>& closest) {
  const Json::Array all(view.names.begin(), view.names.end());
  return plain_failure(
      fill(kNotThere, {view.noun, py_str_literal(wanted)}),
      {{"errorCode", "artifact_not_in_library"},
       {"available",
        Json::Array(all.begin(), all.begin() + static_cast<std::ptrdiff_t>(std::min(all.size(), kListedNames)))},
       {"closestMatches", closest},
       {"_hint", kNotThereHint}});
}

}  // namespace

// A file that can't be read or parsed leaves `names_` empty instead of throwing `LbrError`;
// `resolve` then answers with the `library_unreadable` refusal.
LibraryNames::LibraryNames(const std::string& path) : path_(path) {
  const FileText file = read_text_file(path);
  try {
    if (file) names_ = lbr::lbr_list_library(file.text);
  } catch (const lbr::LbrError&) {
  }
}

// The constructor reads the copy at once, so the file can be removed before the names are used.
// The order matters: export, read, then remove.
std::optional<LibraryNames> LibraryNames::in_front(HandlerContext& context) {
  const FrontDocument front = front_document(context);
  if (front.product_type.empty() || !may_be_library(front.product_type)) return std::nullopt;
  // The clock in microseconds keeps the copies of successive calls apart: 12.5 seconds becomes
  // 12500000.
  const std::filesystem::path copy =
      context.host().temp_dir() / fill("zurn-front-{}.lbr", {std::to_string(static_cast<long long>(now_secs() * 1e6))});
  const Json written = context.addin("export_eagle_source", Json::object({{"outputPath", path_text(copy)}}));
  if (!written["success"].is_true()) return std::nullopt;
  LibraryNames names(path_text(copy));
  // Refusals quote `path_`, and the copy is about to vanish, so they name the document in front
  // instead.
  names.path_ = front.name;
  remove_entry(copy);
  return names;
}

// An empty list is answered first, since "not found" would be misleading when nothing could be
// read. `closest` is worked out once and serves both the guess and the refusal.
ResolvedName LibraryNames::resolve(const std::string& wanted, std::string_view view) const {
  const View names = names_in_view(names_, view);
  if (names.names.empty()) return {{}, no_names(names, path_)};
  if (const auto name = known_name(names, wanted, view)) return {*name, {}};
  const std::vector<std::string> closest = closest_matches(names, wanted);
  if (const auto name = probable_name(names, wanted, closest)) return {*name, {}};
  return {{}, not_there(names, wanted, closest)};
}

ResolvedName resolve_library_name(const std::string& wanted, std::string_view view, const std::string& library_path) {
  return LibraryNames(library_path).resolve(wanted, view);
}

// The name and the ending are joined before `eagle_word` sees them, so that they reach EDIT as one
// word. The name should come from `resolve`, as nothing is looked up here.
Json edit_command(std::string_view name, std::string_view view) {
  return Json::object({{"command", "EDIT " + eagle_word(fill("{}.{}", {name, view}))}, {"confirm", "no"}});
}
