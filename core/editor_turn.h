// Fusion has one editor and many callers. Steps that belong together keep their turn in it: whoever else
// wants one waits, and who only reads a design comes in between.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

/// The right to change what the editor shows, for the length of a piece of work. Work that is part of
/// another, on the same thread, may take its turn again.
class EditorTurn {
 public:
  /// Waits until it is free.
  EditorTurn();
  ~EditorTurn();
  EditorTurn(const EditorTurn&) = delete;
  EditorTurn& operator=(const EditorTurn&) = delete;
};

/// What a verb does to a design, as against what others do to it at the same time.
enum class DesignUse {
  changes,  // one change; several callers may each make theirs
  keeps,    // several steps, between which nobody changes a design or takes the editor
};

/// For the length of a verb that works on a design.
class DesignTurn {
 public:
  /// Waits so long at most; `is_taken` tells whether that was enough.
  DesignTurn(std::string_view verb, DesignUse use, double patience_seconds);
  ~DesignTurn();
  DesignTurn(const DesignTurn&) = delete;
  DesignTurn& operator=(const DesignTurn&) = delete;

  bool is_taken() const { return is_taken_; }

 private:
  DesignUse use_;
  bool is_taken_;
};

struct EditorHolder {
  std::string verb;  // empty for work in the library editor
  double since = 0;  // seconds since 1970
};

/// Who has the editor now; nothing when it is free.
std::optional<EditorHolder> editor_holder();
