// Fonts whose codes say nothing: what people type for them is what every program reads.
#include <QLineEdit>
#include <QPushButton>

#include "commandnames.h"
#include "dkd/font/dkfontlist.h"
#include "tests/windows/typingwindow.h"
#include "utils/glyphgrid.h"

namespace {

// Two glyphs that are little pages, "Ab", under names that nobody knows.
constexpr char kUnreadable[] =
    "/Font<</F<</Type/Font/Subtype/Type3/FontBBox[0 0 700 700]/FontMatrix[.001 0 0 .001 0 0]/FirstChar 1/LastChar 2"
    "/Widths[700 700]/Encoding<</Differences[1/g1/g2]>>/CharProcs<</g1 5 0 R/g2 6 0 R>>/Resources<<>>>>>>";

class Remapping : public TypingWindow {
 protected:
  // The two streams become objects 5 and 6, which kUnreadable names as its glyphs, so they have to
  // be added first and in this order. One is an upright bar and the other a flat one.
  void openUnreadable() {
    PdfBuilder pdf = PdfBuilder::Page("BT /F 20 Tf 10 80 Td (\\001\\002\\001) Tj ET", kUnreadable);
    pdf.AddStream("", "700 0 0 0 700 700 d1 0 0 300 700 re f");
    pdf.AddStream("", "700 0 0 0 700 700 d1 0 0 600 200 re f");
    document().OnCloseDocument();
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("unreadable.pdf", pdf.File()))));
  }
  // Joins what codes 1 and 2 of the first font stand for, looked up anew at each call so that
  // changes by the dialog or by undo are seen.
  std::string read() {
    const DKFont* font = dkDocGetFont(GetActiveDKDoc(), DKObj(dkDocGetFontList(GetActiveDKDoc())[0].dict));
    return istrtoUTF8(font->Unicode(1, 1) + font->Unicode(2, 1));
  }
};

}  // namespace

TEST_F(Remapping, TypedLettersAreWrittenIntoTheFontAsOneStep) {
  openUnreadable();
  const std::string before = read();
  answering({[&](QDialog& dialog) {
              auto& grid = *dialog.findChild<GlyphGrid*>("signs");
              EXPECT_FALSE(dynamic_cast<CDialog&>(dialog).buttons()->button(QDialogButtonBox::Ok)->isEnabled());
              // The letter goes to the first glyph, and the grid moves on, so the field beside it
              // then belongs to the second.
              QTest::keyClicks(&grid, "A");
              auto& readsAs = *dialog.findChild<QLineEdit*>("readsAs");
              // Emptied first, as typed keys would be added to what is there. Three letters for
              // one glyph are allowed, but have no single code, so the field for it shows "-".
              readsAs.clear();
              QTest::keyClicks(&readsAs, "ffi");
              EXPECT_EQ(dialog.findChild<QLineEdit*>("hex")->text(), "-");
              if (const char* pictures = std::getenv("DOVRA_PICTURES"))
                dialog.grab().save(QString(pictures) + "/remapping.png");
              dialog.accept();
            }},
            [&] { ASSERT_TRUE(run(Cmd::RemapFonts)); });
  EXPECT_EQ(read(), "Affi");
  // A single undo has to take back both glyphs.
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(read(), before);
}
