// The text of an object is changed in its place, and survives a save.
#include <gtest/gtest.h>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagetext.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktextreplace.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"
#include "tests/visual/editedpage.h"

TEST(TextReplace, OtherWordsStandInTheSamePlace) {
  const TempFolder folder;
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 50 Td [(Two)-300(words)] TJ 0 -20 Td (Below) Tj ET", fonts);
  std::unique_ptr<DKDoc> doc, saved;
  ASSERT_EQ(dkDocOpen(folder.write("text.pdf", pdf.File()), {}, doc), 0);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  DKVisual* first = dkPageGetContent(page)->root->first;
  while (first && first->kind != DKVisualKind::Text) first = dkVisGetNextInTree(first, dkPageGetContent(page)->root);
  ASSERT_TRUE(first);
  auto* text = static_cast<DKText*>(first);
  EXPECT_EQ(dkTextGetString(text), u"Two words");
  const double left = text->bbox.left, right = text->bbox.right;
  for (const istrview words : {u"Two", u"Two more", u"wo more", u"", u"a  b", u"Two words", u"Two newer words"}) {
    ASSERT_EQ(dkTextSetString(page, text, words), 0);
    EXPECT_EQ(istrtoUTF8(dkTextGetString(text)), istrtoUTF8(words));
  }
  ASSERT_EQ(dkTextSetString(page, text, u"Three new words"), 0);
  EXPECT_NEAR(text->bbox.left, left, 1);
  EXPECT_GT(text->bbox.right, right + 10);
  const std::string path = folder.file("saved.pdf");
  ASSERT_EQ(dkDocSave(doc.get(), path), 0);
  ASSERT_EQ(dkDocOpen(path, {}, saved), 0);
  EXPECT_EQ(istrtoUTF8(dkPageGetText(dkDocGetPage(saved.get(), 0)).text), "Three new words Below");
}

// What the user did not touch keeps its font.
TEST(TextReplace, OnlyWordsThatTheFontLacksGetAnother) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>>>";
  EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 50 Td [(One)-300(old word)] TJ 0 -20 Td (Below) Tj ET", fonts));
  auto* text = static_cast<DKText*>(edited.At(0));
  const DKFont* font = text->font;
  ASSERT_EQ(dkTextSetString(edited.page(), text, u"One \u043Ald word"), 0);  // a Cyrillic letter
  const char16_t* const parts[] = {u"One", u"\u043Ald", u" word", u"Below"};
  double end = text->bbox.left;
  for (int i = 0; i < 4; ++i) {
    const auto* part = static_cast<const DKText*>(edited.At(i));
    EXPECT_EQ(istrtoUTF8(dkTextGetString(part)), istrtoUTF8(parts[i]));
    EXPECT_EQ(part->font == font, i != 1) << i;
    if (i == 3) continue;
    EXPECT_NEAR(part->matrix.e, end, i == 1 ? 3.1 : 0.001) << "the gap before the word stays";
    end = dkPointTransform(dkTextForEachChar(part, [](const DKPlacedChar&) {}), part->matrix).x;
  }
  edited.SaveAndReopen(false);
  EXPECT_EQ(istrtoUTF8(dkPageGetText(edited.page()).text), "One \u043Ald word Below");
}
