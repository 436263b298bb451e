// The e-mailed code of a sign-in. It goes into the page and nowhere else.

#include <algorithm>

#include "bridge/signin/signin.h"
#include "bridge/signin/signin_button.h"
#include "bridge/signin/signin_fields.h"
#include "bridge/signin/signin_wall.h"
#include "bridge/signin/texts.h"
#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/agent_calls.h"
#include "core/context.h"

namespace {

constexpr std::size_t kFewestDigits = 4, kFieldsShown = 8;
constexpr double kTypeSeconds = 20;

std::string digits_of(const Json& code) {
  std::string digits = code.is_integer() ? json_text(code) : code.as_text();
  std::erase_if(digits, [](char c) { return c < '0' || c > '9'; });
  return digits;
}

bool asks_for_credentials(const Json& field) {
  const std::string key = uia_element_key(field);
  return contains(key, "email") || contains(key, "user") || contains(key, "password");
}

/// "Digit 1" and "Digit 2" are of one kind.
std::string kind_of(const Json& field) {
  std::string kind = uia_element_key(field);
  std::erase_if(kind, [](char c) { return c >= '0' && c <= '9'; });
  return kind;
}

bool asks_for_a_code(const Json& field) {
  const std::string key = uia_element_key(field);
  for (const char* word : {"code", "otp", "digit", "verification"})
    if (contains(key, word)) return true;
  return false;
}

/// Where nobody tells whose page it is: the fields that ask for a code by their names, else a box for each digit.
std::vector<Json> fields_for_a_code(const std::vector<Json>& fields, std::size_t digits) {
  std::vector<Json> named = fields;
  std::erase_if(named, [](const Json& field) { return !asks_for_a_code(field); });
  if (!named.empty()) return named;
  for (const Json& first : fields) {
    std::vector<Json> alike = fields;
    std::erase_if(alike, [&](const Json& field) { return kind_of(field) != kind_of(first); });
    if (alike.size() == digits) return alike;
  }
  return {};
}

/// Into a box for each digit, or all into one field; what was done, or nothing when a field didn't take its part.
std::optional<std::string> type_code(const HandlerContext& context, std::int64_t hwnd, const std::vector<Json>& fields,
                                     const std::string& digits) {
  const auto typed = [&](const Json& field, std::string_view text) {
    return !agent_refused(fill_field(context, hwnd, field, text, kTypeSeconds));
  };
  if (fields.size() >= std::max(digits.size(), kFewestDigits)) {
    for (std::size_t i = 0; i < digits.size(); ++i)
      if (!typed(fields[i], digits.substr(i, 1))) return std::nullopt;
    return fill("typed {} digits into {} segmented boxes (background UIA)",
                {std::to_string(digits.size()), std::to_string(fields.size())});
  }
  if (fields.empty() || !typed(fields.front(), digits)) return std::nullopt;
  return fill("typed the code into {} (background UIA)", {field_label(fields.front())});
}

Json refusal(const char* code, const char* status_verb) {
  return failure(code, signin_texts("second_factor")[code]["error"].text(),
                 signin_texts("second_factor")[code]["hint"].text(), {{"statusVerb", status_verb}});
}

Json strangers_page(const std::string& host) {
  const Texts texts = signin_texts("second_factor")["strangers_page"];
  return failure("strangers_page", fill(texts["error"].text(), {host}), texts["hint"].text(),
                 {{"statusVerb", "fusion_readiness"}});
}

Json code_field_not_found(std::int64_t hwnd, std::vector<Json> fields) {
  fields.resize(std::min(fields.size(), kFieldsShown));
  for (Json& field : fields)  // which may be a part of the code, or anything else that somebody typed
    for (const char* key : {"value", "text"}) field.erase(key);
  const Texts texts = signin_texts("second_factor")["code_field_not_found"];
  return failure("code_field_not_found", texts["error"].text(), {},
                 {{"controlsSeen", fields},
                  {"_hint", fill(texts["hint"].text(), {std::to_string(hwnd)})},
                  {"statusVerb", "fusion_signin_2fa"}});
}

}  // namespace

Json handle_signin_2fa(const Json& args, HandlerContext& context) {
  const std::string digits = digits_of(args["code"]);
  if (digits.size() < kFewestDigits) return refusal("bad_code", "fusion_signin_2fa");
  const std::int64_t named = int_arg(args, "hwnd");
  const SigninWall wall = named != 0 ? SigninWall{kCodeWall, named, "", false} : signin_wall(context);
  if (!wall.hwnd.is_integer()) return refusal("no_2fa_window", "fusion_readiness");

  const std::int64_t hwnd = wall.hwnd.as_int();
  const PageForm form = read_form(context, hwnd);
  if (!form.stranger.empty()) return strangers_page(form.stranger);
  std::vector<Json> fields = form.fields;
  // Any page of the sign-in may ask for the code, but it may also be at an earlier step.
  if (wall.kind != kCodeWall) std::erase_if(fields, asks_for_credentials);
  if (!form.is_signin && !fields.empty()) {
    fields = fields_for_a_code(fields, digits.size());
    if (fields.empty()) return refusal("page_unknown", "fusion_readiness");
  }
  const std::optional<std::string> typed = type_code(context, hwnd, fields, digits);
  if (!typed) return code_field_not_found(hwnd, fields);

  ClickOutcome submitted = uia_click(context, hwnd, "Next");
  if (!submitted.clicked) submitted = uia_click(context, hwnd, "Verify");
  const std::string how = submitted.clicked ? submitted.via : "no submit control found";
  const Texts texts = signin_texts("second_factor")[submitted.clicked ? "submitted" : "only_typed"];
  return success({{"submitted", submitted.clicked},
                  {"steps", Json::array({*typed, "submitted via " + how})},
                  {"narrate", texts["narrate"].text()},
                  {"_hint", texts["hint"].text()},
                  {"statusVerb", "fusion_readiness"}});
}
