// Form fields on pages.
#include <QApplication>
#include <QClipboard>
#include <QContextMenuEvent>
#include <QListWidget>
#include <QPushButton>
#include <QTest>
#include <QTimer>

#include "commandnames.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"
#include "dkd/form/dkformaction.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkpagecontent.h"
#include "editor/fields/formactions.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "sevo/shell/noticebar.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"
#include "tests/windows/webserver.h"

namespace {

/// A form with fields of each kind, a row each.
class Fields : public EditorWindow {
 protected:
  // Builds the form that most tests start from. PdfBuilder::Page("") leaves objects 1 to 4, so the
  // first Add is object 5, and the references in Fields, Annots, Kids and Parent rely on the order
  // of the calls below. Object 12 groups the two "way" buttons; it stands in Fields but not in
  // Annots, since only its kids 13 and 14 have a place on the page. `rotation` is put into the
  // page dictionary as it is, for example "/Rotate 90".
  void open(const char* rotation = "") {
    PdfBuilder pdf = PdfBuilder::Page("");
    pdf.Replace(1,
                "<</Type/Catalog/Pages 2 0 R/AcroForm<</DA(/Helv 10 Tf 0 g)/Fields[5 0 R 6 0 R 7 0 R 8 0 R 9 0 R "
                "10 0 R 11 0 R 12 0 R 15 0 R 16 0 R]>>>>");
    pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 300]>>");
    pdf.Replace(3, std::string("<</Type/Page/Parent 2 0 R/Annots[5 0 R 6 0 R 7 0 R 8 0 R 9 0 R 10 0 R 11 0 R 13 0 R "
                               "14 0 R 15 0 R 16 0 R]") +
                       rotation + ">>");
    pdf.Replace(4, "null");
    const auto add = [&](const char* more, int row) {
      // Rows go down the page in steps of 25: row 0 spans 280 to 295, row 10 spans 30 to 45, so
      // all of them fit into the height of 300.
      const int bottom = 280 - 25 * row;
      pdf.Add("<</Type/Annot/Subtype/Widget/F 4/Rect[10 " + std::to_string(bottom) + " 110 " +
              std::to_string(bottom + 15) + "]" + more + ">>");
    };
    // /DV is what a reset brings back, so "Rome" instead of "Oslo" in a test shows that the form
    // was reset.
    add("/FT/Tx/T(name)/V(Oslo)/DV(Rome)", 0);
    add("/FT/Tx/T(code)/MaxLen 4/Ff 16777216", 1);
    add("/FT/Tx/T(fixed)/V(stays)/Ff 1", 2);
    add("/FT/Tx/T(notes)/Ff 4096/V(one\\r\\ntwo)", 3);
    add("/FT/Btn/T(box)", 4);
    add("/FT/Ch/T(town)/Ff 131072/Opt[[(o)(Oslo)][(r)(Rome)][(b)(Bern)]]/V(r)", 5);
    add("/FT/Ch/T(free)/Ff 393216/Opt[(red)(green)]", 6);
    // Added without the helper because it has no rectangle of its own. It has to be the eighth one
    // added, as its kids name it as object 12.
    pdf.Add("<</FT/Btn/T(way)/Ff 49152/Kids[13 0 R 14 0 R]>>");
    add("/Parent 12 0 R/TU(By land)", 7);
    add("/Parent 12 0 R", 8);
    add("/FT/Ch/T(many)/Ff 2097152/Opt[(a)(b)(c)(d)]", 9);
    // Its action names only "name", so pressing it leaves the other fields as they are.
    add("/FT/Btn/T(reset)/Ff 65536/MK<</CA(Reset)>>/A<</S/ResetForm/Fields[(name)]>>", 10);
    openForm(pdf, "every-field.pdf");
    view().SetZoom(2, CTalvekSevoView::Custom);
    view().GoToPageIndex(0);
    QTest::qWait(30);
  }
  // The field itself is still to be added.
  static PdfBuilder pageWithField() {
    // Whoever calls this has to add the field first, as it must become object 5. What is added
    // after it becomes 6, 7 and so on, which the field can refer to.
    PdfBuilder pdf = PdfBuilder::Page("");
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</DA(/Helv 10 Tf 0 g)/Fields[5 0 R]>>>>");
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 300]/Annots[5 0 R]>>");
    return pdf;
  }
  // Closes the document at hand before it opens the new one. The ASSERT leaves only this helper,
  // not the test that called it.
  void openForm(const PdfBuilder& pdf, const char* name = "one-field.pdf") {
    document().OnCloseDocument();
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write(name, pdf.File()))));
    view().GoToPageIndex(0);
  }

  // Counts along the page's Annots, not along the form's Fields; Row below follows the same order.
  DKDict* field(int index) { return dkPageGetAnnot(view().GetDKPage(0), index); }
  // Gives the point in the viewport where a field is to be clicked: `along` is the share of its
  // width from the left, at half its height. For Name, 0.02 gives x = 12 and y = 287.5 on the
  // page. The page matrix comes next, so that rotated pages work too, then the position in the
  // column and the scroll offset.
  QPoint placeOf(int index, double along = 0.5) {
    Rect rect;
    EXPECT_TRUE(dkAnnotGetRect(field(index), rect));
    const Point point{rect.left + along * rect.width(), (rect.top + rect.bottom) / 2};
    const Point shown = dkPointTransform(point, dkPageGetMatrix(view().GetDKPage(0)));
    return view().DocToClient(view().column().FromPage(0, {shown.x, shown.y}).toPoint());
  }
  void click(int index, double along = 0.5) {
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, placeOf(index, along));
  }
  // Letters go to whatever has the focus within the window, be it the editor of a field or the
  // view itself. That is how tests notice that a field did not take the keyboard.
  void type(const QString& text) { QTest::keyClicks(frame().focusWidget(), text); }
  void key(Qt::Key key, Qt::KeyboardModifiers held = {}) { QTest::keyClick(frame().focusWidget(), key, held); }
  // Reads from the document and not from the editor on the screen, so it shows what has really
  // been stored. Several chosen items come joined by line breaks.
  std::string value(int index) { return istrtoUTF8(dkAcroFormGetValue(field(index))); }
};

// The values are both the index in the page's Annots and the row passed to add() in open(), so a
// new field means changing all three together.
enum Row { Name, Code, Fixed, Notes, Box, Town, Free, ByLand, BySea, Many, Reset };

}  // namespace

// The text tool would otherwise write into what stands nearest, or over the field.
TEST_F(Fields, ALockedOneTakesNoTextAndGivesNoneToItsNeighbours) {
  open();
  run(Cmd::TextEditTool);
  click(Fixed);
  type("lost");
  EXPECT_FALSE(document().IsModified());
  // The view has a reason to give at the locked field and none at Name, so the refusal belongs to
  // the field and not to the tool or the document.
  EXPECT_FALSE(view().GetItems().GetObjection(placeOf(Fixed)).isEmpty());
  EXPECT_TRUE(view().GetItems().GetObjection(placeOf(Name)).isEmpty());
}

TEST_F(Fields, WhatIsTypedStandsInTheDocumentAtOnce) {
  open();
  // Two units from the left edge puts the caret before the "O", so what is typed comes in front of
  // "Oslo".
  click(Name, 0.02);
  EXPECT_FALSE(document().IsModified()) << "a click changes nothing";
  type("New ");
  EXPECT_EQ(value(Name), "New Oslo");
  type("and old ");
  // Takes away only the space after "old", which is why "old" and "Oslo" then touch.
  key(Qt::Key_Backspace);
  EXPECT_EQ(value(Name), "New and oldOslo");
  // Saving leaves the caret where it is.
  ASSERT_TRUE(document().DoSave());
  EXPECT_FALSE(document().IsModified());
  type("!");
  EXPECT_EQ(value(Name), "New and old!Oslo");
  // A visit is one step; the save was between two of them.
  frame().activateWindow();
  key(Qt::Key_Z, Qt::ControlModifier);
  EXPECT_EQ(value(Name), "New and oldOslo");
  // The second undo takes back all that was typed before the save, "New " and "and old " alike.
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(value(Name), "Oslo");
  type("x");
  // Escape gives up what was typed in this visit and hands the keyboard back to the view.
  key(Qt::Key_Escape);
  EXPECT_EQ(value(Name), "Oslo");
  EXPECT_EQ(QApplication::focusWidget(), &view());
}

// Neither to be undone nor to be redone, and the file is as it was.
TEST_F(Fields, AVisitThatCameToNothingLeavesNoStep) {
  open();
  click(Name, 0.02);
  type("x");
  EXPECT_TRUE(document().CanUndo());
  // With the "x" gone the value is "Oslo" again. The step vanishes only once the event loop has
  // run, hence the short wait before the check.
  key(Qt::Key_Backspace);
  QTest::qWait(10);
  EXPECT_FALSE(document().CanUndo() || document().CanRedo() || document().IsModified());
  type("y");
  EXPECT_EQ(value(Name), "yOslo") << "the caret is where it was";
  key(Qt::Key_Escape);
  EXPECT_EQ(value(Name), "Oslo");
  EXPECT_FALSE(document().CanUndo() || document().CanRedo() || document().IsModified());
}

TEST_F(Fields, TextsKeepTheirLimitsAndLines) {
  open();
  click(Code);
  // MaxLen is 4, so the fifth digit is dropped.
  type("12345");
  EXPECT_EQ(value(Code), "1234");
  QApplication::clipboard()->setText("ab\ncd");
  // Marking everything lets the paste replace "1234". The line break turns into a space, which
  // makes "ab cd", and the limit of 4 cuts that to "ab c".
  key(Qt::Key_A, Qt::ControlModifier);
  ASSERT_TRUE(run(Cmd::Paste));
  EXPECT_EQ(value(Code), "ab c") << "in one line";
  click(Fixed);
  EXPECT_EQ(QApplication::focusWidget(), &view()) << "read-only";
  const int tool = view().GetToolMode();
  type("zoo");
  EXPECT_EQ(view().GetToolMode(), tool) << "letters are meant for the field, not for tools";
  click(Notes, 0.9);
  // Going to the very start first makes the result independent of where the click landed. Down
  // then leads to the front of "two", where "1" and Return make a line of their own.
  key(Qt::Key_Home, Qt::ControlModifier);
  key(Qt::Key_Down);
  type("1");
  key(Qt::Key_Return);
  EXPECT_EQ(value(Notes), "one\n1\ntwo");
  click(Name);
  key(Qt::Key_Return);
  EXPECT_EQ(value(Name), "Oslo") << "Return ends a field of one line";
}

TEST_F(Fields, DraggingMarksText) {
  open();
  const QPoint from = placeOf(Name, 0.01), to = placeOf(Name, 0.9);
  QTest::mousePress(view().viewport(), Qt::LeftButton, {}, from);
  // The move is built by hand so that it reports the left button as held down, which is what makes
  // it a drag.
  QMouseEvent move(QEvent::MouseMove, to, view().viewport()->mapToGlobal(to), Qt::NoButton, Qt::LeftButton, {});
  QApplication::sendEvent(view().viewport(), &move);
  QTest::mouseRelease(view().viewport(), Qt::LeftButton, {}, to);
  ASSERT_TRUE(run(Cmd::Copy));
  EXPECT_EQ(QApplication::clipboard()->text(), "Oslo");
  // The marked "Oslo" is replaced as a whole, so only "x" is left.
  type("x");
  EXPECT_EQ(value(Name), "x");
}

TEST_F(Fields, AnAmountTakesNumbersAndShowsThemAsItsFormSays) {
  PdfBuilder pdf = pageWithField();
  // Object 6 is the script that formats the value and object 7 the one that checks each keystroke.
  // The backslashes in them escape parentheses within a PDF string.
  pdf.Add("<</Subtype/Widget/F 4/Rect[10 280 110 295]/FT/Tx/T(sum)/AA<</F 6 0 R/K 7 0 R>>>>");
  pdf.Add("<</S/JavaScript/JS(AFNumber_Format\\(0, 0, 0, 0, \"\", true\\);)>>");
  pdf.Add("<</S/JavaScript/JS(AFNumber_Keystroke\\(0, 0, 0, 0, \"\", true\\);)>>");
  openForm(pdf);
  // Returns the decoded normal appearance of the field, or an empty string if there is none or it
  // can't be decoded. The search below then fails rather than crashes.
  const auto drawn = [this] {
    const DKStream* look = dkDictGet(dkDictGetDict(field(0), DKN.AP), DKN.N).asStream();
    DKStreamData data;
    return look && dkStreamDecode(look, data) == 0 ? data.bytes : std::string();
  };
  click(0);
  type("abc");
  EXPECT_FALSE(document().IsModified());
  // The "x" is refused on its own and the digits around it stay. The document holds "12000"; the
  // comma exists only in what is drawn.
  type("1x2000");
  EXPECT_EQ(value(0), "12000");
  EXPECT_NE(drawn().find("(12,000)"), std::string::npos) << drawn();
  // What a refused letter was typed over comes back, marked as it was.
  key(Qt::Key_A, Qt::ControlModifier);
  type("x");
  EXPECT_EQ(value(0), "12000");
  // The refused "x" left all of "12000" marked, so "7" replaces it instead of being added to it.
  type("7");
  EXPECT_EQ(value(0), "7");
}

// Or typed letters would join words that nobody sees.
TEST_F(Fields, AValueThatTheFileDoesNotDrawIsSeenWhileSomebodyIsThere) {
  PdfBuilder pdf = pageWithField();
  pdf.Add("<</Subtype/Widget/F 4/Rect[10 280 110 295]/FT/Tx/T(name)/V(Oslo)/AP<</N 6 0 R>>>>");
  // This becomes object 6, the field's appearance, and has no content. The value "Oslo" is
  // therefore in the file but nowhere on the page.
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 100 15]", "");
  openForm(pdf);
  // Asks for the appearance together with the looks that the view lays over it, and walks the
  // whole tree for any text. No appearance at all counts as not seen.
  const auto isSeen = [this] {
    const std::unique_ptr<DKPageContent> drawn =
        dkPageGetAppearance(view().GetDKPage(0), field(0), view().GetItems().GetLooks(1));
    for (DKVisual* each = drawn ? drawn->root->first : nullptr; each; each = dkVisGetNextInTree(each, drawn->root))
      if (each->kind == DKVisualKind::Text) return true;
    return false;
  };
  EXPECT_FALSE(isSeen());
  click(0);
  EXPECT_TRUE(isSeen());
  // Showing the value is a matter of the view alone; the file's empty appearance isn't replaced by
  // a mere click.
  EXPECT_FALSE(document().IsModified());
}

TEST_F(Fields, AThirdClickMarksTheLine) {
  open();
  click(Notes, 0.02);
  type("and more than ");
  QWidget* editor = frame().focusWidget()->parentWidget();
  // The middle of the field lies between its two lines, so the point is moved up by 8 pixels to
  // hit the first. The click, the double click and the last click at the same spot make up the
  // triple one.
  const QPoint word = editor->mapFrom(view().viewport(), placeOf(Notes, 0.05)) - QPoint(0, 8);
  QTest::mouseClick(editor, Qt::LeftButton, {}, word);
  QTest::mouseDClick(editor, Qt::LeftButton, {}, word);
  QTest::mouseClick(editor, Qt::LeftButton, {}, word);
  type("all");
  // Only "and more than one" was marked; the second line survives.
  EXPECT_EQ(value(Notes), "all\ntwo");
}

TEST_F(Fields, TabGoesThroughTheForm) {
  open();
  view().setFocus();
  // Coming by Tab marks the content, so "Ann" replaces "Oslo" rather than joining it.
  key(Qt::Key_Tab);
  type("Ann");
  EXPECT_EQ(value(Name), "Ann") << "the first one in sight";
  click(Name);
  key(Qt::Key_Tab);
  type("1");
  key(Qt::Key_Tab);
  key(Qt::Key_Tab);  // past the one that is read-only, and out of the one with several lines
  key(Qt::Key_Space);
  EXPECT_EQ(value(Code), "1");
  EXPECT_EQ(value(Box), "Yes");
  // Two steps back lead from Box over Notes to Code. Two more lead to Name and then round to
  // Reset, where Space presses the button and Name gets its default.
  key(Qt::Key_Tab, Qt::ShiftModifier);
  key(Qt::Key_Tab, Qt::ShiftModifier);
  type("2");
  EXPECT_EQ(value(Code), "2") << "what it holds is marked";
  key(Qt::Key_Tab, Qt::ShiftModifier);
  key(Qt::Key_Tab, Qt::ShiftModifier);
  key(Qt::Key_Space);  // the button at the end
  EXPECT_EQ(value(Name), "Rome");
}

// Lists that take no other text are read-only to Qt, which would hand Tab on.
TEST_F(Fields, TabComesBackToTheFirstAndLettersAreNoCommands) {
  open();
  click(Name);
  std::vector<QString> passed;
  const int tool = view().GetToolMode();
  const double zoom = view().GetZoomScale();
  // Follows Tab until it is back where it began. The limit of 20 ends the loop if that never
  // happens, and the first ten stops are taken without comparing.
  do {
    QWidget* field = frame().focusWidget();
    while (field && !field->objectName().startsWith("field")) field = field->parentWidget();
    ASSERT_TRUE(field) << passed.size();
    passed.push_back(field->objectName());
    // An "f" in every stop after the first shows that none of them lets letters through to the
    // view, where they could change the tool or the zoom.
    if (passed.size() > 1) type("f");
    key(Qt::Key_Tab);
  } while (passed.size() < 20 && (passed.size() < 10 || passed.back() != passed.front()));
  // Ten stops, which are the eleven rows without the read-only Fixed, and then the first one
  // again.
  EXPECT_EQ(passed.size(), 11u);
  EXPECT_EQ(view().GetToolMode(), tool);
  EXPECT_EQ(view().GetZoomScale(), zoom);
}

TEST_F(Fields, BoxesAndButtonsGoOnAndOff) {
  open();
  click(Box);
  EXPECT_EQ(value(Box), "Yes");
  click(Box);
  EXPECT_EQ(value(Box), "Off");
  click(ByLand);
  // Both buttons belong to one field, object 12, so each is asked whether it is on instead of for
  // a value.
  EXPECT_TRUE(dkAcroFormIsOn(GetActiveDKDoc(), field(ByLand)));
  click(BySea);
  EXPECT_FALSE(dkAcroFormIsOn(GetActiveDKDoc(), field(ByLand)));
  EXPECT_TRUE(dkAcroFormIsOn(GetActiveDKDoc(), field(BySea)));
  // Unlike a check box, a button of this group stays on when it is clicked again; only its
  // neighbour can turn it off.
  click(BySea);
  EXPECT_TRUE(dkAcroFormIsOn(GetActiveDKDoc(), field(BySea)));
}

TEST_F(Fields, ListsOfferTheirItems) {
  open();
  click(Town);
  auto* list = qobject_cast<QListWidget*>(QApplication::activePopupWidget());
  ASSERT_TRUE(list);
  // /V holds "r", the first half of the pair (r)(Rome). The list and value() both give the second
  // half, the text that a reader sees.
  EXPECT_EQ(list->currentItem()->text(), "Rome");
  // placeOf with 0 is the left edge at half height. The field is 15 units high, 30 pixels at zoom
  // 2, so 15 pixels more reach its lower left corner.
  const QPoint below = view().viewport()->mapToGlobal(placeOf(Town, 0)) + QPoint(0, 15);
  EXPECT_LE((list->geometry().topLeft() - below).manhattanLength(), 4) << "right below the field";
  // The field is 100 units wide, 200 pixels at zoom 2; the list must not be narrower.
  EXPECT_GE(list->width(), 200);
  QTest::keyClick(list, Qt::Key_Escape);
  EXPECT_FALSE(QApplication::activePopupWidget());
  click(Town);
  // The position counts from the list's own corner, so -20, -20 lies outside of it.
  QTest::mouseClick(QApplication::activePopupWidget(), Qt::LeftButton, {}, {-20, -20});
  EXPECT_FALSE(QApplication::activePopupWidget()) << "a click beside it closes it";
  EXPECT_EQ(value(Town), "Rome");
  click(Town);
  // Looked up again because the earlier list has been closed; its pointer must not be used any
  // more.
  list = qobject_cast<QListWidget*>(QApplication::activePopupWidget());
  ASSERT_TRUE(list);
  // The list opens at "Rome", so one step down is "Bern", the last of the three.
  QTest::keyClick(list, Qt::Key_Down);
  QTest::keyClick(list, Qt::Key_Return);
  EXPECT_EQ(value(Town), "Bern");
  type("o");
  EXPECT_EQ(value(Town), "Oslo") << "letters find items";
  click(Town);
  ASSERT_TRUE(QApplication::activePopupWidget());
  QTest::keyClick(QApplication::activePopupWidget(), Qt::Key_End);
  QTest::keyClick(QApplication::activePopupWidget(), Qt::Key_Tab);
  EXPECT_FALSE(QApplication::activePopupWidget());
  EXPECT_EQ(value(Town), "Bern") << "Tab takes the item";
  type("x");
  EXPECT_EQ(value(Free), "x") << "and goes on";
  // Empties Free again, so that "blue" below is all it holds. That is none of its items, which
  // this kind of list allows.
  key(Qt::Key_Backspace);
  click(Free, 0.2);
  type("blue");
  EXPECT_EQ(value(Free), "blue");
  click(Many);
  key(Qt::Key_Home);
  // Shift extends the choice from "a" to "b" instead of moving it, as this list takes several
  // items.
  key(Qt::Key_Down, Qt::ShiftModifier);
  EXPECT_EQ(value(Many), "a\nb");
}

TEST_F(Fields, TextAndObjectToolsFillInToo) {
  for (const int tool : {Cmd::TextEditTool, Cmd::ObjectTool}) {
    // Opened afresh for each tool, so that "Oslo" is there again. On the turned page the click
    // finds the field only because placeOf uses the page matrix.
    open("/Rotate 90");
    ASSERT_TRUE(run(tool));
    click(Name, 0.9);
    type("!");
    EXPECT_EQ(value(Name), "Oslo!") << tool;
    ASSERT_TRUE(run(Cmd::ZoomTool));
    EXPECT_EQ(QApplication::focusWidget(), &view()) << "other tools have no use for it";
  }
}

// It has the keyboard then, so what is pasted goes into it.
TEST_F(Fields, TheRightButtonOpensAMenuForTheField) {
  open();
  ASSERT_TRUE(run(Cmd::TextEditTool));
  const QPoint place = placeOf(Name, 0.9);
  QContextMenuEvent event(QContextMenuEvent::Mouse, place, view().viewport()->mapToGlobal(place));
  // The event returns while the menu is still open, so the menu can be found and closed here
  // without a timer.
  QApplication::sendEvent(view().viewport(), &event);
  QWidget* menu = QApplication::activePopupWidget();
  ASSERT_NE(menu, nullptr);
  menu->close();
  type("!");
  EXPECT_EQ(value(Name), "Oslo!");
}

TEST_F(Fields, FormsAreSentAndSaySoOnlyWhenTheyWere) {
  open();
  WebServer server;
  DKDoc* doc = GetActiveDKDoc();
  DKDict* button = field(Reset);
  // The value holds characters that each format has to write in its own way: the query escapes
  // "&", "=", the quote and both UTF-8 bytes of the last letter, while XML replaces only "&" and
  // the quote by entities.
  ASSERT_EQ(dkAcroFormSetValue(doc, field(Name), u"a&b=\"\u00e9"), 0);
  // Gives the button a new submit action and sends the form directly, without a click and thus
  // without the question that is tested further down.
  const auto submit = [&](DKFormFormat format) {
    EXPECT_EQ(dkAcroFormAddSubmitAction(doc, button, format, server.address()), 0);
    return submitForm(frame(), button);
  };
  EXPECT_EQ(submit(DKFormFormat::Query), 0);
  EXPECT_TRUE(server.got.startsWith("POST /form?x=1 ")) << server.got.toStdString();
  EXPECT_TRUE(server.got.contains("name=a%26b%3D%22%C3%A9&")) << server.got.toStdString();
  EXPECT_EQ(submit(DKFormFormat::XML), 0);
  EXPECT_TRUE(server.got.contains("<name>a&amp;b=&quot;\xc3\xa9</name>")) << server.got.toStdString();
  EXPECT_EQ(submit(DKFormFormat::FDF), 0);
  EXPECT_TRUE(server.got.contains("filename=\"form.fdf\"") && server.got.contains("%FDF-1.2"));
  EXPECT_EQ(submit(DKFormFormat::PDF), 0);
  // This format sends the document itself, under the name that open() gave it.
  EXPECT_TRUE(server.got.contains("filename=\"every-field.pdf\"") && server.got.contains("%PDF-"));

  for (const WebServer::Answer answer : {WebServer::Refuses, WebServer::BreaksOff}) {
    server.answer = answer;
    EXPECT_NE(submit(DKFormFormat::FDF), 0);
  }
  server.answer = WebServer::Hangs;
  // Has to be set up before submit(), which doesn't return while the server hangs. The timer fires
  // during that wait and presses the stop button of whichever visible window has one.
  QTimer::singleShot(800, [] {  // the window shows that it waits by then
    for (const QWidget* window : QApplication::topLevelWidgets()) {
      auto* stop = window->isVisible() ? window->findChild<QPushButton*>("stop") : nullptr;
      if (stop) stop->click();
    }
  });
  EXPECT_EQ(submit(DKFormFormat::Query), VNK_CANCEL);
  // A click sends nothing before the user knows what goes where, and asks once for each document and host.
  server.answer = WebServer::Takes;
  // Emptied so that the check after Cancel can tell that nothing new has arrived.
  server.got.clear();
  ASSERT_EQ(dkAcroFormAddSubmitAction(doc, button, DKFormFormat::FDF, server.address()), 0);
  answering({press(QMessageBox::Cancel)}, [&] { click(Reset); });
  EXPECT_TRUE(server.got.isEmpty());
  // Checks that the question names the host, then presses Send. It returns right after the click,
  // so the loop doesn't go on over the buttons of a box that is closing.
  const auto send = [](QDialog& dialog) {
    const auto* box = qobject_cast<QMessageBox*>(&dialog);
    ASSERT_TRUE(box);
    EXPECT_EQ(box->text(), "Send the values of this form to 127.0.0.1?");
    for (QAbstractButton* each : box->buttons()) {
      if (each->text() == "&Send") return each->click();
    }
  };
  // The question comes again because Cancel isn't remembered as an answer. Send is: the click
  // after the server has closed goes straight to the error.
  answering({send}, [&] { click(Reset); });
  EXPECT_TRUE(server.got.contains("%FDF-1.2"));
  server.close();
  EXPECT_TRUE(messageOf([&] { click(Reset); }).contains("Unable to Submit Form"));
  // An address of a local file is refused with an error, even though the action itself can be
  // stored.
  ASSERT_EQ(dkAcroFormAddSubmitAction(doc, button, DKFormFormat::FDF, "file:///etc/passwd"), 0);
  EXPECT_NE(submitForm(frame(), button), 0);
}

// The mail program of the desktop gets the file and the address, and nothing else that the button names.
TEST_F(Fields, FormsGoByMail) {
  open();
  const std::string note = folder().file("mail.txt"),
                    program = folder().write("xdg-email",
                                             "#!/bin/sh\necho \"$@\" > '" + note + "'\ncat \"$4\" >> '" + note + "'\n");
  QFile::setPermissions(QString::fromStdString(program), QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
  const QByteArray path = qgetenv("PATH");
  // The folder goes to the front of PATH, so the script is found before an installed program of
  // the same name.
  qputenv("PATH", QFileInfo(QString::fromStdString(program)).path().toUtf8() + ':' + path);
  ASSERT_EQ(dkAcroFormAddSubmitAction(GetActiveDKDoc(), field(Reset), DKFormFormat::FDF,
                                      "mailto:me@example.org?attach=/etc/passwd"),
            0);
  EXPECT_EQ(submitForm(frame(), field(Reset)), 0);
  // The environment belongs to the whole process, so later tests would otherwise find the script
  // too.
  qputenv("PATH", path);
  std::string sent;
  ASSERT_EQ(vnkReadFile(note, sent), 0);
  // The line ends right after the address, so the "attach" part was dropped, and the form data
  // follows at once.
  EXPECT_NE(sent.find("mailto:me@example.org\n%FDF-1.2"), sent.npos) << sent;
}

TEST_F(Fields, DataGoesOutAndComesBack) {
  open();
  const QString data = QString::fromStdString(folder().file("data.fdf"));
  answering({chooseFile(data)}, [&] { EXPECT_TRUE(run(Cmd::ExportForm)); });
  click(Name);
  // Going back from the first field leads round to Reset, and Space presses it. "Rome" then proves
  // that the import really changes something.
  key(Qt::Key_Tab, Qt::ShiftModifier);
  key(Qt::Key_Space);
  EXPECT_EQ(value(Name), "Rome");
  answering({chooseFile(data)}, [&] { EXPECT_TRUE(run(Cmd::ImportForm)); });
  EXPECT_EQ(value(Name), "Oslo");
  ASSERT_TRUE(run(Cmd::ResetForm));
  EXPECT_EQ(value(Name), "Rome");
  // Import and reset are one step each: the first undo takes back the reset, the second the
  // import.
  for (const char* before : {"Oslo", "Rome"}) {
    ASSERT_TRUE(run(Cmd::Undo));
    EXPECT_EQ(value(Name), before);
  }
}

TEST_F(Fields, TheDocumentSaysWhoMayFillIn) {
  constexpr std::int32_t kAll = DK_PERM_MODIFY | DK_PERM_FILL_FORMS | DK_PERM_ANNOTATE;
  for (const bool fills : {true, false}) {
    open();
    const std::string path = folder().file(fills ? "fill.pdf" : "closed.pdf");
    auto security = std::make_unique<DKSecuritySettings>();
    security->userPassword = u"";
    security->ownerPassword = u"owner";
    // Sets every bit except the three in kAll, then adds filling in for the first round. Neither
    // round may modify, which is why the tool for new fields is off in both.
    security->permissions = ~kAll | (fills ? DK_PERM_FILL_FORMS : 0);
    GetActiveDKDoc()->saveSecurity = std::move(security);
    // The empty user password lets the copy open without asking, and with the limited rights,
    // since the owner's password isn't given.
    ASSERT_EQ(dkDocSave(GetActiveDKDoc(), path), 0);
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(path)));
    EXPECT_FALSE(document().CheckPermission(DK_PERM_MODIFY));
    view().SetZoom(2, CTalvekSevoView::Custom);
    QTest::qWait(20);
    click(Name, 0.9);
    type("!");
    EXPECT_EQ(value(Name), fills ? "Oslo!" : "Oslo");
    click(Box);
    EXPECT_EQ(value(Box), fills ? "Yes" : "Off");
    EXPECT_FALSE(CommandRouter::get().IsEnabled(Cmd::TextFieldTool)) << "nobody may make fields";
  }
}

// As in any other list: "IL" isn't the next one with an L.
TEST_F(Fields, LettersOneBehindTheOtherFindAnItemOfAList) {
  PdfBuilder pdf = pageWithField();
  pdf.Add("<</Type/Annot/Subtype/Widget/F 4/Rect[10 10 110 30]/FT/Ch/T(state)/Ff 131072/Opt[(IA)(ID)(IL)(LA)]>>");
  openForm(pdf);
  click(0);
  // Closed so that the letters go to the field and not to its list. Taken one by one, "i" would
  // find IA and "l" then LA; taken together they find IL.
  if (QWidget* list = QApplication::activePopupWidget()) list->close();
  type("il");
  EXPECT_EQ(value(0), "IL");
}

// Fields that lie about themselves are filled in as far as they go.
TEST_F(Fields, DamagedFormsDoNoHarm) {
  std::string options;
  for (int i = 0; i < 100'000; ++i) options += "(a)";
  // These become objects 5 to 11 in this order, so the first is its own parent, "kids" is its own
  // kid twice over, and the button's action leads back to the button. The others have huge limits,
  // an empty rectangle, indices out of range or a dictionary where a list belongs.
  const std::string fields[] = {
      "/Parent 5 0 R/FT/Tx/T(ring)",
      "/FT/Tx/T(long)/MaxLen 1000000000/Ff 16777216/DA(/Helv 1000000000 Tf)",
      "/FT/Tx/T(nothing)/Rect[50 50 50 50]/V(x)",
      "/FT/Ch/T(list)/Opt[" + options + "]/I[-1 99999999]/TI -5",
      "/FT/Ch/T(combo)/Ff 131072/Opt 5 0 R/V 5 0 R",
      "/FT/Btn/T(kids)/Ff 32768/Kids[10 0 R 10 0 R 5 0 R]",
      "/FT/Btn/T(button)/Ff 65536/A<</S/ResetForm/Next 11 0 R/Fields[11 0 R]>>",
  };
  PdfBuilder pdf = PdfBuilder::Page("");
  std::string all;
  for (std::size_t i = 0; i < std::size(fields); ++i) {
    const std::string at = std::to_string(10 + 30 * i);
    // The "9" is appended as a digit, not added: the first field reaches from 10 to 109, the
    // second from 40 to 409. Later ones therefore overlap and run beyond the page.
    const std::string rect = fields[i].find("/Rect") == std::string::npos ? "/Rect[10 " + at + " 100 " + at + "9]" : "";
    // Add returns the object number, so the same list of references serves the form and the page.
    all += std::to_string(pdf.Add("<</Subtype/Widget" + rect + fields[i] + ">>")) + " 0 R ";
  }
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[" + all + "]>>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 300]/Annots[" + all + "]>>");
  ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("damaged.pdf", pdf.File()))));
  QTest::qWait(20);
  for (int i = 0; i < static_cast<int>(std::size(fields)); ++i) {
    // No result is checked within the loop; getting through it with each kind of field is the
    // test.
    click(i);
    if (QWidget* list = QApplication::activePopupWidget()) list->close();
    type("a");
    key(Qt::Key_Down);
    key(Qt::Key_End);
    key(Qt::Key_Space);
    key(Qt::Key_Tab);
  }
  EXPECT_FALSE(value(1).empty());
  while (document().CanUndo()) document().Undo();
  // The field began without a value, so undoing every step must lead back to an empty one.
  EXPECT_EQ(value(1), "");
}

TEST_F(Fields, FormsOfXMLAreLeftAloneOrLoseIt) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]/XFA(<xml>)>>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Annots[5 0 R]>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/V(old)/Rect[10 10 110 30]>>");
  const QString path = QString::fromStdString(folder().write("xml-form.pdf", pdf.File()));
  // The first round keeps the XML form, and its fields then take no text. The second gives the XML
  // up, and the same field can be filled in. The file on the disk is the same both times.
  for (const bool loads : {false, true}) {
    const char* choice = loads ? "choice10" : "choice1";
    answering({[=](QDialog& dialog) { dialog.findChild<QAbstractButton*>(choice)->click(); }},
              [&] { ASSERT_TRUE(frame().OpenFile(path)); });
    // Not even giving up the XML while loading counts as a change.
    EXPECT_FALSE(document().IsModified());
    QTest::qWait(20);
    click(0);
    type("!");
    EXPECT_EQ(value(0), loads ? "old!" : "old");
    EXPECT_EQ(dkDocHasXFA(GetActiveDKDoc()), !loads);
  }
  // Undo takes back the "!" but doesn't bring the XML form back, as its removal was no step.
  ASSERT_TRUE(run(Cmd::Undo));
  EXPECT_EQ(value(0), "old");
  EXPECT_FALSE(dkDocHasXFA(GetActiveDKDoc()));
  ASSERT_TRUE(document().DoSave());
  EXPECT_FALSE(dkDocHasXFA(GetActiveDKDoc()));
}

TEST_F(Fields, WhatNobodyWorksOutIsTold) {
  for (const char* scripts : {"", "/CO[5 0 R]"}) {
    PdfBuilder pdf = PdfBuilder::Page("");
    pdf.Replace(1, std::string("<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R]") + scripts + ">>>>");
    pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(sum)/AA<</C<</S/JavaScript/JS(sum\\(\\))>>>>/Rect[10 10 110 30]>>");
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write("sum.pdf", pdf.File()))));
    // Both files have the same script in the field, but only the second has /CO, the order of
    // calculation. An empty `scripts` begins with the terminating zero, so the notice must be
    // hidden then and shown otherwise.
    EXPECT_EQ(frame().GetNotices().isHidden(), !*scripts);
  }
}

TEST_F(Fields, TextFieldsAreGoneToOneAfterTheOther) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[5 0 R 6 0 R 7 0 R 9 0 R]>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 8 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Annots[5 0 R 6 0 R 7 0 R]>>");
  pdf.Replace(4, "null");
  // Objects 5 to 7 are on the first page, 8 is the second page and 9 its field. Middle is a
  // button, so going from one text field to the next has to pass over it.
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(Left)/Rect[10 10 20 20]>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Btn/T(Middle)/Rect[100 10 110 20]>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(Right)/Rect[180 10 190 20]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[9 0 R]>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(Next)/Rect[10 10 20 20]>>");
  const auto open = [&](const char* name) {
    ASSERT_TRUE(frame().OpenFile(QString::fromStdString(folder().write(name, pdf.File()))));
    // At zoom 16 the page is 3200 pixels wide, so Left and Right are too far apart for one
    // ordinary window, and each step has to scroll.
    view().SetZoom(16, CTalvekSevoView::Custom);
    view().GoToPageIndex(0);
  };
  const auto shows = [&](int page, double left) {
    return view().viewport()->rect().contains(view().PageRectToClient(page, {left, 10, 10, 10}));
  };
  open("fields.pdf");
  // Left, Right, then the field on the second page, and from the last one back to Left.
  for (const auto& [page, left] : std::vector<std::pair<int, double>>{{0, 10}, {0, 180}, {1, 10}, {0, 10}}) {
    ASSERT_TRUE(run(Cmd::GoToNextField));
    EXPECT_TRUE(shows(page, left)) << page << ", " << left;
  }
  // The same content under another name, so a place remembered from the first document would show
  // as a wrong start.
  open("others.pdf");
  ASSERT_TRUE(run(Cmd::GoToNextField));
  EXPECT_TRUE(shows(0, 10)) << "another document begins with its first one";
}
