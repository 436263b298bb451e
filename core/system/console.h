// The console window that the program was started in.
#pragma once

/// Before the first line is printed: makes Windows' console take UTF-8, and keeps a click into it from halting the
/// program.
void prepare_console();
