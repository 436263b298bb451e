#include "pdf/write_pdf.h"

#include <cstdio>
#include <stdexcept>

#include "core/base/numbers.h"
#include "core/base/picture.h"
#include "core/base/text.h"
#include "core/system/files.h"

namespace {

constexpr double kPointsPerInch = 72;

/// The file's text as it grows. Objects are numbered from 1, in the order in which they are added.
class PdfText {
 public:
  void add_object(std::string_view body) {
    offsets_.push_back(text_.size());
    text_ += fill("{} 0 obj\n{}\nendobj\n", {std::to_string(offsets_.size()), body});
  }

  /// `entries` describe the stream.
  void add_stream(std::string_view entries, std::string_view bytes) {
    add_object(fill("<< {}/Length {} >>\nstream\n{}\nendstream", {entries, std::to_string(bytes.size()), bytes}));
  }

  /// The whole file, with the table that says where each object begins.
  std::string finish() {
    const std::string table_at = std::to_string(text_.size());
    const std::string entries = std::to_string(offsets_.size() + 1);
    text_ += fill("xref\n0 {}\n0000000000 65535 f \n", {entries});
    for (const std::size_t offset : offsets_) {
      char entry[32];
      std::snprintf(entry, sizeof entry, "%010zu 00000 n \n", offset);
      text_ += entry;
    }
    text_ += fill("trailer\n<< /Size {} /Root 1 0 R >>\nstartxref\n{}\n%%EOF\n", {entries, table_at});
    return std::move(text_);
  }

 private:
  // The second line tells other programs that the file isn't plain text.
  std::string text_ = "%PDF-1.4\n%\xE2\xE3\xCF\xD3\n";
  std::vector<std::size_t> offsets_;
};

// The catalogue is object 1 and the list of pages object 2; each page then has three.
std::size_t page_object(std::size_t index) { return 3 * index + 3; }

std::string page_list(std::size_t count) {
  std::vector<std::string> references;
  for (std::size_t i = 0; i < count; ++i) references.push_back(std::to_string(page_object(i)) + " 0 R");
  return fill("<< /Type /Pages /Kids [{}] /Count {} >>", {join(references, " "), std::to_string(count)});
}

/// What a PNG file says of its pixels. A PDF reader takes it as it is: it knows PNG's filters.
std::string pixel_stream(std::string_view png) {
  constexpr std::size_t kSignature = 8, kAround = 12;  // a chunk's length, type and checksum stand around its data
  std::string stream;
  for (std::size_t at = kSignature; at + kAround <= png.size();) {
    std::size_t length = 0;
    for (const char byte : png.substr(at, 4)) length = length << 8 | static_cast<unsigned char>(byte);
    if (png.substr(at + 4, 4) == "IDAT") stream += png.substr(at + 8, length);
    at += length + kAround;
  }
  return stream;
}

void add_page(PdfText& pdf, std::size_t index, const Picture& picture, double dpi) {
  const double points_per_pixel = kPointsPerInch / (dpi >= 1 ? dpi : 1);
  const std::string width = fixed_text(picture.width * points_per_pixel, 2);
  const std::string height = fixed_text(picture.height * points_per_pixel, 2);
  const std::string name = "/Im" + std::to_string(index);
  const std::string columns = std::to_string(picture.width);
  const std::size_t object = page_object(index);

  pdf.add_object(
      fill("<< /Type /Page /Parent 2 0 R /MediaBox [0 0 {} {}] /Resources << /XObject << {} {} 0 R >> >> "
           "/Contents {} 0 R >>",
           {width, height, name, std::to_string(object + 1), std::to_string(object + 2)}));
  pdf.add_stream(
      fill("/Type /XObject /Subtype /Image /Width {} /Height {} /ColorSpace /DeviceRGB /BitsPerComponent 8 "
           "/Filter /FlateDecode /DecodeParms << /Predictor 15 /Colors 3 /BitsPerComponent 8 /Columns {} >> ",
           {columns, std::to_string(picture.height), columns}),
      pixel_stream(write_png(picture)));
  pdf.add_stream("", fill("q {} 0 0 {} 0 0 cm {} Do Q", {width, height, name}));
}

Picture load(const std::filesystem::path& path) {
  const FileText file = read_file(path);
  if (!file) throw std::runtime_error(file.problem);
  return read_png_on_white(file.text);
}

std::string with_path(const std::filesystem::path& path, std::string_view problem) {
  return fill("{}: {}", {path_text(path), problem});
}

}  // namespace

std::string write_pdf(const std::filesystem::path& path, const std::vector<PdfPage>& pages) {
  PdfText pdf;
  pdf.add_object("<< /Type /Catalog /Pages 2 0 R >>");
  pdf.add_object(page_list(pages.size()));
  for (std::size_t i = 0; i < pages.size(); ++i) {
    try {
      add_page(pdf, i, load(pages[i].picture), pages[i].dpi);
    } catch (const std::exception& error) {
      return with_path(pages[i].picture, error.what());
    }
  }
  const std::string problem = write_file(path, pdf.finish());
  return problem.empty() ? "" : with_path(path, problem);
}
