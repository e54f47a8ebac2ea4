// Form fields on pages.
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

namespace {

class Fields : public EditorWindow {};

}  // namespace

TEST_F(Fields, TextFieldsAreGoneToOneAfterTheOther) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R 7 0 R 9 0 R]>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 8 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Annots[5 0 R 6 0 R 7 0 R]>>");
  pdf.Replace(4, "null");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(Left)/Rect[10 10 20 20]>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Btn/T(Middle)/Rect[100 10 110 20]>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(Right)/Rect[180 10 190 20]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[9 0 R]>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(Next)/Rect[10 10 20 20]>>");
  const auto open = [&](const char* name) {
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write(name, pdf.File()))));
    view().SetZoom(16, CTalvekSevoView::Custom);
    view().GoToPageIndex(0);
  };
  const auto shows = [&](int page, double left) {
    return view().viewport()->rect().contains(view().PageRectToClient(page, {left, 10, 10, 10}));
  };
  open("fields.pdf");
  for (const auto& [page, left] : std::vector<std::pair<int, double>>{{0, 10}, {0, 180}, {1, 10}, {0, 10}}) {
    ASSERT_TRUE(run(3298));
    EXPECT_TRUE(shows(page, left)) << page << ", " << left;
  }
  open("others.pdf");
  ASSERT_TRUE(run(3298));
  EXPECT_TRUE(shows(0, 10)) << "another document begins with its first one";
}
