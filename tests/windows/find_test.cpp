// Results of a search, ranges, and redacting in the window.
#include <QComboBox>
#include <QLabel>
#include <QPushButton>
#include <QTest>
#include <QTreeWidget>

#include "corvan2/vnkpagetext.h"
#include "dkd/document/dkpage.h"
#include "editor/find/finddlg.h"
#include "editor/find/findresults.h"
#include "editor/find/redactdlg.h"
#include "editor/find/redacttool.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"
#include "utils/prefs.h"

namespace {

class Find : public EditorWindow {
 protected:
  // Three pages: "A secret on page N", and on the last one a picture besides.
  void openPages() {
    const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
    PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 70 Td (A secret on page 1) Tj ET", fonts);
    pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 7 0 R]/Count 3/MediaBox[0 0 200 100]>>");
    for (int page = 2; page <= 3; ++page) {
      pdf.Add("<</Type/Page/Parent 2 0 R/Contents " + std::to_string(2 * page + 2) + " 0 R/Resources<<" + fonts +
              ">>>>");
      pdf.AddStream("", "BT /F 10 Tf 10 70 Td (A secret on page " + std::to_string(page) + ") Tj ET");
    }
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("secrets.pdf", pdf.File()))));
  }
  template <class Dialog>
  Dialog& dialog() {
    Dialog* found = nullptr;
    for (QDialog* each : frame().findChildren<QDialog*>()) found = found ? found : dynamic_cast<Dialog*>(each);
    return *found;
  }
  std::string text(int page) { return istrtoUTF8(vnkPageGetText(dkDocGetPage(document().GetDKDoc(), page)).text); }
  static void click(QDialog& dialog, const char* button) { dialog.findChild<QAbstractButton*>(button)->click(); }
  static QString status(QDialog& dialog) { return dialog.findChild<QLabel*>("status")->text(); }
};

}  // namespace

TEST_F(Find, AllMatchesAreListedAndLeadToTheirPlaces) {
  openPages();
  ASSERT_TRUE(run(57636));
  auto& find = dialog<CFindDialog>();
  find.findChild<QComboBox*>("text")->setEditText("secret");
  click(find, "findAll");
  EXPECT_EQ(status(find), "3 found");
  auto* list = frame().GetPane(3261)->findChild<QTreeWidget*>();
  ASSERT_EQ(list->topLevelItemCount(), 3);
  EXPECT_EQ(list->topLevelItem(2)->text(0), "A secret on page 3");
  Q_EMIT list->itemActivated(list->topLevelItem(2), 0);
  EXPECT_EQ(view().GetCurrentPage(), 2);

  answering({fill({{"from", 2}, {"to", 3}})}, [&] { Q_EMIT find.findChild<QLabel*>("pages")->linkActivated("range"); });
  EXPECT_TRUE(find.findChild<QLabel*>("pages")->text().contains("Search pages 2 - 3"));
  click(find, "findAll");
  EXPECT_EQ(status(find), "2 found");
  find.reject();
}

TEST_F(Find, WhatIsRedactedComesBackWithUndoOnly) {
  openPages();
  GetTalvekPreferences().redactColour = 9;
  ASSERT_TRUE(run(4715));
  auto& redact = dialog<CFindRedactDialog>();
  redact.findChild<QComboBox*>("text")->setEditText("secret");
  click(redact, "next");
  EXPECT_EQ(text(0), "A secret on page 1") << "it is shown first";
  click(redact, "next");
  EXPECT_EQ(text(0), "A on page 1");
  EXPECT_EQ(view().GetCurrentPage(), 1);
  click(redact, "all");
  EXPECT_EQ(status(redact), "Redacted 2 occurrences");
  EXPECT_EQ(text(1) + text(2), "A on page 2A on page 3");
  ASSERT_TRUE(run(57643));
  EXPECT_EQ(text(1) + text(2), "A secret on page 2A secret on page 3") << "one step for Undo";
  ASSERT_TRUE(run(57643));
  EXPECT_EQ(text(0), "A secret on page 1");
  redact.reject();
}

TEST_F(Find, MarkedTextAndDrawnAreasAreRedacted) {
  openPages();
  ASSERT_TRUE(run(3166));
  EXPECT_FALSE(CommandRouter::get().IsEnabled(4686)) << "nothing is marked";
  const auto at = [&](double x, double y) { return view().DocToClient(view().column().FromPage(0, {x, y}).toPoint()); };
  QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, at(30, 73));
  ASSERT_TRUE(run(4686));
  EXPECT_EQ(text(0), "A on page 1");

  mark(RedactTool::kNumber, QRectF(55, 60, 60, 30));
  EXPECT_EQ(text(0).find("page"), std::string::npos);
  ASSERT_TRUE(run(57643));
  EXPECT_EQ(text(0), "A on page 1");
}
