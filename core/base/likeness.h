// How much two names look alike.
#pragma once

#include <string_view>

/// From 0 to 1: twice the letters in runs that both have in the same order, by the letters of both. The longest common
/// run counts first, then those to its left and right. 0 for names that are too long to compare.
double likeness(std::string_view a, std::string_view b);
