// Joins files into one new document, in the order of a list.
#pragma once

#include "platform/dialog.h"

class QListWidget;

class CJoinFilesDialog : public CDialog {
 public:
  explicit CJoinFilesDialog(QWidget* parent);

  /// Adds files that open as PDF documents; names the others.
  void AddFiles(const QStringList& files);

  /// The new document, when the user wants it opened.
  QString result;

 protected:
  void OnOK() override;

 private:
  void move(int by);
  void updateButtons();

  QListWidget* list_;
};

/// Writes the pages of all files, in their order, into a new one. Returns 0 or an error code.
int joinFiles(const QStringList& files, const QString& target, class VNKProgress& progress);
