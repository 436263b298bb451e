// Fusion has one editor and many callers, whose steps there must not mix.
//
// A verb's DesignTurn comes first: the router takes it as the verb's row says (`Turn` in bridge/verb_table.h). Work
// that shows one thing after the other in the editor, such as the parts of a library, takes an EditorTurn for as long,
// within the verb's DesignTurn if that has one. Who only reads a design that he has named needs neither.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/base/json.h"

/// The right to change what the editor shows, for the length of a piece of work. One has it at a time, and may take it
/// again on the same thread. Single changes to designs go on meanwhile.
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

/// For whom others wait now: who has the editor, else the change that has gone on longest. Nothing when it is free.
std::optional<EditorHolder> editor_holder();
