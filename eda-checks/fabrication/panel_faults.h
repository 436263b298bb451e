// What a panel's order has to know of it, from what the panel's own file notes (designs/panel.cpp): its `mark`.
#pragma once

#include <cstdint>
#include <string>

#include "core/base/json.h"

namespace eda {

/// How many copies of its board a panel has, by what it notes.
std::int64_t copies_on(const Json& mark);

/// As board_faults.h has them: a broken rule of the fab is an error, and its advice a warning. None for a null `mark`.
Json::Array panel_faults(const Json& mark);

/// Whether the panel's copies are still its board's, as they were when it was made: a correction that is made on the
/// panel changes one of them. What the panel has besides is told, too; parts, such as fiducials, are its own. Both are
/// models of the check engine.
Json::Array copy_faults(const Json& panel, const Json& board);

/// What a copied part, or net, is called on the board; `names` are the panel's `copies`, or its `nets`.
std::string original_of(const std::string& copy, const Json& names);
/// What was found on the board, at its place on the panel's first copy.
Json on_first_copy(Json found, const Json& mark);
/// What is found of a part is found of all its copies, and said once: the originals take the copies' place, and of
/// equal rows one stays.
Json said_once(Json found, const Json& names);
/// Whether a place on the panel is that of another one on a further copy.
bool is_on_another_copy(const Json& a, const Json& b, const Json& mark);
/// The rule check's answer with what lies in all copies once, and without what the user has approved on one of them or
/// on the panel's board. `boards_drc` is the answer for that; null while it isn't open.
Json errors_of_copies(Json drc, const Json& mark, const Json& boards_drc);

}  // namespace eda
