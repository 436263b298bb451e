#include "bridge/signin/signin_profile.h"

#include "core/base/members.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/system/files.h"
#include "os-win/os_host.h"

namespace {

std::filesystem::path signin_profile_path(const HandlerContext& context) {
  return context.host().home_dir() / ".zurn" / "fusion-signin" / "profile.json";
}

std::filesystem::path signin_method_path(const HandlerContext& context) {
  return context.settings_dir() / "signin-method.json";
}

std::optional<std::string> text_in(const std::filesystem::path& file, std::string_view key) {
  const std::string text = read_json_file(file).value_or(Json())[key].as_text();
  return text.empty() ? std::nullopt : std::optional(text);
}

std::string capitalised(std::string_view word) {
  const std::string first = first_chars(word, 1);
  return upper(first) + lower(word.substr(first.size()));
}

std::pair<int, std::int64_t> profile_candidate_rank(const Json& profile) {
  return login_evidence_rank(profile["_conf"], profile["_cookies"]);
}

}  // namespace

std::optional<std::string> load_signin_profile(const HandlerContext& context) {
  return text_in(signin_profile_path(context), "profile");
}

// A profile or method that can't be remembered is asked for again: no reason to fail.
void save_signin_profile(const HandlerContext& context, const std::string& profile) {
  (void)write_file(signin_profile_path(context), json_text(Json::object({{"profile", profile}})));
}

std::optional<std::string> load_signin_method(const HandlerContext& context) {
  return text_in(signin_method_path(context), "method");
}

void save_signin_method(const HandlerContext& context, const std::string& method,
                        const std::optional<std::string>& account) {
  (void)write_file(signin_method_path(context), json_text(Json::object({{"method", method}, {"account", account}})));
}

std::string browser_profile_label(const Json& profile) {
  const std::string browser = capitalised(trim(text_member(profile, "browser", "browser")));
  const std::string name(trim(profile["displayName"].as_text())), email(trim(profile["email"].as_text()));
  if (email.empty()) {
    const std::string& which = name.empty() ? profile["profileDir"].as_text() : name;
    return which.empty() ? browser : browser + " - " + which;
  }
  // The name is often just the first part of the address.
  if (contains(lower(email), lower(name))) return browser + " - " + email;
  return fill("{} - {} ({})", {browser, name, email});
}

bool is_personal_email(std::string_view email) {
  const std::string address = lower(email);
  for (const char* webmail :
       {"@gmail.com", "@googlemail.com", "@outlook.com", "@hotmail.com", "@yahoo.com", "@icloud.com"})
    if (address.ends_with(webmail)) return true;
  return address.empty();
}

std::pair<int, std::int64_t> login_evidence_rank(const Json& confidence, const Json& cookie_count) {
  const std::string& word = confidence.as_text();
  return {word == "high" ? 3 : word == "medium" ? 2 : word == "low" ? 1 : 0, cookie_count.as_int()};
}

std::optional<Json> best_signed_in_profile(const std::vector<Json>& profiles) {
  const Json* best = nullptr;
  for (const Json& profile : profiles)
    if (profile["_ad"] == Json("signed-in") &&
        (!best || profile_candidate_rank(profile) > profile_candidate_rank(*best)))
      best = &profile;
  return best ? std::optional(*best) : std::nullopt;
}
