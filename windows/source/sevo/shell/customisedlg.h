// The dialog in which the user chooses which toolbars the window shows, what stands on them, and which keys run which
// commands.
#pragma once

#include <QHash>
#include <QKeySequence>
#include <memory>

#include "platform/dialog.h"
#include "sevo/shell/barbuttons.h"

class CMainFrame;
class QListWidget;
class QToolBar;
class QTreeWidget;
class QTreeWidgetItem;

class CustomiseDialog : public CDialog {
 public:
  explicit CustomiseDialog(CMainFrame& frame);

  /// Makes the field that takes a key a kind of control that forms can have.
  static void Register();

 protected:
  void OnOK() override;

 private:
  void listBars();
  void listCommands();
  void showKeys(QTreeWidgetItem& row);
  void chooseCommand();
  void typeKey();
  void assign(const QKeySequence& key);
  void reset();
  QTreeWidgetItem* ownerOf(const QKeySequence& key) const;

  CMainFrame& frame_;
  QListWidget* bars_;
  QTreeWidget* commands_;
  QList<QToolBar*> toolbars_;
  std::unique_ptr<BarButtons> buttons_;
  QHash<int, QList<QKeySequence>> keys_;  ///< of every command, as they will be after OK
};
