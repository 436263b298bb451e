// Pictures of an open design, each as a page for a PDF file.
#pragma once

#include <string>

#include "core/base/json.h"
#include "pdf/write_pdf.h"

class HandlerContext;

struct DesignPicture {
  PdfPage page;
  std::string problem;  // empty when the picture was made

  explicit operator bool() const { return problem.empty(); }
};

/// How many sheets the design has, by what sch_hierarchy answered; at least one.
std::size_t sheet_count(const Json& hierarchy);
/// One sheet, drawn by Fusion into `folder` under a name that begins with `name`.
DesignPicture picture_sheet(HandlerContext& context, const std::string& design, std::size_t sheet,
                            const std::string& folder, const std::string& name);
/// The board with all its layers.
DesignPicture picture_board(HandlerContext& context, const std::string& design, const std::string& path);
