#include "bridge/signin/signin_fields.h"

#include <re2/re2.h>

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

/// The host of an address as browsers show it: without "https://", which they leave out. Another scheme counts as a
/// host of its own. Empty for any other text, such as an e-mail address.
std::string shown_host(const Json& field) {
  constexpr const char* kScheme = "https://";
  const std::string shown = lower(trim(text_member(field, "value", field["text"].as_text())));
  static const RE2 address("(?:[a-z][a-z0-9+.-]*:.*|[^\\s@/?#:]+\\.[^\\s@/?#:]+(?:[:/?#].*)?)");
  if (!RE2::FullMatch(shown, address)) return {};
  const std::string host = page_host(shown.starts_with(kScheme) ? shown : kScheme + shown);
  return host.empty() ? shown : host;
}

/// By what it holds: its name is another one in each browser and language.
bool is_address_bar(const Json& field) {
  return !shown_host(field).empty() || contains(uia_element_key(field), "address and search bar");
}

}  // namespace

bool is_browser_window(const Json& window) {
  constexpr std::string_view kBrowsers[] = {"chrome.exe", "msedge.exe", "firefox.exe", "brave.exe"};
  return std::ranges::find(kBrowsers, lower(window["image"].as_text())) != std::end(kBrowsers);
}

PageForm read_form(const HandlerContext& context, std::int64_t hwnd) {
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
    if (is_autodesk_host(host) || is_provider_host(host))
      form.is_signin = true;
    else if (!host.empty())
      form.stranger = host;
  }
  form.is_signin = form.is_signin && form.stranger.empty();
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
