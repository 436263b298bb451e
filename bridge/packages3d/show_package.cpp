#include "bridge/packages3d/show_package.h"

#include "bridge/arguments.h"
#include "bridge/library/library_edit.h"
#include "bridge/packages3d/attach_package.h"
#include "bridge/packages3d/package_environment.h"
#include "bridge/packages3d/texts.h"
#include "bridge/reply.h"
#include "bridge/views/editor_turn.h"
#include "bridge/views/fragments.h"
#include "bridge/views/library_in_front.h"
#include "bridge/views/library_view.h"
#include "bridge/views/open_library.h"
#include "core/base/names.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/screenshots.h"

namespace {

constexpr const char* kView = "3d-package";
constexpr std::size_t kLongestName = 60;

const std::string& text(std::string_view key) { return package_text("show", key); }

struct Wanted {
  std::string name, model, library;
  bool is_wrapped = false;  // the library was made for this call

  Json with_wrapper(Json reply) const {
    if (is_wrapped) reply.set("wrappedLibrary", library);
    return reply;
  }
};

bool has_3d_package(const std::string& library) {
  const lbr::LbrElement root = read_library_tree(library);
  return lbr::lbr_find_deep(root, "package3d") != nullptr;
}

/// The caller's footprint, or two pads that carry the model.
std::optional<std::string> footprint_xml(const Json& args, const Wanted& wanted) {
  if (auto given = arg_str(args, "packageXml")) return given;
  if (wanted.model.empty()) return std::nullopt;
  return fill_names(text("carrier"), {{"{N}", xml_attribute_escape(wanted.name)}});
}

Json attach(HandlerContext& context, const Wanted& wanted) {
  Json reply = handle_attach_3d_package(
      context, Json::object({{"filePath", wanted.library}, {"modelPath", wanted.model}, {"packageName", wanted.name}}));
  dialog_report(reply, context);
  if (has_3d_package(wanted.library)) return wanted.with_wrapper(reply).merge(Json::object({{"view", kView}}));

  const std::string why =
      arg_str(reply, {"error", "attachError"}).value_or("attach reported no error but bound nothing");
  Json refusal = failure(
      "3d_attach_failed", text("attach_failed"), {},
      {{"attachError", first_chars(why, 400)}, {"libraryPath", wanted.library}, {"_hint", text("attach_failed_hint")}});
  // Whoever goes on must know of the dialog that is up.
  if (reply["savePending"].is_true()) refusal.set("savePending", true);
  return refusal;
}

Json show(HandlerContext& context, const Wanted& wanted) {
  const Json opened = handle_open_lbr(context, Json::object({{"filePath", wanted.library}}));
  if (!opened["success"].is_true()) return failure_without_code(stage_error("open_lbr", opened));
  if (!has_3d_package(wanted.library))
    return failure_without_code(
        text("not_bound"),
        {{"errorCode", "no_3d_package_bound"}, {"libraryPath", wanted.library}, {"_hint", text("not_bound_hint")}});
  const Json entered = require_library_active(context, wanted.library);
  if (!entered["success"].is_true())
    return failure_without_code(stage_error("Create3DPackage", entered), {{"_hint", text("not_entered_hint")}});

  Json reply = success({{"view", kView}, {"name", wanted.name}, {"libraryPath", wanted.library}});
  const Json shot = screenshot_fusion(context);
  if (shot["success"].is_true() && shot["savedTo"].is_text()) reply.set("screenshot", shot["savedTo"]);
  return wanted.with_wrapper(reply);
}

}  // namespace

Json handle_show_3d_package(HandlerContext& context, const Json& args) {
  Wanted wanted{xml_name_attr(args, "packageXml"), arg_path(args, "stepPath").value_or(""),
                arg_path(args, "libraryPath").value_or("")};
  if (wanted.name.empty()) wanted.name = first_chars(file_word(name_before_extension(wanted.model)), kLongestName);
  if (wanted.name.empty()) return failure_without_code("name required (or derivable from packageXml/stepPath).");

  if (wanted.library.empty()) {
    const std::optional<std::string> footprint = footprint_xml(args, wanted);
    if (!footprint) return failure_without_code(text("no_footprint"), {{"_hint", text("no_footprint_hint")}});
    const WrappedFragment wrapped = wrap_lbr_fragment(context, wanted.name, {std::nullopt, footprint});
    if (!wrapped) return failure_without_code(wrapped.problem);
    wanted.library = wrapped.path;
    wanted.is_wrapped = true;
  }
  const EditorTurn turn;
  return wanted.model.empty() ? show(context, wanted) : attach(context, wanted);
}
