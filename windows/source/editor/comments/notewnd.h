// The windows of comments, over the pages: author, subject and date in the comment's colour, and its text to be
// written. Below it are the answers, and room for one's own.
//
// There is one for each open comment on a page in sight. A window has as many pixels as its rectangle has points,
// whatever the zoom. To read a comment is no change of the document: which ones are open, and where, goes into the file
// together with other changes.
#pragma once

#include <QFrame>
#include <QTimer>
#include <vector>

#include "editor/comments/annotmaster.h"

class QPlainTextEdit;
class QToolButton;

/// Where a window stands that nobody has placed: beside the page, so that it covers nothing. Its upper edge and its
/// place are in points of the page as it is shown, its size is in pixels.
QRectF GetPlaceBesidePage(const DKPage* page, double top);

class CNoteWnd : public QFrame {
  Q_OBJECT
 public:
  CNoteWnd(CAnnotMaster& master, const Comment& comment, QWidget* parent);

  /// The same comment in another state of the document; what is being written stays.
  void SetComment(const Comment& comment);
  void Write();  ///< takes what was typed into the document
  void Focus(bool toAnswer = false);
  bool IsTyping() const;
  /// Goes, and knows its comment no longer.
  void Discard();

 Q_SIGNALS:
  void Closed();
  void Placed();  ///< the user has moved or resized it

 protected:
  void paintEvent(QPaintEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void contextMenuEvent(QContextMenuEvent* event) override;
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  QRect titleBar() const;
  QRect grip() const;
  void arrange();
  void showAnswers();
  DKDict* findOwnAnswer() const;
  void writeSoon();
  void writeAnswer();
  void endAnswer();

  CAnnotMaster& master_;
  Comment comment_;
  QPlainTextEdit *text_, *answers_, *answer_;
  istr written_;  ///< what the document has of the answer that is being written
  QToolButton* close_;
  QTimer rest_;  ///< runs out when nothing was typed for a while
  bool typed_ = false;
  QString title_;
  QStringList dates_;  ///< the same one, without and with the time
  QColor colour_;
  enum class Drag { None, Move, Resize } drag_ = Drag::None;
  QPoint pressed_;
  QRect before_;
};

class NoteWindows : public QObject {
 public:
  NoteWindows(CMainFrame& frame, CAnnotMaster& master);
  bool IsOpen(const Comment& comment) const;  ///< its window

 private:
  /// A comment whose window is open, or was closed by the user.
  struct Note {
    Comment comment;
    bool open = true;
    QRectF place = {};           ///< its corner in points of the page as it is shown, its size in pixels
    bool placed = false;         ///< by the user
    CNoteWnd* window = nullptr;  ///< while its page is in sight
    // While the document is exchanged.
    int index = -1, count = 0;
    DKRef ref = 0;
  };

  Note* find(const Comment& comment);
  Note& add(const Comment& comment);
  QRectF placeInFile(const Comment& comment) const;
  void open(const Comment& comment, bool toAnswer = false);
  void clear();
  void update();
  void addOpenOnes(int first, int last);
  void showWindow(Note& note);
  void place(const Note& note) const;
  void writeStates();
  void noteIdentities();
  void findAgain();
  void dropMissing(bool pagesMoved);

  CMainFrame& frame_;
  CAnnotMaster& master_;
  std::vector<Note> notes_;
  std::pair<int, int> seen_{0, -1};  ///< pages whose open comments have their windows
};
