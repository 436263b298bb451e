// The caller's identity as HTTP headers, for the services that this program asks on his behalf.
#pragma once

#include <string>
#include <utility>
#include <vector>

struct CallerContext;

/// As the caller sent them to this program; what he left out is left out again.
std::vector<std::pair<std::string, std::string>> caller_headers(const CallerContext& caller);
