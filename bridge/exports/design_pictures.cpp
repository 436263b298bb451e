/*
 * Asks Fusion for pictures of sheets and boards and wraps each one as a PDF page with its
 * resolution. Failures come back as text in `problem` beside an empty page, so the picture has to
 * be tested before its page is used. The resolution falls back to a constant when the answer has
 * none.
 */
#include "bridge/exports/design_pictures.h"

#include <algorithm>

#include "bridge/schematic/schematic.h"
#include "core/base/members.h"
#include "core/context.h"

namespace {

constexpr int kSheetWidth = 3000;  // pixels
constexpr double kSheetDpi = 150;
constexpr int kBoardDpi = 300;

}  // namespace

std::size_t sheet_count(const Json& hierarchy) {
  // With no sheets in the answer this gives 1, so a loop over the sheets still tries the first.
  return std::max<std::size_t>(hierarchy["tree"]["sheets"].items().size(), 1);
}

DesignPicture picture_sheet(HandlerContext& context, const std::string& design, std::size_t sheet,
                            const std::string& folder, const std::string& name) {
  const Json answer = run_sch_verb(context, "render_schematic",
                                   Json::object({{"expectDocument", design},
                                                 {"sheet", sheet},
                                                 {"outputDir", folder},
                                                 {"name", name + std::to_string(sheet)},
                                                 {"width", kSheetWidth}}));
  // Success is judged by the path in `png`, as the page can't do without it.
  if (!answer["png"].is_text()) return {{}, opt_text_member(answer, "error").value_or("render failed")};
  return {{answer["png"].as_text(), answer["dpi"].as_double(kSheetDpi)}, {}};
}

DesignPicture picture_board(HandlerContext& context, const std::string& design, const std::string& path) {
  const Json answer = context.addin(
      "export_board_image",
      Json::object({{"outputPath", path}, {"preset", "all"}, {"dpi", kBoardDpi}, {"expectDocument", design}}));
  if (!answer["success"].is_true()) return {{}, opt_text_member(answer, "error").value_or("failed")};
  return {{path, answer["dpi"].as_double(kBoardDpi)}, {}};
}
