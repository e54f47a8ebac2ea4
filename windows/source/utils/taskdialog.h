// Questions whose answers need a word of explanation: each is a button of its own.
#pragma once

#include <QString>
#include <vector>

class QWidget;

struct TaskChoice {
  int id;
  QString text, explanation;
  bool cancels = false;  ///< nothing is done then: that answer counts once only
};
/// Shows the question and waits. Gives the chosen id, the first one when the window is closed; Return takes that too.
int runTaskDialog(QWidget* parent, const QString& question, const QString& content,
                  const std::vector<TaskChoice>& choices);
/// The same, with a box that remembers the answer under this key; then it is given without a question.
int runTaskDialog(QWidget* parent, const char* key, const QString& question, const QString& content,
                  const std::vector<TaskChoice>& choices);
/// Forgets all answers that were remembered.
void askEverythingAgain();
bool hasRememberedAnswers();

/// Asked before a save that would hide text. Whether to look at it first.
bool showTextProblemsTaskDlg(QWidget* parent);

/// Whether a document with an XML form is to have the fields that it has for other programs, and lose the XML.
bool showXFAFormTaskDlg(QWidget* parent);
