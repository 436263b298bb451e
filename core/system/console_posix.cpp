/*
 * Both calls do nothing here, so callers need no platform check.
 */
#include "core/system/console.h"

void prepare_console() {}

void keep_console_readable() {}
