// A verb is one row of its area's table. The router joins the tables and does
// around each verb what its row says; it has no branch for a single verb.
#pragma once

#include <string_view>
#include <vector>

#include "core/base/json.h"
#include "core/context.h"

using VerbHandler = Json (*)(const Json& args, HandlerContext& context);

/// What the router does about Fusion's dialogs once the verb has answered.
enum class DialogCheck {
  none,
  errors,  // an error dialog of Fusion turns the answer into a failure
  report,  // modal dialogs are listed on the answer as well
};

/// How a verb's steps in Fusion go with what other callers do there. The router takes the verb's EditorTurn by it.
enum class Turn {
  none,   // one step that changes no design, or none at all
  reads,  // all steps go to the design that the first one found; without a name it waits for whoever keeps one in front
  changes,  // one step: it waits for whoever keeps a design
  keeps,    // several: nobody changes a design in between, and the user's tab comes back at the end
};

struct Verb {
  std::string_view name;  // without "fusion_"
  VerbHandler handler;
  /// The preference that hands the verb to the sidecar when it is "sidecar".
  std::string_view owner = {};
  /// While it runs, Fusion counts as busy with it.
  bool long_operation = false;
  DialogCheck dialogs = DialogCheck::none;
  /// The duration goes into verb-times.jsonl. Off for verbs that answer at once.
  bool timed = true;
  /// The duration also counts as a sample of this estimate.
  std::string_view estimate = {};
  /// The router adds `shell` as the last key unless the handler set it.
  bool adds_shell = true;
  /// The handler has an answer of its own for `args` that are no object, and for slips of its arguments' names.
  bool takes_any_args = false;
  /// The paths of pictures in the answer are gathered under `screenshots`. Off where they are only examples.
  bool lists_pictures = true;
  Turn turn = Turn::none;
  /// It leaves everything as it is; so does each whose `turn` is `reads`, but for one whose entry offers a dryRun.
  bool only_reads = false;
};

using VerbTable = std::vector<Verb>;
