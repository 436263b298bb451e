// The 3D packages of a library of many parts: minted one by one, bound in one pass.
#pragma once

#include <cstddef>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/json.h"

class HandlerContext;
class OsHost;

/// Called after each part, minted or failed, with its entry of the answer's `parts`. `done` is 1 for the first.
using BuildProgress = std::function<void(const Json& part, std::size_t done, std::size_t total)>;

struct PartToBuild {
  std::string package, library, model;
  std::string component;  // empty: all on that footprint
  Json placement;
  bool orient = true;
};

/// args.parts. Whoever starts a build reads them first: what is refused here would otherwise end it after packages were
/// saved to the cloud, and on a thread of its own nobody is told what was ignored.
std::vector<PartToBuild> parts_to_build(const Json& args);

/// The file that a build writes: args.outLbrPath, else args.lbrPath.
std::string bound_library_path(const Json& args);

/// Mints args.parts and binds them into args.lbrPath or args.outLbrPath, on the caller's thread:
/// {"success", "cancelled", "boundLbr", "partsBound", "partsTotal", "parts", "screenshots", "opened"}.
/// A failed part doesn't stop the others; a cancel of the run args._cancelKey does, or of `own_run`.
/// `progress` may be empty.
Json build_library_3d_worker(HandlerContext& context, const Json& args, const BuildProgress& progress,
                             const std::string& own_run = {});

/// The answer of fusion_build_library_3d: the id of a run that goes on in the background, or
/// with args.async false the worker's answer. Either shows its progress in Fusion's banner.
Json handle_build_library_3d_start(const Json& args, HandlerContext& context);

/// For start-up, after `mark_orphaned_runs`: no build outlives its program, and one that it left in flight would keep
/// captures refused.
void forget_builds_in_flight(OsHost& host, const std::filesystem::path& settings_dir);

/// What a build calls a footprint's design. "0204/5" gives "0204_5_3d": the cloud takes no "/" in a name.
std::string built_design_name(std::string_view package);
