// PDF files made of pictures: each fills a page of its own size.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

struct PdfPage {
  std::filesystem::path picture;  // a PNG file
  double dpi = 72;                // below 1 counts as 1
};

/// Writes the pages in their order. Empty on success, else what went wrong and with
/// which file; then nothing was written.
[[nodiscard]] std::string write_pdf(const std::filesystem::path& path, const std::vector<PdfPage>& pages);
