// The steps with which a chain keeps track of Fusion's documents. `success` is true
// unless said otherwise; the other members tell how it went. None of them starts or restarts Fusion.
#pragma once

#include <memory>

#include "core/base/json.h"

class HandlerContext;
struct Program;

/// {"documents": their names, sorted}; with `why` when Fusion didn't tell.
Json chain_docs_open(const Json& args, HandlerContext& context);

/// Closes what the run has opened, but nothing that args.keep names: {"closed": names}. The program knows what it has
/// opened; args.before, what was open earlier, is for a sidecar.
Json chain_close_docs_since(const Json& args, HandlerContext& context);

/// Closes the run's own copies of the library args.name once Fusion's uploads are through, unless somebody has changed
/// them: {"closed"}.
Json chain_close_bridge_doc(const Json& args, HandlerContext& context);

/// Brings args.name forward, which is the run's own document where two bear that name. The add-in's answer, or a
/// failure when there is no add-in to ask.
Json chain_activate_document(const Json& args, HandlerContext& context);

/// Closes the scratch documents of runs that died with an earlier process, once for each run: {"swept", "closed"}.
Json chain_sweep_orphans(const Json& args, HandlerContext& context);
/// The same when the program starts; takes their banner away, too.
void end_interrupted_runs(const std::shared_ptr<Program>& program);
