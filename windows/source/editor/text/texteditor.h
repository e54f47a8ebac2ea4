// Typing into the text of pages: caret and selection, the keys and the clipboard. The text flows on as in a word
// processor; a click alone changes nothing.
//
// Stories are made of a page's objects and made anew when these change otherwise. What lasts is a mark: page, point and
// length. From it the caret is found again after Undo, a save, or an edit by somebody else.
#pragma once

#include <QElapsedTimer>
#include <QPointF>
#include <QString>
#include <QTimer>
#include <functional>
#include <optional>

#include "dkd/edit/dksel.h"
#include "platform/command.h"

class CMainFrame;
class QInputMethodEvent;
class QKeyEvent;
class QPainter;
class QVariant;

class TextEditor : public QObject, public CCmdTarget {
 public:
  explicit TextEditor(CMainFrame& frame);

  /// Whether there is a caret.
  bool IsOpen() const { return mark_.page >= 0; }

  // ---- The mouse

  enum Unit { Character, Word, Paragraph };
  /// Puts the caret to the text at a point of the window, or selects a word or paragraph there; false, with nothing
  /// changed, where there is no text that can be typed into.
  bool Click(QPoint client, Unit unit, bool extend);
  /// Selects up to there, by the unit that was clicked. False over text that doesn't flow on from this.
  bool DragTo(QPoint client);
  /// No caret any longer. What was typed is on the page.
  void Close();

  // ---- The keys

  bool OnKey(QKeyEvent& event);
  /// Whether a key is typed here, though it may be a command's too.
  bool TakesKey(const QKeyEvent& event) const;
  bool OnInputMethod(QInputMethodEvent& event);
  QVariant GetInputState(Qt::InputMethodQuery query) const;
  void Type(const QString& text);

  /// The next key begins a new step for Undo.
  void EndRun() { run_ = false; }

  bool HasSelection() const { return mark_.length != 0; }
  QString GetSelectedText();
  void Paint(QPainter& painter, int page);
  /// Its stories show objects of this page.
  bool KeepsPage(int page) const;
  /// The object that shows the letter at the caret; nullptr when there is none.
  struct DKText* GetObject();
  int GetPage() const { return mark_.page; }

  /// Where the caret is, whatever becomes of the objects.
  struct Mark {
    int page = -1;
    Point at;                 ///< in page space
    std::int64_t length = 0;  ///< selected before it; negative: behind it
  };
  const Mark& GetMark() const { return mark_; }
  void SetMark(const Mark& mark);
  /// The objects of pages have changed, or go.
  void Forget() { selection_ = {}; }

 private:
  bool renew();
  DKTLPlace placeAt(QPoint client, bool& other);
  void select(std::uint32_t first, DKTLPlace last);
  void showCaret();
  void blink();
  QRect caretRect() const;

  void moveTo(DKTLPlace place, bool extend);
  bool moveByKey(const QKeyEvent& event);
  DKTLPlace lineAway(int direction);
  DKTLPlace windowAway(int direction);
  bool change(const char* name, const std::function<int(DKTLSelection&)>& edit);
  void remove(bool before, bool word);
  QString curled(const QString& text);

  void OnCopy();
  void OnCut();
  void OnPaste();
  void OnDelete();
  void OnSelectAll();
  void OnSelectNone();
  void OnUpdateCopy(CCmdUI& ui);
  void OnUpdateEdit(CCmdUI& ui);
  void OnUpdatePaste(CCmdUI& ui);
  void OnUpdateSelected(CCmdUI& ui);

  CMainFrame& frame_;
  Mark mark_;
  DKTLSelection selection_;  ///< of the mark; without a story until it is needed
  Unit unit_ = Character;
  DKTLSelection clicked_;         ///< what the mouse went down on
  std::optional<double> column_;  ///< that Up and Down keep
  bool run_ = false;              ///< keys join the last step for Undo
  bool refused_ = false;          ///< the user knows why nothing can be typed here
  QElapsedTimer typed_;
  QTimer blinkTimer_;
  bool lit_ = true;
  QString composed_;  ///< by an input method, and not typed yet
};
