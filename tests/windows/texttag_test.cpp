// Text gets a name under which it is replaced later.
#include <QComboBox>
#include <QDialogButtonBox>
#include <QDoubleSpinBox>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QTreeWidget>

#include "commandnames.h"
#include "corvan2/doc/exportmarks.h"
#include "dkd/edit/dkfields.h"
#include "dkd/edit/dkselformat.h"
#include "platform/dialog.h"
#include "sevo/document/restrictions.h"
#include "tests/windows/typingwindow.h"

namespace {

// Puts a named field on text through its dialog and reads the result back from the document. A
// test opens a page, selects, runs the command with edit() and looks at the page with fields().
// What a callback expects is checked while the dialog is open, the rest after it has closed. The
// steps of a test share one document and its undo stack, so their order matters. The last two
// tests turn to the order and the attributes of text boxes.
class TextTag : public TypingWindow {
 protected:
  using Answer = std::function<void(CDialog&)>;
  // The answer runs while the command is still at work. The cast to a reference throws for a
  // dialog of another kind instead of giving null.
  void edit(const Answer& answer) {
    answering({[&](QDialog& dialog) { answer(dynamic_cast<CDialog&>(dialog)); }},
              [this] { EXPECT_TRUE(run(Cmd::TagProperties)); });
  }
  static QPushButton* ok(const CDialog& dialog) { return dialog.buttons()->button(QDialogButtonBox::Ok); }
  void select(const char* word) { QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, placeOf(word, 1)); }

  // Here attribs is what the field records and space is what its letters really have, with -1
  // where the format gives no value.
  struct Seen {
    std::string text;
    DKFieldAttribs attribs;
    double space;
  };
  // Reads the current page anew on each call. A run gives its range and an id, and the attributes
  // are looked up in the document by that id.
  std::vector<Seen> fields() {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(view().GetCurrentDKPage(), stories), 0);
    std::vector<Seen> seen;
    for (DKTLStory* story : stories) {
      for (const DKTLFieldRun& run : dkTLFindFields(*story))
        seen.push_back({istrtoUTF8(dkTLGetStr(*story, run.first, run.end)),
                        dkFieldGetAttribs(dkDocFindField(document().GetDKDoc(), run.id)),
                        dkTLSelectGetFormat({story, run.first, run.end}).letterSpace.value_or(-1)});
    }
    return seen;
  }
};

}  // namespace

TEST_F(TextTag, IsMadeChangedAndRemovedInOneStepEach) {
  open(kText);
  select("three");
  edit([](CDialog& dialog) {
    EXPECT_EQ(dialog.Item<QLineEdit>("name")->text(), "three") << "the text is proposed";
    EXPECT_FALSE(dialog.Item<QPushButton>("remove")->isEnabled());
    dialog.Item<QLineEdit>("name")->selectAll();
    QTest::keyClick(dialog.Item<QLineEdit>("name"), Qt::Key_Delete);
    EXPECT_FALSE(ok(dialog)->isEnabled()) << "it needs a name";
    QTest::keyClicks(dialog.Item<QLineEdit>("name"), "Count");
    dialog.Item<QRadioButton>("spacing.value")->click();
    dialog.Item<QDoubleSpinBox>("letterSpace")->setValue(100);
    // Apply and then OK must still leave a single step, which the Undo below proves.
    dialog.Item<QPushButton>("apply")->click();
    ok(dialog)->click();
  });
  ASSERT_EQ(fields().size(), 1U);
  EXPECT_EQ(fields()[0].text, "three");
  EXPECT_EQ(fields()[0].attribs.name, "Count");
  EXPECT_EQ(fields()[0].attribs.letterSpace, 100);
  EXPECT_FALSE(fields()[0].attribs.multiLine);
  // The field keeps the 100 of the dialog, and the format has 100 / 1000 = 0.1.
  EXPECT_NEAR(fields()[0].space, 0.1, 1e-4);
  const QImage plain = view().viewport()->grab().toImage();
  ASSERT_TRUE(run(Cmd::FieldShading));
  EXPECT_NE(view().viewport()->grab().toImage(), plain);
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_TRUE(fields().empty());
  EXPECT_FALSE(document().CanUndo()) << "one step";
  ASSERT_TRUE(run(Cmd::Redo));

  // Only a caret stands in the word now, so the dialog has to find the field around it.
  click("three", 2);
  edit([](CDialog& dialog) {
    EXPECT_EQ(dialog.Item<QLineEdit>("name")->text(), "Count");
    dialog.Item<QLineEdit>("name")->setText("Number");
    ok(dialog)->click();
  });
  ASSERT_EQ(fields().size(), 1U);
  EXPECT_EQ(fields()[0].attribs.name, "Number");
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(fields()[0].attribs.name, "Count");

  click("three", 2);
  edit([](CDialog& dialog) { dialog.Item<QPushButton>("remove")->click(); });
  EXPECT_TRUE(fields().empty());
  EXPECT_EQ(copied(), "three") << "all of the field was selected";
}

TEST_F(TextTag, CancelTakesBackWhatWasApplied) {
  open(kText);
  select("three");
  const std::string before = text();
  edit([](CDialog& dialog) {
    dialog.Item<QRadioButton>("spacing.value")->click();
    dialog.Item<QDoubleSpinBox>("letterSpace")->setValue(300);
    dialog.Item<QPushButton>("apply")->click();
    dialog.reject();
  });
  EXPECT_FALSE(document().CanUndo());
  // A mere Undo of what was applied would leave a step to redo.
  EXPECT_FALSE(document().CanRedo());
  EXPECT_EQ(text(), before);
}

// Translators get them in this order.
TEST_F(TextTag, TextBoxesAreOrderedByClicks) {
  // The moves add up: the texts begin at (10, 80), (110, 80) and (110, 20).
  open("BT /F 10 Tf 10 80 Td (First words) Tj 100 0 Td (Second words) Tj 0 -60 Td (Third words) Tj ET");
  // Gives the numbers in the order First, Second, Third, with 0 for a word that lies in no marked
  // frame.
  const auto marks = [this] {
    std::vector<int> numbers;
    for (const char* word : {"First", "Second", "Third"}) {
      Point point;
      view().PointToPageSpace(placeOf(word, 2), point);
      const auto marked = vnkPageGetMarked(view().GetCurrentDKPage());
      const auto box =
          std::ranges::find_if(marked, [&](const auto& each) { return quadContainsPoint(each.frame, point); });
      numbers.push_back(box == marked.end() ? 0 : box->mark);
    }
    return numbers;
  };
  ASSERT_TRUE(run(Cmd::Ordering));
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, placeOf("Third", 2));
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, placeOf("First", 2));
  // Third has 1 and First has 2 by now, and a second click on Third changes neither.
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, placeOf("Third", 2));
  EXPECT_EQ(marks(), (std::vector{2, 0, 1}));
  ASSERT_TRUE(run(Cmd::Ordering));
  EXPECT_EQ(view().GetToolMode(), CTalvekSevoView::TextTool);
  ASSERT_TRUE(document().DoSave());
  EXPECT_EQ(marks(), (std::vector{2, 0, 1})) << "they stand in the file";
  // The number of First goes, so the repeated click on Third made no step of its own.
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(marks(), (std::vector{0, 0, 1}));
  ASSERT_TRUE(run(Cmd::Ordering));
  EXPECT_EQ(marks(), (std::vector{0, 0, 0})) << "it begins anew";
}

TEST_F(TextTag, TextBoxesHaveTheAttributesOfTheEdition) {
  // It closes the element too, so it can end both types. Who is row 0 of Title, but row 1 of Note,
  // behind Days.
  const std::string type = "<String key=\"Who\" name=\"Reviewer\">nobody</String></GalleyAttributes>";
  const std::string setup = "<DovraSetup><Attributes><GalleyAttributes name=\"Title\">" + type +
                            "<GalleyAttributes name=\"Note\"><Integer key=\"Days\" name=\"Days\">3</Integer>" + type +
                            "</Attributes></DovraSetup>";
  ASSERT_EQ(GetRestrictions().LoadRestrictions(folder().write("product.xml", setup)), 0);
  open("BT /F 10 Tf 10 80 Td (Some words) Tj ET");
  ASSERT_TRUE(run(Cmd::ObjectTool));
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, placeOf("Some", 2));
  edit([](CDialog& dialog) {
    dialog.Item<QLineEdit>("value")->setText("Ann");
    // Qt emits textEdited and activated for what a user does, not for setText and setCurrentIndex,
    // so the test emits them.
    Q_EMIT dialog.Item<QLineEdit>("value")->textEdited("Ann");
    dialog.Item<QComboBox>("type")->setCurrentIndex(1);
    Q_EMIT dialog.Item<QComboBox>("type")->activated(1);
    EXPECT_EQ(dialog.Item<QTreeWidget>("attributes")->topLevelItem(1)->text(1), "Ann") << "both types have it";
    dialog.accept();
  });
  ASSERT_TRUE(document().DoSave());
  ASSERT_TRUE(run(Cmd::ObjectTool));
  QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, placeOf("Some", 2));
  edit([](CDialog& dialog) {
    EXPECT_EQ(dialog.Item<QComboBox>("type")->currentIndex(), 1);
    // Nobody has typed this 3: it comes from the setup.
    EXPECT_EQ(dialog.Item<QTreeWidget>("attributes")->topLevelItem(0)->text(1), "3");
    EXPECT_EQ(dialog.Item<QTreeWidget>("attributes")->topLevelItem(1)->text(1), "Ann");
    dialog.reject();
  });
  // The restrictions outlive the test, so an empty setup takes the types away again.
  EXPECT_EQ(GetRestrictions().LoadRestrictions(folder().write("product.xml", "<DovraSetup></DovraSetup>")), 0);
}
