// Verbs that read, create, clone, rename, remove and equip the components of a library.

#include "bridge/common/library_edit.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/members.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "lbr/component_builder.h"
#include "lbr/component_edits.h"
#include "lbr/component_footprints.h"
#include "lbr/component_reader.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"
#include "lbr/symbol_builder.h"

namespace {

/// Answers what `describe` says about the component.
Json read_component(const LibraryText& library, const Json& args,
                    Json (*describe)(const lbr::LbrElement&, std::string_view)) {
  // Parsing and describing share one try, so an LbrError from either becomes symbol_not_found. The
  // advice to pass symbolName is added only when none was given.
  const std::string name = text_arg(args, "symbolName");
  try {
    Json answer = describe(lbr::lbr_parse_to_read(library.text), name);
    answer.set("success", true);
    return answer;
  } catch (const lbr::LbrError& error) {
    return failure("symbol_not_found", error.what(), name.empty() ? "Pass symbolName, the component to read." : "");
  }
}

Json read_symbol(const LibraryText& library, const Json& args) {
  Json answer = read_component(library, args, lbr::lbr_read_component);
  if (answer["success"].is_true()) answer.set("libraryPath", library.path);
  return answer;
}

Json symbol_prims(const LibraryText& library, const Json& args) {
  Json answer = read_component(library, args, lbr::lbr_component_prims);
  if (answer["success"].is_true()) answer.merge(Json::object({{"mutated", false}, {"libraryPath", library.path}}));
  return answer;
}

Json create_symbol(LibraryDraft& library, const Json& args) { return lbr::lbr_create_symbol(library.root, args); }

Json clone_symbol(LibraryDraft& library, const Json& args) {
  return lbr::lbr_clone_component(library.root, required_text_arg(args, {"from"}), required_text_arg(args, {"to"}));
}

Json rename_symbol(LibraryDraft& library, const Json& args) {
  return lbr::lbr_rename_component(library.root, required_text_arg(args, {"from"}), required_text_arg(args, {"to"}));
}

Json remove_symbol(LibraryDraft& library, const Json& args) {
  return lbr::lbr_remove_component(library.root, component_arg(args));
}

// Shared by set_models and add_models, so that both treat a posted `name` alike.
Json with_component_and_footprint(const Json& args) {
  return under_missing_name(args, "name", {"symbolName", "footprint"});
}

Json set_models(LibraryDraft& library, const Json& posted) {
  const Json args = with_component_and_footprint(posted);
  return lbr::lbr_set_model(library.root, required_text_arg(args, {"symbolName"}),
                            required_text_arg(args, {"footprint"}), arg_str(args, "pinmap"));
}

/// With the library to copy the footprint from, when that is another one.
lbr::LbrModel read_model(const std::string& name, const Json& model, const std::string& own_path) {
  lbr::LbrModel read{name, {}, arg_str(model, "pinmap")};
  // Backslashes become slashes and case is ignored in the comparison: with own_path C:/libs/a.lbr,
  // a posted c:\Libs\A.lbr is the same library. Then, as with no path at all, neither library_text
  // nor library_problem is set, and the footprint is meant to be in the library being edited.
  const std::string path = replace_all(arg_str(model, {"pcblib", "libraryPath", "library"}).value_or(""), "\\", "/");
  if (path.empty() || ascii_iequals(path, own_path)) return read;
  // A file that can't be read does not end the call here. The problem travels with the model, and
  // lbr_add_models gets it together with the others.
  FileText file = read_text_file(path);
  if (file)
    read.library_text = std::move(file.text);
  else
    read.library_problem = fill("{}: {}", {path, read_problem(file)});
  return read;
}

/// A list of footprints, or a single one, by their names or as answers tell them.
Json::Array asked_models(const Json& args) {
  // Three forms become one list. A footprint without `models` makes a single entry that takes the
  // top-level pinmap; a list of models is used as it stands; a single model, such as the text
  // "SOIC-8" without a footprint, is wrapped into a list of one.
  const Json &models = args["models"], &footprint = args["footprint"];
  const bool is_named_alone = !footprint.is_null() && models.items().empty();  // a listed footprint has 3D `models`
  if (is_named_alone) return {Json::object({{"name", footprint}, {"pinmap", args["pinmap"]}})};
  // With both given the models win, and the footprint is reported as ignored instead of being
  // dropped silently.
  if (!footprint.is_null()) ignore_argument("footprint", footprint);
  return models.is_array() || models.is_null() ? models.items() : Json::Array{models};
}

Json add_models(LibraryDraft& library, const Json& posted) {
  const Json args = with_component_and_footprint(posted);
  const std::string component = required_text_arg(args, {"symbolName"});
  std::vector<lbr::LbrModel> models;
  std::size_t number = 0;
  for (const Json& asked : asked_models(args)) {
    // The number goes up for skipped entries too, so models[2] is the third entry as the caller
    // posted it.
    const std::string place = fill("models[{}]", {std::to_string(number++)});
    // A bare text is short for an object with only a name, so the code below has one form to deal
    // with.
    const Json model = asked.is_text() ? Json::object({{"name", asked}}) : asked;
    const auto name = opt_text_member(model, {"name", "footprint", "package"});
    // An entry without a name is reported and passed over; the rest of the list is still added.
    if (!name) {
      ignore_argument(place, model);
      continue;
    }
    // in_list works by its lifetime alone, which covers check_members and read_model for this
    // entry. It has to be made before them.
    const ArgumentPlace in_list(place);
    check_members(model, {"name", "footprint", "package", "pcblib", "libraryPath", "library", "pinmap"});
    models.push_back(read_model(*name, model, library.path));
  }
  // The list can be empty by now; params, comment and description are passed on all the same.
  return lbr::lbr_add_models(library.root, component, models,
                             {args["params"], arg_str(args, "comment"), text_arg(args, "description")});
}

// The work is done by lbr_create_component. Its texts go in as optionals, so one that was not
// posted can be told from an empty one. symbolName may be missing as well, and
// check_default_target then runs before anything is changed.
Json set_params(LibraryDraft& library, const Json& args) {
  if (!arg_str(args, "symbolName")) check_default_target("symbolName");
  return lbr::lbr_create_component(
      library.root, {arg_str(args, "symbolName"), args["params"], arg_str(args, "comment"), arg_str(args, "footprint"),
                     arg_str(args, "pinmap"), arg_str(args, "device")});
}

}  // namespace

// The wrappers hand each handler the library as a text to read or a draft to edit, so the handlers
// neither load nor store it themselves. only_reads stands on the two verbs that get a LibraryText
// and so have no draft to change.
VerbTable component_verbs() {
  return {
      {.name = "add_models", .handler = edits<add_models>},
      {.name = "clone_symbol", .handler = edits<clone_symbol>},
      {.name = "create_symbol", .handler = creates<create_symbol>},
      {.name = "read_symbol", .handler = reads<read_symbol>, .only_reads = true},
      {.name = "remove_symbol", .handler = edits<remove_symbol>},
      {.name = "rename_symbol", .handler = edits<rename_symbol>},
      {.name = "set_models", .handler = edits<set_models>},
      {.name = "set_params", .handler = edits<set_params>},
      {.name = "symbol_prims", .handler = reads<symbol_prims>, .only_reads = true},
  };
}
