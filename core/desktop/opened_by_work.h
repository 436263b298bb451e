// Which piece of work has opened a document: what a run closes at its end must be its own, and not another caller's.
// The add-in knows only whether a verb has opened it, or a person (opened_by_verbs.py).
#pragma once

#include <string>
#include <vector>

#include "core/base/json.h"

/// Several steps that belong together. What they open, on the thread that made it and for as long as it lives, is this
/// work's own. Work that is part of another, on the same thread, is the other's; a run that changes threads brings its
/// `id` along.
class Work {
 public:
  explicit Work(const std::string& id = {});
  ~Work();
  Work(const Work&) = delete;
  Work& operator=(const Work&) = delete;

  static std::string new_id();

 private:
  bool is_part_;
};

/// Notes the document as this thread's. Commands that answer `openedId` do so by themselves. Nothing for an id that is
/// no text.
void note_opened(const Json& document_id);
/// Whether the work of this thread has opened the document, which is a row of the add-in's list.
bool is_opened_here(const Json& document);
/// The ids of what that work has opened, whether or not it is still open.
std::vector<std::string> opened_by(const std::string& work);
/// Whether a step of this program has, whoever asked for it.
bool is_opened_by_program(const Json& document);
