/*
 * Starts and ends the program around each test and plays the user who answers its dialogs.
 * SetUpTestSuite gives each suite the same look, profile and saved preferences; start and
 * startEdition replace the running program, and stop closes it without questions. While an action
 * blocks in a modal dialog, answering finds that dialog with timers and hands it to the next
 * function in line. messageOf is built on this, and the free functions make such answers. An event
 * filter on the application notes the forms shown in a set that lives as long as the process.
 */
#include "tests/windows/editorwindow.h"

#include <QApplication>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QFile>
#include <QLineEdit>
#include <QPushButton>
#include <QTest>
#include <QTimer>

#include "dkd/document/dkdocpages.h"
#include "dkd/save/dksave.h"
#include "platform/busy.h"
#include "platform/profile.h"
#include "platform/style.h"
#include "sevo/shell/commandline.h"
#include "tests/support/qtapplication.h"
#include "utils/appservices.h"
#include "utils/prefs.h"

namespace {

// Notes each form that was seen, and leaves a file with its name in the folder DOVRA_SHOWN_FORMS. `forms-shown` reads
// them when all tests have run.
class ShownForms : public QObject {
 public:
  // The result is false on each path, so that every event still reaches its widget.
  bool eventFilter(QObject* watched, QEvent* event) override {
    if (event->type() != QEvent::Show || !watched->isWidgetType()) return false;
    // Some have a place for each of their uses, and a name for that.
    static const QHash<QString, QString> others = {
        {"FindRepHyperlink", "FindLinks"}, {"FindRepAnnots", "FindOther"}, {"FindRepBookmarks", "FindOther"}};
    const QString name = others.value(watched->objectName(), watched->objectName());
    // A widget counts as a form only if the resources hold a text file with its name.
    if (name.isEmpty() || !QFile::exists(":/forms/" + name + ".txt")) return false;
    EditorWindow::shownForms() << name;
    if (!qEnvironmentVariableIsSet("DOVRA_SHOWN_FORMS")) return false;
    QFile file(qEnvironmentVariable("DOVRA_SHOWN_FORMS") + '/' + name);
    EXPECT_TRUE(file.open(QFile::WriteOnly));
    return false;
  }
};

}  // namespace

QSet<QString>& EditorWindow::shownForms() {
  static QSet<QString> names;
  return names;
}

TempFolder& EditorWindow::folder() {
  static TempFolder folder;
  return folder;
}

void EditorWindow::SetUpTestSuite() {
  startApplication();
  static ShownForms forms;
  // Each suite installs the same filter again; Qt then moves it to the front instead of calling it
  // twice.
  qApp->installEventFilter(&forms);

  applyLooks(Looks::Light);
  // What others chose in this process is forgotten. Tests choose their tools; the hand changes nothing.
  profile().clear();
  profile().setValue("Fields/ShadingOffered", true);  // a notice that moves the pages of forms
  if (!initTalvekPreferences()) {
    TalvekPreferences usual;
    usual.defaultTool = 1;
    // This member is taken out of the old preferences before they are overwritten; the others fall
    // back to their defaults, except for the tool.
    usual.file = std::move(GetTalvekPreferences().file);
    GetTalvekPreferences() = std::move(usual);
  }
  ASSERT_EQ(saveTalvekPreferences(), 0);
}

void EditorWindow::start(const QStringList& arguments) {
  stop();
  CSevoCommandLineInfo commandLine;
  commandLine.ParseCommandLine(arguments);
  app_ = std::make_unique<CTalvekSevoApp>();
  ASSERT_TRUE(app_->InitInstance(commandLine));
}

void EditorWindow::startEdition(const QString& product) {
  stop();
  app_ = std::make_unique<CTalvekSevoApp>(product);
  ASSERT_TRUE(app_->InitInstance({}));
}

void EditorWindow::stop() {
  if (!app_) return;
  // A modified document could hold up the closing with a question that nobody answers.
  if (document().GetDKDoc()) dkDocSetUnmodified(document().GetDKDoc());
  frame().close();
  app_->ExitInstance();
  app_.reset();
}

void EditorWindow::answering(std::vector<std::function<void(QDialog&)>> answers, const std::function<void()>& action) {
  std::size_t next = 0;
  QList<const QDialog*> answering;  // keys let events through, so that there are further looks meanwhile
  // An answer can open a further dialog before it returns, so each look is a timer of its own.
  QObject looks;
  // The timers belong to the local object above, so looks that are still pending end with this
  // function and cannot touch its locals afterwards.
  std::function<void()> look = [&] {
    QTimer::singleShot(5, &looks, look);
    if (CBusyScope::busy()) return;  // a user's click would wait for the end of the drawing too
    auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
    if (!dialog || !dialog->isVisible() || answering.contains(dialog)) return;
    if (next < answers.size()) {
      answering << dialog;
      // The index moves on before the answer runs, so a dialog that opens from within gets the
      // next answer and not the same one.
      answers[next++](*dialog);
      answering.removeLast();
      return;
    }
    const auto* message = qobject_cast<QMessageBox*>(dialog);
    ADD_FAILURE() << "unexpected: " << dialog->windowTitle().toStdString() << " "
                  << (message ? message->text() + message->informativeText() : QString()).toStdString();
    // Closing it lets an action that waits in the dialog return; the failure is already recorded.
    dialog->done(QDialog::Rejected);
  };
  look();
  action();
  EXPECT_TRUE(QTest::qWaitFor([&] { return next == answers.size(); }, 3000)) << "dialogs that did not come";
}

QString EditorWindow::messageOf(const std::function<void()>& action) {
  QString text;
  const auto read = [&](QDialog& dialog) {
    if (const auto* message = qobject_cast<QMessageBox*>(&dialog))
      text = message->text() + u'\n' + message->informativeText();
    dialog.done(QMessageBox::Ok);
  };
  answering({read}, action);
  return text;
}

std::function<void(QDialog&)> chooseFile(const QString& path) {
  return [=](QDialog& dialog) {
    dialog.findChild<QLineEdit*>("fileNameEdit")->setText(path);
    dialog.accept();
  };
}

std::function<void(QDialog&)> press(QMessageBox::StandardButton button) {
  // For anything but a message box the cast to a reference throws, and does not hand on a null
  // pointer.
  return [=](QDialog& dialog) { dynamic_cast<QMessageBox&>(dialog).button(button)->click(); };
}

std::function<void(QDialog&)> choose(int answer) {
  return choose(("choice" + std::to_string(answer)).c_str());
}

std::function<void(QDialog&)> choose(const char* control) {
  // The name is copied, as the text made by choose(int) is gone when the dialog comes.
  return [name = QString::fromLatin1(control)](QDialog& dialog) {
    auto* button = dialog.findChild<QAbstractButton*>(name);
    ASSERT_TRUE(button) << name.toStdString();
    button->click();
  };
}

void EditorWindow::mark(int tool, const QRectF& part) {
  view().SetZoom(2, CTalvekSevoView::Custom);
  // PageRectToClient depends on the zoom set above; adding the scroll position turns client into
  // document coordinates.
  view().GetTool(tool)->OnArea(view().PageRectToClient(0, part).translated(view().GetScrollPosition()));
}

std::string EditorWindow::pagesFile(const char* name, int count) {
  const auto doc = dkDocCreate(100, 500);
  // The page at index i is 100 * (i + 1) wide: with a count of 3 the widths are 100, 200 and 300,
  // and pageWidths gives 1, 2, 3.
  for (int i = 1; i < count; ++i) dkDocInsertBlankPage(doc.get(), i, 100 * (i + 1), 500);
  const std::string path = folder().file(name);
  EXPECT_EQ(dkDocSave(doc.get(), path), 0);
  return path;
}

std::vector<int> EditorWindow::pageWidths() {
  std::vector<int> widths;
  DKDoc* doc = document().GetDKDoc();
  for (int i = 0; i < dkDocGetPageCount(doc); ++i)
    widths.push_back(static_cast<int>(dkPageGetShownWidth(dkDocGetPage(doc, i)) / 100));
  return widths;
}

std::function<void(QDialog&)> fill(std::vector<FormEntry> entries) {
  return [entries](QDialog& dialog) {
    // The kind of control decides: {"pages", 1} sets a number, a list takes the value as its
    // index, and for a button it is ignored.
    for (const FormEntry& entry : entries) {
      if (auto* number = dialog.findChild<QDoubleSpinBox*>(entry.control))
        number->setValue(entry.value);
      else if (auto* list = dialog.findChild<QComboBox*>(entry.control))
        list->setCurrentIndex(static_cast<int>(entry.value));
      else
        dialog.findChild<QAbstractButton*>(entry.control)->click();
    }
    dialog.accept();
  };
}
