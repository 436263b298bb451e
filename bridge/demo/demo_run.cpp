/*
 * Gives the steps of a tour access to its registry record by the run's id, with each call taking
 * the lock anew.
 */
#include "bridge/demo/demo_run.h"

#include <algorithm>

#include "bridge/demo/demo_registry.h"
#include "core/system/clock.h"

std::uint64_t DemoRun::elapsed_seconds() const {
  // Kept at 0 if the clock reads earlier than the start, as a negative number doesn't fit the
  // unsigned result.
  return static_cast<std::uint64_t>(std::max(0.0, now_secs() - started_at));
}

Json DemoRun::recorded(std::string_view key) const { return demo_registry_get(demo_id).value_or(Json())[key]; }

void DemoRun::record(std::initializer_list<Json::Member> members) const {
  // Members passed together change under one lock, so readers see all of them or none.
  demo_registry_update(demo_id, [&](DemoRecord& record) { record.merge(Json::object(members)); });
}

void DemoRun::append(std::string_view key, const Json& value) const {
  demo_registry_update(demo_id, [&](DemoRecord& record) { demo_record_push(record, key, value); });
}
