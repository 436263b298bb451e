// Alerts that Fusion draws inside its own canvas: no window shows them, but its
// application log does.
#pragma once

#include "core/base/json.h"

class OsHost;

/// {"success", "alerts": [{"at", "text"}]}, oldest first, of the last `since_seconds`.
Json handle_alerts(OsHost& host, double since_seconds);
