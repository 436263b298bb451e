// The open design that a verb's arguments mean, and having Fusion write files about it.
#pragma once

#include <functional>
#include <string_view>

#include "core/base/json.h"

class HandlerContext;

/// Runs an action of fusion/documents/document_reads.py inside Fusion and answers its reply.
Json docs_script_call(HandlerContext& context, std::string_view action, const Json& args = Json::object());

/// The `args` of a verb that makes files which leave Fusion. Without a name, the add-in then refuses any other design
/// than that on which the caller has worked last.
Json handing_out(Json args);

/// `folder` below the system's temporary one, with a number behind it where another design's files are in there.
std::string asked_design_folder(HandlerContext& context, const Json& args, std::string_view folder);

/// Has Fusion write the board's file "NAME`ending`" into the caller's `outputDir`. Another board's file of that
/// name stays in a copy, and so does what somebody has changed in this one's. `board` is what the board module answered
/// for it, where it was read already.
Json write_design_file(HandlerContext& context, const Json& args, std::string_view ending,
                       const std::function<Json(const Json& args)>& write, const Json& board = {});

/// Has Fusion write a file to the caller's `outputPath`. Without one it is `wanted`, below the system's temporary
/// folder, in which {} stands for the design's name; a number comes behind it where another design's file is.
Json write_single_file(HandlerContext& context, const Json& args, std::string_view wanted,
                       const std::function<Json(const Json& args)>& write);

/// Runs the step that saves the design that `args` mean to the cloud; the files about it stay its own.
Json saving_design(HandlerContext& context, const Json& args, const std::function<Json()>& save);

/// The documents and cloud files of the design that `args` mean; a failure when none is open.
Json open_design_files(HandlerContext& context, const Json& args);
/// The row of the design's open document of that kind ("schematic", "board"), or null.
Json open_document_of_kind(const Json& design, std::string_view kind);
