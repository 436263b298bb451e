// Fusion has one editor, and whoever shows something there and then photographs it must
// not have the picture changed in between by another request.
#pragma once

#include <mutex>

/// The right to change what the library editor shows, for the length of a piece of work.
/// Work that is part of another may take its turn again.
class EditorTurn {
 public:
  EditorTurn() : lock_(mutex()) {}

 private:
  static std::recursive_mutex& mutex() {
    static std::recursive_mutex mutex;
    return mutex;
  }
  std::lock_guard<std::recursive_mutex> lock_;
};
