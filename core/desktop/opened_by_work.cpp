#include "core/desktop/opened_by_work.h"

#include <map>
#include <mutex>

#include "core/base/hashes.h"

namespace {

thread_local std::string current_work;  // empty for a verb by itself

std::mutex mutex;
std::map<std::string, std::string>& works_by_document() {
  static std::map<std::string, std::string> works;
  return works;
}

}  // namespace

Work::Work(const std::string& id) : is_part_(!current_work.empty()) {
  if (!is_part_) current_work = id.empty() ? new_id() : id;
}

Work::~Work() {
  if (!is_part_) current_work.clear();
}

std::string Work::new_id() { return random_hex_id(); }

void note_opened(const Json& document_id) {
  if (!document_id.is_text()) return;
  const std::lock_guard lock(mutex);
  works_by_document()[document_id.as_text()] = current_work;
}

bool is_opened_here(const Json& document) {
  const std::lock_guard lock(mutex);
  const auto work = works_by_document().find(document["documentId"].as_text());
  return !current_work.empty() && work != works_by_document().end() && work->second == current_work;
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
