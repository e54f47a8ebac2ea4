// What signatures show.
#include "dkd/security/dksignlook.h"

#include <gtest/gtest.h>

#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"
#include "tests/support/tempfolder.h"

// The words in the template have room for a few letters only, beside a line and above the edge of the page.
TEST(SignLook, LongNamesInForeignLettersFitIntoTheTemplate) {
  TempFolder folder;
  const std::string words =
      "BT /F1 30 Tf 10 60 Td ([Name]) Tj ET 100 5 m 100 95 l S BT /F1 9 Tf 110 70 Td (on [Date]) Tj ET";
  const std::string path = folder.write(
      "template.pdf", PdfBuilder::Page(words, "/Font<</F1<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>").File());
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page("").File()), {}, doc), 0);
  DKSignLook how;
  how.path = path;
  how.date = u"24.12.";
  const istr name = u"Αλέξανδρος Вадим von der Müller-Lüdenscheidt zu Grootestraat";
  DKAnnotLook look;
  ASSERT_EQ(dkSignMakeLook(dkDocGetPage(doc.get(), 0), {90, 10, 10, 170}, name, how, look), 0) << vnkErrorMessage();

  // The look is as large as its place, so that the template's 200 points become 160.
  const auto content = dkContentFromStream(doc.get(), look.form, nullptr, {});
  istr left, right;
  for (DKVisual* each = content->root->first; each; each = dkVisGetNextInTree(each, content->root)) {
    if (each->kind != DKVisualKind::Text) continue;
    istr& side = each->bbox.left < 80 ? left : right;
    side += dkTextGetString(static_cast<DKText*>(each));
    EXPECT_GE(each->bbox.bottom, 0);
    EXPECT_LE(each->bbox.right, each->bbox.left < 80 ? 80 : 160);
  }
  std::erase(left, u' ');
  istr whole = name;
  std::erase(whole, u' ');
  EXPECT_EQ(istrtoUTF8(left), istrtoUTF8(whole));
  EXPECT_EQ(istrtoUTF8(right), "on 24.12.");
}
