// The browser windows that the program opened for a sign-in. They are closed once the
// user is signed in, or after a quarter of an hour; no other window is.
#pragma once

#include <functional>
#include <memory>
#include <string>

class HandlerContext;
struct Program;

/// `kind` is "fusion", or "aps" for the cloud's sign-in. A window without a session can't be closed later.
void remember_signin_window(const HandlerContext& context, const std::string& session_id, const std::string& profile,
                            const std::string& kind);

/// Whether that kind of sign-in has succeeded, so that its window is no longer needed.
bool signin_has_succeeded(HandlerContext& context, const std::string& kind);
using SignedInProbe = std::function<bool(HandlerContext&, const std::string& kind)>;
/// Closes the windows that are no longer needed; asks the probe once for each kind.
void close_old_signin_windows(HandlerContext& context, const SignedInProbe& is_signed_in);
/// Does so every 20 seconds, for ever.
void signin_janitor(const std::shared_ptr<Program>& program);
