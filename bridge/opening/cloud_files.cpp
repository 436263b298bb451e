#include "bridge/opening/cloud_files.h"

#include <re2/re2.h>

#include <algorithm>
#include <functional>
#include <map>
#include <ranges>

#include "bridge/cloud/cloud.h"
#include "bridge/cloud/cloud_file.h"
#include "bridge/common/refusal.h"
#include "core/background.h"
#include "core/base/arguments.h"
#include "core/base/choice.h"
#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/cloud/search.h"
#include "core/context.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/screenshots.h"

namespace {

constexpr const char* kBlockedHint =
    "A modal dialog is blocking Fusion — see blockingDialogs for the classified cause + resolution. The multi-link "
    "'Select Electronics Design File' picker is a CEF dialog that must be resolved on the desktop; recovery prompts "
    "use fusion_dismiss_recovery; an update nag must be cleared on the desktop.";
constexpr const char* kWhichFileHint = "fusion_open_cloud_file {urn} opens the one that you mean.";
constexpr const char* kStartFirstHint =
    "Fusion isn't running — call fusion_start, then fusion_aps_open again to open it.";
constexpr const char* kOpeningHint =
    "The cloud file is opening in Fusion in the background (first open can take ~60-90s; large ASSEMBLIES download all "
    "referenced parts and take longer). Poll fusion_get_app_state until activeDocument is the file. Pass {\"wait\": "
    "true} to block instead.";

/// As against one of its files, or a 3D model of that name.
bool is_design(const Json& opened) {
  return opened["productType"] == Json("EcadDesignProductType") || opened["opening"]["fileExtension"] == Json("fprj");
}

void report_blocking_dialogs(Json& reply, HandlerContext& context) {
  const std::vector<ClassifiedWindow> dialogs = list_dialogs(context);
  if (dialogs.empty()) return;
  Json list = Json::array();
  for (const ClassifiedWindow& dialog : dialogs) list.push_back(dialog.to_json());
  reply.set("dialogBlocking", true);
  reply.set("blockingDialogs", list);
  reply.set("hint", kBlockedHint);
}

/// Files of one place and name share it.
std::string place_key(const HandlerContext& context, const Json& hit, const Json::Array& hits) {
  const auto is_namesake = [&](const Json& other) {
    return other["name"] == hit["name"] && other["projectId"] == hit["projectId"];
  };
  const std::string key = hit["projectId"].as_text() + "\n" + hit["name"].as_text();
  return std::ranges::count_if(hits, is_namesake) == 1 ? key : key + "\n" + folder_of_hit(context, hit).value_or("");
}

/// The newest file of each design, and all that belongs to none: of a library, each delivery may be a file.
Json::Array one_of_each_design(const HandlerContext& context, const Json::Array& hits) {
  static const RE2 drawing(R"((?i)\.(?:fprj|fsch|fbrd)$)");
  const auto is_drawing = [&](const Json& hit) { return RE2::PartialMatch(full_name(context, hit), drawing); };
  std::map<std::string, Json::Array> places;
  for (const Json& hit : hits) places[place_key(context, hit, hits)].push_back(hit);
  Json::Array found;
  for (const Json::Array& files : std::views::values(places)) {
    const bool is_design = files.size() > 1 && std::ranges::any_of(files, is_drawing);
    found.insert(found.end(), files.begin(), is_design ? files.begin() + 1 : files.end());
  }
  std::ranges::stable_sort(found, newest_first);
  return found;
}

/// A file of the one design that is meant; null without one.
Json design_found(HandlerContext& context, const std::string& asked, const Json& project_id) {
  Json::Array hits = files_called(context, asked, project_id);
  // Fusion's own file, as against a STEP model beside it.
  const auto has_that_name = [&](const Json& hit) { return lower(hit["name"].as_text()) == lower(asked); };
  if (std::ranges::any_of(hits, has_that_name)) std::erase_if(hits, std::not_fn(has_that_name));
  hits = one_of_each_design(context, hits);
  const auto told = [&](const Json& hit) { return told_apart(context, hit, hits); };
  const Json* one = the_one("cloud_file", asked, hits, told, kWhichFileHint);
  return one ? *one : Json();
}

struct FoundFile {
  Json match;  // the search's row
  std::string asked;

  std::string name() const { return text_member(match, "name"); }
  /// The design as a whole, whichever of its files was saved last, unless the caller named one by its ending.
  Json by_urn() const {
    static const RE2 ending(R"(\.[A-Za-z][A-Za-z0-9]{1,4}$)");
    return Json::object({{"urn", text_member(match, "id")},
                         {"intent", RE2::PartialMatch(asked, ending) ? Json() : Json("electronics")}});
  }
  Json by_name() const { return Json::object({{"projectName", match["projectName"]}, {"fileName", name()}}); }
  std::string found() const { return fill("Found '{}' in project {}", {name(), py_literal(match["projectName"])}); }
};

/// The cloud's index may know an address that Fusion doesn't.
Json open_found(const FoundFile& file, HandlerContext& context) {
  const Json answer = context.addin("open_by_urn", file.by_urn());
  if (answer["success"].is_true()) return answer;
  const Json by_name = context.addin("open_cloud_file", file.by_name());
  return by_name["success"].is_true() ? by_name : answer;
}

Json open_and_wait(const FoundFile& file, HandlerContext& context) {
  Json answer = open_found(file, context);
  answer.member("data").set("match", file.match);
  if (answer["success"].is_true()) answer.member("data").set("postOpenScreenshot", screenshot_with_dialogs(context, 2));
  return answer;
}

Json open_in_background(const FoundFile& file, HandlerContext& context) {
  in_background(
      "opening of a cloud file",
      [file, own = HandlerContext(context.program_pointer(), context.caller())]() mutable { open_found(file, own); });
  return success({{"output", file.found() + " — opening in Fusion."},
                  {"data", Json::object({{"match", file.match}, {"opening", true}})},
                  {"statusVerb", "fusion_get_app_state"},
                  {"_hint", kOpeningHint}});
}

Json open_found_file(const Json& args, HandlerContext& context) {
  const std::string name(trim(arg_str(args, {"query", "fileName"}).value_or("")));
  if (name.empty()) return plain_failure("Missing query/fileName.");
  const FoundFile file{design_found(context, name, args["projectId"]), name};
  if (!file.match.is_object())
    return plain_failure(fill("No cloud file matching '{}'.", {name}),
                         {{"_hint", "Run fusion_aps_search to see candidates, or refine the query."}});
  if (!context.launcher() || context.fusion_pids().empty())
    return success({{"output", file.found() + "."},
                    {"data", Json::object({{"match", file.match}, {"openArgs", file.by_name()}})},
                    {"_hint", kStartFirstHint}});
  return args["wait"].is_true() ? open_and_wait(file, context) : open_in_background(file, context);
}

}  // namespace

Json handle_open_cloud_file(const Json& args, HandlerContext& context) {
  Json reply = context.addin("open_cloud_file", args);
  const bool opened = reply["success"].is_true();
  if (is_design(reply["data"])) reply.set("openedDesign", true);
  if (!opened) report_blocking_dialogs(reply, context);
  reply.member("data").set("postOpenScreenshot", screenshot_with_dialogs(context, opened ? 2 : 1));
  return reply;
}

Json handle_aps_open(const Json& args, HandlerContext& context) { return refuses<open_found_file>(args, context); }

Json show_cloud_design(const std::string& urn, const std::string& name, HandlerContext& context) {
  if (!urn.empty()) return context.addin("open_by_urn", Json::object({{"urn", urn}, {"intent", "electronics"}}));
  const Json shown = context.addin("activate_document", Json::object({{"name", name}}));
  if (shown["success"].is_true() || shown["errorCode"] == Json("ambiguous_document")) return shown;
  return handle_open_cloud_file(Json::object({{"fileName", name}, {"wait", false}}), context);
}
