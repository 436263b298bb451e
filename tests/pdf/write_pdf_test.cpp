/*
 * Writes small PNG pictures, has write_pdf turn them into a PDF, and reads the result back as
 * text. The tests check page sizes, the offsets in the cross-reference table, the pixels in the
 * compressed stream, and that a failed run leaves the earlier file alone. Each goes through a path
 * whose folder doesn't exist at first, so write_pdf has to create it.
 */
#include "pdf/write_pdf.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <cmath>

#include "core/base/picture.h"
#include "core/base/text.h"
#include "core/system/files.h"
#include "tests/support/temporary_folder.h"

namespace {

class WritePdf : public testing::Test {
 protected:
  /// A picture of one colour.
  PdfPage page(const std::string& name, std::uint32_t width, std::uint32_t height, double dpi) const {
    const Picture picture{width, height, std::vector<std::uint8_t>(std::size_t{width} * height * 3, 77)};
    return {folder.write(name, write_png(picture)), dpi};
  }

  std::string written(const std::vector<PdfPage>& pages) const {
    EXPECT_EQ(write_pdf(path, pages), "");
    return read_file(path).text;
  }

  const TemporaryFolder folder;
  const std::filesystem::path path = folder.path() / "new folder" / "out.pdf";
};

}  // namespace

TEST_F(WritePdf, PagesAreAsLargeAsTheirPictures) {
  struct SizeCase {
    double dpi;
    const char* size;
  };
  // A PDF point is 1/72 inch: 300 pixels at 150 dpi make 300 * 72 / 150 = 144 points. A resolution
  // of 0 or NAN counts as 1 dpi, so 300 * 72 = 21600.
  const SizeCase cases[] = {
      {150, "144.00 96.00"}, {72, "300.00 200.00"}, {0, "21600.00 14400.00"}, {NAN, "21600.00 14400.00"}};
  for (const SizeCase& c : cases) {
    SCOPED_TRACE(c.dpi);
    const std::string pdf = written({page("a.png", 300, 200, c.dpi)});
    EXPECT_TRUE(contains(pdf, fill("/MediaBox [0 0 {}]", {c.size}))) << pdf;
  }
  // An image is drawn into a square of one by one, so the matrix has to stretch it to the page's
  // size.
  EXPECT_TRUE(contains(written({page("a.png", 300, 200, 150)}), "\nq 144.00 0 0 96.00 0 0 cm /Im0 Do Q\n"));
}

TEST_F(WritePdf, TheTableLeadsToEveryObject) {
  for (const std::size_t count : {0, 2}) {
    const std::string pdf = written(std::vector<PdfPage>(count, page("a.png", 4, 4, 72)));
    const std::size_t table = std::stoul(pdf.substr(pdf.find("startxref\n") + 10));
    // Each page takes three objects, two more are shared, and entry 0 is the free one: two pages
    // give 9 entries.
    const std::string head = fill("xref\n0 {}\n0000000000 65535 f \n", {std::to_string(3 * count + 3)});
    EXPECT_EQ(pdf.substr(table, head.size()), head);
    for (std::size_t object = 1; object < 3 * count + 3; ++object) {
      // An entry is exactly 20 bytes long and begins with the object's offset in 10 digits.
      const std::size_t at = std::stoul(pdf.substr(table + head.size() + 20 * (object - 1), 10));
      EXPECT_TRUE(pdf.substr(at).starts_with(std::to_string(object) + " 0 obj\n")) << object;
    }
    EXPECT_TRUE(contains(pdf, count ? "/Kids [3 0 R 6 0 R] /Count 2" : "/Kids [] /Count 0"));
  }
}

TEST_F(WritePdf, HoldsThePixels) {
  const std::string pdf = written({{folder.write("dot.png", write_png({1, 1, {10, 20, 30}})), 72}});
  // The first stream in the file has to be the picture's.
  const std::string stream = pdf.substr(pdf.find("stream\n") + 7);
  // A single pixel has no neighbours to predict it from, so whatever the filter, its bytes are the
  // plain colour.
  std::uint8_t row[4];  // how the row is filtered, and its pixel
  uLongf size = sizeof row;
  uLong from = stream.size();
  // uncompress2 stops where the compressed data ends, so the rest of the PDF behind it does no
  // harm.
  EXPECT_EQ(uncompress2(row, &size, reinterpret_cast<const Bytef*>(stream.data()), &from), Z_OK);
  EXPECT_EQ((std::vector<std::uint8_t>{row[1], row[2], row[3]}), (std::vector<std::uint8_t>{10, 20, 30}));
}

TEST_F(WritePdf, APictureThatCantBeReadLeavesTheOldFile) {
  const std::string before = written({page("a.png", 4, 4, 72)});
  const std::string missing = path_text(folder.path() / "missing.png");
  // The first page is good and differs from the old one, so a file written before the second page
  // failed would show.
  EXPECT_TRUE(write_pdf(path, {page("b.png", 8, 8, 72), {missing, 72}}).starts_with(missing + ": "));
  const auto text = folder.write("text.png", "no picture");
  EXPECT_TRUE(write_pdf(path, {{text, 72}}).starts_with(path_text(text) + ": "));
  EXPECT_EQ(read_file(path).text, before);
}
