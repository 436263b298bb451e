// Which piece of work has opened a document: what a run closes at its end must be its own, and not another caller's.
// The add-in knows only whether a verb has opened it, or a person (opened_by_verbs.py).
#pragma once

#include <string>
#include <vector>

#include "core/base/json.h"
#include "core/context.h"

/// Several steps that belong together. What the context opens for as long as this lives is this work's own. Work that
/// is part of another one of the same context is the other's; a run that changes contexts brings its `id` along.
class Work {
 public:
  explicit Work(HandlerContext& context, const std::string& id = {});
  ~Work();
  Work(const Work&) = delete;
  Work& operator=(const Work&) = delete;

  static std::string new_id();

 private:
  HandlerContext& context_;
  const bool is_part_;
};

/// Notes the document as the context's work. Commands that answer `openedId` do so by themselves. Nothing for an id
/// that is no text.
void note_opened(const HandlerContext& context, const Json& document_id);
/// Whether the context's work has opened the document, which is a row of the add-in's list.
bool is_opened_here(const HandlerContext& context, const Json& document);
/// The ids of what that work has opened, whether or not it is still open.
std::vector<std::string> opened_by(const std::string& work);
/// Whether a step of this program has, whoever asked for it.
bool is_opened_by_program(const Json& document);
