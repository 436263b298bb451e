// What the program knows about the commands of the add-in: one row for each that isn't like most.
#pragma once

#include <string_view>

struct AddinCommand {
  std::string_view name;
  /// How long it may take.
  double seconds = 60;
  /// It may change Fusion's windows, so the user is told of it, and what it left behind is tidied up
  /// (core/lifecycle/etiquette.h).
  bool changes_windows = false;
  /// Fusion may ask something in a dialog meanwhile, which nobody else would answer.
  bool opens_documents = false;
  /// It may change, save or close documents, but for a module that answers that it has changed nothing.
  bool changes_documents = false;
  bool walks_cloud = false;
  /// Done twice, it does no harm.
  bool only_reads = false;
  /// It leaves Fusion as the user had it, so it follows although its verb's time is up.
  bool puts_back = false;
  /// What it shows, as the title of a picture.
  std::string_view shows = {};
  /// What the banner says while it runs as a verb of its own. Those that take pictures have none: it would take room
  /// from the view.
  std::string_view banner = {};
};

/// The command's row; for one without, a row like most. The program's own verbs that show a part have rows, too.
const AddinCommand& addin_command(std::string_view name);
