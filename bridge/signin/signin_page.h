// Getting through Autodesk's sign-in page in the user's browser: the method, the
// account at its provider, and "Open Product", which hands the login to Fusion.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;

/// Whose page it is; empty unless it came over HTTPS. Any site can put another's name into its path or its query.
std::string page_host(std::string_view url);

/// Autodesk's, as nobody else can name a host.
bool is_autodesk_host(std::string_view host);
/// That of a company through which people sign in to Autodesk, such as Google.
bool is_provider_host(std::string_view host);

/// A call of the function in one of the script files. `argument` is JSON, or empty.
std::string page_script(std::string_view file, const std::string& argument);

/// On a page that the agent's browser extension opened. {stage, steps, ..., _hint};
/// where a person has to decide or to type a secret, the stage says so.
Json drive_signin_page(const HandlerContext& context, const std::string& session_id,
                       const std::optional<std::string>& method, const std::optional<std::string>& account);

struct ProviderSignin {
  bool done = false;
  std::vector<std::string> steps;
};
/// On a tab whose page can't be read that way: presses what bears the provider's and the account's names.
ProviderSignin continue_with_provider(const HandlerContext& context, const std::string& profile, const Json& tab_id,
                                      const std::optional<std::string>& account, const std::string& provider);
