#include "core/system/console.h"

void prepare_console() {}
