/*
 * Makes a STEP body from a part's dimensions: the engine returns the text, this code picks a path
 * and writes it, and the answer joins the write's reply with the engine's fields.
 */
#include "bridge/packages3d/generate_body.h"

#include "bridge/common/design_files.h"
#include "bridge/common/output_folders.h"
#include "bridge/common/run_engine.h"
#include "core/base/arguments.h"
#include "core/base/names.h"
#include "core/base/reply.h"
#include "core/base/text.h"
#include "core/context.h"
#include "core/system/files.h"

namespace {

constexpr std::string_view kHint =
    "Compare bboxMm with the datasheet's body size, then fusion_bind_library_3d {libraryPath, stepPath, deviceset} "
    "binds the file to the component that uses the footprint. The body is in the package's own frame: IPC-7351 zero "
    "orientation, pin 1 top-left, seated on z = 0.";

/// The caller's file, else one that bears the part's name. Bodies without a name don't replace each other.
std::string step_path(HandlerContext& context, const Json& args, const std::string& family) {
  // The ending is compared in lower case: "body.STP" stays as it is, "body.v2" becomes
  // "body.v2.step".
  if (const std::string path = path_arg(args, {"outputPath"}); !path.empty()) {
    const std::string ending = ascii_lower(path);
    return ending.ends_with(".step") || ending.ends_with(".stp") ? path : path + ".step";
  }
  const std::string folder = export_output_dir(context, args, "zurn-bodies") + "/";
  // The same name gives the same path on each run, unlike the nameless case below.
  if (const std::string name = text_arg(args, "name"); !name.empty()) return folder + safe_file_stem(name) + ".step";
  return path_text(free_path(folder + family + ".step"));
}

}  // namespace

Json handle_generate_body(const Json& args, HandlerContext& context) {
  Json body = run_engine("generate_body", Json::object({{"args", args}}));
  // The engine's refusal goes back as it is, before a folder is chosen or a file touched.
  if (!body["success"].is_true()) return body;
  const std::string path = step_path(context, args, body["family"].as_text());
  Json reply = write_keeping_changes(context, path, body["text"].as_text());
  if (!reply["success"].is_true()) return reply;
  // The text is dropped only now, since the write above reads it; the answer carries the path's
  // reply, not the whole file.
  body.erase("text");
  body.set("_hint", kHint);
  return reply.merge(body);
}
