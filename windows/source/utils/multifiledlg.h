// Dialogs that do something with an ordered list of files: joining, numbering, making a portfolio.
//
// Their forms include the form MultiFile. Files and folders are added by buttons or dropped; while the work goes on,
// the list shows how far it is, and only Cancel can be pressed.
#pragma once

#include <QSet>
#include <functional>

#include "platform/dialog.h"

class CBusyScope;
class QTreeWidget;
class VNKProgress;
struct DKDoc;

class CMultiFileDialog : public CDialog {
 public:
  /// Adds files, and all that fit in folders and the folders below them. One message for each kind of refusal.
  void AddFiles(const QStringList& paths);
  /// Puts the open document at the top, if it can be used here. `shown` is how many pages it has by now, where these
  /// are meant and not those of its file.
  void BeginWith(const QString& path, int shown = 0);

  /// A file that the user wants to be opened afterwards.
  QString result;

 protected:
  struct Rules {
    const char* filter;     ///< for the dialog that asks for files
    int minimum = 2;        ///< files in the list
    bool ranges = false;    ///< show which pages of the result each file becomes
    bool unopened = false;  ///< files are taken as they are, also those that are protected or damaged
  };
  CMultiFileDialog(const QString& form, const Rules& rules, QWidget* parent);

  /// By its name, where folders are searched. Files that were chosen count as what they are.
  virtual bool IsAcceptableFile(const QString& path) const = 0;
  QStringList GetFiles() const;

  /// Works through the files. What the progress reports are the percents of the files that are done. Returns what the
  /// work returns.
  int Run(const std::function<int(VNKProgress& progress)>& work);

  /// Asks when there are signed files among them, which lose their signatures in what is made of them.
  bool MayBreakSignatures() const;
  void SelectFile(const QString& path);

  void OnCancel() override;
  void dragEnterEvent(QDragEnterEvent* event) override;
  void dropEvent(QDropEvent* event) override;
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  void findFiles(const QString& folder, QSet<QString>& seen, QStringList& found) const;
  int countPages(const QString& path, int& count);
  void noteSigned(const QString& path, DKDoc* doc);
  void addFolder();
  QList<int> selectedRows() const;  ///< ascending
  void removeSelected();
  void moveSelected(int by);
  void updateTotals();
  void updateButtons();
  void setBusy(CBusyScope* busy);
  void showProgress(int percent);

  Rules rules_;
  QTreeWidget* list_;
  CBusyScope* busy_ = nullptr;  ///< while the work goes on
  int row_ = -1;                ///< that is being worked on
  QSet<QString> signed_;        ///< of the files that were ever in the list
};
