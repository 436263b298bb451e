// Verbs that show a library, or a part of it, in Fusion's editor.

#include <algorithm>
#include <optional>

#include "bridge/common/documents_of_files.h"
#include "bridge/common/front_document.h"
#include "bridge/common/view_manners.h"
#include "bridge/opening/open_library.h"
#include "bridge/verbs.h"
#include "bridge/views/fragments.h"
#include "bridge/views/library_view.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/quoting.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/editor_turn.h"
#include "core/system/clock.h"
#include "core/system/files.h"
#include "lbr/error.h"
#include "lbr/listing.h"

namespace {

// The limit is inclusive: four open documents already bring the hint on tabs, three don't.
constexpr std::size_t kManyDocuments = 4;

constexpr const char* kSymbolWrapped =
    "Bare symbol was wrapped in a generated library at {} (a deviceset with one gate was synthesized so the Library "
    "Manager lists it). To pair it with a footprint, re-call with both symbolXml and packageXml.";
constexpr const char* kPackageWrapped = "Bare footprint was wrapped in a generated library at {}.";
constexpr const char* kNo3d =
    "This library has NO package3d, so Fusion renders a grey Placeholder slab in the 3D pane - that is not a captured "
    "3D artifact. Run fusion_bind_library_3d {libraryPath, stepPath} FIRST, then re-open. (fusion_create_library does "
    "the whole chain for you.)";
constexpr const char* kUnknown3d =
    "Could not read the .lbr to tell whether a package3d is bound; if the 3D pane shows a grey Placeholder, run "
    "fusion_bind_library_3d first.";
constexpr const char* kManyDocumentsHint =
    "{} documents are open in Fusion. show_library deliberately leaves the library on screen, so a batch of calls "
    "accumulates tabs - close them with fusion_close_all_documents between runs.";
constexpr const char* kOtherInFront =
    "opened {} but the ACTIVE document is {} - the view you would screenshot is not the library.";
constexpr const char* kOtherInFrontHint =
    "Fusion switched or left another tab in front. Re-call fusion_show_library {libraryPath} once; if it repeats, "
    "close the stray document (fusion_close_document) and retry.";

constexpr const char* kOpenFirstHint =
    "Pass libraryPath (WINDOWS .lbr path) to open it; name alone only handles the already-open case.";

// Backslashes become slashes, so C:\parts\a.lbr goes on as C:/parts/a.lbr. Empty without the
// argument, which the callers take as "no path given".
std::string library_path(const Json& args) { return replace_all(text_arg(args, "libraryPath"), "\\", "/"); }

// One part

struct PartVerb {
  // Handed on to show_library_view, which takes it as the ending of EDIT.
  std::string_view view;
  // The argument with the XML of this verb's own kind. The name can come from it, and only its
  // presence makes show_part pass a fragment on.
  const char* fragment_key;
  // Has one {} for the path of the generated library.
  const char* wrapped_hint;
};

// Settles the name first, since opening and showing both need it. Then it opens the library or
// wraps the fragment, and last shows the part in whichever library came out of that.
Json show_part(const Json& args, HandlerContext& context, const PartVerb& verb) {
  const std::string name = xml_name_attr(args, verb.fragment_key);
  if (name.empty())
    return plain_failure(fill("name required (or a {} fragment with a name attribute).", {verb.fragment_key}));
  LibraryFragment fragment;
  // The verb's own fragment decides. show_footprint with nothing but symbolXml leaves the fragment
  // empty, while with packageXml as well it passes both.
  if (args[verb.fragment_key].is_text()) {  // the other one then makes a whole component of it
    if (arg_str(args, "symbolXml")) fragment.symbol = text_arg(args, "symbolXml");
    if (arg_str(args, "packageXml")) fragment.package = text_arg(args, "packageXml");
  }
  // Gets the raw arguments too, so a libraryPath among them reaches it beside the fragment.
  const OpenedLibrary opened = open_library_or_fragment(context, args, fragment, name);
  if (!opened.refusal.is_null()) return opened.refusal;

  // A generated library comes before libraryPath, because the part was just written there and
  // needn't be in the other one.
  std::string library = opened.wrapped.empty() ? library_path(args) : opened.wrapped;
  // With neither of the two the library remembered last serves. If that is empty as well,
  // show_library_view takes the library in front.
  if (library.empty()) library = last_library_path(context);
  Json reply = show_library_view(context, name, verb.view, library);
  // Only a success gets the note on the wrapping; a failure goes out just as show_library_view
  // made it.
  if (!opened.wrapped.empty() && reply["success"].is_true()) {
    reply.set("wrappedLibrary", opened.wrapped);
    reply.set("_hint", fill(verb.wrapped_hint, {opened.wrapped}));
  }
  return reply;
}

Json show_symbol(const Json& args, HandlerContext& context) {
  return show_part(args, context, {"sym", "symbolXml", kSymbolWrapped});
}

Json show_footprint(const Json& args, HandlerContext& context) {
  return show_part(args, context, {"pac", "packageXml", kPackageWrapped});
}

// The whole library

struct ShownLibrary {
  Json id = {};       // of its document
  // Null means that the library was shown. show_library tests this one and not the id.
  Json refusal = {};  // the verb's answer when it couldn't be shown
};

bool is_library(const Json& document) { return contains(document["productType"].as_text(), "Library"); }

/// A part of the name will do: the answer tells the whole.
bool is_named(const FrontDocument& front, std::string_view name) { return contains(lower(front.name), lower(name)); }

/// The open library of that name comes before the one in front, whose name may only contain it.
ShownLibrary show_open_library(HandlerContext& context, const std::string& name) {
  // Read before anything is activated. The steps below need it as it was: to go back to that
  // document, and to compare its name when no open library answers to the one asked for.
  const FrontDocument front = front_document(context);
  const auto library = std::ranges::find_if(front.documents, is_library);
  if (library != front.documents.end()) {
    // Asks with the product type that an open library really has, so that a design of the same
    // name isn't what is wanted.
    const Json shown =
        context.addin("activate_document", Json::object({{"name", name}, {"productType", (*library)["productType"]}}));
    // Several documents fit the name. Taking one would be a guess, so the caller gets that answer
    // unchanged and can choose.
    if (shown["errorCode"] == Json("ambiguous_document")) return {.refusal = shown};
    if (is_library(shown["data"])) return {.id = shown["data"]["documentId"]};
    // Only a design has that name, and nobody asked for it.
    if (shown["success"].is_true())
      context.addin("activate_document", Json::object({{"name", front.id}, {"comesBack", true}}));
  }
  // The looser test comes last: "parts" is content with a library called "MyParts" if that was in
  // front when the call began.
  if (contains(front.product_type, "Library") && is_named(front, name)) return {.id = front.id};
  return {.refusal = plain_failure(
              fill("library {} is not the active document and no libraryPath was given", {py_str_literal(name)}),
              {{"_hint", kOpenFirstHint}})};
}

// Opens the file through the same handler as the verb for opening, and waits until the tabs have
// settled. Whether the library really is in front is for show_library to check.
ShownLibrary open_library(HandlerContext& context, const std::string& path) {
  const Json opened = handle_open_lbr(Json::object({{"filePath", path}}), context);
  // The command never ran, so its answer already says why and goes out whole. An answer without
  // this member doesn't count as that case and meets the next test.
  if (opened["commandRan"].is_false()) return {.refusal = opened};
  if (!opened["success"].is_true())
    return {.refusal = plain_failure("open_lbr failed: " + first_chars(text_member(opened, "error", "None"), 150))};
  // Comes after both refusals, so a library that failed to open isn't remembered.
  remember_library(context, path);
  sleep_secs(2);  // Fusion may still turn to another tab
  return {.id = opened["data"]["documentId"]};
}

// Both names stand in the message and again as members of their own, so a caller can compare them
// without reading the text.
Json other_in_front(const std::string& wanted, const std::string& document) {
  return failure("library_not_active", fill(kOtherInFront, {py_str_literal(wanted), py_str_literal(document)}),
                 kOtherInFrontHint, {{"activeDocument", document}, {"expected", wanted}});
}

/// Null when the library can't be read.
Json has_3d_package(const std::string& path) {
  // There are three answers: true with at least one 3D package, false for a library that was read
  // and has none, and null when that can't be told. library_shown has a hint of its own for the
  // last two.
  const FileText file = read_file(path);
  try {
    return file ? Json(!lbr::lbr_list_library(file.text).packages3d.empty()) : Json();
  } catch (const lbr::LbrError&) {
    // The file was read but isn't a library that the parser accepts. That must not look like
    // false, which would tell the user to bind a 3D package.
    return {};
  }
}

/// `path` is empty for a library that was open already.
Json library_shown(HandlerContext& context, const FrontDocument& front, const std::string& path) {
  // Without a path there is no file to look into. The answer then has null for threeDBound, and
  // neither hint on 3D is given.
  const Json bound = path.empty() ? Json() : has_3d_package(path);
  Json reply = success({{"view", "library"},
                        {"activeDocument", front.name.empty() ? Json() : Json(front.name)},
                        {"threeDBound", bound}});
  if (bound.is_false()) reply.set("_hint", kNo3d);
  if (bound.is_null() && !path.empty()) reply.set("_hint", kUnknown3d);
  if (const std::size_t count = front.documents.size(); count >= kManyDocuments) {
    reply.set("openDocuments", count);
    reply.set("_hintDocs", fill(kManyDocumentsHint, {std::to_string(count)}));
  }
  // Comes last, to add the picture of the document in front to an answer that is otherwise
  // complete.
  add_picture(context, front.id, reply);
  return reply;
}

// A path decides what gets opened, and a name beside it only checks the result. A name alone looks
// among the documents that are open already.
Json show_library(const Json& args, HandlerContext& context) {
  const std::string path = library_path(args), name(trim(text_arg(args, "name")));
  if (path.empty() && name.empty()) return plain_failure("libraryPath or name required.");
  // Lives until the function returns, so that opening, checking and photographing all fall within
  // one turn.
  const EditorTurn turn;
  const ShownLibrary shown = path.empty() ? show_open_library(context, name) : open_library(context, path);
  if (!shown.refusal.is_null()) return shown.refusal;

  // Read anew after the switch, because what counts is the document that the picture would show
  // now. With a path alone the name is empty, and the check below rests on contains() finding an
  // empty text in any name.
  const FrontDocument front = front_document(context);
  // Whoever gives a name beside the path wants the library of that name only.
  const bool is_in_front = path.empty() ? shown.id == Json(front.id) : front.shows(shown.id) && is_named(front, name);
  // Refuses only when the front document has a name and is the wrong one. If Fusion names none,
  // the answer still goes out, with null for activeDocument.
  if (!front.name.empty() && !is_in_front)
    return other_in_front(name.empty() ? library_document_name(path) : name, front.name);
  return library_shown(context, front, path);
}

}  // namespace

// The two verbs for a part share one estimate, while show_library names none. Each handler runs
// inside as_a_view.
VerbTable library_view_verbs() {
  // A library with errors opens an Error dialog, and the command reports success all the same.
  constexpr DialogCheck errors = DialogCheck::errors;
  return {
      {.name = "show_footprint",
       .handler = as_a_view<show_footprint>,
       .dialogs = errors,
       .estimate = "show_library_view"},
      {.name = "show_library", .handler = as_a_view<show_library>, .dialogs = errors},
      {.name = "show_symbol", .handler = as_a_view<show_symbol>, .dialogs = errors, .estimate = "show_library_view"},
  };
}
