// What the tour writes on the screen: its narration at the bottom, and at the top
// that a press has arrived. The record's `captions` tells what became of each.
#pragma once

#include <string_view>

struct Tour;

/// A line of narration; none once the user has stopped the tour.
void tour_caption(Tour& tour, std::string_view text, int milliseconds);
/// The line that tells how the tour ended, which is shown after a stop too.
void tour_closing_caption(Tour& tour, std::string_view text, int milliseconds);
void tour_caption_clear(const Tour& tour);

void tour_acknowledge(Tour& tour, std::string_view text);
