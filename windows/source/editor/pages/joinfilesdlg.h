// Joins files into one new document, in the order of a list.
#pragma once

#include <vector>

#include "global/ichar.h"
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

struct JoinedFile {
  QString path;
  istr password;  ///< that opened it
};
/// Writes the pages of all files, in their order, into a new one. Returns 0 or an error code.
int joinFiles(const std::vector<JoinedFile>& files, const QString& target, class VNKProgress& progress);
