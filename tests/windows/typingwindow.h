// The text tool on a page, with real keys and a real mouse.
#pragma once

#include <QClipboard>
#include <QTest>

#include "commandnames.h"
#include "corvan2/flow/frames/beginedit.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlplace.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

constexpr char kFonts[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

// Three lines of one paragraph, and a second paragraph of one line.
constexpr char kText[] =
    "BT /F 10 Tf 12 TL 10 80 Td (One two three four five six seven) Tj T* (eight nine ten eleven twelve thirteen) Tj "
    "T* (end.) Tj 0 -30 Td (Last words) Tj ET";

class TypingWindow : public EditorWindow {
 protected:
  void open(const char* content, const char* fonts = kFonts) { openFile(PdfBuilder::Page(content, fonts)); }
  // The same at the head of a sheet that people print on, where texts make room for each other.
  void openOnPaper(const char* content) {
    PdfBuilder pdf = PdfBuilder::Page(content, kFonts);
    pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 -300 300 100]>>");
    openFile(pdf);
  }
  void openFile(const PdfBuilder& pdf) {
    document().OnCloseDocument();
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("typing.pdf", pdf.File()))));
    ASSERT_TRUE(run(Cmd::TextEditTool));
    view().SetZoom(3, CTalvekSevoView::Custom);
    QTest::qWait(30);
  }

  // All text of the page, with "/" between stories; in rows as people read a table, for new cells are the last stories.
  std::string text(bool inRows = false) {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
    if (inRows)
      std::ranges::sort(stories, {}, [](const DKTLStory* story) {
        const DKTLLine& line = story->lines.front();
        return std::pair(-std::round(line.y), line.x);
      });
    std::string all;
    for (const DKTLStory* story : stories) {
      const istr read = dkTLGetStr(*story, 0, dkTLStoryEnd(*story));
      all += (all.empty() ? "" : "/") + istrtoUTF8(read);
    }
    return all;
  }

  // Where a word stands in the window; `letters` of it lie left of the point.
  QPoint placeOf(const char* word, std::uint32_t letters = 0) {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
    for (const DKTLStory* story : stories) {
      istr read;
      for (std::uint32_t i = 0; i <= dkTLStoryEnd(*story); ++i) read += story->chars[i].unit;
      const std::size_t at = read.find(utf8toistr(word));
      if (at == istr::npos) continue;
      const DKTLCaret caret = dkTLGetCaret(*story, {static_cast<std::uint32_t>(at) + letters});
      const Point middle{(caret.foot.x + caret.head.x) / 2, (caret.foot.y + caret.head.y) / 2};
      const Point shown = dkPointTransform(middle, dkPageGetMatrix(caret.page));
      return view().DocToClient(view().column().FromPage(0, {shown.x, shown.y}).toPoint());
    }
    ADD_FAILURE() << word << " is not there";
    return {};
  }
  void click(const char* word, std::uint32_t letters = 0, Qt::KeyboardModifiers held = {}) {
    QTest::mouseClick(view().viewport(), Qt::LeftButton, held, placeOf(word, letters));
  }
  void type(const QString& typed) { QTest::keyClicks(&view(), typed); }
  void key(Qt::Key key, Qt::KeyboardModifiers held = {}) { QTest::keyClick(&view(), key, held); }
  std::string copied() {
    EXPECT_TRUE(run(Cmd::Copy));
    return QApplication::clipboard()->text().toStdString();
  }
};
