// Asks for one password.
#pragma once

#include "platform/dialog.h"

class PasswordDlg : public CDialog {
 public:
  /// `attempt` is 0 for the first request; later ones say that the password was not recognised.
  explicit PasswordDlg(int attempt, QWidget* parent = nullptr);
  /// Empty texts leave the standard ones.
  void SetTexts(const QString& caption, const QString& prompt);

  QString password;
};
