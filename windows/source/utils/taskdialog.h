// Questions whose answers need a word of explanation: each is a button of its own.
#pragma once

#include <QString>
#include <optional>
#include <vector>

class QWidget;

struct TaskChoice {
  int id;
  QString text, explanation;
  bool cancels = false;  ///< nothing is done then: that answer counts once only
  // One without a text has no button: only who closes the window gives it.
};
/// Shows the question and waits. Gives the chosen id. Return takes the first one; so does who closes the window, unless
/// there is one that cancels.
int runTaskDialog(QWidget* parent, const QString& question, const QString& content,
                  const std::vector<TaskChoice>& choices);
/// The same, with a box that remembers the answer under this key; then it is given without a question.
int runTaskDialog(QWidget* parent, const char* key, const QString& question, const QString& content,
                  const std::vector<TaskChoice>& choices);
/// Forgets all answers that were remembered.
void askEverythingAgain();
bool hasRememberedAnswers();

/// Asked before a save that would hide text. Whether to look at it first; nothing when there is to be no save.
std::optional<bool> showTextProblemsTaskDlg(QWidget* parent);

/// Whether a document with an XML form is to have the fields that it has for other programs, and lose the XML.
bool showXFAFormTaskDlg(QWidget* parent);

enum class OcrAnswer { Keep, Replace, Cancel };
/// Asked before text is recognised on a page, counted from 0, that has such text already. An answer that is to hold for
/// the rest of the run comes back in `forAll`.
OcrAnswer showOcrTaskDlg(QWidget* parent, int page, std::optional<OcrAnswer>& forAll);

/// Whether a copy with recognised text is to be editable, or to look like the original; nothing when there is to be
/// none.
std::optional<bool> showRecognizeTextTaskDlg(QWidget* parent, const QString& language);

/// Whether to begin correcting recognised text.
bool showOCRCorrectionsTaskDlg(QWidget* parent);
