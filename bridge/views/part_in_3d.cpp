/*
 * Finds the 3D package to which a library's component is bound and photographs the design behind
 * it. capture_3d_view reads the library's tree, gets the URN from bound_package3d_urn, opens that
 * design, lets photograph fill the answer, closes the design and brings the library forward again.
 * One entry is passed through all of this, and whichever step fails writes its error code there.
 * linked_package3d_urn is the stricter search: it follows the links of the devices only, and a
 * single device without one leaves it empty.
 */
#include "bridge/views/part_in_3d.h"

#include <algorithm>
#include <vector>

#include "bridge/common/front_document.h"
#include "bridge/common/library_edit.h"
#include "bridge/views/body_count.h"
#include "bridge/views/library_in_front.h"
#include "core/base/members.h"
#include "core/base/text.h"
#include "core/channels/scripts.h"
#include "core/context.h"
#include "core/desktop/document_closing.h"
#include "core/desktop/screenshot_files.h"
#include "core/system/clock.h"

namespace {

constexpr int kCloseSeconds = 30;

constexpr const char* kOnlyPlaceholder =
    "No <package3d> is bound in that library, so the only thing to photograph is Fusion's grey Placeholder - refusing "
    "to return that as the 3D artifact.";
constexpr const char* kOnlyPlaceholderHint =
    "Run fusion_build_library_3d (or fusion_bind_library_3d) first, then re-capture. A Placeholder looks like a "
    "successful 3D view in a screenshot, which is why this refuses instead.";
constexpr const char* kOtherInFront =
    "Somebody else brought other documents forward again and again, so the frame does not show the part.";
constexpr const char* kNotBound = "{} has no <package3dinstance> in that library, so there is no 3D body to show.";
constexpr const char* kNotBoundHint = "fusion_build_library_3d (or fusion_bind_library_3d) binds one; then re-capture.";

// URNs are compared as plain text, so a stray space around one would keep a link from finding its
// package.
std::string trimmed_attr(const lbr::LbrElement& element, std::string_view key) {
  return std::string(trim(lbr::lbr_attr_text(element.attributes, key)));
}

/// In any letter case; null when there is none.
const lbr::LbrElement* find_named(const lbr::LbrElement& parent, std::string_view tag, const std::string& name) {
  // Looks at every depth below the parent, not just at its children, and takes the first match.
  for (const lbr::LbrElement* element : lbr::lbr_find_all_deep(parent, tag))
    if (lower(lbr::lbr_name(*element)) == lower(name)) return element;
  return nullptr;
}

/// The URN of the first 3D package that names the footprint, in any letter case; empty when there is none.
std::string package3d_urn_of_footprint(const lbr::LbrElement& root, const std::string& footprint) {
  // The first 3D package that names the footprint settles it. If that one is marked as empty, so
  // is the result, and later ones aren't tried.
  for (const lbr::LbrElement* package3d : lbr::lbr_find_all_deep(root, "package3d"))
    if (find_named(*package3d, "packageinstance", footprint)) return package3d_urn(*package3d);
  return {};
}

/// The 3D package of the library to which the device is linked; null when there is none.
const lbr::LbrElement* find_linked_package3d(const lbr::LbrElement& root, const lbr::LbrElement& device) {
  // A device may have several links. One without a URN, or with a URN that no 3D package of the
  // library has, is passed over for the next.
  for (const lbr::LbrElement* link : lbr::lbr_find_all_deep(device, "package3dinstance")) {
    const std::string urn = trimmed_attr(*link, "package3d_urn");
    if (urn.empty()) continue;
    // The link may hold either URN of the package, the published one or the draft's, so both are
    // compared.
    for (const lbr::LbrElement* package3d : lbr::lbr_find_all_deep(root, "package3d"))
      if (trimmed_attr(*package3d, "urn") == urn || trimmed_attr(*package3d, "wip_urn") == urn) return package3d;
  }
  return nullptr;
}

// Leaves "ok" alone: the entry begins with false, and photograph sets it by its own test.
void note_failure(Json& entry, std::string_view code, std::string_view error, std::string_view hint = {}) {
  entry.set("errorCode", code);
  entry.set("error", error);
  if (!hint.empty()) entry.set("_hint", hint);
}

/// The add-in's answer; Fusion sometimes needs a second try.
Json open_design(HandlerContext& context, const std::string& urn) {
  const Json args = Json::object({{"urn", urn}});
  Json answer = context.addin("open_by_urn", args);
  if (answer["success"].is_true()) return answer;
  // Gives Fusion ten seconds before the second and last try, whose answer goes out whether it
  // succeeded or not.
  sleep_secs(10);
  return context.addin("open_by_urn", args);
}

/// The design, framed, counted and photographed.
void photograph(HandlerContext& context, const Json& design, const std::string& component, double settle_seconds,
                Json& entry) {
  // Both live outside the lambda, so they are still there after look_at. Should it run the steps
  // more than once, the last run counts.
  std::int64_t bodies = 0;
  std::optional<std::string> picture;
  const bool seen = look_at(context, design, [&] {
    // The order matters: first the solid is shown, then the view gets its time to settle, and only
    // then are the bodies counted and the picture taken.
    run_module(context, "documents/show_solid.py", "show", Json::object());
    sleep_secs(settle_seconds);
    bodies = prove_count_f3d_bodies(context).bodies;
    picture = save_screenshot_png(context, component + "_3d");
  });
  // The count and the path are set on failure too, so the caller can see how far it got.
  entry.set("bodies", bodies);
  entry.set("path", picture);
  // All three are needed: the design stayed in view, it has at least one body, and there is a
  // picture.
  entry.set("ok", seen && bodies != 0 && picture);
  // Asked before the bodies, since a count taken while another document was in front says nothing
  // about this part.
  if (!seen)
    note_failure(entry, "wrong_document_captured", kOtherInFront);
  else if (bodies == 0)
    note_failure(entry, "no_bodies", "The bound f3d opened but holds no bodies, so the frame shows no chip.");
}

}  // namespace

// Type "empty" is asked first, so such a package counts as having no body even if it carries a
// URN. Of the other two, the published URN comes before the draft's.
std::string package3d_urn(const lbr::LbrElement& package3d) {
  if (lbr::lbr_attr_text(package3d.attributes, "type") == "empty") return {};
  const std::string urn = trimmed_attr(package3d, "urn");
  return urn.empty() ? trimmed_attr(package3d, "wip_urn") : urn;
}

std::string linked_package3d_urn(const lbr::LbrElement& root, const std::string& component,
                                 const std::string& footprint) {
  // The component is found in any letter case, but the footprint below must match exactly.
  const lbr::LbrElement* deviceset = find_named(root, "deviceset", component);
  if (!deviceset) return {};
  std::string urn;
  for (const lbr::LbrElement& device : lbr::lbr_contents(*deviceset, "devices")) {
    if (lbr::lbr_attr_text(device.attributes, "package") != footprint) continue;
    const lbr::LbrElement* package3d = find_linked_package3d(root, device);
    const std::string linked = package3d ? package3d_urn(*package3d) : "";
    // One unlinked device spoils the whole result. With devices linked to A and to nothing the
    // answer is empty; with links to A and B it is A, the first.
    if (linked.empty()) return {};
    if (urn.empty()) urn = linked;
  }
  return urn;
}

const lbr::LbrElement* find_device_with_footprint(const lbr::LbrElement& root, const std::string& component) {
  const lbr::LbrElement* deviceset = find_named(root, "deviceset", component);
  if (!deviceset) return nullptr;
  // Devices without a package attribute, which have no footprint, are passed over.
  for (const lbr::LbrElement* device : lbr::lbr_find_all_deep(*deviceset, "device"))
    if (!lbr::lbr_attr_text(device->attributes, "package").empty()) return device;
  return nullptr;
}

// Nothing comes back for three different reasons: no such component, no device with a footprint,
// or no URN for it. capture_3d_view answers them alike.
std::optional<BoundPackage3d> bound_package3d_urn(const lbr::LbrElement& root, const std::string& component) {
  const lbr::LbrElement* device = find_device_with_footprint(root, component);
  if (!device) return std::nullopt;

  BoundPackage3d bound{lbr::lbr_attr_text(device->attributes, "package"), {}};
  // The device's own link comes first and is taken as it stands, without a look for its 3D package
  // in the library.
  if (const lbr::LbrElement* instance = lbr::lbr_find_deep(*device, "package3dinstance"))
    bound.urn = trimmed_attr(*instance, "package3d_urn");
  // Without a usable link, a 3D package that names the same footprint will do.
  if (bound.urn.empty()) bound.urn = package3d_urn_of_footprint(root, bound.package);
  return bound.urn.empty() ? std::nullopt : std::optional(bound);
}

Json capture_3d_view(HandlerContext& context, const std::string& component, const std::string& library_path,
                     double settle_seconds) {
  // Begins as a failure without a picture, so each early return below only has to add its reason.
  Json entry = Json::object({{"package", component}, {"view", "3d"}, {"path", nullptr}, {"ok", false}});
  if (library_path.empty()) {
    note_failure(entry, "library_path_required", "The 3d view needs libraryPath to find the part's bound 3D package.");
    return entry;
  }
  const lbr::LbrElement library = read_library_tree(library_path);
  // Tells a library without any 3D package from one where only this component lacks it, as the
  // advice differs. A tree with another root tag goes on to the search for the component.
  if (library.tag == "eagle" && !lbr::lbr_find_deep(library, "package3d")) {
    note_failure(entry, "no_3d_package_bound", kOnlyPlaceholder, kOnlyPlaceholderHint);
    return entry;
  }
  const std::optional<BoundPackage3d> bound = bound_package3d_urn(library, component);
  if (!bound) {
    note_failure(entry, "no_3d_package_bound", fill(kNotBound, {component}), kNotBoundHint);
    return entry;
  }
  entry.set("package3d", bound->package);
  entry.set("urn", bound->urn);

  const Json opened = open_design(context, bound->urn);
  if (!opened["success"].is_true()) {
    note_failure(entry, "open_3d_failed",
                 "Could not open the bound f3d: " + first_chars(text_member(opened, "error", "None"), 160));
    // Opening may have changed what is in front even though it failed, so the library is brought
    // back here as well.
    ensure_library_in_front(context, library_path, 30);
    return entry;
  }
  photograph(context, opened["data"]["documentId"], component, settle_seconds, entry);
  // The design is closed before the library is brought forward. The other way round, closing could
  // still change which tab is in front.
  close_opened(context, opened, kCloseSeconds);
  ensure_library_in_front(context, library_path, 45);
  return entry;
}
