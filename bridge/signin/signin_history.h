// The browsers' histories tell where Fusion's sign-in went: Fusion opens its
// page in whatever browser the system picks, and says nothing about it.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

class HandlerContext;

struct OAuthVisit {
  std::string url;                 // the whole request
  std::string source_profile_dir;  // "Default", "Profile 1"
  std::string browser;             // "chrome" or "edge"
  std::int64_t age_secs = 0;
};

/// Fusion's sign-in pages of the last quarter of an hour in Chrome and Edge, newest first.
std::vector<OAuthVisit> recent_fusion_oauth_visits(HandlerContext& context);
