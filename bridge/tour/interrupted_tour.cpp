#include "bridge/tour/interrupted_tour.h"

#include "bridge/common/leftover_documents.h"
#include "bridge/show/window_staging.h"
#include "bridge/tour/remote_panel.h"
#include "bridge/tour/tour.h"
#include "core/background.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/opened_by_work.h"
#include "core/system/files.h"
#include "core/system/paths.h"

namespace {

std::filesystem::path record_path(const HandlerContext& context) {
  return context.settings_dir() / "running_tour.json";
}

}  // namespace

void note_running_tour(const HandlerContext& context) {
  const std::string record = json_text(Json::object({{"documents", opened_by(kTourId)}}));
  if (read_file(record_path(context)).text != record) (void)write_file(record_path(context), record);
}

void forget_running_tour(const HandlerContext& context) { remove_entry(record_path(context)); }

void end_interrupted_tour(const std::shared_ptr<Program>& program) {
  HandlerContext context(program);
  const std::optional<Json> record = read_json_file(record_path(context));
  if (!record) return;
  const std::shared_ptr<Tour> tour = current_tour(context);
  tour->closing = true;
  survives("end of an interrupted tour", [&] {
    context.send_addin_commands_with(ungated_addin(context, 30));  // nothing is started for it
    tour_panel_hide(*tour);
    const Work work(context, kTourId);  // what has to stay open now, the next tour closes
    for (const Json& id : (*record)["documents"].items()) note_opened(context, id);
    close_leftovers(context);
    restore_fusion_windows(context, "leftovers");
    forget_running_tour(context);
  });
  tour->closing = false;
}
