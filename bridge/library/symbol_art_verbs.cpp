// Verbs that change what a component's symbols draw.

#include "bridge/common/library_edit.h"
#include "bridge/verbs.h"
#include "core/base/arguments.h"
#include "core/base/text.h"
#include "lbr/error.h"
#include "lbr/symbol_art.h"

namespace {

Json add_symbol_art(LibraryDraft& library, const Json& args) {
  const std::optional<std::string> path = arg_str(args, "kicadSym");
  if (!path)
    throw lbr::LbrError::refused(
        "kicadSym is required: the .kicad_sym (on the Fusion machine) carrying the baked outline");
  const FileText file = read_text_file(replace_all(*path, "\\", "/"));
  if (!file)
    throw lbr::LbrError::refused(
        fill("cannot read kicadSym {}: {} (send_files the .kicad_sym to this machine first)", {*path, file.problem}));
  return lbr::lbr_add_symbol_art(library.root, component_arg(args), file.text, flag_arg(args, "clear", true));
}

Json set_visibility(LibraryDraft& library, const Json& args) {
  const std::string parameter = arg_str(args, {"parameter", "paramName"}).value_or("");
  if (parameter.find_first_not_of('>') == std::string::npos)
    throw lbr::LbrError::refused("parameter is required (the attribute to show or hide, e.g. MPN)");
  return lbr::lbr_set_visibility(library.root, component_arg(args), parameter, flag_arg(args, "visible", true));
}

}  // namespace

VerbTable symbol_art_verbs() {
  return {
      {.name = "add_symbol_art", .handler = edits<add_symbol_art>},
      {.name = "set_visibility", .handler = edits<set_visibility>},
  };
}
