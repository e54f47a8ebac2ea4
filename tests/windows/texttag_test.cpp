// Text gets a name under which it is replaced later.
#include <QComboBox>
#include <QDialogButtonBox>
#include <QDoubleSpinBox>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>

#include "dkd/edit/dkfields.h"
#include "dkd/edit/dkselformat.h"
#include "platform/dialog.h"
#include "tests/windows/typingwindow.h"

namespace {

constexpr int kTag = 3299, kShade = 3279, kUndo = 57643;  // commands

class TextTag : public TypingWindow {
 protected:
  using Answer = std::function<void(CDialog&)>;
  void edit(const Answer& answer) {
    answering({[&](QDialog& dialog) { answer(dynamic_cast<CDialog&>(dialog)); }}, [this] { EXPECT_TRUE(run(kTag)); });
  }
  static QPushButton* ok(const CDialog& dialog) { return dialog.buttons()->button(QDialogButtonBox::Ok); }
  void select(const char* word) { QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, placeOf(word, 1)); }

  struct Seen {
    std::string text;
    DKFieldAttribs attribs;
    double space;
  };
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
    dialog.Item<QPushButton>("apply")->click();
    ok(dialog)->click();
  });
  ASSERT_EQ(fields().size(), 1U);
  EXPECT_EQ(fields()[0].text, "three");
  EXPECT_EQ(fields()[0].attribs.name, "Count");
  EXPECT_EQ(fields()[0].attribs.letterSpace, 100);
  EXPECT_FALSE(fields()[0].attribs.multiLine);
  EXPECT_NEAR(fields()[0].space, 0.1, 1e-4);
  const QImage plain = view().viewport()->grab().toImage();
  ASSERT_TRUE(run(kShade));
  EXPECT_NE(view().viewport()->grab().toImage(), plain);
  ASSERT_TRUE(run(kUndo));
  EXPECT_TRUE(fields().empty());
  EXPECT_FALSE(document().CanUndo()) << "one step";
  ASSERT_TRUE(run(57644));

  click("three", 2);
  edit([](CDialog& dialog) {
    EXPECT_EQ(dialog.Item<QLineEdit>("name")->text(), "Count");
    dialog.Item<QLineEdit>("name")->setText("Number");
    ok(dialog)->click();
  });
  ASSERT_EQ(fields().size(), 1U);
  EXPECT_EQ(fields()[0].attribs.name, "Number");
  ASSERT_TRUE(run(kUndo));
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
  EXPECT_FALSE(document().CanRedo());
  EXPECT_EQ(text(), before);
}
