// Uses the editor at random on real files, as somebody without patience would. Not installed.
//
//     randomuse SEED STEPS FILE ...
//
// Lists every step, and tells where Undo does not bring back what was on the page, or the saved file shows something
// else. The files stay as they are. On a build with sanitizers it finds what nobody thinks of trying.
//
// What a step does depends on the seed and its number only, and each file gets a program that was never used. So a
// fault can be repeated with the steps that it names in the place of their count, such as 240-251,263, and looked for
// with fewer of them; `random-shrink` does so. With the folder DOVRA_PICTURES the pages of each fault are kept there,
// with DOVRA_ARCHIVES a copy for archives of each file that was saved. DOVRA_COMMANDS names commands that are to come
// more often than others, such as 40358,3305.
#include <QClipboard>
#include <QComboBox>
#include <QDir>
#include <QDropEvent>
#include <QFileDialog>
#include <QHashSeed>
#include <QLineEdit>
#include <QMimeData>
#include <QNetworkProxy>
#include <QPushButton>
#include <QRegularExpression>
#include <QScopeGuard>
#include <QScopedValueRollback>
#include <QSpinBox>
#include <QTest>
#include <QTimer>
#include <cstdio>
#include <filesystem>
#include <random>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/save/dkpdfa.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "platform/busy.h"
#include "platform/profile.h"
#include "rip/riparchive.h"
#include "tests/support/drawnpage.h"
#include "tests/windows/editorwindow.h"
#include "utils/appservices.h"
#include "utils/glyphgrid.h"

namespace {

// These end the program, start another one, open a file anew, or change how pages are shown.
const QSet<int> kLeftOut{3005, 3044, 3120, 3129, 3182, 3199, 57616, 57617, 57618, 57619, 3272,  3276,
                         3310, 3325, 4682, 4716, 4747, 4758, 40104, 40106, 40110, 40413, 57643, 57665};
constexpr int kRevert = 3212;     // to what was saved: then there are no steps for Undo
constexpr int kExport = 4469;     // reads all pages in ways that no edit does
constexpr int kMostAnswers = 12;  // to dialogs of one step; then they are closed
constexpr int kStepsOnAFile = 120;
constexpr int kMostSteps = 24;  // for Undo, of what is looked at
constexpr int kSeen = 160;      // of 255: edges differ by less when points are rounded

class Player : public EditorWindow {
 public:
  Player(unsigned seed, const QStringList& files) : seed_(seed) {
    SetUpTestSuite();
    SetUp();
    std::filesystem::current_path(folder().path());  // where files go whose folder a dialog leaves open
    // Copies: the editor saves what it has opened.
    for (const QString& file : files) {
      const std::string copy = folder().file("given" + std::to_string(files_.size()) + ".pdf");
      std::filesystem::copy_file(file.toStdString(), copy);
      std::filesystem::permissions(copy, std::filesystem::perms::owner_write, std::filesystem::perm_options::add);
      std::printf("%s is %s\n", copy.c_str(), qPrintable(file));
      files_ << QString::fromStdString(copy);
    }
    answerSoon();
  }
  ~Player() override { TearDown(); }

  /// Gives the number of faults.
  int Play(const std::vector<int>& steps) {
    int round = -1;
    for (const int step : steps) {
      if (const int next = step / kStepsOnAFile; next != round || !frame().IsDocumentOpen()) {
        round = next;
        first_ = step;
        throwFor(round, Use::File);
        startAnew();
        openNext();
      }
      if (!frame().IsDocumentOpen()) continue;
      throwFor(step, Use::Step);
      step_ = step;
      answers_ = 0;
      view().LeaveEditingState();  // keys join the step before otherwise
      QTest::qWait(1);             // empty text boxes go when nobody is in the middle of something
      const DrawnPage before = look();
      const QString title = document().GetTitle();
      std::printf("%d ", step);
      const bool checks = act() && roll(6) < often_;
      QTest::qWait(roll(8) ? 1 : roll(8) ? 60 : 700);  // what waits for a rest comes too
      if (frame().IsDocumentOpen() && title == document().GetTitle() && checks) check(before);
    }
    std::printf("%d edits looked at, %d faults\n", edits_, faults_);
    return faults_;
  }

 private:
  enum class Use { File, Step, Answer };
  void TestBody() override {}
  void throwFor(int number, Use use) {
    std::seed_seq seed{static_cast<int>(seed_), number, static_cast<int>(use)};
    dice_.seed(seed);
  }
  int roll(int sides) { return static_cast<int>(dice_() % static_cast<unsigned>(sides)); }
  template <class List>
  auto pick(const List& list) {
    return list[roll(static_cast<int>(std::size(list)))];
  }

  // Nothing that was done on other files matters.
  void startAnew() {
    stop();
    profile().clear();
    std::filesystem::remove_all(GetUserDataFolder());  // in a home of its own, see startApplication
    SetUpTestSuite();
    QApplication::clipboard()->clear();
    start({});
  }

  // Copies, as the editor may save them.
  void openNext() {
    often_ = roll(2) ? 1 : 4;  // what is looked at is undone, so edits come together on some files only
    const QString file = pick(files_);
    const std::string copy = folder().file("file" + std::to_string(opened_++) + ".pdf");
    std::filesystem::copy_file(file.toStdString(), copy, std::filesystem::copy_options::overwrite_existing);
    std::printf("open %s\n", qPrintable(file));
    frame().OpenFile(QString::fromStdString(copy));
    run(4747);  // the other work modes forbid most of what follows
  }

  // False for what undoes edits itself.
  bool act() {
    QWidget* port = view().viewport();
    const auto place = [&] { return QPoint(roll(port->width()), roll(port->height())); };
    const int kind = roll(15);
    if (kind == 0) {
      std::printf("undo\n");
      run(57643);
      return false;
    }
    if (kind == 1) {
      static constexpr Qt::Key kKeys[] = {Qt::Key_A,         Qt::Key_Return, Qt::Key_Escape,   Qt::Key_Delete,
                                          Qt::Key_Backspace, Qt::Key_Tab,    Qt::Key_PageDown, Qt::Key_Left};
      const Qt::Key key = kKeys[roll(std::size(kKeys))];
      std::printf("key %x\n", key);
      QTest::keyClick(QApplication::focusWidget() ? QApplication::focusWidget() : port, key);
    } else if (kind == 2) {  // most commands want something selected
      std::printf("select all\n");
      view().SetToolMode(CTalvekSevoView::ObjectTool);
      run(3203);
    } else if (kind == 13) {
      drop(place());
    } else if (kind == 14) {
      useFonts(place());
    } else if (kind > 9) {
      type(place());
    } else if (kind < 6) {
      // The hand, the crop frame, objects, shapes, fields and comments.
      static constexpr int kTools[] = {0,  0,  8,  12, 12, 13, 16, 17, 18, 19, 20, 22, 24,
                                       25, 26, 27, 28, 29, 31, 32, 33, 34, 35, 36, 38};
      if (roll(3) == 0) view().SetToolMode(pick(kTools));
      const QPoint from = place(), to = roll(2) ? place() : from;
      std::printf("mouse %d,%d to %d,%d with tool %d\n", from.x(), from.y(), to.x(), to.y(), view().GetToolMode());
      static constexpr Qt::KeyboardModifier kHeld[] = {Qt::NoModifier, Qt::ShiftModifier, Qt::ControlModifier,
                                                       Qt::AltModifier};
      const Qt::KeyboardModifiers held = kHeld[roll(std::size(kHeld))];
      QTest::mousePress(port, Qt::LeftButton, held, from);
      QTest::mouseMove(port, (from + to) / 2);
      QTest::mouseMove(port, to);
      QTest::mouseRelease(port, Qt::LeftButton, held, to);
    } else {
      CommandRouter& router = CommandRouter::get();
      static const QStringList often = qEnvironmentVariable("DOVRA_COMMANDS").split(u',', Qt::SkipEmptyParts);
      const bool isOften = !often.isEmpty() && roll(2);
      const int id = isOften ? pick(often).toInt() : roll(10) ? pick(router.Ids()) : kExport;
      router.Update(*router.Action(id));
      const bool runs = !kLeftOut.contains(id) && router.Action(id)->isEnabled();
      std::printf("%s %d %s\n", runs ? "command" : "nothing:", id, qPrintable(router.Action(id)->text()));
      if (runs) run(id);
      return id != kRevert;
    }
    return true;
  }

  // A picture from the desktop, or a file that asks what to do with it.
  void drop(QPoint place) {
    const QString picture = QString::fromStdString(folder().file("dropped.png"));
    if (!QFile::exists(picture)) {
      QImage image(60, 40, QImage::Format_RGB32);
      image.fill(Qt::darkGreen);
      image.save(picture);
    }
    QMimeData data;
    data.setUrls({QUrl::fromLocalFile(roll(4) ? picture : pick(files_))});
    std::printf("drop %s at %d,%d\n", qPrintable(data.urls().constFirst().fileName()), place.x(), place.y());
    const QPoint inFrame = view().viewport()->mapTo(&frame(), place);
    QDropEvent event(inFrame, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
    QApplication::sendEvent(&frame(), &event);
  }

  // A word or a paragraph gets another look, or is copied.
  void format(QPoint place) {
    static constexpr int kCommands[] = {1665,  1666, 1334,  4664,  1327,  1328,  3268,  3269,  3270,  3271,
                                        3107,  3125, 3285,  4473,  3139,  40113, 40374, 40376, 1720,  1722,
                                        1723,  1724, 40041, 40042, 40044, 40045, 3274,  3275,  57634, 57635,
                                        57637, 3264, 3265,  3266,  3267,  4792,  3299};
    QTest::mouseDClick(view().viewport(), Qt::LeftButton, {}, place);
    if (roll(2)) QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
    for (int i = roll(4); i >= 0; --i) {
      const int command = kCommands[roll(std::size(kCommands))];
      std::printf("format %d at %d,%d\n", command, place.x(), place.y());
      run(command);
    }
  }

  // What people do to the letters of a whole document, or to signs that no key has.
  void useFonts(QPoint place) {
    static constexpr struct {
      int command;
      const char *window, *list, *button;
    } kWindows[] = {{3127, "CharacterPalette", "font", "insert"},
                    {3250, "ReplaceFont", "new", "replaceAll"},
                    {40147, "ReplaceFontSize", "newSize", "replaceAll"}};
    view().SetToolMode(CTalvekSevoView::TextTool);
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
    if (roll(2)) {  // codes are remapped, and words corrected, in dialogs; see `answer`
      const int command = roll(2) ? 3050 : 3073;
      std::printf("letters %d at %d,%d\n", command, place.x(), place.y());
      run(command);
      return;
    }
    const auto& chosen = pick(kWindows);
    std::printf("letters %d at %d,%d\n", chosen.command, place.x(), place.y());
    if (!run(chosen.command)) return;
    for (QWidget* each : QApplication::topLevelWidgets()) {
      auto* window = qobject_cast<QDialog*>(each);
      if (!window || !window->isVisible() || window->objectName() != QLatin1String(chosen.window)) continue;
      auto* list = window->findChild<QComboBox*>(chosen.list);
      if (list->count()) list->setCurrentIndex(roll(list->count()));
      auto* signs = window->findChild<GlyphGrid*>();
      for (int i = signs ? roll(60) : 0; i > 0; --i) signs->SelectNext();
      window->findChild<QPushButton*>(chosen.button)->click();
      if (roll(2)) window->reject();
    }
  }

  // Into whatever text is there.
  void type(QPoint place) {
    static constexpr Qt::Key kKeys[] = {Qt::Key_Backspace, Qt::Key_Delete, Qt::Key_Return, Qt::Key_Left,
                                        Qt::Key_Right,     Qt::Key_Up,     Qt::Key_Down,   Qt::Key_End};
    view().SetToolMode(CTalvekSevoView::TextTool);
    QTest::mouseClick(view().viewport(), Qt::LeftButton, {}, place);
    if (roll(3) == 0) return format(place);
    const int count = 1 + roll(20);
    std::printf("type %d keys at %d,%d\n", count, place.x(), place.y());
    for (int i = 0; i < count; ++i) {
      QWidget* focus = QApplication::focusWidget() ? QApplication::focusWidget() : view().viewport();
      if (roll(3))
        QTest::keyClicks(focus, QString(QChar(static_cast<char16_t>(roll(4) ? 'a' + roll(26) : ' '))));
      else
        QTest::keyClick(focus, kKeys[roll(std::size(kKeys))], roll(3) ? Qt::NoModifier : Qt::ShiftModifier);
    }
  }

  // The first page as it is in the file: while recognised text is corrected, people see it otherwise.
  DrawnPage look() {
    DKDoc* doc = document().GetDKDoc();
    const bool correcting = dkDocGetOCRCorrectionMode(doc);
    dkDocSetOCRCorrectionMode(doc, false);
    const auto back = qScopeGuard([doc, correcting] { dkDocSetOCRCorrectionMode(doc, correcting); });
    return DrawnPage(doc, 1);
  }

  void check(const DrawnPage& before) {
    DKDoc* doc = document().GetDKDoc();
    const DrawnPage now = look();
    if (!now.ok() || !before.ok() || now.Difference(before) <= kSeen) return;  // some dialogs make pages too large
    ++edits_;
    std::unique_ptr<DKDoc> saved;
    const std::string path = folder().file("check.pdf");
    {
      const DKModifyLock lock(doc);
      DKSaveOptions options;
      options.alone = true;  // of a portfolio the file that is shown
      if (dkDocSave(doc, path, nullptr, options)) fault("it cannot be saved", {&before, &now});
    }
    if (dkDocOpen(path, {}, saved) == 0) {
      const DrawnPage reopened(saved.get(), 1);
      if (now.Difference(reopened) > kSeen) fault("the saved file looks different", {&before, &now, &reopened});
      archive(saved.get(), reopened);
    }
    // Keys that move the caret part typing into steps.
    int steps = 0;
    for (; steps < kMostSteps && run(57643) && frame().IsDocumentOpen(); ++steps) {
      if (before.Difference(look()) <= kSeen) return;
    }
    if (!frame().IsDocumentOpen()) return;
    const DrawnPage undone = look();
    std::printf("%d steps back%s\n", steps, document().GetUndoName().isEmpty() ? ", the first one" : "");
    fault("Undo does not bring back what was there", {&before, &now, &undone});
  }

  // With the folder DOVRA_ARCHIVES a copy for archives of each saved file is made there, for others to judge.
  void archive(DKDoc* doc, const DrawnPage& before) {
    static const QByteArray kept = qgetenv("DOVRA_ARCHIVES");
    if (kept.isEmpty()) return;
    const auto level = static_cast<DKPDFALevel>(1 + step_ % 5);
    const std::string path = kept.toStdString() + '/' + std::to_string(seed_) + '-' + std::to_string(step_) + ".pdf";
    std::vector<DKPDFAChange> changes;
    std::unique_ptr<DKDoc> copy;
    if (dkDocSavePDFA(doc, path, level, changes, nullptr, ripArchiveDraw) || dkDocOpen(path, {}, copy))
      return vnkErrorClear();  // refused, with its reason
    const DrawnPage archived(copy.get(), 1);
    if (before.Difference(archived) > kSeen) fault("the copy for archives looks different", {&before, &archived});
  }

  void fault(const char* what, std::initializer_list<const DrawnPage*> pages) {
    ++faults_;
    std::printf("FAULT: %s. Again with seed %u and steps %d-%d\n", what, seed_, first_, step_);
    const QString pictures = qEnvironmentVariable("DOVRA_PICTURES");
    if (pictures.isEmpty()) return;
    int number = 0;
    for (const DrawnPage* page : pages)
      page->Save(QStringLiteral("%1/%2-%3-%4.png").arg(pictures).arg(seed_).arg(step_).arg(number++).toStdString());
  }

  // An answer can open a further dialog before it returns, so each look is a timer of its own.
  void answerSoon() {
    QTimer::singleShot(3, &looks_, [this] {
      answerSoon();
      auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
      if (!dialog || !dialog->isVisible() || CBusyScope::busy()) return;
      if (++answers_ > kMostAnswers) return dialog->reject();
      const QScopedValueRollback<std::mt19937> dice(dice_);  // how often there is a look depends on time
      throwFor(step_ * kMostAnswers + answers_, Use::Answer);
      answer(*dialog);
    });
  }

  // A text that was exported comes back with longer and shorter words, and others from the right; seldom damaged.
  void translate(const QString& path) {
    QFile file(path);
    if (!file.open(QFile::ReadOnly)) return;
    const QString text = QString::fromUtf8(file.readAll());
    file.close();
    static const QRegularExpression kWord(QStringLiteral("<[^>]*>|&[^;]*;|([a-z]{2,})"));
    QString made;
    qsizetype end = 0;
    for (const QRegularExpressionMatch& match : kWord.globalMatch(text)) {
      made += text.mid(end, match.capturedStart() - end);
      end = match.capturedEnd();
      const QString word = match.captured();
      const int how = match.hasCaptured(1) ? roll(8) : 7;
      made += how == 0 ? word + word : how == 1 ? QString() : how == 2 ? QStringLiteral("\u05D0\u05D1\u05D2") : word;
    }
    made += text.mid(end);
    if (roll(8) == 0 && !made.isEmpty()) made.remove(roll(static_cast<int>(made.size())), 1 + roll(50));
    if (file.open(QFile::WriteOnly)) file.write(made.toUtf8());
  }

  void answer(QDialog& dialog) {
    if (auto* chooser = qobject_cast<QFileDialog*>(&dialog)) {
      const bool opens = chooser->acceptMode() == QFileDialog::AcceptOpen;
      const bool wantsFolder = chooser->fileMode() == QFileDialog::Directory;
      const QString made = QString::fromStdString(folder().file(wantsFolder ? "" : "made"));  // gets the usual ending
      // What was exported before, such as text for translators, is taken in too.
      const QDir folderOfFiles(QString::fromStdString(folder().path()));
      const QStringList exported = folderOfFiles.entryList({"made.*"}, QDir::Files, QDir::Name);
      const bool again = opens && !wantsFolder && !exported.isEmpty() && roll(2);
      const QString given = again ? folderOfFiles.filePath(pick(exported)) : pick(files_);
      return roll(3) ? chooseFile(opens && !wantsFolder ? given : made)(dialog) : dialog.reject();
    }
    if (dialog.objectName() == u"TransImport") {
      const QString file = QString::fromStdString(folder().file(roll(2) ? "made.xml" : "made.txt"));
      translate(file);
      dialog.findChild<QLineEdit*>("file")->setText(file);
    }
    for (QWidget* each : dialog.findChildren<QWidget*>()) {
      if (!each->isVisible() || !each->isEnabled() || roll(3)) continue;
      if (auto* number = qobject_cast<QDoubleSpinBox*>(each)) number->setValue(number->minimum() + roll(500));
      if (auto* list = qobject_cast<QComboBox*>(each); list && list->count())
        list->setCurrentIndex(roll(list->count()));
      if (auto* button = qobject_cast<QAbstractButton*>(each); button && button->isCheckable()) button->click();
      // What a code stands for, and what a word is changed to.
      if (auto* line = qobject_cast<QLineEdit*>(each);
          line && (line->objectName() == u"readsAs" || line->objectName() == u"replacement")) {
        line->clear();
        QTest::keyClicks(line, QString(1 + roll(3), QChar(static_cast<char16_t>('a' + roll(26)))));
      }
    }
    QList<QPushButton*> buttons = dialog.findChildren<QPushButton*>();
    buttons.removeIf([](const QPushButton* each) { return !each->isVisible() || !each->isEnabled(); });
    if (buttons.isEmpty() || roll(5) == 0) return dialog.reject();
    const auto usual = std::ranges::find_if(buttons, &QPushButton::isDefault);  // what Return presses
    (usual != buttons.end() && roll(3) == 0 ? *usual : pick(buttons))->click();
  }

  const unsigned seed_;
  std::mt19937 dice_;
  QStringList files_;
  QObject looks_;
  int first_ = 0, step_ = 0;  // on the open file, and now
  int often_ = 1;             // of six edits so many are looked at
  int opened_ = 0, answers_ = 0, edits_ = 0, faults_ = 0;
};

// "3000" stands for so many steps, "240-251,263" for these.
std::vector<int> stepsOf(const QString& text) {
  std::vector<int> steps;
  if (const int count = text.toInt(); count > 0 && !text.contains(u','))
    for (int step = 0; step < count; ++step) steps.push_back(step);
  else
    for (const QString& part : text.split(u',', Qt::SkipEmptyParts))
      for (int step = part.section(u'-', 0, 0).toInt(); step <= part.section(u'-', -1).toInt(); ++step)
        steps.push_back(step);
  return steps;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc > 1 && argv[1][0] == '/') return 0;  // the editor wants a further window
  if (argc < 4) return std::fputs("usage: randomuse SEED STEPS FILE ...\n", stderr), 2;
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  QHashSeed::setDeterministicGlobalSeed();  // commands come in the same order each time
  // What buttons of forms send goes nowhere.
  QNetworkProxy::setApplicationProxy(QNetworkProxy(QNetworkProxy::HttpProxy, QStringLiteral("127.0.0.1"), 9));
  QStringList files;
  for (int i = 3; i < argc; ++i) files << QFileInfo(QString::fromLocal8Bit(argv[i])).absoluteFilePath();
  return Player(static_cast<unsigned>(std::atoi(argv[1])), files).Play(stepsOf(QString::fromLocal8Bit(argv[2]))) != 0;
}
