// Typing into the text of pages: caret and selection, the keys and the clipboard. The text flows on as in a word
// processor; a click alone changes nothing.
//
// Stories are made of a page's objects and made anew when these change otherwise. What lasts is a mark: page, point and
// length. From it the caret is found again after Undo, a save, or an edit by somebody else. Painting uses what was
// known last, and never asks the engine.
#pragma once

#include <QElapsedTimer>
#include <QPointF>
#include <QString>
#include <QTimer>
#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/font/dkfontcodes.h"
#include "editor/text/fontnote.h"
#include "editor/text/oversetnote.h"
#include "editor/text/tablekeys.h"
#include "editor/text/textcaret.h"
#include "editor/text/textclipboard.h"
#include "platform/command.h"

struct VNKEmptyCell;
struct VNKListPlace;
class CMainFrame;
class QInputMethodEvent;
class QKeyEvent;
class QPainter;

class TextEditor : public QObject, public CCmdTarget {
 public:
  /// `textPlus`: it only fills in flat forms, which takes less rights, and has a font of its own for that.
  explicit TextEditor(CMainFrame& frame, bool textPlus = false);

  /// Whether there is a caret.
  bool IsOpen() const { return mark_.page >= 0; }

  // ---- The mouse

  enum Unit { Character, Word, Paragraph };
  /// Puts the caret to the text at a point of the window, or selects a word or paragraph there; false, with nothing
  /// changed, where there is no text that can be typed into.
  bool Click(QPoint client, Unit unit, bool extend);
  /// Puts the caret to an empty place of a page, where text begins when something is typed. `box` in points of the page
  /// as it is shown; its width is where lines break.
  void Begin(int page, const QRectF& box) { Begin(page, box, GetSizeOfNew()); }
  void Begin(int page, const QRectF& box, double size);
  /// The same in a table, where text looks like that of its neighbours.
  void BeginIn(int page, const VNKEmptyCell& cell);
  /// See TableKeys.
  std::optional<VNKEmptyCell> FindNewCell(DKPage* page, Point at) const { return tableKeys_.FindNewCell(page, at); }
  /// Of the letters of new text, in points.
  static double GetNewSize();
  double GetSizeOfNew() const;
  /// Selects up to there, by the unit that was clicked. False over text that doesn't flow on from this, and in the
  /// white around it once the mouse was there: `beyond`.
  bool DragTo(QPoint client, bool beyond = false);
  /// No caret any longer. What was typed is on the page.
  void Close();

  // ---- The keys

  bool OnKey(QKeyEvent& event);
  void Type(const QString& text);

  /// Puts a sign of a font into the text, as a step for Undo of its own. `take` brings it into the document, and is
  /// told whether lines go down there.
  void InsertSign(const std::function<std::optional<DKFontCharUse>(bool vertical)>& take);

  /// The next key begins a new step for Undo.
  void EndRun() { run_ = false; }
  /// The same, and what was typed is fitted to its box.
  void EndTyping() {
    fitNow();
    EndRun();
  }

  bool HasSelection() const { return mark_.length != 0; }
  /// The selection in its story as it is now; nullptr where there is no text at the caret.
  const DKTLSelection* GetSelection() { return !fresh_ && renew() ? &selection_ : nullptr; }
  /// Puts the caret into another text.
  void Enter(const DKTLSelection& at);
  /// The same where a row of a list goes on. False without such a place.
  bool GoOnInList(const std::optional<VNKListPlace>& place);
  /// Selects another part of the same text.
  void Select(const DKTLSelection& range);
  /// Whether the text at the caret can be changed, for those who offer to do so.
  bool CanChange();
  /// Changes the text as a step for Undo of its own. What is selected stays selected.
  bool Change(const char* name, const std::function<int(DKTLSelection&)>& edit);
  /// The same for letters: those of the word at the caret where nothing is selected. Returns the edit's error code;
  /// what was refused has changed nothing.
  int ChangeLetters(const char* name, const std::function<int(DKTLSelection&)>& edit);
  /// How what is typed next differs from the letter before it, until the caret moves.
  void SetNextFormat(const DKTLFormat& format);
  const DKTLFormat* GetNextFormat() const;  ///< nullptr when it doesn't
  /// The same for paragraphs, where text begins.
  void SetNewParas(const DKTLParaFormat& format) { newParas_ = format; }
  const std::optional<DKTLParaFormat>& GetNewParas() const { return newParas_; }
  /// Whether text begins at the caret, where there is none yet.
  bool IsNew() const { return fresh_; }
  /// A quad for each selected line, in page space, by page.
  std::map<int, std::vector<Quad>> GetMarked() const;
  QString GetSelectedText();
  void Paint(QPainter& painter, int page) const;
  /// Caret and marked text in the window.
  QRect GetSubject() const { return caret_.GetSubject(); }
  /// The object that shows the letter at the caret; nullptr when there is none.
  struct DKText* GetObject();
  int GetPage() const { return mark_.page; }
  /// Whether its text flows over a page, or has looked for room there.
  bool KeepsPage(int page) const;

  /// What "Select All" does where there is no text yet.
  std::function<void()> selectPage;
  /// Asks for the colour of letters.
  std::function<void()> chooseColour;
  /// Asks for the field that the text belongs to.
  std::function<void()> editTag;
  /// Where Tab leads to the next place to type in, or back to the one before, instead of being typed.
  std::function<bool(bool forward)> goOn;

  /// Changes the text while the mouse is down; with `goesOn` it is one step for Undo with the change before.
  bool Drag(const char* name, bool goesOn, const std::function<int(DKTLSelection&)>& edit);

  using Area = TextCaret::Area;
  static constexpr double kFrameGap = TextCaret::kFrameGap;
  /// The outlines of the text's frames, in their order, and which of them has the caret; -1: none.
  const std::vector<Area>& GetFrames() const { return caret_.shape().frames; }
  int GetFrame() const { return caret_.shape().frame; }

  /// Where the caret is, whatever becomes of the objects.
  struct Mark {
    int page = -1;
    Point at;                 ///< in page space
    std::int64_t length = 0;  ///< selected before it; negative: behind it
    bool paragraph = false;   ///< the end of its paragraph, which is right behind it, is selected, too
  };
  const Mark& GetMark() const { return mark_; }
  void SetMark(const Mark& mark);
  /// The same after the page was painted: reading text anew takes a while.
  void SetMarkSoon(const Mark& mark);

 protected:
  /// Of the view: letters are typed, though commands may have their keys, and input methods are answered.
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  int findStories(DKPage* page, std::vector<DKTLStory*>& stories) const;
  bool renew();
  void forget(const Mark& mark);
  void findCaret();
  DKTLPlace placeAt(QPoint client, bool beyond, bool& other);
  void select(std::uint32_t first, DKTLPlace last);

  void moveTo(DKTLPlace place, bool extend);
  bool takesKey(const QKeyEvent& event) const;
  bool moveByKey(const QKeyEvent& event);
  DKTLPlace lineAway(int direction);
  DKTLPlace windowAway(int direction);
  bool turnsPage(const QKeyEvent& event);
  bool takesRow(const QKeyEvent& event);
  bool typeFirst(const istr& text);
  int typeWithFormat(DKTLSelection& at, const istr& text);
  bool change(const char* name, const std::function<int(DKTLSelection&)>& edit);
  bool takeOut();
  void remove(bool before, bool word);
  bool pastePlaced();
  void prepare();
  void fitLater();
  void fitNow();
  void fit();
  QString curled(const QString& text);
  void compose(const QInputMethodEvent& event);
  QVariant inputState(Qt::InputMethodQuery query) const;

  bool copy();
  void OnCopy();
  void OnCut();
  void OnPaste(int id);
  void OnDelete();
  void OnSelectAll();
  void OnSelectNone();
  void OnColour();
  void OnUpdateColour(CCmdUI& ui);
  void OnTag();
  void OnMark(int id);
  void OnUpdateTag(CCmdUI& ui);
  void OnUpdateCopy(CCmdUI& ui);
  void OnUpdateEdit(CCmdUI& ui);
  void OnUpdatePaste(CCmdUI& ui);
  void OnUpdateSelected(CCmdUI& ui);
  void OnInsertRow();
  void OnDeleteRow();
  void OnUpdateRow(CCmdUI& ui);

  CMainFrame& frame_;
  const bool textPlus_;
  const int permission_;  ///< that it needs
  Mark mark_;
  DKTLSelection selection_;         ///< of the mark; without a story until it is needed
  std::weak_ptr<const void> life_;  ///< of that story: when it is gone, another one may come to lie in its place
  TextCaret caret_;                 ///< shows it
  TextClipboard clipboard_;
  TableKeys tableKeys_;
  Unit unit_ = Character;
  DKTLSelection clicked_;               ///< what the mouse went down on
  std::optional<DKTLPlace> beforeAll_;  ///< where the caret stood before all was marked, while all is
  std::optional<double> column_;        ///< that Up and Down keep
  bool fresh_ = false;                  ///< there is no text at the caret yet
  QRectF box_;                          ///< where it will be, in points of the page as it is shown
  double newSize_ = 0;                  ///< of its letters
  bool run_ = false;                    ///< keys join the last step for Undo
  bool lineGone_ = false;               ///< the one that a deletion has emptied: the next key that deletes means that
  bool harms_ = false;                  ///< it was told that letters lie on others
  bool smaller_ = false;                ///< likewise, that they got smaller
  bool changing_ = false;               ///< the document, right now
  bool refused_ = false;                ///< the user knows why nothing can be typed here
  QElapsedTimer typed_;
  std::optional<DKTLFormat> next_;  ///< see SetNextFormat
  std::uint32_t nextAt_ = 0;        ///< the place that it was set for
  std::optional<DKTLParaFormat> newParas_;
  std::optional<VNKEmptyCell> nextCell_;  ///< of a table, in which text begins
  FontNote fontNote_;
  OversetNote oversetNote_;
  QTimer fitTimer_;                       ///< runs until typing rests
  bool waits_ = false, fitting_ = false;  ///< for that, and right now
  QTimer prepareTimer_;                   ///< runs until the next key begins a step for Undo
};
