// Verbs that show which managed libraries there are: Fusion's picker, which links the
// library in front to one of them, and Library Manager.

#include <algorithm>

#include "bridge/managed_libraries/managed_menu.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/system/clock.h"

namespace {

// Serves both to find the dialog and to wait until it is gone. It is also among the English titles
// of editor_window.cpp, so close_unread_dialogs leaves the picker open after a failure: the
// functions here have to cancel it themselves.
constexpr std::string_view kPicker = "Select Managed Library";
/// The columns of the picker, as answers call them.
constexpr std::string_view kManagedManifestKeys[] = {"name", "type", "version", "managedFolder", "description"};
// Follows the list of keys, so a new column there also changes what counts as a full line.
constexpr std::size_t kColumns = std::size(kManagedManifestKeys);

// One cell of the table, not a whole line; managed_library_rows puts the lines together.
struct TreeItemRow {
  std::string name;
  Json x, y;  // its middle on the screen, null when unknown
};

/// The cells of the picker's table, line by line.
void collect_tree_items(const Json& node, std::vector<TreeItemRow>& cells) {
  // Goes down through arrays and objects alike, so cells are found however deep the agent nests
  // them, in the order of the tree. A cell without a name is left out, but what lies below it is
  // still searched.
  for (const Json& item : node.items()) collect_tree_items(item, cells);
  if (node["role"] == Json("TreeItem") && !node["name"].as_text().empty())
    cells.push_back({node["name"].as_text(), node["rect"]["centerX"], node["rect"]["centerY"]});
  for (const auto& [key, value] : node.members()) collect_tree_items(value, cells);
}

/// How many cells from `first` on stand in one line.
std::size_t cells_in_line(const std::vector<TreeItemRow>& cells, std::size_t first) {
  // Starts at 1 because a cell always shares a line with itself; this also keeps the caller's loop
  // moving forward. Cells belong together when their middles have the same y, up to kColumns of
  // them.
  std::size_t count = 1;
  while (count < kColumns && first + count < cells.size() && cells[first + count].y == cells[first].y) ++count;
  return count;
}

/// Lines with all columns; the description, which is the last, has no cell when it is empty.
Json managed_library_rows(const std::vector<TreeItemRow>& cells) {
  // Five cells at y 300 followed by four at y 320 give two rows, the second with an empty
  // description. A run of three cells is skipped as a whole.
  Json rows = Json::array();
  std::size_t count = 0;
  for (std::size_t first = 0; first < cells.size(); first += count) {
    count = cells_in_line(cells, first);
    // Four cells make a line only if their y is known: positions that are all missing would also
    // compare as equal and show nothing about the line.
    const bool only_lacks_description = count == kColumns - 1 && cells[first].y.is_number();
    if (count < kColumns && !only_lacks_description) continue;
    Json row = Json::object();
    for (std::size_t column = 0; column < kColumns; ++column)
      row.set(kManagedManifestKeys[column], column < count ? cells[first + column].name : "");
    // The middle of the first cell, the name. link_to clicks there to select the row.
    row.set("_at", Json::array({cells[first].x, cells[first].y}));
    rows.push_back(std::move(row));
  }
  return rows;
}

/// Null when the picker doesn't list it, or not where.
const Json* find_row(const Json& rows, const std::string& name) {
  // The whole name must match, in any letter case. The first match decides: if its position is
  // unknown the result is null, and the link verb then answers not_listed. The pointer leads into
  // `rows`, which has to outlive it.
  for (const Json& row : rows.items()) {
    if (lower(row["name"].as_text()) != lower(name)) continue;
    const Json& at = row["_at"];
    return at[0].is_number() && at[1].is_number() ? &row : nullptr;
  }
  return nullptr;
}

constexpr const char* kNoPickerHint =
    "Fusion greys out Link on a library that is already linked - call fusion_managed_library_unlink first, or check "
    "alerts[].";
constexpr const char* kListedHint =
    "Pass name:<one of these> to link. This is what THIS Autodesk account can reach: {}'s public managed folders plus "
    "any managed folder this account belongs to. A managed library owned by another account does NOT appear until its "
    "managed folder is shared with this one. Qt virtualizes the list, so only realized rows are returned - scroll or "
    "filter in the dialog if the one you want is missing.";
constexpr const char* kNotListedHint =
    "Names are exact. If you expect a library shared from another Autodesk account, it only appears once its MANAGED "
    "FOLDER is shared with this account on {} - being in the same Fusion hub is not enough.";
constexpr const char* kLinkedHint =
    "Linked. Fusion offered to force-update this library from the managed one and that prompt was answered {} - pass "
    "onUpdatePrompt:'merge' to take the managed library's parts, or 'replace' to overwrite yours entirely.";

// The command has run but the dialog didn't come up in time. The alerts of the last two minutes go
// along, as they may tell why.
Json picker_missing(const ManagedRun& run) {
  return Json::object({{"success", false},
                       {"errorCode", "picker_missing"},
                       {"steps", run.steps},
                       {"alerts", recent_alerts(run.context, 120)},
                       {"error", fill("The {} menu opened but {} never appeared.", {kManagedServiceLabel, kPicker})},
                       {"_hint", kNoPickerHint}});
}

// The answer when no name was given. The picker is cancelled, so nothing gets linked. readError
// tells an empty list that was really read from one that the agent couldn't read.
Json listed(const ManagedRun& run, const Json& picker, const Json& rows, bool was_read) {
  managed_click_cancel(run.context, picker, "close the Select Managed Library picker after listing it read-only");
  return success({{"listedOnly", true},
                  {"steps", run.steps},
                  {"managedLibraries", rows},
                  {"count", rows.size()},
                  {"readError", was_read ? Json() : Json("The desktop agent could not read the picker.")},
                  {"_hint", fill(kListedHint, {kManagedServiceName})}});
}

// Cancels the picker and returns the rows that were read, so that the caller can pick a name from
// them.
Json not_listed(const ManagedRun& run, const Json& picker, const Json& rows, const std::string& name) {
  managed_click_cancel(run.context, picker, "close the picker; the requested managed library was not listed");
  return Json::object({{"success", false},
                       {"errorCode", "not_listed"},
                       {"steps", run.steps},
                       {"managedLibraries", rows},
                       {"count", rows.size()},
                       {"error", fill("{} is not in this account's managed-library list.", {py_str_literal(name)})},
                       {"_hint", fill(kNotListedHint, {kManagedServiceName})}});
}

/// OK would take whichever row the picker had marked by itself.
Json not_selected(const ManagedRun& run, const Json& picker, const std::string& name) {
  managed_click_cancel(run.context, picker, "close the picker; the requested managed library could not be selected");
  return failure("click_failed",
                 fill("The desktop agent did not click {} in the picker: nothing is linked.", {py_str_literal(name)}),
                 "Call fusion_managed_library_link again.", {{"steps", run.steps}});
}

// The order matters: a picker that is still open outweighs an alert, and only with neither of them
// is the library called linked. Without a prompt the text says 'not shown'.
std::string link_hint(bool closed, bool alerted, const std::optional<Json>& prompt) {
  if (!closed) return "The Select Managed Library picker is still open: nothing is linked. Answer or close it.";
  if (alerted) return "Fusion raised an alert - read alerts[] and treat the library as NOT linked.";
  return fill(kLinkedHint, {py_str_literal(prompt ? (*prompt)["choice"].as_text() : "not shown")});
}

// Selects the row, presses OK, waits for the picker to go, answers the prompt about updating if
// Fusion shows one, and reads the alerts last. Success needs both a closed picker and no alert.
Json link_to(ManagedRun& run, const Json& picker, const Json& row, const std::string& name,
             std::string_view on_update_prompt) {
  // The cast cuts the middle to whole pixels. find_row has made sure that both values are numbers.
  const bool selected =
      managed_click(run.context, "desktop_click",
                    Json::object({{"hwnd", picker["hwnd"]},
                                  {"x", static_cast<std::int64_t>(row["_at"][0].as_double())},
                                  {"y", static_cast<std::int64_t>(row["_at"][1].as_double())},
                                  {"cursor", false},
                                  {"reason", fill("select {} in the Select Managed Library picker", {name})}}));
  // Stops before OK when the row wasn't clicked.
  if (!selected) return not_selected(run, picker, name);
  sleep_secs(1);
  const bool clicked = click_button(run.context, picker, "OK", "confirm the managed-library link");
  // Whether OK was pressed is only noted in the steps; the result rests on the picker being gone
  // and on the alerts.
  run.steps.push_back(Json::object({{"step", "confirm"}, {"row", row["name"]}, {"clicked", clicked}}));
  sleep_secs(2);
  // Waits up to 15 seconds. On a timeout the prompt and the alerts are still looked at, and
  // dialogClosed is false.
  const bool closed = wait_window_gone(run.context, kPicker, 15);
  const std::optional<Json> prompt = answer_library_update_prompt(run, on_update_prompt);
  if (prompt) run.steps.push_back(*prompt);
  // Read after the prompt has been answered, so that alerts raised by that step can count as well.
  const std::vector<Json> alerts = run.alerts();
  return Json::object({{"success", closed && alerts.empty()},
                       {"linkedTo", row["name"]},
                       {"library", run.library.name},
                       {"managedFolder", row["managedFolder"]},
                       {"version", row["version"]},
                       {"steps", run.steps},
                       {"alerts", alerts},
                       {"dialogClosed", closed},
                       {"updatePrompt", prompt},
                       {"_hint", link_hint(closed, !alerts.empty(), prompt)}});
}

// Runs the link command, waits for the picker and reads its table. Without a name it only lists
// what is there; with one it links that row or says that it isn't listed. Each way out after the
// picker was found either cancels it or goes on to press OK.
Json handle_managed_library_link(const Json& args, HandlerContext& context) {
  ManagedRun run = run_managed_command(args, context, ManagedCommand::link, false);
  const std::optional<Json> picker = window_by_title(context, kPicker, 25);
  if (!picker) return picker_missing(run);

  std::vector<TreeItemRow> cells;
  const Json tree_args = Json::object({{"hwnd", (*picker)["hwnd"]}, {"maxDepth", 14}});
  const Json tree = managed_kelo_call(context, "desktop_ui_tree", tree_args, 60);
  collect_tree_items(tree, cells);
  const Json rows = managed_library_rows(cells);
  const std::string name(trim(text_arg(args, "name")));
  // An empty tree is how managed_kelo_call shows a failed call, so it is reported as unread and
  // not as an account without libraries.
  if (name.empty()) return listed(run, *picker, rows, !tree.empty());
  // Points into `rows`, which lives until the end of this function.
  const Json* row = find_row(rows, name);
  // Without onUpdatePrompt the offer to update is answered with cancel.
  return row ? link_to(run, *picker, *row, name, text_arg(args, "onUpdatePrompt", "cancel"))
             : not_listed(run, *picker, rows, name);
}

constexpr std::string_view kManager = "Library Manager";
// Applies to "rows" and to "libraries" separately.
constexpr std::size_t kMostNames = 200;

/// What the window says besides the names of libraries.
constexpr std::string_view kLibraryManagerTexts[] = {"Library Manager",
                                                     "System",
                                                     "Close",
                                                     "Electronics Desktop Widget",
                                                     "Hub Libraries",
                                                     "Public Libraries",
                                                     "Private Libraries",
                                                     "Select an item to see details here"};

// Has two placeholders, both for kManagedServiceName, so the call to fill passes it twice.
constexpr const char* kManagerHint =
    "Hub Libraries = libraries in the Fusion hub (what our bind chain produces, and what Autodesk recommends for "
    "sharing). Private Libraries = {} managed libraries in folders THIS account belongs to. Public Libraries = {}'s "
    "public catalogue. NOTE: the library TABLE is CEF-drawn and invisible to UIA, so libraries[] is normally EMPTY and "
    "that is not a failure - screenshot the hwnd to read the rows. Close it with fusion_close_window when done.";

// The label is also the name of the control that click_button presses, so it has to match the text
// in Fusion. Any word besides "hub" and "public" gives the private tab.
std::string_view tab_label(const std::string& tab) {
  return tab == "hub" ? "Hub Libraries" : tab == "public" ? "Public Libraries" : "Private Libraries";
}

// Follows only "children", unlike collect_tree_items, and stops below depth 10, the maxDepth that
// the tree is asked for. Names of one byte, or of 80 and more, are left out, but their children
// are still visited.
void collect_ui_names(const Json& node, int depth, std::vector<std::string>& names) {
  if (depth > 10 || !node.is_object()) return;
  const std::string name(trim(node["name"].as_text()));
  if (name.size() >= 2 && name.size() < 80) names.push_back(name);
  for (const Json& child : node["children"].items()) collect_ui_names(child, depth + 1, names);
}

// Takes a copy, so the caller's list stays whole. The minimum keeps resize from adding empty
// names: 350 names become 200, 12 stay 12.
Json first_names(std::vector<std::string> names) {
  names.resize(std::min(names.size(), kMostNames));
  return names;
}

/// Nothing when it didn't come up.
std::optional<Json> open_manager(HandlerContext& context, const FusionMainWindow& window, Json& steps) {
  // The tab has to be in front before the second click, which goes to a set point on the ribbon
  // and would hit something else on another tab. Both clicks go into the caller's `steps`, so that
  // a failure still shows where they landed.
  steps.push_back(click_ui_point(context, window, RibbonPoint::manage_tab, "open the MANAGE tab"));
  sleep_secs(1.2);
  steps.push_back(
      click_ui_point(context, window, RibbonPoint::open_icon, "open Library Manager (the OPEN icon's default action)"));
  // Nothing reports when the window is ready, so there is a pause first and then up to 30 seconds
  // of looking for its title.
  sleep_secs(9);
  return window_by_title(context, kManager, 30);
}

// Needs a library in front, since the clicks are aimed at the ribbon of the library editor, but
// doesn't ask whether it is kept in a hub. It opens the window, switches to the tab and returns
// the names that the agent can read there.
Json handle_library_manager(const Json& args, HandlerContext& context) {
  const std::string_view label = tab_label(word_arg(args, "tab", {"private", "hub", "public"}, "private"));
  const FrontDocument front = front_document(context);
  if (!front.is_known) return front.refusal;
  if (!front.is_in_library_editor())
    return failure("not_a_library",
                   fill("A library must be in front; the front document is {} ({}).",
                        {py_str_literal(front.name), front.workspace}),
                   "fusion_open_lbr {lbrPath} first.");
  const std::optional<FusionMainWindow> window = fusion_main_window(context);
  if (!window) refuse("no_fusion_window", "Could not locate Fusion's main window.");

  Json steps = Json::array();
  const std::optional<Json> manager = open_manager(context, *window, steps);
  // The alerts of the last two minutes may tell why the window stayed away.
  if (!manager)
    return Json::object({{"success", false},
                         {"errorCode", "library_manager_missing"},
                         {"steps", steps},
                         {"alerts", recent_alerts(context, 120)}});

  // A failed switch doesn't end the verb: it shows as "ok": false in the steps.
  const bool switched = click_button(context, *manager, label, fill("switch Library Manager to {}", {label}), 40);
  steps.push_back(Json::object({{"step", "tab"}, {"label", label}, {"ok", switched}}));
  // Leaves the tab time to fill before the tree is read.
  sleep_secs(12);

  const Json& hwnd = (*manager)["hwnd"];
  const Json tree = managed_kelo_call(context, "desktop_ui_tree",
                                      Json::object({{"hwnd", hwnd}, {"maxDepth", 10}, {"maxNodes", 600}}), 120);
  std::vector<std::string> names;
  collect_ui_names(tree["root"], 0, names);
  // A second list, because "rows" keeps all the texts of the window while "libraries" loses its
  // fixed ones. The comparison is exact: "System" is dropped, "System Parts" stays.
  std::vector<std::string> libraries = names;
  std::erase_if(libraries, [](const std::string& name) {
    return std::ranges::find(kLibraryManagerTexts, name) != std::end(kLibraryManagerTexts);
  });
  // The window is left open on purpose of the answer: hwnd and screenshotVerb let the caller take
  // a picture of the table and close it afterwards.
  return success({{"tab", label},
                  {"hwnd", hwnd},
                  {"steps", steps},
                  {"rows", first_names(names)},
                  {"libraries", first_names(libraries)},
                  {"tableReadable", !libraries.empty()},
                  {"nodeCount", tree["nodeCount"]},
                  {"screenshotVerb", fill("desktop_screenshot_window {hwnd: {}}", {json_text(hwnd)})},
                  {"_hint", fill(kManagerHint, {kManagedServiceName, kManagedServiceName})}});
}

}  // namespace

// Both handlers are wrapped in drives_editor, which lets one verb at a time work in the editor and
// looks after dialogs that a failed one leaves behind.
VerbTable managed_list_verbs() {
  return {
      {.name = "library_manager", .handler = drives_editor<handle_library_manager>, .owner = "addinOwner"},
      {.name = "managed_library_link", .handler = drives_editor<handle_managed_library_link>, .owner = "addinOwner"},
  };
}
