// What a caller posted is held against the verb's entry in the catalogue: slips are refused, and what nobody knows is
// ignored and told.
#pragma once

#include "bridge/catalog.h"

class HandlerContext;

/// What a caller posted, as the verb's handler reads it: second names have become the first ones, flags are JSON's true
/// or false also where they came in quotes, and null is missing.
///
/// What the entry doesn't list is ignored, and so is a flag that is neither true nor false; the answer names them.
/// BadArgument is thrown
/// - for a slip of a listed name, unless the verb `takes_slips`,
/// - for a `dryRun`, `save` or `force` that is neither true nor false,
/// - for a true `dryRun` where there is none, or another word for it, unless the verb writes no file and only `reads`,
///   or plans for want of its `apply`,
/// - for two names of one argument that say different things, unless the verb only `reads`, or its entry says that the
///   first name wins.
Json accepted_args(const VerbSpec& entry, const Json& args, bool reads = false, bool takes_slips = false);

/// Answers tell a document's name beside its documentId, and callers post both back: the name is left out where it is
/// that document's.
Json without_repeated_names(const VerbSpec& entry, const Json& args, HandlerContext& context);
