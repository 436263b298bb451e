/*
 * Keeps one table for the whole process, from a document's id to the id of the work that opened
 * it. A Work puts its id on the context, note_opened copies it into the table, and the queries
 * compare against that. Entries are never removed, so the table outlives the work.
 */
#include "core/desktop/opened_by_work.h"

#include <map>
#include <mutex>

#include "core/base/hashes.h"

namespace {

std::mutex mutex;
std::map<std::string, std::string>& works_by_document() {
  static std::map<std::string, std::string> works;
  return works;
}

}  // namespace

Work::Work(HandlerContext& context, const std::string& id)
    : context_(context), is_part_(!context.on_its_way.work.empty()) {
  // `is_part_` was read from the context before this line fills it, so an inner Work keeps the
  // outer id, ignores its own `id` and leaves the clearing to the outer one.
  if (!is_part_) context_.on_its_way.work = id.empty() ? new_id() : id;
}

Work::~Work() {
  if (!is_part_) context_.on_its_way.work.clear();
}

std::string Work::new_id() { return random_hex_id(); }

void note_opened(const HandlerContext& context, const Json& document_id) {
  if (!document_id.is_text()) return;
  const std::lock_guard lock(mutex);
  works_by_document()[document_id.as_text()] = context.on_its_way.work;
}

bool is_opened_here(const HandlerContext& context, const Json& document) {
  const std::string& own = context.on_its_way.work;
  const std::lock_guard lock(mutex);
  const auto work = works_by_document().find(document["documentId"].as_text());
  // Documents noted outside any work have an empty id; without the first test, a context that has
  // no work either would claim them.
  return !own.empty() && work != works_by_document().end() && work->second == own;
}

std::vector<std::string> opened_by(const std::string& work) {
  const std::lock_guard lock(mutex);
  std::vector<std::string> ids;
  for (const auto& [id, opener] : works_by_document())
    if (opener == work) ids.push_back(id);
  return ids;
}

bool is_opened_by_program(const Json& document) {
  const std::lock_guard lock(mutex);
  return works_by_document().contains(document["documentId"].as_text());
}
