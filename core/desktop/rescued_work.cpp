#include "core/desktop/rescued_work.h"

#include "core/base/members.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/owner_notification.h"
#include "core/desktop/recovery.h"
#include "core/log.h"
#include "core/records/ledger.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace {

constexpr const char* kFile = "rescued-work.json";

constexpr const char* kNotice =
    "Fusion ended with unsaved changes. What it kept of them ({} file(s)) now lies in {}. To have Fusion offer it "
    "again, "
    "close Fusion, move the files back to {}, and start Fusion yourself.";
constexpr const char* kHint =
    "UNSAVED WORK WAS RESCUED (rescuedWork): Fusion had ended with unsaved changes, and what it kept of them was moved "
    "to "
    "rescuedWork[].folder, where Fusion no longer offers it. TELL THE USER where it is; moved back to `from` while "
    "Fusion "
    "is closed, Fusion offers it when the user starts it.";

Json::Array recent(const Json& noted, double since) {
  Json::Array entries = noted.items();
  std::erase_if(entries, [&](const Json& entry) { return entry["at"].as_double() < since; });
  return entries;
}

}  // namespace

void note_rescued_work(HandlerContext& context, const RecoveryRelocation& relocation) {
  if (relocation.moved == 0) return;
  const Json moved = relocation.to_json();
  const Json entry = Json::object(
      {{"at", now_secs()}, {"files", moved["moved"]}, {"folder", moved["dest"]}, {"from", moved["sources"]}});
  const std::string problem = update_json_file(context.settings_dir() / kFile, [&](Json& noted) {
    Json::Array entries = recent(noted["rescued"], now_secs() - kRescuedWorkToldFor);
    entries.push_back(entry);
    noted.set("rescued", entries);
  });
  ledger_append(context.settings_dir(), "rescued_work_moved", entry);
  std::vector<std::string> sources;
  for (const Json& source : moved["sources"].items()) sources.push_back(source.as_text());
  const std::string text =
      fill(kNotice, {std::to_string(relocation.moved), moved["dest"].as_text(), join(sources, " or ")});
  handle_notify_owner(Json::object({{"title", "Fusion's unsaved work was kept"}, {"body", text}}), context);
  if (!problem.empty())
    log_line(fill("rescued work lies in {}, which isn't noted: {}", {moved["dest"].as_text(), problem}));
}

void tell_of_rescued_work(const HandlerContext& context, double since, Json& reply) {
  if (!reply.is_object() || reply.contains("rescuedWork")) return;
  const Json noted = read_json_file(context.settings_dir() / kFile).value_or(Json());
  const Json::Array entries = recent(noted["rescued"], since);
  if (entries.empty()) return;
  reply.set("rescuedWork", entries);
  reply.set("_hint", trim(fill("{} {}", {kHint, text_member(reply, "_hint")})));
}
