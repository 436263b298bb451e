// A moment as date and time of day, for the clock's texts.
#pragma once

#include <ctime>

std::tm local_calendar(std::time_t at);
std::tm utc_calendar(std::time_t at);
