// Installing a library bundle in one call: a zip with an EAGLE library and its parts' STEP
// models, or a library with its models beside it.
#pragma once

#include <memory>

#include "bridge/chains/chain_host.h"
#include "core/base/json.h"

/// The answer of fusion_install_library_bundle, with the id of the chain that binds and proves
/// the parts. Throws a Refusal when the bundle can't be installed.
Json handle_install_library_bundle(const std::shared_ptr<ChainHost>& host, const Json& args);
