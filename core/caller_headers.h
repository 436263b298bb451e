// Whom this program asks on a caller's behalf learns who that is.
#pragma once

#include <string>
#include <utility>
#include <vector>

struct CallerContext;

/// The headers that told this program of the caller; without those that were absent.
std::vector<std::pair<std::string, std::string>> caller_headers(const CallerContext& caller);
