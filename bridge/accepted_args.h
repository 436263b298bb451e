// The arguments of a verb as its entry in the catalogue lists them.
#pragma once

#include "bridge/catalog.h"

class HandlerContext;

/// What a caller posted, as the verb's handler reads it: second names ("the same as ...") have become the first ones,
/// flags (whose text begins with true or false) are true or false, and null is missing.
///
/// What the entry doesn't list is ignored, and so is a flag that is neither; the answer names them. BadArgument is
/// thrown for a slip of a listed name, unless the verb `takes_slips`; for what `dryRun`, `save` and `force` can't mean;
/// and for two names of one thing that say different things. There the first name wins when the verb only `reads`, or
/// where the entry says "the same as ..., which wins".
Json accepted_args(const VerbSpec& entry, const Json& args, bool reads = false, bool takes_slips = false);

/// Answers tell a document's name beside its documentId, and callers post both back: the name is left out where it is
/// that document's.
Json without_repeated_names(const VerbSpec& entry, const Json& args, HandlerContext& context);
