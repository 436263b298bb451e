/*
 * Shows a library's 3D package in Fusion, or puts a model on a footprint first. The handler
 * settles name, model and library, wraps a footprint into a library when the caller names none,
 * and takes the editor turn. With a model it then goes through the attach verb; without one it
 * opens the library, makes sure that it has become active and adds a picture. A Refusal thrown
 * while showing becomes the answer.
 */
#include "bridge/packages3d/show_package.h"

#include <algorithm>

#include "bridge/common/front_document.h"
#include "bridge/common/library_edit.h"
#include "bridge/common/refusal.h"
#include "bridge/opening/open_library.h"
#include "bridge/packages3d/attach_package.h"
#include "bridge/packages3d/package_environment.h"
#include "bridge/packages3d/texts.h"
#include "bridge/views/fragments.h"
#include "bridge/views/library_in_front.h"
#include "bridge/views/library_view.h"
#include "bridge/views/part_in_3d.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/names.h"
#include "core/base/quoting.h"
#include "core/base/text.h"
#include "core/desktop/dialogs.h"
#include "core/desktop/document_closing.h"
#include "core/editor_turn.h"
#include "core/system/clock.h"

namespace {

constexpr const char* kView = "3d-package";
constexpr std::size_t kLongestName = 60;

const std::string& text(std::string_view key) { return package_text("show", key); }

// Filled in by the handler and only read from then on. The handler initialises the first three by
// position, so their order matters.
struct Wanted {
  std::string name, model, library;
  bool is_wrapped = false;  // the library was made for this call
  bool is_carrier = false;  // its footprint too: two pads that say nothing about the model

  Json with_wrapper(Json reply) const {
    // The caller didn't name this library and learns its path from here.
    if (is_wrapped) reply.set("wrappedLibrary", library);
    return reply;
  }
};

/// Whether the library has one on that footprint; on any for an empty name.
bool has_3d_package(const lbr::LbrElement& root, const std::string& footprint = {}) {
  return std::ranges::any_of(lbr::lbr_find_all_deep(root, "package3d"), [&](const lbr::LbrElement* package3d) {
    // With a footprint, the package must list it among its packageinstances. An entry without a
    // URN doesn't count as a 3D package in either case.
    const bool is_meant = footprint.empty() || lbr::lbr_find_named(lbr::lbr_contents(*package3d, "packageinstances"),
                                                                   "packageinstance", footprint);
    return is_meant && !package3d_urn(*package3d).empty();
  });
}

/// The caller's footprint, or two pads that carry the model.
std::optional<std::string> footprint_xml(const Json& args, const Wanted& wanted) {
  // The caller's footprint goes before the two pads. Without a model the pads would have nothing
  // to carry, so there is no footprint at all then.
  if (auto given = arg_str(args, "packageXml")) return given;
  if (wanted.model.empty()) return std::nullopt;
  // The name ends up inside XML, so it is escaped.
  return fill_names(text("carrier"), {{"{N}", xml_escape(wanted.name)}});
}

// Success is judged by the library as well as by the reply: when the attach verb reports a failure
// but the library now has a 3D package, the answer is still the attach reply, with the view added.
Json attach(HandlerContext& context, const Wanted& wanted) {
  const double began_at = now_secs();
  Json reply = handle_attach_3d_package(Json::object({{"filePath", wanted.library},
                                                      {"modelPath", wanted.model},
                                                      {"packageName", wanted.name},
                                                      {"orient", !wanted.is_carrier}}),
                                        context);
  dialog_report(reply, context, began_at);
  // The model is on its footprint, but nothing is bound before the caller has confirmed Fusion's Save dialog.
  if (reply["success"].is_true() || has_3d_package(read_library_tree(wanted.library)))
    return wanted.with_wrapper(reply).merge(Json::object({{"view", kView}}));

  // The answer always has a reason: a reply without any error text gets a fixed one, and a long
  // one is cut to 400 characters.
  const std::string why =
      opt_text_member(reply, {"error", "attachError"}).value_or("attach reported no error but bound nothing");
  Json refusal = failure(
      "3d_attach_failed", text("attach_failed"), {},
      {{"attachError", first_chars(why, 400)}, {"libraryPath", wanted.library}, {"_hint", text("attach_failed_hint")}});
  // Whoever goes on must know of the dialog that is up.
  if (reply["savePending"].is_true()) refusal.set("savePending", true);
  return refusal;
}

/// The first of these footprints that has a 3D package; the others still have Fusion's Placeholder.
std::optional<std::string> first_bound(const lbr::LbrElement& root, const std::vector<std::string>& footprints) {
  // The order of the list decides when several footprints are bound.
  for (const std::string& footprint : footprints)
    if (has_3d_package(root, footprint)) return footprint;
  return std::nullopt;
}

Json not_bound(const Wanted& wanted, const lbr::LbrElement& root, const std::vector<std::string>& meant) {
  // The library may have a 3D package on some other footprint. The message then names the ones
  // that were meant, as in "A or B", instead of saying that nothing is bound.
  const bool others_are_bound = !meant.empty() && has_3d_package(root);
  return plain_failure(
      others_are_bound ? fill(text("footprint_not_bound"), {join(meant, " or ")}) : text("not_bound"),
      {{"errorCode", "no_3d_package_bound"}, {"libraryPath", wanted.library}, {"_hint", text("not_bound_hint")}});
}

Json show(HandlerContext& context, const Wanted& wanted) try {
  const lbr::LbrElement root = read_library_tree(wanted.library);
  const std::vector<std::string> meant = footprints_meant(wanted.library, wanted.name);
  // When no footprint is known to be meant, all packages of the library are tried, and the reply
  // warns that another one is shown instead.
  const std::optional<std::string> bound =
      first_bound(root, meant.empty() ? list_library_file(wanted.library).packages : meant);
  // From here on `source` is the file that gets opened and must become active; the replies still
  // name the caller's own library.
  const std::string source = bound ? library_beginning_with(context, wanted.library, *bound) : wanted.library;
  const Json opened = handle_open_lbr(Json::object({{"filePath", source}}), context);
  // An answer whose command never ran is passed on as it is; other failures are wrapped with the
  // name of their stage.
  if (opened["commandRan"].is_false()) return opened;
  if (!opened["success"].is_true()) return stage_failure("open_lbr", opened);
  // Refused only after the opening, so that the library is in front for the caller even when it
  // has no 3D package to show.
  if (!bound) return not_bound(wanted, root, meant);
  const Json entered = require_library_active(context, source, opened["data"]["documentId"]);
  if (!entered["success"].is_true()) return stage_failure("Create3DPackage", entered, text("not_entered_hint"));

  Json reply =
      success({{"view", kView}, {"name", wanted.name}, {"footprint", *bound}, {"libraryPath", wanted.library}});
  if (meant.empty()) reply.set("warnings", Json::array({fill(text("shown_instead"), {wanted.name, *bound})}));
  add_picture(context, generator_of(entered), reply);
  document_opened_by(context, entered);  // notes the generator's design as scratch
  return wanted.with_wrapper(reply);
} catch (Refusal& refusal) {
  return std::move(refusal.reply);
}

}  // namespace

Json handle_show_3d_package(const Json& args, HandlerContext& context) {
  Wanted wanted{xml_name_attr(args, "packageXml"), arg_path(args, "stepPath").value_or(""),
                arg_path(args, "libraryPath").value_or("")};
  // Without a name in packageXml the model's file name serves, without its extension and cut to 60
  // characters.
  if (wanted.name.empty()) wanted.name = first_chars(file_word(name_before_extension(wanted.model)), kLongestName);
  if (wanted.name.empty()) return plain_failure("name required (or derivable from packageXml/stepPath).");

  if (wanted.library.empty()) {
    const std::optional<std::string> footprint = footprint_xml(args, wanted);
    if (!footprint) return plain_failure(text("no_footprint"), {{"_hint", text("no_footprint_hint")}});
    const WrappedFragment wrapped = wrap_lbr_fragment(context, wanted.name, {std::nullopt, footprint});
    if (!wrapped) return plain_failure(wrapped.problem);
    wanted.library = wrapped.path;
    wanted.is_wrapped = true;
    // Without packageXml, footprint_xml has just filled in the two pads.
    wanted.is_carrier = !arg_str(args, "packageXml");
  }
  // Held until the function returns, so it spans the whole of show or attach; the wrapping before
  // it needs no turn.
  const EditorTurn turn;
  return wanted.model.empty() ? show(context, wanted) : attach(context, wanted);
}
