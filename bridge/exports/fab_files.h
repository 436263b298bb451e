// The files of a board that is made, as an order and a manufacturing set write them.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/common/design_look.h"
#include "core/base/json.h"

class HandlerContext;
struct BoardFaults;

/// What lies in the folder of an order or a set, by names below it.
struct FolderContent {
  std::vector<std::string> files, others;  // others stay, but for copies of what the user wrote into the own ones
  std::vector<std::filesystem::path> own;
};
/// `own` is how files of an order, or a set, are called; only one that names folders looks into them. Makes the folder
/// where it is missing. Throws Refusal when it can't be read.
FolderContent content_of(const std::string& folder, std::string_view own);

/// Every step runs, whatever became of the one before. Each names the board: the user may have brought another one to
/// the front since the look.
struct FabFiles {
  HandlerContext& context;
  const Json document;
  const DesignLook& look;
  BoardFaults& found;   // what is wrong with the board, whose files are written all the same
  BoardFaults& failed;  // steps, so that files are missing
  Json copies{};        // `keptCopies` of the steps

  Json request_for(const std::string& folder) const;
  /// The answer of a step that writes files.
  Json run(std::string_view step, const std::function<Json()>& write);
  /// {path, files: how many are in it} of the zip with Gerber and drill files; null where there is none.
  Json gerbers(const std::string& folder);
  /// `write` is one of those in bill_of_materials.h.
  Json bill(std::string_view step, DesignWriter write, const std::string& folder);
  /// Whether the cloud has a newer version, as any step may have heard, or the board was changed since the look, while
  /// its files were written: the user may work on it.
  void check_for_changes();
};

/// Has Fusion write ODB++ into args.outputDir; answers its `path`. `board` is what the board module answered for it.
Json write_odb(HandlerContext& context, const Json& args, const Json& board = {});
