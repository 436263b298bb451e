#include "bridge/accepted_args.h"

#include <algorithm>
#include <map>
#include <vector>

#include "bridge/common/part_names.h"
#include "core/base/arguments.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/desktop/own_documents.h"

namespace {

constexpr std::string_view kAnyOther = "*";  // the handler has a list of its own for what its entry leaves out
constexpr double kSimilarEnough = 0.6;
constexpr double kListSeconds = 10;

/// Programs add them to any verb, and people never do.
bool is_between_programs(std::string_view name) {
  return name.starts_with('_') || name == "caller" || name == "noAutoStart";
}

bool is_flag(const Json& said) { return said.as_text().starts_with("true") || said.as_text().starts_with("false"); }

double similarity(std::string_view a, std::string_view b) {
  const std::u32string left = code_points(lower(a)), right = code_points(lower(b));
  return 2 * static_cast<double>(name_similarity(left, right)) / static_cast<double>(left.size() + right.size());
}

BadArgument unknown_argument(const VerbSpec& entry, const std::string& name) {
  std::vector<std::string> known;
  for (const auto& [argument, said] : entry["input"].members())
    if (first_name(entry, argument) == argument && argument != kAnyOther) known.push_back(argument);
  const auto likeness = [&](const std::string& one) { return similarity(one, name); };
  const auto closest = std::ranges::max_element(known, {}, likeness);
  const std::string meant =
      closest != known.end() && likeness(*closest) >= kSimilarEnough ? fill(" Did you mean {}?", {*closest}) : "";
  return {name, fill("is no argument of {}, so nothing was done.{} It takes {}.",
                     {entry["name"].as_text(), meant, known.empty() ? "none" : join(known, ", ")})};
}

/// Whether the open document with that id is called so, with or without its version; false when that can't be told.
bool is_called(HandlerContext& context, const Json& id, const std::string& name) {
  const Json listed = addin_probe(context, "document_info", Json::object(), kListSeconds);
  for (const Json& row : listed["data"]["openDocuments"].items()) {
    const std::string its_name = document_name_key(row["name"].as_text()), wanted = document_name_key(name);
    if (row["documentId"] == id) return its_name == wanted || its_name.starts_with(wanted + " v");
  }
  return false;
}

}  // namespace

Json without_repeated_names(const VerbSpec& entry, const Json& args, HandlerContext& context) {
  const Json& id = args["documentId"];
  Json rest = args;
  if (!id.is_text()) return rest;
  const std::string_view document = first_name(entry, "documentId");
  for (const auto& [name, value] : args.members())
    if (name != "documentId" && first_name(entry, name) == document && !value.as_text().empty() && !(value == id) &&
        is_called(context, id, value.as_text()))
      rest.erase(name);
  return rest;
}

Json accepted_args(const VerbSpec& entry, const Json& args) {
  Json accepted = Json::object();
  std::map<std::string_view, std::string_view> given_as;
  for (const auto& [name, value] : args.members()) {
    if (value.is_null()) continue;
    if (is_between_programs(name)) {
      accepted.set(name, value);
      continue;
    }
    if (!entry["input"].contains(name) && !entry["input"].contains(kAnyOther)) throw unknown_argument(entry, name);
    const std::string_view first = first_name(entry, name);
    Json read = is_flag(entry["input"][first]) ? Json(flag_arg(args, name)) : value;
    if (is_document_name(name)) read = arg_str(args, name);
    const auto [before, is_new] = given_as.emplace(first, name);
    const Json& other = accepted[first];
    if (!is_new && read == Json("")) continue;
    if (!is_new && !(other == read) && !(other == Json("")))
      throw BadArgument(name, fill("and {} are two names of one argument, and say different things: pass one of them.",
                                   {before->second}));
    accepted.set(first, std::move(read));
  }
  return accepted;
}
