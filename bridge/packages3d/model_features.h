// In words, what a part's model carries beyond a bare chip.
#pragma once

#include <string>

#include "core/base/json.h"

/// From the labels of a minted model's bodies, such as "Zurn.Vias/Zurn.HeatsinkVias".
std::string features_of_bodies(const Json& body_labels);
/// From the names in a STEP file; empty when it can't be read.
std::string step_feature_story(const std::string& path);
