#include "bridge/opening/imported_board.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/context.h"
#include "core/desktop/open_documents.h"
#include "core/system/files.h"
#include "lbr/element.h"
#include "lbr/error.h"
#include "lbr/fusion_form.h"

namespace {

std::string part_key(const std::string& designator, const std::string& footprint) {
  return upper(designator) + "\n" + upper(footprint);
}

/// Nothing when the file can't be read. Fusion reads more than we do.
std::optional<std::set<std::string>> parts_of_file(const std::string& board_file) {
  std::set<std::string> parts;
  try {
    const lbr::LbrElement root = lbr::lbr_parse_to_read(to_utf8(read_file(board_file).text));
    if (const lbr::LbrElement* board = lbr::lbr_find_deep(root, "board"))
      for (const lbr::LbrElement& part : lbr::lbr_contents(*board, "elements"))
        parts.insert(part_key(lbr::lbr_name(part), lbr::lbr_attr_text(part.attributes, "package")));
  } catch (const lbr::LbrError&) {
    return std::nullopt;
  }
  return parts;
}

Json::Array parts_in_fusion(HandlerContext& context, const Json& document) {
  const Json answer = context.addin("board_info", Json::object({{"documentName", document["documentId"]}}));
  return answer["data"]["summary"]["components"].items();
}

}  // namespace

ImportedBoardSearch::ImportedBoardSearch(Json::Array documents_before, const std::string& board_file)
    : others_(std::move(documents_before)), parts_(parts_of_file(board_file)) {}

std::optional<ImportedBoard> ImportedBoardSearch::look(HandlerContext& context) {
  empty_.clear();
  for (const Json& document : list_open_documents(context.addin_call()).value_or(Json::Array())) {
    if (document["productType"] != Json("BoardProductType") || document["isSaved"].is_true() ||
        document["openedFrom"].is_text() || is_among(others_, document))
      continue;
    Json::Array parts = parts_in_fusion(context, document);
    const bool all_in_file = std::ranges::all_of(parts, [&](const Json& part) {
      return parts_ && parts_->contains(part_key(part["name"].as_text(), part["package"].as_text()));
    });
    if (parts.empty())
      empty_.push_back(document);
    else if (all_in_file)
      return ImportedBoard{document, std::move(parts)};
    else
      others_.push_back(document);
  }
  return parts_ && parts_->empty() ? empty_board() : std::nullopt;
}

std::optional<ImportedBoard> ImportedBoardSearch::empty_board() const {
  return empty_.size() == 1 ? std::optional(ImportedBoard{empty_.front(), {}}) : std::nullopt;
}
