#include "bridge/opening/local_designs.h"

#include <filesystem>
#include <set>

#include "bridge/common/documents_of_files.h"
#include "core/answer_due.h"
#include "core/base/text.h"
#include "core/channels/paths_without_blanks.h"
#include "core/context.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/open_documents.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace {

constexpr double kPollSeconds = 3;
/// How long the steps of other verbs may keep Fusion from opening the file.
constexpr double kPatience = 60;
constexpr std::string_view kEarlierCopies =
    "{} What was opened from this file before has changes that the file lacks, so it stays open, as {}; {}.";

/// A design that came up after the add-in had answered. Null without one, and where another of that name came as well.
Json find_late(HandlerContext& context, const Json::Array& before, std::string_view kind, const StagedPath& file) {
  const std::string name = path_text(std::filesystem::path(file.path).stem());
  Json::Array late = list_open_documents(context.addin_call()).value_or(Json::Array());
  std::erase_if(late, [&](const Json& document) {
    return is_among(before, document) || document["productType"] != Json(kind) || !is_named_after(document, name) ||
           is_of_another_file(document, file.own);
  });
  return late.size() == 1 ? late.front() : Json();
}

StagedPath path_for_fusion(HandlerContext& context, const std::string& path) {
  const StagedPath staged = stage_for_fusion(context.settings_dir(), path);
  return staged ? staged : StagedPath{path, {}, path};
}

LocalDesign open_file(HandlerContext& context, const StagedPath& file, int polls) {
  const char* kind = lower(file.path).ends_with(".brd") ? "BoardProductType" : "SchematicProductType";
  const auto patient = [&](std::string_view command, const Json& args) {
    return when_free(context, [&] { return context.addin(command, args); });
  };
  const std::optional<Json::Array> before = list_open_documents(patient);
  const Json answer =
      patient("execute_text_command", Json::object({{"command", "Document.newDesignFromLocal " + file.path},
                                                    {"opens", opens(kind, Whose::users, file.own)}}));
  LocalDesign design;
  design.error = answer["error"].as_text();
  Json opened = document_opened_by(context, answer);
  // Fusion may be slow, or refuse and open it all the same.
  const bool may_come = before && !answer["commandRan"].is_false();
  for (int poll = 0; may_come && poll < polls && opened.is_null() && !time_is_up(context); ++poll) {
    sleep_secs(kPollSeconds);
    opened = find_late(context, *before, kind, file);
  }
  design.id = opened["documentId"];
  design.name = opened["name"].as_text();
  return design;
}

/// Closes what was opened from the file before. What somebody has changed stays.
LocalDesign in_place_of_earlier(HandlerContext& context, const StagedPath& file, FileIs file_is, LocalDesign design) {
  if (design.id.is_null()) return design;
  const Json args =
      Json::object({{"documentId", design.id}, {"file", file.own}, {"madeAnew", file_is == FileIs::made_anew}});
  const Json answer = when_free(context, [&] { return context.addin("replace_earlier", args); });
  if (answer["errorCode"] == Json("another_document")) {
    design.id = Json();
    design.error = answer["error"].as_text();
  }
  design.earlier_copies = answer["data"]["earlierCopies"];
  design.warnings = answer["warnings"];
  return design;
}

}  // namespace

void tell_earlier_copies(const Json& earlier_copies, const Json& warnings, std::string_view now, Json& reply) {
  for (const Json& warning : warnings.items())
    reply.set("_hint", fill("{} {}", {reply["_hint"].as_text(), warning.as_text()}));
  if (earlier_copies.empty()) return;
  std::set<std::string> names;  // both halves of a design have one
  for (const Json& copy : earlier_copies.items()) names.insert(copy["name"].as_text());
  reply.set("earlierCopies", earlier_copies);
  reply.set("_hint", fill(kEarlierCopies, {reply["_hint"].as_text(), join({names.begin(), names.end()}, ", "), now}));
}

Json when_free(HandlerContext& context, const std::function<Json()>& step) {
  const double deadline = now_secs() + kPatience;
  Json answer = step();
  while (answer["notRun"].is_true() && now_secs() < deadline && !time_is_up(context)) {
    sleep_secs(1);
    answer = step();
  }
  return answer;
}

LocalDesign open_local_design(HandlerContext& context, const std::string& path, int polls, FileIs file_is) {
  const StagedPath file = path_for_fusion(context, path);
  return in_place_of_earlier(context, file, file_is, open_file(context, file, polls));
}

void fit_window(HandlerContext& context, const Json& document_id) {
  context.addin("execute_text_command",
                Json::object({{"command", "Electron.run WINDOW FIT;"}, {"documentId", document_id}}));
}
