/*
 * Keeps the records of the tours in one map behind one mutex, for the threads that run, steer and
 * watch them. Edits run as callbacks under the lock, so that a look at a record and the change
 * based on it can't be split by another thread.
 */
#include "bridge/demo/demo_registry.h"

#include <map>
#include <mutex>

namespace {

struct DemoRegistry {
  std::mutex mutex;
  std::map<std::string, DemoRecord> records;
};

DemoRegistry& registry() {
  // Never destroyed: a tour may still write while the program ends.
  static DemoRegistry& instance = *new DemoRegistry;
  return instance;
}

}  // namespace

void demo_registry_insert(const std::string& demo_id, DemoRecord record) {
  const std::lock_guard lock(registry().mutex);
  registry().records[demo_id] = std::move(record);
}

std::optional<DemoRecord> demo_registry_get(const std::string& demo_id) {
  const std::lock_guard lock(registry().mutex);
  const auto found = registry().records.find(demo_id);
  return found == registry().records.end() ? std::nullopt : std::optional(found->second);
}

// The mutex isn't recursive: a `change` that calls another registry function would lock it a
// second time and hang.
void demo_registry_update(const std::string& demo_id, const std::function<void(DemoRecord&)>& change) {
  const std::lock_guard lock(registry().mutex);
  if (const auto found = registry().records.find(demo_id); found != registry().records.end()) change(found->second);
}

// Looking and erasing share one lock, so two callers can't both act on the same press.
bool demo_registry_take_flag(const std::string& demo_id, std::string_view key) {
  bool is_set = false;
  demo_registry_update(demo_id, [&](DemoRecord& record) {
    is_set = record[key].is_true();
    if (is_set) record.erase(key);
  });
  return is_set;
}

void demo_record_push(DemoRecord& record, std::string_view key, Json value) {
  record.member(key).push_back(std::move(value));
}

// The flags add up until they are taken: "next" followed by "prev" leaves both skipNext and
// replayPrev set.
void demo_record_request(DemoRecord& record, DemoTransport request) {
  if (request == DemoTransport::next) record.set("skipNext", true);
  if (request == DemoTransport::prev) record.set("replayPrev", true);
  if (request == DemoTransport::exit) record.set("abort", true);
  record.set("paused", request == DemoTransport::pause);
}
