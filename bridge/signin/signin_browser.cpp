#include "bridge/signin/signin_browser.h"

#include "core/base/arguments.h"
#include "core/base/json_copy.h"
#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/cloud/account.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "core/system/paths.h"

namespace {

constexpr std::string_view kFile = "signin-browser.json";

/// The first of the members that is a text.
std::string first_text(const Json& record, std::initializer_list<std::string_view> keys) {
  return opt_text_member(record, keys).value_or("");
}

}  // namespace

std::optional<Json> signin_browser_read(const std::filesystem::path& folder) {
  std::optional<Json> record = read_json_file(folder / kFile);
  return record && record->is_object() ? record : std::nullopt;
}

bool signin_browser_write(const std::filesystem::path& folder, const Json& browser) {
  Json record = Json::object();
  copy_known(browser, {"name", "exe", "profileDir", "newWindow", "how"}, record);
  record.set("updatedAt", local_time_text(now_secs(), "%Y-%m-%dT%H:%M:%S"));
  return aps_write_json(folder, kFile, record).empty();
}

bool opens_new_window(const Json& args) {
  const Json& asked = args["newWindow"];
  const std::string word = lower(trim(asked.as_text()));
  return !asked.is_false() && word != "false" && word != "no" && word != "off" && word != "0";
}

Json handle_aps_set_browser(const Json& args, HandlerContext& context) {
  const std::string exe(trim(text_arg(args, "exe")));
  const std::string how = text_arg(args, "how", "launch");
  const auto name = arg_str(args, {"name", "browser"});
  if (exe.empty() && how != "extension")
    return plain_failure("Provide exe (browser binary path) or how:'extension'.",
                         {{"_hint",
                           "e.g. {name:'Edge', exe:'C:/Program Files (x86)/Microsoft/Edge/Application/msedge.exe', "
                           "profileDir:'Default'}"}});
  const auto folder = aps_dir(context);
  const bool saved = signin_browser_write(folder, Json::object({{"name", name},
                                                                {"exe", exe.empty() ? Json() : Json(exe)},
                                                                {"profileDir", args["profileDir"]},
                                                                {"newWindow", opens_new_window(args)},
                                                                {"how", how}}));
  std::string label = name.value_or("");
  if (label.empty()) label = exe.empty() ? how : exe;
  return Json::object({{"success", saved},
                       {"output", fill("Remembered Autodesk sign-in browser: {}.", {label})},
                       {"data", Json::object({{"saved", saved}, {"browser", signin_browser_read(folder)}})}});
}

Json handle_aps_get_browser(const Json&, HandlerContext& context) {
  const std::optional<Json> browser = signin_browser_read(aps_dir(context));
  return Json::object({{"success", true},
                       {"output", browser ? "Remembered: " + first_text(*browser, {"name", "exe", "how"})
                                          : "No Autodesk sign-in browser remembered yet."},
                       {"data", Json::object({{"browser", browser}})}});
}

Json handle_aps_forget_browser(const Json&, HandlerContext& context) {
  const std::error_code error = remove_entry(aps_dir(context) / kFile);
  const bool cleared = !error;
  return Json::object({{"success", cleared},
                       {"output", cleared ? "Forgot the remembered Autodesk sign-in browser." : "Could not clear it."},
                       {"data", Json::object({{"cleared", cleared}})}});
}
