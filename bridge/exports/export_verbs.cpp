// Verbs that write the open design as files for other tools and for fabs. Gerbers, STEP and STL are
// Fusion's own work, and so are commands of the add-in (bridge/addin/).

#include "bridge/exports/export_pdf.h"
#include "bridge/exports/fab_files.h"
#include "bridge/exports/ipc_gencad_dxf.h"
#include "bridge/exports/pcb_order.h"
#include "bridge/exports/project_snapshot.h"
#include "bridge/schematic/design_bill.h"
#include "bridge/verbs.h"

namespace {

Json export_odb(const Json& args, HandlerContext& context) { return write_odb(context, args); }

}  // namespace

VerbTable export_verbs() {
  return {
      {.name = "board_dxf", .handler = handle_board_dxf, .turn = Turn::reads},
      {.name = "export_bom", .handler = handle_board_bom, .turn = Turn::reads},
      {.name = "export_gencad", .handler = handle_export_gencad, .turn = Turn::keeps},
      {.name = "export_ipc2581", .handler = handle_export_ipc2581, .turn = Turn::keeps},
      {.name = "export_odb", .handler = export_odb, .turn = Turn::keeps},
      {.name = "export_pdf", .handler = export_pdf, .turn = Turn::keeps},
      {.name = "jlcpcb_order", .handler = handle_jlcpcb_order, .turn = Turn::keeps},
      {.name = "project_snapshot", .handler = project_snapshot, .turn = Turn::keeps},
  };
}
