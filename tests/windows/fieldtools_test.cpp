// Making form fields with the mouse, and changing what they are.
#include <QComboBox>
#include <QContextMenuEvent>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QPushButton>
#include <QTest>

#include "commandnames.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfieldedit.h"
#include "dkd/form/dkformaction.h"
#include "dkd/object/dknames.h"
#include "platform/profile.h"
#include "tests/windows/editorwindow.h"

namespace {

// Drives the form field tools of an editor window with mouse and key events and then reads the
// result from the widget dictionaries of the page. A test chooses a tool with run, draws with drag
// in page coordinates that at turns into viewport pixels, and checks through fields and rectOf,
// which look at the page anew on each call. Drawing, moving and resizing are all the same drag:
// where it starts decides which one it becomes. Dialogs are modal, so their answers are handed to
// answering beforehand, in the order in which the dialogs come up, together with the command that
// opens them.
class FieldTools : public EditorWindow {
 protected:
  void SetUp() override {
    EditorWindow::SetUp();
    // New fields take over the look of the last one through the profile, so what an earlier test
    // left there would change what is drawn here.
    profile().remove("WidgetPrefs");
    ASSERT_TRUE(document().OnNewDocument(200, 300, 2));
    view().SetZoom(2, CTalvekSevoView::Custom);
    view().GoToPageIndex(0);
  }
  // The page counts y from its bottom edge and the viewport from its top. An empty rectangle at
  // the point is converted, and its corner is the pixel. Whole pixels are the reason why many
  // checks below allow a tolerance.
  QPoint at(double x, double y) { return view().PageRectToClient(0, {x, y, 0, 0}).topLeft(); }
  void drag(QPoint from, QPoint to, Qt::KeyboardModifiers keys = {}) {
    QTest::mousePress(view().viewport(), Qt::LeftButton, keys, from);
    const QPoint middle = (from + to) / 2;
    // The moves are built by hand so that the left button counts as held in them, with NoButton as
    // the one that changed. The stop halfway gives the tool a move before the one that ends at the
    // target.
    for (const QPoint place : {middle, to}) {
      QMouseEvent move(QEvent::MouseMove, place, view().viewport()->mapToGlobal(place), Qt::NoButton, Qt::LeftButton,
                       keys);
      QApplication::sendEvent(view().viewport(), &move);
    }
    QTest::mouseRelease(view().viewport(), Qt::LeftButton, keys, to);
  }
  void click(double x, double y) { QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, at(x, y)); }
  // Keys go to the view itself, while the mouse events go to its viewport.
  void key(Qt::Key key, Qt::KeyboardModifiers held = {}) { QTest::keyClick(&view(), key, held); }
  std::vector<DKDict*> fields(int page = 0) { return dkPageGetWidgets(view().GetDKPage(page)); }
  // The index has to be below fields().size(), for it isn't checked. A Rect lists top, left,
  // bottom, right, so a field from (20, 250) to (120, 270) reads {270, 20, 250, 120}.
  Rect rectOf(int index) {
    Rect rect;
    EXPECT_TRUE(dkAnnotGetRect(fields()[static_cast<std::size_t>(index)], rect));
    return rect;
  }
};

// Gives null when the dialog has no button of that name; callers use the result at once, so the
// name must exist.
QAbstractButton* button(QDialog& dialog, const char* name) {
  return dialog.findChild<QAbstractButton*>(name);
}

// Shows a page of the properties.
void showPage(QDialog& dialog, int page) {
  // Without a name findChild takes the first list it meets. Fields with choices have a second one,
  // "items", so the list of pages must be found before it.
  dialog.findChild<QListWidget*>()->setCurrentRow(page);
}

}  // namespace

TEST_F(FieldTools, FieldsAreDrawnMovedAndDeleted) {
  ASSERT_TRUE(run(Cmd::TextFieldTool));
  drag(at(20, 250), at(120, 270));
  ASSERT_EQ(fields().size(), 1u);
  EXPECT_TRUE(rectEqual(rectOf(0), {270, 20, 250, 120}));
  EXPECT_EQ(dkAcroFormGetKind(fields()[0]), DKFieldKind::Text);
  // With Shift an arrow key moves the field by 10 units, without it by 1: left goes from 20 to 10
  // and top from 270 to 271.
  key(Qt::Key_Left, Qt::ShiftModifier);
  key(Qt::Key_Up);
  EXPECT_TRUE(rectEqual(rectOf(0), {271, 10, 251, 110}));
  // This drag begins inside the field and so moves it, by 20 to the right and 60 down: left 10
  // becomes 30, bottom 251 becomes 191.
  drag(at(50, 260), at(70, 200));
  EXPECT_NEAR(rectOf(0).left, 30, 1);
  EXPECT_NEAR(rectOf(0).bottom, 191, 1);
  // Taken at its lower right corner the field is resized instead of moved. It was 100 wide and is
  // now about 150, from 30 to 180.
  drag(at(rectOf(0).right, rectOf(0).bottom), at(180, 150));
  EXPECT_NEAR(rectOf(0).right, 180, 1);
  EXPECT_NEAR(rectOf(0).bottom, 150, 1);

  const double width = rectOf(0).width();
  // A move by 300 would put the right edge at 480; it stops at 200, the width of the page.
  drag(at(100, 170), at(400, 170));
  EXPECT_NEAR(rectOf(0).right, 200, 0.01) << "beside the page nobody could take hold of it";
  ASSERT_TRUE(run(Cmd::Undo));
  // One step back undoes the move alone. If the resize went with it, the width would be 100 again.
  EXPECT_NEAR(rectOf(0).width(), width, 0.01);

  ASSERT_TRUE(run(Cmd::Copy));
  ASSERT_TRUE(run(Cmd::Paste));
  ASSERT_EQ(fields().size(), 2u);
  // Widgets with one name would be one field with a common value, so a pasted copy needs a name of
  // its own.
  EXPECT_NE(dkFieldGetName(fields()[0]), dkFieldGetName(fields()[1]));
  // The paste leaves a selection behind, so Delete has something to work on without a click.
  key(Qt::Key_Delete);
  EXPECT_EQ(fields().size(), 1u);
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(fields().size(), 2u);
  click(190, 10);
  key(Qt::Key_Delete);
  EXPECT_EQ(fields().size(), 2u) << "nothing is selected";
}

TEST_F(FieldTools, TheNextFieldBeginsCloseBelowTheLastOne) {
  ASSERT_TRUE(run(Cmd::TextFieldTool));
  drag(at(20, 250), at(120, 270));
  // Client pixels count downwards, so this is 7 pixels below the corner where the first field
  // began. That field is still selected; if its corner reached this far, the drag would resize it
  // and no second field would appear.
  drag(at(20, 250) + QPoint(0, 7), at(120, 230));
  ASSERT_EQ(fields().size(), 2u);
  EXPECT_TRUE(rectEqual(rectOf(0), {270, 20, 250, 120}));
}

TEST_F(FieldTools, RadioButtonsJoinTheOneThatIsSelected) {
  ASSERT_TRUE(run(Cmd::RadioButtonTool));
  // The drag is 20 wide but 5 high, and the larger side decides: the box becomes 20 by 20.
  drag(at(20, 250), at(40, 255));
  drag(at(60, 250), at(80, 270));
  // A click on empty paper ends the selection. The second button was drawn while the first was
  // selected and shares its name; the third finds nothing to join.
  click(5, 5);
  drag(at(100, 250), at(120, 270));
  ASSERT_EQ(fields().size(), 3u);
  EXPECT_NEAR(rectOf(0).height(), 20, 0.6) << "boxes are square";
  EXPECT_EQ(dkFieldGetName(fields()[0]), dkFieldGetName(fields()[1]));
  EXPECT_NE(dkFieldGetName(fields()[0]), dkFieldGetName(fields()[2]));
}

TEST_F(FieldTools, PropertiesAreAskedAndRemembered) {
  ASSERT_TRUE(run(Cmd::TextFieldTool));
  drag(at(20, 250), at(120, 270));
  const auto change = [](QDialog& dialog) {
    showPage(dialog, 0);
    // A full field name joins its parts with periods, so one part can't contain a period. The
    // dialog stays open after the message, and the next lines go on in it.
    dialog.findChild<QLineEdit*>("name")->setText("a.b");
    dialog.accept();  // says that this can't be
    dialog.findChild<QLineEdit*>("name")->setText("town");
    dialog.findChild<QComboBox*>("visibility")->setCurrentIndex(1);
    button(dialog, "readOnly")->click();
    showPage(dialog, 1);
    button(dialog, "fill")->click();
    showPage(dialog, 2);
    button(dialog, "limited")->click();
    dialog.accept();
  };
  // The message box comes up from within the first accept, while the first answer is still
  // running, and takes the second answer.
  answering({change, press(QMessageBox::Ok)}, [&] { ASSERT_TRUE(run(Cmd::Properties)); });
  const DKDict* field = fields()[0];
  EXPECT_EQ(dkFieldGetName(field), u"town");
  EXPECT_FALSE(dkAcroFormGetColour(field, DKN.BG));
  // The limit was switched on without a number, and 1 is what it begins with.
  EXPECT_EQ(dkFieldGetInherited(field, DKN.MaxLen).asInt(), 1);
  EXPECT_TRUE(dkFieldGetFlags(field) & DK_FIELD_READ_ONLY);
  EXPECT_TRUE(dkDictGetInt(field, DKN.F) & DK_ANNOT_HIDDEN);
  // The next one looks like it, but people can see it and fill it in.
  drag(at(20, 200), at(120, 220));
  const DKDict* next = fields()[1];
  EXPECT_FALSE(dkAcroFormGetColour(next, DKN.BG));
  EXPECT_EQ(dkFieldGetInherited(next, DKN.MaxLen).asInt(), 0);
  EXPECT_FALSE(dkFieldGetFlags(next) & DK_FIELD_READ_ONLY);
  // The flags are compared as a whole here, so a hidden bit taken over from the first field would
  // show.
  EXPECT_EQ(dkDictGetInt(next, DKN.F), DK_ANNOT_PRINT);
  // The first undo removes the second field, the next one takes back name, colour, limit and flags
  // together.
  ASSERT_TRUE(run(Cmd::Undo));
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(dkFieldGetName(fields()[0]), u"Text-1-1") << "one step";
}

TEST_F(FieldTools, NewFieldsAreSeenWhateverTheLastOneLostOfItsColours) {
  ASSERT_TRUE(run(Cmd::TextFieldTool));
  drag(at(20, 250), at(120, 270));
  const auto clear = [](QDialog& dialog) {
    showPage(dialog, 1);
    button(dialog, "fill")->click();
    button(dialog, "line")->click();
    dialog.accept();
  };
  answering({clear}, [&] { ASSERT_TRUE(run(Cmd::Properties)); });
  EXPECT_FALSE(dkAcroFormGetColour(fields()[0], DKN.BG));
  EXPECT_FALSE(dkAcroFormGetColour(fields()[0], DKN.BC));
  // With the fill alone gone, as in the test before, the next field has none either. With fill and
  // line both gone it would be invisible, so both colours come back.
  drag(at(20, 200), at(120, 220));
  EXPECT_TRUE(dkAcroFormGetColour(fields()[1], DKN.BG));
  EXPECT_TRUE(dkAcroFormGetColour(fields()[1], DKN.BC));
}

TEST_F(FieldTools, ItemsAndActionsAreChosen) {
  ASSERT_TRUE(run(Cmd::ComboBoxTool));
  drag(at(20, 250), at(120, 270));
  answering({[](QDialog& dialog) {
              showPage(dialog, 2);
              for (const char* label : {"Rome", "Oslo"}) {
                dialog.findChild<QLineEdit*>("label")->setText(label);
                // A disabled button ignores click, and setText doesn't count as typing, so the
                // button is enabled by hand.
                button(dialog, "add")->setEnabled(true);
                button(dialog, "add")->click();
              }
              auto* label = dialog.findChild<QLineEdit*>("label");
              label->setFocus();
              label->setText("Bern");
              // Return in this line adds the item instead of pressing the dialog's default button.
              QTest::keyClick(label, Qt::Key_Return);
              EXPECT_TRUE(dialog.isVisible());
              label->setText("Wien");  // nobody has pressed "Add"
              button(dialog, "sort")->click();
              dialog.accept();
            }},
            [&] { ASSERT_TRUE(run(Cmd::Properties)); });
  const auto options = dkAcroFormGetOptions(fields()[0]);
  ASSERT_EQ(options.size(), 4u);
  EXPECT_EQ(options[0].text, u"Bern");
  EXPECT_EQ(options[3].text, u"Wien");
  // Forms that are sent name what people have chosen, unless a value of its own stands for it.
  const auto addLike = [](const char* known, const char* value, const char* label) {
    return [=](QDialog& dialog) {
      showPage(dialog, 2);
      auto* list = dialog.findChild<QListWidget*>("items");
      list->setCurrentItem(list->findItems(known, Qt::MatchExactly).value(0));
      // The value is typed before the label, which shows that typing a label leaves a value of
      // one's own alone. A null value skips that line and lets it follow the label.
      for (const auto& [name, text] : {std::pair("value", value), {"label", label}}) {
        auto* field = dialog.findChild<QLineEdit*>(name);
        if (!text) continue;
        field->selectAll();
        QTest::keyClicks(field, text);
      }
      dialog.accept();
    };
  };
  answering({addLike("Rome", nullptr, "Roma")}, [&] { ASSERT_TRUE(run(Cmd::Properties)); });
  answering({addLike("Oslo", "no", "Norway")}, [&] { ASSERT_TRUE(run(Cmd::Properties)); });
  istr sent;
  for (const DKFieldOption& each : dkAcroFormGetOptions(fields()[0])) sent += each.text + u"=" + each.value + u" ";
  // A changed label makes a new item beside the old one. Roma got no value and stands for itself,
  // Norway keeps "no", and the order stays sorted.
  EXPECT_EQ(sent, u"Bern=Bern Norway=no Oslo=Oslo Roma=Roma Rome=Rome Wien=Wien ");

  ASSERT_TRUE(run(Cmd::ButtonTool));
  drag(at(20, 200), at(120, 220));
  const auto submit = [](QDialog& dialog) {
    dialog.findChild<QLineEdit*>("url")->setText("https://example.org/form");
    button(dialog, "format.2")->click();
    dialog.accept();
  };
  answering({[](QDialog& dialog) {
               showPage(dialog, 3);
               dialog.findChild<QComboBox*>("action")->setCurrentIndex(1);
               dialog.accept();
             },
             submit},
            [&] { ASSERT_TRUE(run(Cmd::Properties)); });
  EXPECT_EQ(dkAcroFormGetSubmitURL(fields()[1]), "https://example.org/form");
  EXPECT_EQ(dkAcroFormGetSubmitFormat(fields()[1]), DKFormFormat::XML);
}

TEST_F(FieldTools, TheFileSaysInWhichFormatAFormIsSent) {
  ASSERT_TRUE(run(Cmd::ButtonTool));
  drag(at(20, 200), at(120, 220));
  // The flags differ from round to round, so a bit left over from the round before would fail the
  // comparison below.
  const std::pair<const char*, int> formats[] = {{"format.1", 0}, {"format.3", 4}, {"format.2", 32}, {"format.4", 256}};
  for (const auto& [format, flags] : formats) {
    const auto choose = [&](QDialog& dialog) {
      dialog.findChild<QLineEdit*>("url")->setText("https://example.org/form");
      const QString caption = button(dialog, format)->text().remove('&');
      EXPECT_TRUE(caption.contains(flags == 4 ? "HTML" : flags == 32 ? "XFDF" : flags ? "PDF" : "FDF")) << format;
      button(dialog, format)->click();
      dialog.accept();
    };
    const auto properties = [](QDialog& dialog) {
      showPage(dialog, 3);
      dialog.findChild<QComboBox*>("action")->setCurrentIndex(1);
      // From the second round on the action is chosen already and setCurrentIndex changes nothing;
      // this button then leads to the dialog with the address.
      if (dialog.findChild<QAbstractButton*>("properties")->isEnabled()) button(dialog, "properties")->click();
      dialog.accept();
    };
    answering({properties, choose}, [&] { ASSERT_TRUE(run(Cmd::Properties)); });
    const DKDict* action = dkDictGetDict(fields()[0], dkNameCreate("A"));
    EXPECT_EQ(dkDictGetInt(action, dkNameCreate("Flags")) & (4 | 32 | 256), flags) << format;
  }
}

TEST_F(FieldTools, TheMenuOfAFieldIsThereWithTheHandToo) {
  ASSERT_TRUE(run(Cmd::TextFieldTool));
  drag(at(20, 250), at(120, 270));
  for (const int tool : {CTalvekSevoView::HandTool, CTalvekSevoView::ObjectTool}) {
    view().SetToolMode(tool);
    const QPoint place = at(60, 260);
    QContextMenuEvent event(QContextMenuEvent::Mouse, place, view().viewport()->mapToGlobal(place));
    QApplication::sendEvent(view().viewport(), &event);
    QMenu* menu = frame().PopupMenu("field");
    ASSERT_TRUE(menu->isVisible());
    menu->close();
    answering({[](QDialog& dialog) { dialog.reject(); }}, [&] { EXPECT_TRUE(run(Cmd::Properties)); });
    EXPECT_TRUE(run(Cmd::DeleteSelection));
    EXPECT_TRUE(fields().empty());
    // The field must be back for the round with the other tool.
    document().Undo();
    ASSERT_EQ(fields().size(), 1);
    // The right click had selected the field. A click beside it takes the selection away, and with
    // it the command.
    click(100, 50);
    EXPECT_FALSE(run(Cmd::Properties)) << "something else was clicked";
  }
}
