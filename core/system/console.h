// The console window that the program was started in.
#pragma once

/// Before the first line is printed: makes Windows' console take UTF-8, and keeps a click into it from halting the
/// program.
void prepare_console();

/// Before the program ends early: a window that was opened for it alone, by a double-click, stays for a minute.
void keep_console_readable();
