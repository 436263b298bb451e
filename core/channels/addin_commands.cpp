/*
 * Holds a fixed table of what sets single add-in commands apart, such as a longer time limit or an
 * effect on windows and documents, and finds a command's row by its name. A command without a row
 * gets a shared default row, so a lookup always yields something usable. Nothing here sends or
 * enforces anything: the rows are constant data that callers read.
 */
#include "core/channels/addin_commands.h"

#include <algorithm>
#include <iterator>

namespace {

// Every field has its default from the struct: 60 seconds, all flags off, no texts. The name is
// empty as well, so a caller can't learn from this row which command it asked for.
constexpr AddinCommand kUsual = {};

// The fields in a row must stand in the order in which AddinCommand declares them, or the row
// doesn't compile. A field left out keeps its default, so changing a default in the struct changes
// each row that doesn't name it: `close_document` would keep its 120 seconds, `board_info` would
// not keep its 60. The flags are independent of each other; `export_step` both opens documents and
// only reads. The rows are sorted by name for the reader alone, as the search doesn't rely on it.
constexpr AddinCommand kCommands[] = {
    {.name = "activate_document", .changes_windows = true},
    {.name = "board_info", .only_reads = true},
    {.name = "close_document", .seconds = 120, .changes_windows = true, .changes_documents = true},
    {.name = "detect_layers", .only_reads = true},
    {.name = "document_info", .only_reads = true},
    {.name = "electron_run",
     .seconds = 120,
     .changes_windows = true,
     .opens_documents = true,
     .changes_documents = true},
    {.name = "electron_select", .changes_windows = true},
    {.name = "end_turn", .puts_back = true},
    {.name = "execute_text_command", .seconds = 120, .changes_windows = true, .opens_documents = true},
    {.name = "export_board_image", .only_reads = true},
    {.name = "export_cpl", .only_reads = true, .banner = "Exporting the placement list"},
    {.name = "export_dxf", .only_reads = true, .banner = "Exporting DXF"},
    {.name = "export_eagle_source", .seconds = 120, .only_reads = true, .banner = "Exporting EAGLE source"},
    {.name = "export_gerbers", .seconds = 180, .only_reads = true, .banner = "Exporting Gerber files"},
    {.name = "export_lbr", .seconds = 120, .only_reads = true, .banner = "Exporting library"},
    {.name = "export_step", .seconds = 180, .opens_documents = true, .only_reads = true, .banner = "Exporting STEP"},
    {.name = "export_stl", .seconds = 180, .opens_documents = true, .only_reads = true, .banner = "Exporting STL"},
    {.name = "get_app_state", .only_reads = true},
    {.name = "import_electronics",
     .seconds = 180,
     .changes_windows = true,
     .opens_documents = true,
     .banner = "Importing"},
    {.name = "import_step", .seconds = 180, .changes_windows = true, .banner = "Importing STEP"},
    {.name = "inspect_bodies", .seconds = 120, .opens_documents = true, .only_reads = true},
    {.name = "list_cloud_files", .only_reads = true},
    {.name = "list_cloud_projects", .only_reads = true},
    {.name = "list_installed_libraries", .only_reads = true},
    {.name = "list_text_commands", .only_reads = true},
    {.name = "mechanical", .seconds = 300},
    {.name = "open_board", .seconds = 180, .changes_windows = true, .opens_documents = true, .banner = "Opening board"},
    {.name = "open_by_urn",
     .seconds = 240,
     .changes_windows = true,
     .opens_documents = true,
     .banner = "Opening a cloud file"},
    {.name = "open_cloud_file", .seconds = 240, .changes_windows = true, .opens_documents = true},
    {.name = "open_design",
     .seconds = 180,
     .changes_windows = true,
     .opens_documents = true,
     .banner = "Opening design"},
    {.name = "open_schematic",
     .seconds = 180,
     .changes_windows = true,
     .opens_documents = true,
     .banner = "Opening schematic"},
    {.name = "run_modeling_script", .seconds = 180, .changes_windows = true, .changes_documents = true},
    {.name = "save_to_cloud",
     .seconds = 180,
     .changes_windows = true,
     .changes_documents = true,
     .banner = "Saving to the cloud"},
    {.name = "search_cloud_files", .walks_cloud = true, .only_reads = true, .banner = "Searching your hub"},
    {.name = "set_design_rules", .seconds = 90, .changes_documents = true},
    {.name = "show_2d_board", .changes_windows = true, .opens_documents = true, .puts_back = true, .shows = "2D board"},
    {.name = "show_3d_board", .seconds = 120, .changes_windows = true, .opens_documents = true, .shows = "3D board"},
    {.name = "show_3d_package", .changes_windows = true, .shows = "3D package"},
    {.name = "show_footprint", .changes_windows = true, .shows = "Footprint"},
    {.name = "show_library", .changes_windows = true, .shows = "Library"},
    {.name = "show_project", .changes_windows = true, .shows = "Project"},
    {.name = "show_schematic", .changes_windows = true, .opens_documents = true, .shows = "Schematic"},
    {.name = "show_symbol", .changes_windows = true, .shows = "Symbol"},
    {.name = "take_screenshot", .only_reads = true},
    {.name = "take_silkscreen_screenshot", .only_reads = true},
    {.name = "walk_cloud_tree", .seconds = 180, .walks_cloud = true, .only_reads = true, .banner = "Listing your hub"},
};

}  // namespace

// The reference stays valid for the whole run, since both the table and the default row are
// constants with static lifetime.
const AddinCommand& addin_command(std::string_view name) {
  // Compares whole names, with upper and lower case distinct, and takes the first match; a second
  // row with the same name would never be found.
  const AddinCommand* row = std::ranges::find(kCommands, name, &AddinCommand::name);
  // A misspelt name isn't reported: it gets 60 seconds and no flags, just like a command that
  // needs no row. A new command that takes longer or changes windows therefore needs its row here.
  return row == std::end(kCommands) ? kUsual : *row;
}
