#include "bridge/opening/cloud_designs.h"

#include <re2/re2.h>

#include <utility>

#include "bridge/cloud/cloud_file.h"
#include "bridge/common/refusal.h"
#include "core/background.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/cloud/hubs.h"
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

/// Whether the add-in has opened, or tried to open, an electronics design. It may also be one of the design's files, or
/// a 3D model of its name.
bool is_about_design(const Json& args, const Json& reply) {
  const Json& opened = reply["data"];
  if (reply["success"].is_true())
    return opened["productType"] == Json("EcadDesignProductType") || opened["opening"]["fileExtension"] == Json("fprj");

  const bool names_one_file =
      !text_member(args, "fileExtension").empty() || args["fileId"].is_text() || args["urn"].is_text();
  const Json& code = reply["errorCode"];
  const bool found_nothing = code == Json("file_not_found") || code == Json("folder_not_found");
  return !names_one_file && !found_nothing;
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

struct FoundFile {
  std::string asked;  // the caller's name for it
  Json match;         // the search's row
  Json::Array also_found;

  std::string name() const { return text_member(match, "name"); }
  /// For the command "open_by_urn": the design as a whole, whichever of its files was saved last, unless the caller
  /// named one by its ending.
  Json urn_args() const {
    static const RE2 ending(R"(\.[A-Za-z][A-Za-z0-9]{1,4}$)");
    // The index may still know an older version.
    return Json::object({{"urn", aps_file_id(text_member(match, "id"))},
                         {"intent", RE2::PartialMatch(asked, ending) ? Json() : Json("electronics")}});
  }
  /// For the command "open_cloud_file".
  Json name_args() const { return Json::object({{"projectName", match["projectName"]}, {"fileName", name()}}); }
  std::string found_text() const {
    return fill("Found '{}' in project {}", {name(), py_literal(match["projectName"])});
  }
  void tell_others(Json& data) const {
    if (!also_found.empty()) data.set("alsoFound", also_found);
  }
};

/// By its name when that fails: the cloud's index may know a URN that Fusion doesn't.
Json open_found(const FoundFile& file, HandlerContext& context) {
  const Json answer = context.addin("open_by_urn", file.urn_args());
  if (answer["success"].is_true()) return answer;
  const Json by_name = context.addin("open_cloud_file", file.name_args());
  return by_name["success"].is_true() ? by_name : answer;
}

Json open_and_wait(const FoundFile& file, HandlerContext& context) {
  Json answer = open_found(file, context);
  Json& data = answer.member("data");
  data.set("match", file.match);
  file.tell_others(data);
  if (answer["success"].is_true()) data.set("postOpenScreenshot", screenshot_with_dialogs(context, 2));
  return answer;
}

Json open_in_background(const FoundFile& file, HandlerContext& context) {
  in_background(
      "opening of a cloud file",
      [file, own = HandlerContext(context.program_pointer(), context.caller())]() mutable { open_found(file, own); });
  Json data = Json::object({{"match", file.match}, {"opening", true}});
  file.tell_others(data);
  return success({{"output", file.found_text() + " — opening in Fusion."},
                  {"data", std::move(data)},
                  {"statusVerb", "fusion_get_app_state"},
                  {"_hint", kOpeningHint}});
}

Json open_found_file(const Json& args, HandlerContext& context) {
  const std::string name(trim(arg_str(args, {"query", "fileName"}).value_or("")));
  const std::string id = text_arg(args, "urn", name.starts_with("urn:") ? name : "");
  if (!id.empty()) return handle_open_cloud_file(Json::object({{"fileId", id}}), context);
  if (name.empty()) return plain_failure("Missing query/fileName.");
  CloudMatch found = find_cloud_file(context, name, args["projectId"], kWhichFileHint);
  const FoundFile file{name, std::move(found.hit), std::move(found.also_found)};
  if (!file.match.is_object())
    return plain_failure(fill("No cloud file matching '{}'.", {name}),
                         {{"_hint", "Run fusion_aps_search to see candidates, or refine the query."}});
  if (!context.launcher() || context.fusion_pids().empty()) {
    Json data = Json::object({{"match", file.match}, {"openArgs", file.name_args()}});
    file.tell_others(data);
    return success({{"output", file.found_text() + "."}, {"data", std::move(data)}, {"_hint", kStartFirstHint}});
  }
  return args["wait"].is_true() ? open_and_wait(file, context) : open_in_background(file, context);
}

/// With either of the add-in's commands that open a cloud file.
Json open_with_pictures(std::string_view command, const Json& args, HandlerContext& context) {
  Json reply = context.addin(command, args);
  const bool opened = reply["success"].is_true();
  if (is_about_design(args, reply)) reply.set("openedDesign", true);
  if (!opened) report_blocking_dialogs(reply, context);
  reply.member("data").set("postOpenScreenshot", screenshot_with_dialogs(context, opened ? 2 : 1));
  return reply;
}

}  // namespace

Json handle_open_cloud_file(const Json& args, HandlerContext& context) {
  return open_with_pictures("open_cloud_file", args, context);
}

Json handle_aps_open(const Json& args, HandlerContext& context) { return refuses<open_found_file>(args, context); }

Json show_cloud_design(const std::string& urn, const std::string& name, HandlerContext& context) {
  if (!urn.empty()) return context.addin("open_by_urn", Json::object({{"urn", urn}, {"intent", "electronics"}}));
  return open_with_pictures("open_design", Json::object({{"fileName", name}, {"wait", false}}), context);
}
