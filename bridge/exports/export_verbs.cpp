// Verbs that write the open design as files for other tools and for fabs. Gerbers, STEP and STL are
// Fusion's own work, and so are commands of the add-in (bridge/addin/).

#include "bridge/exports/bill_of_materials.h"
#include "bridge/exports/export_pdf.h"
#include "bridge/exports/fab_files.h"
#include "bridge/exports/ipc_gencad_dxf.h"
#include "bridge/exports/pcb_order.h"
#include "bridge/exports/project_snapshot.h"
#include "bridge/verbs.h"

namespace {

Json writer_export(const Json& args, HandlerContext& context) {
  return handle_board_writer_export(context.verb, args, context);
}

Json export_odb(const Json& args, HandlerContext& context) { return write_odb(context, args); }

}  // namespace

VerbTable export_verbs() {
  return {
      {.name = "board_dxf", .handler = writer_export, .turn = Turn::reads},
      {.name = "export_bom", .handler = handle_board_bom, .turn = Turn::reads},
      {.name = "export_gencad", .handler = writer_export, .turn = Turn::keeps},
      {.name = "export_ipc2581", .handler = writer_export, .turn = Turn::keeps},
      {.name = "export_odb", .handler = export_odb, .turn = Turn::keeps},
      {.name = "export_pdf", .handler = export_pdf, .turn = Turn::keeps},
      {.name = "jlcpcb_order", .handler = handle_jlcpcb_order, .turn = Turn::keeps},
      {.name = "project_snapshot", .handler = project_snapshot, .turn = Turn::keeps},
  };
}
