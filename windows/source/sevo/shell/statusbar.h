// The status bar: what the program does, whether the document is secured, how large the page and the selected objects
// are, and the lock keys. A double-click on a field opens what changes it.
#pragma once

#include <QElapsedTimer>
#include <QLabel>
#include <QStatusBar>
#include <QTimer>

struct DKDoc;
struct DKPage;

class MainStatusBar : public QStatusBar {
 public:
  MainStatusBar();

  /// See the global function of this name. The text goes after a while, unless nobody was there to read it.
  bool SetStatusText(const QString& text);

  /// What is to be read while there is nothing to tell; "Ready" when empty.
  void SetHint(const QString& hint);

  void ShowDocument(DKDoc* doc);
  void ShowPageNumber(bool on) { pageLabel_->setVisible(on); }
  /// The current page; nullptr when there is none.
  void ShowPage(int index, const DKPage* page);
  /// What there is to know of the selected objects, as their size; empty when there are none.
  void ShowObjects(const QString& text);
  /// A size in points as the user reads it.
  static QString GetSizeText(QSizeF points);
  /// Brings up to date what changes without the document.
  void Refresh();

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  void rest();
  QLabel* addField(int width, const char* tip, int command = 0);

  QLabel *security_, *message_, *objectSize_, *pageLabel_, *pageSize_, *outlines_, *locks_[3];
  QString text_, next_, hint_;  ///< next_: waits until the text that is shown can have been read
  QElapsedTimer shown_;
  QTimer read_;
  QPoint pointer_;  ///< where the mouse was when the text came
};
