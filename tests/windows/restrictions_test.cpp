// What documents and the product configuration ask of whoever edits.
#include <QAbstractButton>
#include <QListWidget>

#include "commandnames.h"
#include "dkd/document/dkrespages.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/visual/dkpagecontent.h"
#include "sevo/document/restrictions.h"
#include "tests/support/drawnpage.h"
#include "tests/windows/editorwindow.h"

// Checks the limits on editing that come from two sources: the product configuration, an XML file
// loaded into the shared GetRestrictions(), and restrictions kept in a document. configure and
// restrict change one of them and then update the commands, so that run and the dialogs answer to
// the new rules. The configuration outlives a single test, which is why TearDown loads an empty
// one. Restrictions in a document add up during a test, and some tests rely on that.
class Restrictions : public EditorWindow {
 protected:
  void TearDown() override {
    // This comes first, while what the base class has set up is still there for configure to use.
    configure("");
    EditorWindow::TearDown();
  }

  // The elements are put between the root tags, so a test names only what differs from an empty
  // configuration. Each call takes the place of the one before: configure("") lifts everything
  // again.
  void configure(const std::string& elements) {
    const std::string file = folder().write("product.xml", "<DovraSetup>" + elements + "</DovraSetup>");
    ASSERT_EQ(GetRestrictions().LoadRestrictions(file), 0);
    CommandRouter::get().UpdateAll();
  }

  void open(const char* name, const PdfBuilder& pdf) {
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write(name, pdf.File()))));
  }

  // Applies to the document that is open at the moment. The commands are updated because what they
  // allow depends on it.
  void restrict(const char* name, bool value = true) {
    dkDocSetUserRestriction(document().GetDKDoc(), name, value);
    CommandRouter::get().UpdateAll();
  }
};

// The mark follows the right to lift the restriction: an edition with that right saves without a
// mark, one without it adds the mark, and a later save with the right removes it.
TEST_F(Restrictions, ChangesThatNeedApprovalAreMarkedUntilTheyHaveIt) {
  PdfBuilder pdf = PdfBuilder::Page("");
  // The second page is object 5, added next. It is rotated and already has a link, so the mark has
  // to cope with both.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Rotate 90/Annots[<</Type/Annot/Subtype/Link/Rect[0 0 9 9]>>]>>");
  open("draft.pdf", pdf);
  // Annotations on the first and second page. The link counts too, so an unmarked document gives 0
  // and 1.
  const auto marks = [&] {
    std::vector<int> counts;
    for (int i = 0; i < 2; ++i) counts.push_back(dkPageGetAnnotCount(dkDocGetPage(document().GetDKDoc(), i)));
    return counts;
  };
  const auto isWhite = [&] {
    return DrawnPage(document().GetDKDoc(), 1).Difference(DrawnPage(PdfBuilder::Page(""))) == 0;
  };
  restrict("ApprovalRequired");
  ASSERT_TRUE(document().DoSave());
  EXPECT_EQ(marks(), (std::vector{0, 1})) << "who may lift the restriction may approve";

  configure("<ViewMode>OnUpdateUserConfig</ViewMode>");
  // The command is forbidden in this mode only, and the mode has to be set back before the
  // following steps.
  GetRestrictions().SetWorkMode(WorkMode::Viewing);
  ASSERT_TRUE(document().DoSave()) << "reading for a while takes no right away";
  GetRestrictions().SetWorkMode(WorkMode::Editing);

  // Greying this command takes away the right to lift the restriction, and from now on a save asks
  // for approval.
  configure("<Greyed>OnUpdateUserConfig</Greyed><Watermark>Entwürfe</Watermark>");
  // The second round shows that a mark is not added to an earlier one: the counts stay 0 + 1 and 1
  // + 1.
  for (int times = 0; times < 2; ++times) {
    const QString message = messageOf([&] { EXPECT_TRUE(document().DoSave()); });
    EXPECT_TRUE(message.contains("requires approval")) << message.toStdString();
    EXPECT_EQ(marks(), (std::vector{1, 2})) << "one on each page, however often it is saved";
    EXPECT_FALSE(isWhite());
  }
  Rect link;
  // The mark comes first in the list and the link has moved to index 1, which puts the link above
  // it. Its top of 9 comes from the rectangle 0 0 9 9.
  dkAnnotGetRect(dkPageGetAnnot(dkDocGetPage(document().GetDKDoc(), 1), 1), link);
  EXPECT_EQ(link.top, 9) << "links stay on top";
  const std::string copy = folder().file("copy.pdf");
  EXPECT_EQ(document().SaveCopy(QString::fromStdString(copy)), 0);
  std::unique_ptr<DKDoc> copied;
  // The copy is opened from disk, so what was written is checked and not what the window holds.
  ASSERT_EQ(dkDocOpen(copy, {}, copied), 0);
  EXPECT_EQ(dkPageGetAnnotCount(dkDocGetPage(copied.get(), 0)), 1) << "copies have the mark too";

  configure("");
  ASSERT_TRUE(document().DoSave());
  EXPECT_EQ(marks(), (std::vector{0, 1})) << "approved";
  EXPECT_TRUE(isWhite());
}

TEST_F(Restrictions, TheirDialogChangesADocumentOnlyWhenSomethingWasChosen) {
  open("plain.pdf", PdfBuilder::Page(""));
  // Accepting an untouched dialog must not count as a change, or the user would be asked to save
  // for nothing.
  answering({[](QDialog& dialog) { dialog.accept(); }}, [&] { EXPECT_TRUE(run(Cmd::UserRestrictions)); });
  EXPECT_FALSE(document().IsModified());
  const auto choose = [](QDialog& dialog) {
    dialog.findChild<QAbstractButton*>("LockLeft")->click();
    dialog.accept();
  };
  answering({choose}, [&] { EXPECT_TRUE(run(Cmd::UserRestrictions)); });
  EXPECT_TRUE(dkDocGetUserRestriction(document().GetDKDoc(), "LockLeft"));
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_FALSE(dkDocGetUserRestriction(document().GetDKDoc(), "LockLeft"));
}

TEST_F(Restrictions, AnEditionOpensOnlyItsOwnDocuments) {
  const QString path = QString::fromStdString(pagesFile("foreign.pdf", 1));
  configure("<NeedRestrictions>true</NeedRestrictions><NoUserRestrictionsMsg>Not one of ours</NoUserRestrictionsMsg>");
  const QString message = messageOf([&] { EXPECT_FALSE(frame().OpenFile(path)); });
  EXPECT_TRUE(message.contains("Not one of ours")) << message.toStdString();
  // The file can only be opened and given a restriction while the edition makes no demands.
  configure("");
  ASSERT_TRUE(frame().OpenFile(path));
  // This one restriction is enough to turn the foreign document into one that the edition accepts.
  restrict("LockLeft");
  ASSERT_TRUE(document().DoSave());
  configure("<NeedRestrictions>true</NeedRestrictions>");
  EXPECT_TRUE(frame().OpenFile(path));
}

TEST_F(Restrictions, WhatAnEditionHasNotIsOffInItsDialogs) {
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(pagesFile("three.pdf", 3))));
  // The configuration uses the names of commands, and the dialogs apply them to their own
  // controls. Two disabled names switch off five controls in the preferences, while smartQuotes
  // stays usable.
  configure(
      "<Disabled>ShowChanges OnToolsSpelling</Disabled><Greyed>OnExtractFilePerPage</Greyed>"
      "<GreySuffix>(in the large edition)</GreySuffix>");
  const auto look = [](QDialog& dialog) {
    dialog.findChild<QListWidget*>()->setCurrentRow(1);  // pages are set up when they are seen
    for (const char* control : {"showChanges", "changeColour", "spelling", "upperCase", "hyphenation"})
      EXPECT_FALSE(dialog.findChild<QWidget*>(control)->isEnabled()) << control;
    EXPECT_TRUE(dialog.findChild<QWidget*>("smartQuotes")->isEnabled());
    dialog.reject();
  };
  answering({look}, [&] { EXPECT_TRUE(run(Cmd::Preferences)); });
  const auto extract = [](QDialog& dialog) {
    const auto* separate = dialog.findChild<QAbstractButton*>("separate");
    EXPECT_FALSE(separate->isEnabled());
    // A greyed control also carries the suffix in its text, so people can see why it is off.
    EXPECT_TRUE(separate->text().endsWith("(in the large edition)")) << separate->text().toStdString();
    dialog.reject();
  };
  answering({extract}, [&] { EXPECT_TRUE(run(Cmd::ExtractPages)); });
}

TEST_F(Restrictions, DocumentsKeepEdgesProportionsFontsAndColours) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  open("form.pdf", PdfBuilder::Page("20 20 40 40 re f 100 60 20 20 re f BT /F 10 Tf 100 10 Td (Text) Tj ET", fonts));
  ASSERT_TRUE(run(Cmd::ObjectTool));
  ASSERT_TRUE(run(Cmd::SelectAll));
  // Walks the siblings in drawing order, so 0 is the first rectangle. The index must be smaller
  // than the number of objects, as the walk does not check for the end.
  const auto box = [&](int index) {
    const DKVisual* each = dkPageGetContent(view().GetCurrentDKPage())->root->first;
    while (index-- > 0) each = each->next;
    return each->bbox;
  };
  // Shows that the command works without restrictions. Undo and a new selection then restore the
  // start for the checks below.
  ASSERT_TRUE(run(Cmd::AlignRightEdges)) << "without a wish all of it can be done";
  ASSERT_TRUE(run(Cmd::Undo));
  ASSERT_TRUE(run(Cmd::SelectAll));

  restrict("LockLeft");
  ASSERT_TRUE(run(Cmd::AlignRightEdges));
  // The rectangle is 40 wide and the rightmost edge is at 120, so without the lock its left edge
  // would go to about 80.
  EXPECT_NEAR(box(0).left, 20, 0.01);
  ASSERT_TRUE(run(Cmd::AlignTopEdges));
  // Its top was 20 + 40 = 60 and the other rectangle reaches 60 + 20 = 80, so it did move up.
  EXPECT_NEAR(box(0).top, 80, 0.01) << "upward it may go";
  restrict("LockTopLeft");
  ASSERT_TRUE(run(Cmd::AlignBottomEdges));
  // Aligning with the text near the bottom would pull it down, and the new lock prevents that.
  EXPECT_NEAR(box(0).top, 80, 0.01);

  restrict("PreserveAspectRatio");
  answering({[](QDialog& dialog) {
              EXPECT_FALSE(dialog.findChild<QAbstractButton*>("tied")->isEnabled());
              dialog.reject();
            }},
            [&] { EXPECT_TRUE(run(Cmd::Scale)); });
  restrict("NoTextResize");
  EXPECT_FALSE(run(Cmd::Scale)) << "there is text among the objects";

  restrict("RestrictColours");
  answering({[](QDialog& dialog) {
              // isHidden tells whether the widget itself was hidden, independent of whether its
              // parents are shown.
              EXPECT_TRUE(dialog.findChild<QWidget*>("model")->isHidden()) << "only the document's own colours";
              EXPECT_FALSE(dialog.findChild<QWidget*>("swatches")->isHidden());
              dialog.reject();
            }},
            [&] { EXPECT_TRUE(run(Cmd::ColourOfObjects)); });

  DKDoc* doc = document().GetDKDoc();
  DKFont* font = dkDocGetFontByName(doc, "Helvetica");
  EXPECT_TRUE(dkFontFindSubstituteForText(doc, font, u"Ω"));
  restrict("NoSystemFonts");
  // Document and font are fetched again after the save, so nothing below depends on the earlier
  // pointers.
  ASSERT_TRUE(document().DoSave());
  doc = document().GetDKDoc();
  font = dkDocGetFontByName(doc, "Helvetica");
  ASSERT_TRUE(font);
  EXPECT_FALSE(dkFontFindSubstituteForText(doc, font, u"Ω"));
  EXPECT_TRUE(dkDocGetDefaultFont(doc)) << "fields are drawn all the same";
}
