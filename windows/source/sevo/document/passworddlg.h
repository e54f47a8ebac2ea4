// Asks for one password, and for those of files that are opened.
#pragma once

#include <functional>
#include <memory>

#include "global/ichar.h"
#include "platform/dialog.h"

struct DKDoc;

class PasswordDlg : public CDialog {
 public:
  /// `attempt` is 0 for the first request; later ones say that the password was not recognised.
  explicit PasswordDlg(int attempt, QWidget* parent = nullptr);
  /// Empty texts leave the standard ones.
  void SetTexts(const QString& caption, const QString& prompt);

  QString password;
};

/// Opens something, and asks for its password as long as it wants another one. `password` is tried first. Returns 0 or
/// an error code.
int askForPassword(const QString& name, QWidget* window, const std::function<int(istrview password)>& open,
                   istrview password = {});
/// The same for a file.
int openWithPassword(const QString& path, QWidget* window, std::unique_ptr<DKDoc>& doc, istrview password = {});

/// The same for a file whose pages go into another document, where its protection would be gone: who may not copy and
/// change them is asked for the master password.
int openForPages(const QString& path, QWidget* window, std::unique_ptr<DKDoc>& doc);
