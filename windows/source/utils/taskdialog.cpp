/*
 * Asks the user questions with a large button for each answer. The functions for single questions
 * put the texts together and turn the chosen id into a bool, an optional or an OcrAnswer, while
 * ask builds and runs the window. Between them, runTaskDialog with a key first looks for a stored
 * answer. Stored ids lie in the profile under kSection and the question's key, and
 * askEverythingAgain and hasRememberedAnswers work on that section.
 */
#include "utils/taskdialog.h"

#include <QCheckBox>
#include <QCommandLinkButton>
#include <QDialog>
#include <QLabel>
#include <QVBoxLayout>
#include <algorithm>
#include <utility>

#include "platform/profile.h"
#include "platform/resource.h"
#include "utils/appservices.h"
#include "utils/pagenumber.h"

namespace {

constexpr int kWidth = 520;

// Plain text keeps signs such as < from being read as markup. The dialog that the column belongs
// to becomes the label's parent and deletes it. `size` multiplies the font's point size.
QLabel* addText(QVBoxLayout& column, const QString& text, double size = 1) {
  auto* label = new QLabel(text);
  label->setTextFormat(Qt::PlainText);
  label->setWordWrap(true);
  QFont font = label->font();
  font.setPointSizeF(font.pointSizeF() * size);
  label->setFont(font);
  column.addWidget(label);
  return label;
}

// Gives the chosen id, and whether it is to be remembered. Closing the window is no answer.
std::pair<int, bool> ask(QWidget* parent, const QString& question, const QString& content,
                         const std::vector<TaskChoice>& choices, bool offersToRemember) {
  QDialog dialog(parent);
  dialog.setWindowTitle(GetApplicationTitle());
  auto* column = new QVBoxLayout(&dialog);
  addText(*column, question, 1.3)->setMinimumWidth(kWidth);
  if (!content.isEmpty()) addText(*column, content);
  // `choices` must not be empty. The first one is the default button, and also the result when the
  // window is closed and no choice is marked as cancelling.
  int chosen = choices.front().id;
  for (const TaskChoice& choice : choices) {
    // A choice without text gets no button but can still be the result of closing the window, as
    // kNeither is below.
    if (choice.text.isEmpty()) continue;
    auto* button = new QCommandLinkButton(choice.text);
    button->setObjectName("choice" + QString::number(choice.id));
    button->setDefault(choice.id == chosen);
    // exec returns before `dialog` and `chosen` go out of scope, so references to them will do;
    // the id is copied.
    QObject::connect(button, &QCommandLinkButton::clicked, &dialog, [&dialog, &chosen, id = choice.id] {
      chosen = id;
      dialog.accept();
    });
    column->addWidget(button);
    // The button's own explanation would stand in one line.
    if (!choice.explanation.isEmpty()) addText(*column, choice.explanation)->setIndent(button->iconSize().width() + 16);
  }
  QCheckBox* remember = offersToRemember ? new QCheckBox(translated("Don't ask me again")) : nullptr;
  if (remember) column->addWidget(remember);
  // Left to itself it takes two thirds of the screen's height at most, and cuts lines off.
  const QSize size = dialog.sizeHint();
  // The labels wrap, so the height they need depends on the width.
  dialog.resize(size.width(), std::max(size.height(), column->totalHeightForWidth(size.width())));
  const bool answered = dialog.exec() == QDialog::Accepted;
  const auto none = std::ranges::find_if(choices, &TaskChoice::cancels);
  // Escape counts as closing, too. The first choice that cancels is then the result.
  if (!answered && none != choices.end()) chosen = none->id;
  // A tick counts only together with a button; after closing, nothing is to be remembered.
  return {chosen, answered && remember && remember->isChecked()};
}

const QString kSection = QStringLiteral("TaskDialog");

}  // namespace

int runTaskDialog(QWidget* parent, const QString& question, const QString& content,
                  const std::vector<TaskChoice>& choices) {
  // No box is offered, so this question comes up each time.
  return ask(parent, question, content, choices, false).first;
}

int runTaskDialog(QWidget* parent, const char* key, const QString& question, const QString& content,
                  const std::vector<TaskChoice>& choices) {
  const QString stored = kSection + u'/' + QLatin1String(key);
  const auto find = [&](int id) { return std::ranges::find(choices, id, &TaskChoice::id); };
  bool known = false;
  const int before = profile().value(stored).toInt(&known);
  // A stored id counts only if it is a number and still among the choices; else the question is
  // asked again. Giving an old id to a different choice would let it answer for users who never
  // picked that.
  if (known && find(before) != choices.end()) return before;
  const auto [chosen, remember] = ask(parent, question, content, choices, true);
  // A cancelling choice is not stored, else the question would stay away and cancel by itself from
  // then on. `find` can't miss here, since ask returns an id of `choices`.
  if (remember && !find(chosen)->cancels) profile().setValue(stored, chosen);
  return chosen;
}

void askEverythingAgain() {
  // Removing a section takes the keys below it along, so there is no list of questions to keep up
  // to date.
  profile().remove(kSection);
}

bool hasRememberedAnswers() {
  // The slash keeps out keys that merely begin with the same word.
  return std::ranges::any_of(profile().allKeys(), [](const QString& key) { return key.startsWith(kSection + u'/'); });
}

std::optional<bool> showTextProblemsTaskDlg(QWidget* parent) {
  constexpr int kNeither = 2, kSave = 6, kView = 7;
  // View gives true and Save false. kNeither has no button: closing the window gives it, and thus
  // no value.
  const int chosen = runTaskDialog(
      parent, translated("Text problems found"),
      translated("There is too much text to fit in some text boxes.") + QStringLiteral("\n\n") +
          translated("You can disable this check in Edit->Preferences... in the Saving tab."),
      {{kView, translated("View the problems"),
        translated("Most problems can be fixed by resizing overflowing text boxes or by using text-fitting.")},
       {kSave, translated("Save Anyway"),
        translated("Ignore the problems for now and save the PDF.\nAny overflowing text will be invisible.")},
       {kNeither, {}, {}, true}});
  return chosen == kNeither ? std::nullopt : std::optional(chosen == kView);
}

bool showXFAFormTaskDlg(QWidget* parent) {
  constexpr int kLeave = 1, kLoad = 10;
  // kLeave is marked as cancelling, so closing gives false and only a click on the first button
  // gives true.
  return runTaskDialog(
             parent, translated("LiveCycle interactive form"),
             translated("This document contains a form generated using XML data stored inside the PDF.\nThis software "
                        "does not interpret this XML data but just shows the PDF as it is.") +
                 QStringLiteral("\n\n") +
                 translated("Other, free PDF viewers can be used to fill-in interactive forms"),
             // Who opens a form mostly wants to fill it in, which only the first answer allows.
             {{kLoad, translated("&Load the form components."),
               translated("This form may not display correctly and any LiveCycle definition will be removed on saving. "
                          "Do this if you do not care about the LiveCycle data and just want to print the PDF or use "
                          "with a viewer without LiveCycle capability. Changes you make will be visible in all "
                          "viewers.")},
              {kLeave, translated("&Do not load the form components."),
               translated("The form will remain in the PDF after saving. Any edits you make may not show up when "
                          "viewed in a LiveCycle-compatible viewer (which rebuilds the display based upon the XML data "
                          "stored inside the PDF)."),
               true}}) == kLoad;
}

OcrAnswer showOcrTaskDlg(QWidget* parent, int page, std::optional<OcrAnswer>& forAll) {
  constexpr int kYes = 6, kNo = 7, kCancel = 40146;
  // ask is called directly, so the answer doesn't reach the profile: a tick only fills forAll,
  // Cancel included, and the caller has to look there before asking about another page. No choice
  // is marked as cancelling, so closing gives the first one, No, which is OcrAnswer::Keep.
  const auto [chosen, remember] =
      ask(parent, translated("Page %1 already contains editable text.").arg(GetPageName(GetActiveDKDoc(), page)),
          translated("This text would be lost if OCR is performed on it.\n\nDo you wish to OCR this page?\n\n"
                     "Press Cancel to stop OCR."),
          {{kNo, translated("No"), {}}, {kYes, translated("Yes"), {}}, {kCancel, translated("Cancel"), {}}}, true);
  const OcrAnswer answer = chosen == kYes ? OcrAnswer::Replace : chosen == kNo ? OcrAnswer::Keep : OcrAnswer::Cancel;
  if (remember) forAll = answer;
  return answer;
}

bool showOCRCorrectionsTaskDlg(QWidget* parent) {
  constexpr int kStart = 1, kStay = 10;
  // True only for a click on Start; Stay and closing give false, and nothing is remembered.
  return runTaskDialog(
             parent, translated("OCR Corrections Mode"),
             translated("Make corrections to hidden text in scanned PDFs produced by OCR applications.\n\nIn this "
                        "mode images are locked and made semi-transparent while hidden (OCR) text is made visible to "
                        "make editing easier. When you finish, hidden text will become invisible again."),
             {{kStart, translated("Start &OCR mode"),
               translated("Only use this mode for documents made from scanned images.")},
              {kStay, translated("&Stay in normal editing mode"), {}, true}}) == kStart;
}

std::optional<bool> showRecognizeTextTaskDlg(QWidget* parent, const QString& language) {
  constexpr int kEditable = 1, kSearchable = 10, kCancel = 40146;
  // Editable gives true, Searchable false, and Cancel or closing no value. `arg` applies to the
  // last text alone, where %1 becomes the language.
  const int chosen = runTaskDialog(
      parent, translated("Recognise Text (OCR)"),
      translated("Choose the kind of PDF you want to make:") + QStringLiteral("\n\n") +
          translated(
              "The text is read as %1. All pages will be processed. The finished PDF will be opened at the end of "
              "the process.")
              .arg(language),
      {{kEditable, translated("Fully Editable"),
        translated(
            "The final PDF may look different to the original but will be fully editable.\nBest for modifying the "
            "PDF.")},
       {kSearchable, translated("Searchable"),
        translated(
            "The final PDF will look identical to the original with a hidden layer of text which can be used for "
            "searching. The PDF will not be editable.\nBest for archiving.")},
       {kCancel, translated("Cancel"), {}, true}});
  return chosen == kCancel ? std::nullopt : std::optional(chosen == kEditable);
}
