#include "bridge/opening/cloud_designs.h"

#include <re2/re2.h>

#include <algorithm>
#include <string_view>
#include <utility>

#include "bridge/cloud/cloud_file.h"
#include "bridge/common/refusal.h"
#include "core/background.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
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

/// The add-in opens the design of a name, and where there is none, its file. What else went wrong concerns the design.
bool concerns_design(const Json& args, const Json& reply) {
  if (reply["success"].is_true()) return is_design(reply["data"]);
  const std::string error = lower(reply["error"].as_text());
  return text_member(args, "fileExtension").empty() && !args["fileId"].is_text() && !args["urn"].is_text() &&
         std::ranges::none_of(std::initializer_list<std::string_view>{"not found", "no file", "could not find"},
                              [&](std::string_view words) { return contains(error, words); });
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
  Json match;  // the search's row
  Json::Array also_found;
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
  /// Sets `match`, then what stands beside it.
  void tell(Json& data, const Json& beside = {}) const {
    data.set("match", match);
    data.merge(beside);
    if (!also_found.empty()) data.set("alsoFound", also_found);
  }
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
  file.tell(answer.member("data"));
  if (answer["success"].is_true()) answer.member("data").set("postOpenScreenshot", screenshot_with_dialogs(context, 2));
  return answer;
}

Json open_in_background(const FoundFile& file, HandlerContext& context) {
  in_background(
      "opening of a cloud file",
      [file, own = HandlerContext(context.program_pointer(), context.caller())]() mutable { open_found(file, own); });
  Json data;
  file.tell(data, Json::object({{"opening", true}}));
  return success({{"output", file.found() + " — opening in Fusion."},
                  {"data", std::move(data)},
                  {"statusVerb", "fusion_get_app_state"},
                  {"_hint", kOpeningHint}});
}

Json open_found_file(const Json& args, HandlerContext& context) {
  const std::string name(trim(arg_str(args, {"query", "fileName"}).value_or("")));
  if (name.empty()) return plain_failure("Missing query/fileName.");
  CloudMatch found = cloud_file_called(context, name, args["projectId"], kWhichFileHint);
  const FoundFile file{std::move(found.hit), std::move(found.also_found), name};
  if (!file.match.is_object())
    return plain_failure(fill("No cloud file matching '{}'.", {name}),
                         {{"_hint", "Run fusion_aps_search to see candidates, or refine the query."}});
  if (!context.launcher() || context.fusion_pids().empty()) {
    Json data;
    file.tell(data, Json::object({{"openArgs", file.by_name()}}));
    return success({{"output", file.found() + "."}, {"data", std::move(data)}, {"_hint", kStartFirstHint}});
  }
  return args["wait"].is_true() ? open_and_wait(file, context) : open_in_background(file, context);
}

}  // namespace

Json handle_open_cloud_file(const Json& args, HandlerContext& context) {
  Json reply = context.addin("open_cloud_file", args);
  const bool opened = reply["success"].is_true();
  if (concerns_design(args, reply)) reply.set("openedDesign", true);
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
