// Verbs that write the open design as files for other tools and for fabs. Gerbers, STEP and STL are
// Fusion's own work, and so are commands of the add-in (bridge/addin/).

#include "bridge/common/design_look.h"
#include "bridge/exports/bill_of_materials.h"
#include "bridge/exports/export_pdf.h"
#include "bridge/exports/fab_files.h"
#include "bridge/exports/ipc_gencad_dxf.h"
#include "bridge/exports/pcb_order.h"
#include "bridge/exports/project_snapshot.h"
#include "bridge/verbs.h"

namespace {

Json export_odb(const Json& args, HandlerContext& context) { return write_odb(context, args); }

}  // namespace

VerbTable export_verbs() {
  return {
      {.name = "board_dxf", .handler = export_board, .turn = Turn::reads},
      {.name = "export_bom", .handler = writes<write_board_bill>, .turn = Turn::reads},
      {.name = "export_gencad", .handler = export_board, .turn = Turn::keeps},
      {.name = "export_ipc2581", .handler = export_board, .turn = Turn::keeps},
      {.name = "export_odb", .handler = export_odb, .turn = Turn::keeps},
      {.name = "export_pdf", .handler = export_pdf, .turn = Turn::keeps},
      {.name = "jlcpcb_order", .handler = jlcpcb_order, .turn = Turn::keeps},
      {.name = "project_snapshot", .handler = project_snapshot, .turn = Turn::keeps},
  };
}
