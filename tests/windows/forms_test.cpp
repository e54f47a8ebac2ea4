// What holds for every form and menu, in each language. Who adds one need not think of it.
#include <QAbstractButton>
#include <QDialogButtonBox>
#include <QDir>
#include <QGroupBox>
#include <QKeySequence>
#include <QLabel>
#include <QMenu>
#include <QMenuBar>
#include <QRegularExpression>
#include <QSet>
#include <QTabWidget>
#include <QTimer>
#include <algorithm>
#include <map>

#include "commandnames.h"
#include "dkd/document/dkdoc.h"
#include "platform/accesskeys.h"
#include "platform/dialog.h"
#include "platform/resource.h"
#include "sevo/shell/languages.h"
#include "tests/support/pdfbuilder.h"
#include "tests/windows/editorwindow.h"

namespace {

// The smallest screen on which the forms have to fit. With the frame taken off, a form may be at
// most 728 pixels high.
constexpr QSize kLeastScreen(1024, 768);
constexpr int kFrame = 40;  // pixels for the title bar and a panel of the desktop

// The letters that are underlined now, each with its caption.
void noteKey(const QString& caption, QMap<QString, QString>& keys, QStringList& twice) {
  // Gives "Alt+C" for "&Copy" and nothing for a caption without a marked letter, which therefore
  // can't clash.
  const QString key = QKeySequence::mnemonic(caption).toString();
  if (key.isEmpty()) return;
  // The later caption takes the place of the earlier one, so a third with the same letter is
  // reported beside the second.
  if (keys.contains(key)) twice << keys[key] + " / " + caption;
  keys[key] = caption;
}

// Gives a line for each clash and an empty text when there is none. It goes by what is visible, so
// the form has to be shown before, and pages behind the current tab may use the same letters
// again.
QString findDoubledKeys(const QWidget& form) {
  QMap<QString, QString> keys;
  QStringList twice;
  for (const QWidget* each : form.findChildren<QWidget*>()) {
    if (!each->isVisible()) continue;
    if (const auto* button = qobject_cast<const QAbstractButton*>(each)) noteKey(button->text(), keys, twice);
    if (const auto* group = qobject_cast<const QGroupBox*>(each)) noteKey(group->title(), keys, twice);
    // The letter of a label leads to its buddy. Without one it leads nowhere and takes no letter
    // from others.
    if (const auto* label = qobject_cast<const QLabel*>(each); label && label->buddy())
      noteKey(label->text(), keys, twice);
    const auto* tabs = qobject_cast<const QTabWidget*>(each);
    for (int i = 0; tabs && i < tabs->count(); ++i) noteKey(tabs->tabText(i), keys, twice);
  }
  return twice.join('\n');
}

// Compares the size that each label and button got with the one it asks for. The layout has to be
// done before, or the sizes mean nothing yet.
QString findCutTexts(const QWidget& form) {
  QStringList cut;
  for (const QWidget* each : form.findChildren<QWidget*>()) {
    const auto* label = qobject_cast<const QLabel*>(each);
    const auto* button = qobject_cast<const QAbstractButton*>(each);
    if (!each->isVisible() || (!label && !button)) continue;
    const QString text = label ? label->text() : button->text();
    // A label that wraps needs a height that depends on its present width, and it can't be too
    // narrow. The others are measured by their size hint in both directions.
    const int high = label && label->wordWrap() ? label->heightForWidth(label->width()) : each->sizeHint().height();
    const bool narrow = !(label && label->wordWrap()) && each->width() < each->sizeHint().width();
    if (!text.isEmpty() && (narrow || each->height() < high)) cut << text;
  }
  return cut.join('\n');
}

// Where Tab goes up again, though nothing but what was passed stands there.
QString findStepsBack(const QWidget& form) {
  QStringList back;
  const QWidget* before = nullptr;
  QRect place;
  // The chain is a ring, so coming back to the form ends the walk.
  for (const QWidget* each = form.nextInFocusChain(); each && each != &form; each = each->nextInFocusChain()) {
    if (!each->isVisible() || !(each->focusPolicy() & Qt::TabFocus) || !form.isAncestorOf(each)) continue;
    // In coordinates of the form, since neighbours in the chain may have different parents.
    const QRect next(each->mapTo(&form, QPoint()), each->size());
    const bool sameColumn = next.left() < place.right() && place.left() < next.right();
    // A step counts as going back when the next widget shares some of the width of the last one
    // and lies wholly above it. Going up to the head of another column is allowed.
    if (before && sameColumn && next.bottom() <= place.top()) back << before->objectName() + " > " + each->objectName();
    before = each;
    place = next;
  }
  return back.join('\n');
}

// Commands that CanBeReached lets pass although they have neither a place nor a key.
const QSet<int> kWithoutPlace = {Cmd::IncreaseLetterSpace, Cmd::DecreaseLetterSpace,
                                 Cmd::Redact};  // second numbers of others

class Commands : public EditorWindow {};

// Runs each test once per language. The language and the watcher are set before the window starts,
// so the texts of its menus and bars are checked too.
class EachLanguage : public EditorWindow, public testing::WithParamInterface<const char*> {
 protected:
  void SetUp() override {
    SetLanguageCode(GetParam());
    const QRegularExpression word("\\pL\\pL");
    watchMissingTexts([this, word](const QString& text) {
      // Two letters in a row make a text worth translating, which leaves out signs and lone
      // letters. Names of icons come by here as well and are known by their file.
      if (text.contains(word) && !QFile::exists(":/icons/" + text + ".svg")) missing_ << text;
    });
    start({});
  }
  void TearDown() override {
    // The window is stopped while the watcher is still in place. The watcher must go before the
    // fixture does, as it writes to a member of it, and English is loaded again for the tests that
    // follow.
    stop();
    watchMissingTexts({});
    SetLanguageCode("en");
    LoadGUILanguage();
  }

  QSet<QString> missing_;  ///< texts of the interface that have no translation, from the start of the program on
};

}  // namespace

TEST_P(EachLanguage, FormsHaveOneUseForEachKeyAndRoomForTheirTexts) {
  // Takes the names from the resources, so a new form is checked without being listed here.
  for (const QString& file : QDir(":/forms").entryList({"*.txt"})) {
    SCOPED_TRACE(file.toStdString());
    CDialog form(file.section('.', 0, 0));
    form.setObjectName({});  // nobody came to it on his own way
    // The widgets count as visible and get their sizes, though no window appears.
    form.setAttribute(Qt::WA_DontShowOnScreen);
    form.show();
    auto* tabs = form.findChild<QTabWidget*>();
    // A form without tabs is looked at once, as if it had a single page.
    for (int page = 0; page < (tabs ? tabs->count() : 1); ++page) {
      if (tabs) tabs->setCurrentIndex(page);
      // Does the layout at once; otherwise the sizes of a page that was just turned to could be
      // those from before.
      form.layout()->activate();
      EXPECT_EQ(findDoubledKeys(form).toStdString(), "");
      EXPECT_EQ(findCutTexts(form).toStdString(), "");
      EXPECT_EQ(findStepsBack(form).toStdString(), "");
    }
    EXPECT_LE(form.height(), kLeastScreen.height() - kFrame);
    EXPECT_LE(form.width(), kLeastScreen.width());
  }
}

TEST_P(EachLanguage, MenusHaveOneEntryForEachKey) {
  QList<QWidget*> menus{frame().menuBar()};
  for (QMenu* menu : frame().findChildren<QMenu*>()) menus << menu;
  // Guards the loop below, which would pass if no menus were found.
  EXPECT_GT(menus.size(), 30);
  for (const QWidget* menu : menus) {
    // Begins anew for each menu, as a letter has to be unique only among the entries that are open
    // together.
    QMap<QString, QString> keys;
    QStringList twice;
    for (const QAction* action : menu->actions()) noteKey(action->text(), keys, twice);
    EXPECT_EQ(twice.join('\n').toStdString(), "") << menu->windowTitle().toStdString();
  }
}

// Whatever people come across when they call each command, with everything selected that there is.
TEST_P(EachLanguage, EveryTextIsTranslatedAndEveryHelpPageIsThere) {
  const std::string fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
  const PdfBuilder pdf = PdfBuilder::Page("0 0 1 rg 20 20 40 40 re f BT /F 10 Tf 10 70 Td (Above) Tj ET", fonts);
  const QString path = QString::fromStdString(folder().write("all.pdf", pdf.File()));
  const QByteArray programs = qgetenv("PATH");
  // With an empty path, programs are not found by their names. The old value is kept and put back
  // at the end.
  qputenv("PATH", "");  // none is started
  // A command that opens a dialog doesn't return until it is closed. The timer goes on inside the
  // dialog's own event loop, looks up its help page and rejects it, and does the same with a
  // dialog that follows.
  QTimer closer;
  QObject::connect(&closer, &QTimer::timeout, [] {
    auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
    const auto* form = dynamic_cast<const CDialog*>(dialog);
    if (form && !form->helpTopic().isEmpty()) {
      const std::string page = GetDataFolder() + "/help/en/" + form->helpTopic().toStdString() + ".html";
      EXPECT_TRUE(QFile::exists(QString::fromStdString(page))) << page;
    }
    if (dialog) dialog->reject();
  });
  closer.start(2);
  for (const int id : CommandRouter::get().Ids()) {
    if (id == Cmd::Exit) continue;
    // A modified document would bring up the question whether to save it when the file is opened
    // again.
    if (document().GetDKDoc()) dkDocSetUnmodified(document().GetDKDoc());
    // Opened anew for each command, so that none of them works on what the one before left.
    ASSERT_TRUE(frame().OpenFile(path));
    view().SetToolMode(CTalvekSevoView::ObjectTool);
    run(Cmd::SelectAll);
    run(id);
    run(Cmd::ModeEditing);
  }
  CommandRouter::get().ResetKeys();
  qputenv("PATH", programs);
  EXPECT_EQ(QStringList(missing_.begin(), missing_.end()).join('\n').toStdString(), "");
}

TEST_F(Commands, HaveALetterWhileTheirMenuHasOneLeft) {
  QMenu menu;
  for (const char* caption : {"Cut", "&Copy", "Cat", "Tact", "Ac"}) menu.addAction(caption);
  // "&Copy" keeps its C. "Cut" and "Cat" find it taken and move on to u and a, "Tact" gets its T,
  // and "Ac" goes without, as both of its letters are in use.
  SeparateAccessKeys({&menu});
  QStringList captions;
  for (const QAction* action : menu.actions()) captions << action->text();
  EXPECT_EQ(captions.join(' ').toStdString(), "C&ut &Copy C&at &Tact Ac");
}

// Each command does something, and can be found somewhere.
TEST_F(Commands, CanBeReached) {
  QStringList hidden, idle;
  for (const int id : CommandRouter::get().Ids()) {
    const QAction* action = CommandRouter::get().Action(id);
    const QString name = QString::number(id) + ' ' + action->text();
    if (!CommandRouter::IsBuilt(id)) idle << name;
    const QObjectList places = action->associatedObjects();
    // The frame holds the actions itself, which shows them to nobody, so it doesn't count as a
    // place.
    const bool seen = std::ranges::any_of(places, [&](const QObject* each) { return each != &frame(); });
    if (!seen && action->shortcuts().isEmpty() && !kWithoutPlace.contains(id)) hidden << name;
  }
  EXPECT_EQ(hidden.join('\n').toStdString(), "");
  EXPECT_EQ(idle.join('\n').toStdString(), "");
}

INSTANTIATE_TEST_SUITE_P(Interface, EachLanguage, testing::Values("en", "deu", "FRA"),
                         [](const auto& test) { return std::string(test.param); });
