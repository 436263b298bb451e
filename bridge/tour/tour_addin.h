// The tour's way into Fusion: it waits a busy Fusion out, and ends with a stop.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "core/base/json.h"
#include "core/context.h"

struct Tour;

/// Sends the command with `send`, again and again for 20 seconds while Fusion says that it
/// is busy. After a stop nothing is sent until the run tidies up.
Json tour_addin_call(Tour& tour, const AddinCall& send, std::string_view command, const Json& args);

/// A context of the tour's caller, whose add-in commands all go through `tour_addin_call`.
HandlerContext tour_context(const std::shared_ptr<Tour>& tour);

/// Empty when Fusion doesn't tell.
std::string tour_active_doc(HandlerContext& context);

using DocumentTest = std::function<bool(const std::string& name)>;
DocumentTest doc_changed(std::string name_before);
DocumentTest doc_changed_not_sample(std::string name_before);
/// `prefix` is in lower case.
DocumentTest doc_has_prefix(std::string prefix);

/// Whether the active document passed the test before the limit or a stop came.
bool wait_for_active_doc(const Tour& tour, HandlerContext& context, const DocumentTest& test, int limit_seconds);
