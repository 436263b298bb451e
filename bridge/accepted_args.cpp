#include "bridge/accepted_args.h"

#include <algorithm>
#include <array>
#include <map>
#include <set>
#include <vector>

#include "core/base/arguments.h"
#include "core/base/one_of.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/desktop/open_documents.h"

namespace {

constexpr std::string_view kAnyOther = "*";  // the handler has a list of its own for what its entry leaves out
constexpr double kListSeconds = 10;

/// A dry run, a save or a force that was meant otherwise costs work.
constexpr std::string_view kProtecting[] = {"dryRun", "save", "force"};

/// What any verb takes that may show something to the user (core/lifecycle/etiquette.h).
constexpr std::string_view kOfEveryVerb[] = {"foreground", "foregroundReason", "captureMaxWidth",
                                             "captureTimeoutSeconds", "capturePaintDelay"};

/// Programs add them to any verb, and people never do.
bool is_between_programs(std::string_view name) {
  return name.starts_with('_') || name == "caller" || name == "noAutoStart";
}

bool is_known(const VerbSpec& entry, std::string_view name) {
  return entry["input"].contains(name) || entry["input"].contains(kAnyOther) ||
         std::ranges::count(kOfEveryVerb, name) > 0;
}

void refuse_if_slip(const VerbSpec& entry, const std::string& name, const Json& args) {
  std::set<std::string_view> given;  // under whichever name
  for (const auto& [argument, value] : args.members())
    if (!value.is_null()) given.insert(first_name(entry, argument));
  const bool lists_records = args[name][0].is_object();
  std::vector<std::string> known;
  for (const auto& [argument, about] : entry["input"].members()) {
    const std::string_view first = first_name(entry, argument);
    if (!given.contains(first) && (!lists_records || contains(help_text(entry, first), "[{")))
      known.push_back(argument);
  }
  if (const std::string meant = slip_of(name, known, args); !meant.empty())
    throw BadArgument(
        name, fill("is no argument of {}, so nothing was done. Did you mean {}?", {entry["name"].as_text(), meant}));
}

/// An export leaves the design as it is, and may write over the file that it is told.
bool writes_file(const Json& args) { return args.contains("outputPath") || args.contains("outputDir"); }

/// Whether this holds a word for doing less than a call does: "preview", "planOnly", "what_if".
bool means_to_try(std::string_view text) {
  std::string word = ascii_lower(text);
  std::erase_if(word, [](char c) { return c == '_' || c == '-' || c == ' '; });
  return word == "dry" || word == "plan" || word == "test" ||
         std::ranges::any_of(std::array{"dryrun", "preview", "simulat", "only", "whatif", "noop", "pretend"},
                             [&](const char* part) { return contains(word, part); });
}

/// Whether the caller says in words of his own that nothing is to be written, if only by a slip.
bool wants_dry_run(const std::string& name, const Json& args) {
  if (name != "dryRun" && !args["dryRun"].is_null()) return false;  // which says it
  if (name == "mode" && means_to_try(args[name].as_text())) return true;
  if (means_to_try(name) && arg_flag(args, name) == true) return true;
  if (is_one_of(name, {"apply", "execute", "commit", "confirm", "write"})) return arg_flag(args, name) == false;
  const bool is_meant = name == "dryRun" || !slip_of(name, {"dryRun"}, args).empty();
  return is_meant && exact_flag(args, name) != false;
}

void refuse_dry_run(const VerbSpec& entry, const std::string& name) {
  const std::string& verb = entry["name"].as_text();
  if (entry["input"].contains("dryRun"))
    throw BadArgument(name, fill("is no argument of {}, so nothing was done. Did you mean dryRun?", {verb}));
  throw BadArgument(name,
                    fill("is not offered by {}, so nothing was done. Without it, the call is carried out.", {verb}));
}

/// What names take, and under which names answers have these in the rows that they list.
struct Named {
  std::vector<std::string_view> arguments, members;
};
const Named kNamed[] = {
    {{"layer", "layers"}, {"layer", "layerId"}},
    {{"net", "nets"}, {"net", "name"}},
    {{"id", "ids", "remove", "bus"}, {"id"}},
    {{"ref", "refs", "references", "designator", "designators", "part", "parts", "ic"}, {"ref", "designator"}},
};

/// A row of an answer as the name of what it lists; whatever else as it is.
Json name_in(const Json& row, const Named& named) {
  if (!row.is_object()) return row;
  const auto found =
      std::ranges::find_if(named.members, [&](auto name) { return row[name].is_text() || row[name].is_integer(); });
  return found == named.members.end() ? row : row[*found];
}

/// With names in place of rows, for an argument whose entry says nothing of rows.
Json without_rows(const VerbSpec& entry, const std::string& name, const Json& value) {
  const std::string_view first = first_name(entry, name);
  const auto named =
      std::ranges::find_if(kNamed, [&](const Named& one) { return std::ranges::count(one.arguments, first); });
  if (named == std::end(kNamed) || entry["input"][first].as_text().find('{') != std::string::npos) return value;
  if (!value.is_array()) return name_in(value, *named);
  Json::Array names;
  for (const Json& row : value.items()) names.push_back(name_in(row, *named));
  return names;
}

/// Attributes as {name: value}. Answers list them as rows {name, value, ...}; one alone means its attribute, too.
Json as_attributes(const std::string& argument, const Json& value) {
  const auto is_row = [](const Json& row) { return row["name"].is_text() && row.contains("value"); };
  const Json::Array rows = is_row(value) ? Json::Array{value} : value.items();
  if (rows.empty() || !std::ranges::all_of(rows, is_row)) return value;
  Json attributes = Json::object();
  for (const Json& row : rows) {
    const std::string& name = row["name"].as_text();
    if (attributes.contains(name) && attributes[name] != row["value"])
      throw BadArgument(argument, fill("has two values for {}: pass the one that you mean, as {name: value}", {name}));
    attributes.set(name, row["value"]);
  }
  return attributes;
}

/// Null for a flag that is neither true nor false.
Json as_read(const VerbSpec& entry, const Json& args, const std::string& name) {
  const Json& id = args[name]["documentId"];  // in the rows by which answers list documents
  if (id.is_text() && first_name(entry, name) == first_name(entry, "documentId")) return id;
  if (is_document_name(name)) return arg_str(args, name) ? Json(*arg_str(args, name)) : Json();
  const bool is_true_or_false = is_flag(entry, name) || name == "foreground";  // which no entry has to list
  if (help_text(entry, first_name(entry, name)).starts_with("{name: value}")) return as_attributes(name, args[name]);
  if (!is_true_or_false) return without_rows(entry, name, args[name]);
  const std::optional<bool> flag =
      std::ranges::count(kProtecting, name) ? exact_flag(args, name) : arg_flag(args, name);
  return flag ? Json(*flag) : Json();
}

/// Verbs that name a folder by its path can't use its id.
bool is_id_for_path(const VerbSpec& entry, std::string_view name, const Json& value) {
  const std::string_view first = first_name(entry, name);
  return is_one_of(first, {"folderPath", "folderName"}) && value.as_text().starts_with("urn:");
}

/// Where a folder is named by its path, a mere `id` may be that of anything, such as the document to save. The cloud's
/// own ids are known by their form.
bool is_id_of_other(const VerbSpec& entry, std::string_view name, const Json& value) {
  if (name != "id" || !is_one_of(first_name(entry, name), {"folderPath", "folderName"})) return false;
  const std::string& id = value.as_text();
  return !id.starts_with("urn:") && id.find('.') != 1;
}

/// Of two names under which one argument was posted, the one that counts; the other is told as ignored. What is empty,
/// or no text where the other is one, counts less. Refused where a verb that writes would have to guess.
std::string_view choose_name(const VerbSpec& entry, const Json& args, std::string_view before, std::string_view name,
                             bool reads) {
  const Json &value = args[name], &other = args[before];
  if (value == other || value == Json("")) return before;
  if (other == Json("")) return name;
  bool counts = value.is_text();
  if (const bool other_is_id = is_id_for_path(entry, before, other);
      other_is_id != is_id_for_path(entry, name, value)) {
    counts = other_is_id;
  } else if (value.is_text() == other.is_text()) {
    const bool is_first = first_name(entry, name) == name;
    if (!reads && !first_name_wins(entry, is_first ? before : name))
      throw BadArgument(
          name, fill("and {} are two names of one argument, and say different things: pass one of them.", {before}));
    counts = is_first;
  }
  if (counts)
    ignore_argument(before, other);
  else
    ignore_argument(name, value);
  return counts ? name : before;
}

/// Whether the open document with that id is called so; false when that can't be told.
bool is_name_of(HandlerContext& context, const Json& id, const std::string& name) {
  const Json listed = addin_probe(context, "document_info", Json::object(), kListSeconds);
  return std::ranges::any_of(listed["data"]["openDocuments"].items(), [&](const Json& document) {
    return document["documentId"] == id && is_called(document, name);
  });
}

}  // namespace

Json without_repeated_names(const VerbSpec& entry, const Json& args, HandlerContext& context) {
  const Json& id = args["documentId"];
  Json rest = args;
  if (!id.is_text()) return rest;
  const std::string_view document = first_name(entry, "documentId");
  for (const auto& [name, value] : args.members()) {
    const bool names_document = name != "documentId" && first_name(entry, name) == document;
    if (!names_document || value.as_text().empty() || value == id) continue;
    if (is_name_of(context, id, value.as_text())) rest.erase(name);
  }
  return rest;
}

Json accepted_args(const VerbSpec& entry, const Json& args, bool reads, bool takes_slips) {
  Json accepted = Json::object();
  const bool offers_dry_run = entry["input"].contains("dryRun");  // so there is something to do
  const bool only_plans = is_flag(entry, "apply") && arg_flag(args, "apply") != true;
  const bool writes = (!reads && !only_plans) || offers_dry_run || writes_file(args);
  std::map<std::string_view, std::string_view> given_as;  // the name that counts, by the first one
  for (const auto& [name, value] : args.members()) {
    if (value.is_null()) continue;
    if (is_between_programs(name)) {
      accepted.set(name, value);
    } else if (!is_known(entry, name) || is_id_of_other(entry, name, value)) {
      if (!takes_slips) refuse_if_slip(entry, name, args);
      if (writes && wants_dry_run(name, args)) refuse_dry_run(entry, name);
      ignore_argument(name, value);
    } else if (Json read = as_read(entry, args, name); !read.is_null()) {
      const std::string_view first = first_name(entry, name);
      const auto [given, is_new] = given_as.emplace(first, name);
      if (!is_new) given->second = choose_name(entry, args, given->second, name, reads);
      if (given->second == name) accepted.set(first, std::move(read));
    }
  }
  return accepted;
}
