#include "bridge/views/attributes.h"

#include <algorithm>
#include <cctype>
#include <chrono>
#include <future>
#include <optional>

#include "bridge/common/documents_of_files.h"
#include "bridge/common/front_document.h"
#include "bridge/common/part_names.h"
#include "bridge/opening/open_library.h"
#include "bridge/views/library_in_front.h"
#include "bridge/views/library_view.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/channels/addin_client.h"
#include "core/context.h"
#include "core/desktop/blocking_dialogs.h"
#include "core/desktop/dialog_closing.h"
#include "core/desktop/dialog_owner.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/screenshot_files.h"
#include "core/editor_turn.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "lbr/error.h"
#include "lbr/parts.h"

namespace {

constexpr double kCommandSeconds = 45;

constexpr const char* kNoDialog =
    "ATTRIBUTE did not raise the Variant Attributes dialog (a deviceset with no device, or the device "
    "editor did not take focus). attributes in this reply is still complete.";
constexpr const char* kDialog =
    "text is the whole table read through UI Automation (full values). The screenshot shows Fusion's own dialog, where "
    "the DEFAULT column truncates long URLs.";
constexpr const char* kStillOpen =
    "The dialog is still open and holds Fusion up: fusion_dismiss_blocking_dialogs closes it.";
constexpr const char* kOnScreen =
    "the DEVICE editor for the deviceset (symbol, Packages table with the Mapped check, footprint and 3D previews)";
constexpr const char* kTableWasOnScreen =
    ", then Fusion's own Variant Attributes table, opened and closed by the bridge";
constexpr const char* kRecording =
    "To film the table: call this verb with {dialog:false}, start desktop_record_window_start on Fusion, run "
    "fusion_electron_run ATTRIBUTE from a second call, record the dialog's own hwnd from fusion_state.dialogs[], then "
    "desktop_ui_click Cancel. A recording of the main window does not include an owned dialog.";
constexpr const char* kHint =
    "attributes = the component's metadata from the library file, both EAGLE <attribute> and Fusion <att_value> "
    "dialects, full values. variantAttributesDialog.text is the same table as Fusion shows it, read by UI Automation, "
    "and its screenshot is the dialog itself. {}Pass dialog:false to skip it.";

struct Component {
  std::string name = {};  // as the library spells it
  Json attributes = {};   // {deviceset, variants}; null for one that is read from no file
  Json library = {};      // the id of its document; null for the one in front
  Json refusal = {};      // why the verb ends here, if it does
};

Json attributes_of(const lbr::LbrPartsDeviceset& component) {
  Json variants = Json::array();
  for (const lbr::LbrVariant& variant : component.variants) {
    Json attributes = Json::object();
    for (const auto& [key, value] : variant.attributes) attributes.set(key, value);
    variants.push_back(Json::object({{"variant", variant.full_name}, {"attributes", attributes}}));
  }
  return Json::object({{"deviceset", component.name}, {"variants", variants}});
}

Component read_component(const std::string& library_path, const std::string& wanted) {
  const FileText file = read_file(library_path);
  if (!file)
    return {.refusal = failure("library_unreadable", fill("could not read {}: {}", {library_path, file.problem}))};
  lbr::LbrLibraryParts parts;
  try {
    parts = lbr::lbr_library_parts(file.text);
  } catch (const lbr::LbrError& error) {
    return {.refusal = failure("library_unreadable", error.what())};
  }
  std::vector<std::string> names;
  for (const lbr::LbrPartsDeviceset& component : parts.devicesets) names.push_back(component.name);
  const std::string* name = lbr::str_list_find_ci(names, wanted);
  if (!name)
    return {.refusal = Json::object({{"success", false},
                                     {"errorCode", "deviceset_not_in_library"},
                                     {"deviceset", wanted},
                                     {"available", names},
                                     {"error", fill("{} is not in {}", {wanted, library_path})}})};
  return {.name = *name,
          .attributes = attributes_of(*std::ranges::find(parts.devicesets, *name, &lbr::LbrPartsDeviceset::name))};
}

/// The refusal when the library can't be brought into the editor.
std::optional<Json> open_library(HandlerContext& context, const std::string& library_path, const Json& attributes) {
  const Json opened = handle_open_lbr(Json::object({{"filePath", library_path}}), context);
  if (opened["commandRan"].is_false()) return opened;
  if (!opened["success"].is_true())
    return Json::object(
        {{"success", false}, {"errorCode", "open_lbr_failed"}, {"error", opened["error"]}, {"attributes", attributes}});
  sleep_secs(1);
  const LibraryInFront in_front = ensure_library_in_front(context, library_path, 30);
  if (in_front) return std::nullopt;
  return library_not_active(library_path, in_front).merge(Json::object({{"attributes", attributes}}));
}

/// From the library's file, which then is open in Fusion; without a path from the library in front.
Component find_component(HandlerContext& context, const Json& args, const std::string& wanted) {
  if (const auto library_path = arg_path(args, "libraryPath")) {
    Component component = read_component(*library_path, wanted);
    if (!component.refusal.is_null()) return component;
    component.refusal = open_library(context, *library_path, component.attributes).value_or(Json());
    component.library = document_of_library(front_document(context).documents, *library_path)["documentId"];
    return component;
  }
  const std::optional<LibraryNames> names = LibraryNames::in_front(context);
  const ResolvedName name = names ? names->resolve(wanted, "dev") : ResolvedName{wanted, {}};
  return {.name = name.name, .refusal = name.refusal};
}

/// The refusal when the component's editor can't be shown.
std::optional<Json> show_in_editor(HandlerContext& context, const Component& component) {
  const Json library = Json::object({{"documentId", component.library}});
  const Json edit = context.addin("electron_run", edit_command(component.name, "dev").merge(library));
  if (!edit["success"].is_true())
    return Json::object(
        {{"success", false},
         {"errorCode", "device_editor_failed"},
         {"attributes", component.attributes},
         {"error", fill("EDIT {}.dev failed: {}", {component.name, text_member(edit, "error", "unknown")})},
         {"_hint", "A library must be the active document (pass libraryPath, or fusion_open_lbr first)."}});
  sleep_secs(1.2);
  context.addin("electron_run", Json::object({{"command", "WINDOW FIT"}}).merge(library));
  return std::nullopt;
}

std::optional<Json> find_attributes_dialog(HandlerContext& context) {
  for (const Json& dialog : detect_blocking_dialogs(context))
    if (contains(dialog["title"].as_text(), "Attributes")) return dialog;
  return std::nullopt;
}

std::string dialog_text(HandlerContext& context, std::int64_t hwnd) {
  std::vector<std::string> texts;
  for (const Json& control : read_controls(context, hwnd))
    if (!control_is_button(control)) texts.push_back(control["name"].as_text());
  return join(texts, " ");
}

/// "R-0603/10K" as a part of a file's name.
std::string plain_letters(std::string name) {
  for (char& c : name)
    if (!std::isalnum(static_cast<unsigned char>(c))) c = '_';
  return name;
}

/// Opens Fusion's table, reads and photographs it, and closes it again.
Json read_table(HandlerContext& context, const Component& component, bool with_picture) {
  const WorkInFusion work(context);  // the dialog is the program's, whoever else works in Fusion
  // The command doesn't answer while the dialog that it opens is up.
  std::future<void> command = std::async(std::launch::async, [context, library = component.library]() mutable {
    const Json line = Json::object({{"command", "ATTRIBUTE"}, {"confirm", "no"}, {"documentId", library}});
    addin_post(context, "electron_run", line, kCommandSeconds);
  });
  std::optional<Json> dialog;
  bool is_over = false;
  while (!dialog && !is_over) {
    sleep_secs(0.5);
    is_over = command.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    dialog = find_attributes_dialog(context);
  }
  if (!dialog) return Json::object({{"opened", false}, {"note", kNoDialog}});

  const std::int64_t hwnd = (*dialog)["hwnd"].as_int();
  const std::string text = dialog_text(context, hwnd);
  std::optional<std::string> picture;
  if (with_picture) picture = save_screenshot_png(context, "variant-attributes_" + plain_letters(component.name), hwnd);
  const bool closed = close_dialog(context, hwnd).closed;
  return Json::object({{"opened", true},
                       {"closed", closed},
                       {"title", (*dialog)["title"]},
                       {"hwnd", hwnd},
                       {"text", text},
                       {"screenshot", picture},
                       {"note", closed ? kDialog : kStillOpen}});
}

}  // namespace

Json handle_show_attributes(const Json& args, HandlerContext& context) {
  const std::string wanted(trim(text_arg(args, "deviceset")));
  if (wanted.empty())
    return failure("deviceset_required", "deviceset is required (the component's name in the library).",
                   "fusion_library_parts {libraryPath} lists the devicesets of a library.");
  const EditorTurn turn;
  const Component component = find_component(context, args, wanted);
  if (!component.refusal.is_null()) return component.refusal;
  if (const auto refusal = show_in_editor(context, component)) return *refusal;

  const bool with_pictures = !args["capture"].is_false();
  std::optional<std::string> picture;
  if (with_pictures)
    look_at(context, component.library, [&] { picture = save_screenshot_png(context, "attributes_" + wanted); });
  const Json table =
      args["dialog"].is_false() ? Json::object({{"opened", false}}) : read_table(context, component, with_pictures);
  return success({{"deviceset", wanted},
                  {"attributes", component.attributes},
                  {"deviceEditor", true},
                  {"screenshot", picture},
                  {"variantAttributesDialog", table},
                  {"onScreen", std::string(kOnScreen) + (table["closed"].is_true() ? kTableWasOnScreen : "")},
                  {"recording", kRecording},
                  {"_hint", fill(kHint, {table["closed"].is_true() ? "The dialog is already closed. " : ""})}});
}
