// Saves a finished library to the cloud, where the user's Library Manager finds it.
#pragma once

#include "core/base/json.h"

class HandlerContext;

/// Reads args.libraryPath, folder and name. `success` is false only without a path:
/// `saved` and `error` tell how it went. Nothing in the cloud is replaced.
Json publish_library_to_cloud(const Json& args, HandlerContext& context);
