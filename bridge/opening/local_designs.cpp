#include "bridge/opening/local_designs.h"

#include <algorithm>
#include <filesystem>

#include "core/base/text.h"
#include "core/channels/staging.h"
#include "core/context.h"
#include "core/system/clock.h"
#include "core/system/files.h"

namespace {

constexpr double kPollSeconds = 3;

bool is_word_character(char c) {
  const auto byte = static_cast<unsigned char>(c);
  return byte >= 0x80 || (byte >= '0' && byte <= '9') || (byte >= 'a' && byte <= 'z');
}

/// Whether a document is called so: Fusion puts versions and marks around a name, but
/// "Preamp" is not "amp". Both in lower case.
bool bears_name(std::string_view document, std::string_view name) {
  if (name.empty()) return false;
  for (std::size_t at = document.find(name); at != std::string_view::npos; at = document.find(name, at + 1)) {
    const std::size_t end = at + name.size();
    const bool begins = at == 0 || !is_word_character(document[at - 1]) || !is_word_character(name.front());
    const bool ends = end == document.size() || !is_word_character(document[end]) || !is_word_character(name.back());
    if (begins && ends) return true;
  }
  return false;
}

/// The design that was asked for, as Fusion's documents show it.
struct Wanted {
  std::string name;        // in lower case
  std::string other_kind;  // a board of that name is not its schematic

  std::size_t count(const Json& state) const {
    return static_cast<std::size_t>(std::ranges::count_if(state["data"]["documents"].items(), [&](const Json& row) {
      return bears_name(lower(row["name"].as_text()), name) && row["productType"].as_text() != other_kind;
    }));
  }

  bool is_in_front(const Json& state) const {
    return bears_name(lower(state["data"]["activeDocument"].as_text()), name) &&
           state["data"]["productType"].as_text() != other_kind;
  }
};

}  // namespace

LocalDesign open_local_design(HandlerContext& context, const std::string& path, Confirm confirm, int polls,
                              Whose whose) {
  const StagedPath staged = stage_for_fusion(context.settings_dir(), path);
  // A staged copy has another name, and the document is called after the file.
  const std::string file = staged ? staged.path : path;
  const std::string name = path_text(std::filesystem::path(file).stem());
  const bool is_board = lower(file).ends_with(".brd");
  const Wanted wanted{lower(name), is_board ? "SchematicProductType" : "BoardProductType"};
  const Json earlier = context.addin("get_app_state");
  // When Fusion refuses, an older design of that name in front says nothing.
  const std::size_t before = wanted.count(earlier);

  const Json answer = context.addin(
      "execute_text_command",
      Json::object({{"command", "Document.newDesignFromLocal " + file},
                    {"opens", opens(is_board ? "BoardProductType" : "SchematicProductType", whose, file)}}));
  LocalDesign design;
  design.file_stem = name;
  design.accepted = answer["success"].is_true();
  design.error = answer["error"].as_text();
  design.has_changes = answer["errorCode"] == Json("open_document_has_changes");
  if (design.has_changes) {
    design.document = answer["documentName"].as_text();
    return design;
  }
  if (const Json row = document_opened_by(context, answer); !row.is_null()) {
    design.opened = true;
    design.document = row["name"].as_text();
    return design;
  }
  // Something else may have been opened at the same time, so only names tell.
  design.opened = design.accepted && confirm == Confirm::when_refused;
  for (int poll = 0; poll < polls && !design.opened; ++poll) {
    const Json state = context.addin("get_app_state");
    design.opened = wanted.is_in_front(state) && (design.accepted || wanted.count(state) > before);
    if (design.opened) {
      design.document = state["data"]["activeDocument"].as_text();
    } else {
      sleep_secs(kPollSeconds);
    }
  }
  return design;
}

void fit_window(HandlerContext& context) {
  context.addin("execute_text_command", Json::object({{"command", "Electron.run WINDOW FIT;"}}));
}
