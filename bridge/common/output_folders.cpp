/*
 * Settles where output files go and turns caller paths into absolute text, so that this process
 * and Fusion, each with a working folder of its own, mean the same file.
 */
#include "bridge/common/output_folders.h"

#include "core/base/arguments.h"
#include "core/base/reply.h"
#include "core/context.h"
#include "core/system/files.h"
#include "core/system/paths.h"
#include "os-win/os_host.h"

std::string export_output_dir(HandlerContext& context, const Json& args, std::string_view default_folder) {
  // Fusion writes some of the files, and has another working folder.
  if (const auto folder = arg_path(args, "outputDir"))
    return is_absolute_path(*folder) ? *folder : path_text(absolute_path(*folder));
  return path_text(context.host().temp_dir() / default_folder);
}

Json with_whole_paths(Json args) {
  // A key for which `arg_path` finds nothing is left as it was, so no path is made up for it.
  for (const char* key : {"outputPath", "outputDir"})
    if (const auto path = arg_path(args, key)) args.set(key, path_text(absolute_path(*path)));
  return args;
}

Json write_failed(const std::string& path, const std::string& problem) {
  return failure("write_failed", path + ": " + problem);
}
