/*
 * Ties the form's password field to a string, shows the "again" line from the second attempt on,
 * and lets callers replace title and prompt.
 */
#include "editor/passworddlg.h"

#include <QLabel>
#include <QLineEdit>

PasswordDlg::PasswordDlg(int attempt, QWidget* parent) : CDialog("Password", parent) {
  Bind("password", password);
  item("again")->setVisible(attempt > 0);
  item("password")->setFocus();
}

void PasswordDlg::SetTexts(const QString& caption, const QString& prompt) {
  if (!caption.isEmpty()) setWindowTitle(caption);
  if (!prompt.isEmpty()) Item<QLabel>("prompt")->setText(prompt);
}
