// Pages that are translated in the window.
#include <QComboBox>

#include "corvan2/page/vnkpagetext.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

namespace {

class TranslateWindow : public EditorWindow {
 protected:
  void open(const char* content) {
    const std::string path = folder().file("translate.pdf");
    const PdfBuilder pdf = PdfBuilder::Page(content, "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
    ASSERT_EQ(vnkWriteFile(path, pdf.File()), 0);
    ASSERT_TRUE(document().OnOpenDocument(QString::fromStdString(path)));
  }
  std::string text() { return istrtoUTF8(vnkPageGetText(dkDocGetPage(document().GetDKDoc(), 0)).text); }
};

}  // namespace

TEST_F(TranslateWindow, ReturnTranslatesAndUndoTakesItBack) {
  open("BT /F 10 Tf 10 80 Td (We are in the red house and it is very good.) Tj ET");
  const std::string before = text();
  const auto takeSpanish = [](QDialog& dialog) {
    auto* list = dialog.findChild<QComboBox*>();
    list->setCurrentIndex(list->findText("Spanish - español"));
    dialog.accept();
  };
  answering({takeSpanish}, [&] { EXPECT_TRUE(run(40358)); });
  EXPECT_NE(text().find("la casa roja"), std::string::npos) << text();
  EXPECT_EQ(document().GetUndoName(), "Translate Page");
  document().Undo();
  EXPECT_EQ(text(), before);
  EXPECT_FALSE(document().CanUndo());
}

TEST_F(TranslateWindow, APageWithoutTextIsntAskedForALanguage) {
  open("0 0 50 50 re f");
  EXPECT_TRUE(messageOf([&] { run(40358); }).startsWith("There is no editable text on this page."));
}
