#include "bridge/signin/signin_fields.h"

#include <algorithm>

#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/channels/agent_calls.h"
#include "core/context.h"
#include "core/desktop/dialogs.h"

namespace {

constexpr double kFindSeconds = 40;

bool is_address_bar(const Json& field) { return contains(uia_element_key(field), "address and search bar"); }

}  // namespace

bool is_browser_window(const Json& window) {
  constexpr std::string_view kBrowsers[] = {"chrome.exe", "msedge.exe", "firefox.exe", "brave.exe"};
  return std::ranges::find(kBrowsers, lower(window["image"].as_text())) != std::end(kBrowsers);
}

std::vector<Json> edit_fields(const HandlerContext& context, std::int64_t hwnd) {
  const Json wanted = Json::object({{"hwnd", hwnd}, {"role", "edit"}});
  const Json answer = signin_agent_call(context, "desktop_find_control", wanted, kFindSeconds);
  const Json match = controls_best_match(answer);
  std::vector<Json> fields = match["controls"].items();
  if (fields.empty()) fields = agent_data(answer)["matches"].items();
  if (fields.empty() && !match["best"].empty()) fields = {match["best"]};
  std::erase_if(fields, is_address_bar);
  return fields;
}

std::string uia_element_key(const Json& element) {
  return lower(element["name"].as_text() + element["automationId"].as_text());
}

std::string field_label(const Json& field) {
  for (const char* key : {"name", "automationId"})
    if (!field[key].as_text().empty()) return py_str_literal(field[key].as_text());
  return "None";
}

Json fill_field(const HandlerContext& context, std::int64_t hwnd, const Json& field, std::string_view text,
                double seconds) {
  const Json args = Json::object({{"hwnd", hwnd},
                                  {"automationId", field["automationId"]},
                                  {"name", field["name"]},
                                  {"text", text},
                                  {"value", text}});
  return signin_agent_call(context, "desktop_ui_set", args, seconds);
}
