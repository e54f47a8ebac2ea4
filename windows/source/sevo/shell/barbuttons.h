// The controls with which the user chooses what stands on the toolbars. They belong to the dialog for customising.
#pragma once

#include <QHash>
#include <QStringList>

class CDialog;
class CMainFrame;
class QListWidget;

class BarButtons {
 public:
  /// `names` are those by which the user knows the commands.
  BarButtons(CDialog& dialog, CMainFrame& frame, const QHash<int, QString>& names);

  /// Gives the bars their new buttons.
  void Apply();

 private:
  QString nameOf(const QString& item) const;
  void addRow(QListWidget& list, const QString& item) const;
  void chooseBar();
  void showItems(int row);
  void add();
  void remove();
  void move(int by);
  void update();

  CDialog& dialog_;
  CMainFrame& frame_;
  const QHash<int, QString> names_;
  QHash<QString, QStringList> items_;  ///< of each bar, as they will be after OK
  QString bar_;                        ///< the one that is shown
};
