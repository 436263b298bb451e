// Log lines: one line each on standard error, beginning "[velquin] ".
#pragma once

#include <string_view>

void log_line(std::string_view message);
