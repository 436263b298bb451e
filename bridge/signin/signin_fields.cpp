#include "bridge/signin/signin_fields.h"

#include <algorithm>

#include "bridge/signin/signin_page.h"
#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/channels/agent_calls.h"
#include "core/context.h"
#include "core/desktop/dialogs.h"

namespace {

constexpr double kFindSeconds = 40;

bool is_address_bar(const Json& field) { return contains(uia_element_key(field), "address and search bar"); }

/// The host that the address bar shows, or another scheme than "https:", which browsers leave out there.
std::string shown_host(const Json& address_bar) {
  constexpr const char* kScheme = "https://";
  const std::string shown = lower(trim(text_member(address_bar, "value", address_bar["text"].as_text())));
  return page_host(shown.starts_with(kScheme) ? shown : kScheme + shown);
}

}  // namespace

bool is_browser_window(const Json& window) {
  constexpr std::string_view kBrowsers[] = {"chrome.exe", "msedge.exe", "firefox.exe", "brave.exe"};
  return std::ranges::find(kBrowsers, lower(window["image"].as_text())) != std::end(kBrowsers);
}

PageForm edit_fields(const HandlerContext& context, std::int64_t hwnd) {
  const Json wanted = Json::object({{"hwnd", hwnd}, {"role", "edit"}});
  const Json answer = signin_agent_call(context, "desktop_find_control", wanted, kFindSeconds);
  const Json match = controls_best_match(answer);
  std::vector<Json> fields = match["controls"].items();
  if (fields.empty()) fields = agent_data(answer)["matches"].items();
  if (fields.empty() && !match["best"].empty()) fields = {match["best"]};
  PageForm form;
  for (const Json& field : fields) {
    if (!is_address_bar(field)) {
      form.fields.push_back(field);
      continue;
    }
    const std::string host = shown_host(field);
    if (!host.empty() && !is_autodesk_host(host) && !is_provider_host(host)) form.stranger = host;
  }
  return form;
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
