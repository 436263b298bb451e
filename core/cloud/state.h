// What the program remembers about the user's sign-ins between requests.
#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "core/base/json.h"

/// A sign-in that was started in a browser. `verifier` and `state` never leave
/// the program but as the protocol sends them.
struct PendingSignin {
  std::string verifier;
  std::string state;
  std::string redirect_uri;
  bool done = false;
  Json error;  // after a refused exchange: {"ok": false, "status", "body"}
  double started_at = 0;
};

/// A browser window that the program opened for a sign-in.
struct SigninWindow {
  std::string session_id;  // the desktop agent's name for it
  std::string profile;     // the browser profile, or ""
  std::string kind;        // "fusion" or "aps"
  double opened_at = 0;
};

struct CloudState {
  std::mutex mutex;  // for the two below; held for one look-up or one change
  std::optional<PendingSignin> signin;
  std::vector<SigninWindow> signin_windows;

  std::mutex refreshing;  // held while an expired token is renewed
};
