// What lies on pages and answers the mouse while the hand is chosen: links, notes, buttons.
//
// All of these are annotations. Each kind says for itself what belongs to it and what it does. The topmost one under
// the mouse is asked first; what it leaves alone is for those beneath it.
#pragma once

#include <QPoint>
#include <QRectF>
#include <QString>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "dkd/form/dkannot.h"

class CTalvekSevoView;
struct DKLink;

/// An annotation, and where the mouse points at its page.
struct PageItem {
  int index;
  DKPage* page;
  DKDict* annot;
  Point point;  ///< in the page's own space
  double zoom;  ///< 1 for 100 %
};

/// A text to be read in a tip, as it stands; "pre" keeps its lines as they are, "normal" breaks long ones.
QString MakeTip(QString text, const char* wrapping = "normal");

/// The rectangle of an annotation, in points of its page as it is shown.
QRectF GetShownRect(const DKPage* page, const DKDict* annot);

class PageItemKind {
 public:
  virtual ~PageItemKind() = default;

  /// Whether the annotation is of this kind, and lies under the mouse.
  virtual bool Hit(const PageItem& item) const = 0;
  /// The mouse goes down on it: true when it takes the mouse until that is released. Then there is no click.
  virtual bool Press(const PageItem&) { return false; }
  virtual void Drag(QPoint) {}  ///< to a point of the window
  /// Does what a click is for; false when there is nothing to do.
  virtual bool Click(const PageItem&) { return false; }
  /// Whether it belongs to a form: then it answers other tools that edit what pages say, too.
  virtual bool IsFilledIn(const PageItem&) const { return false; }
  /// Why nobody can type there, although it looks as if one could.
  virtual QString GetObjection(const PageItem&) const { return {}; }
  /// Nothing is edited any longer.
  virtual void Leave() {}
  /// The pointer over it, when it is a special one. This is asked before Hit, as each movement needs it.
  virtual std::optional<Qt::CursorShape> GetCursor(const PageItem&) const { return {}; }
  /// What is to be read there while the mouse rests, with markup.
  virtual QString GetTip(const PageItem&) const { return {}; }
};

class PageItems {
 public:
  explicit PageItems(CTalvekSevoView& view);

  /// The kind that was added last is asked first.
  void Add(std::unique_ptr<PageItemKind> kind) { kinds_.push_back(std::move(kind)); }

  /// These take points of the window. Nothing answers while a page is being drawn.
  bool Click(QPoint client);
  std::optional<Qt::CursorShape> GetCursor(QPoint client) const;
  QString GetTip(QPoint client) const;
  DKLink GetLink(QPoint client) const;  ///< its kind is None when there is none
  bool IsFilledIn(QPoint client) const;
  QString GetObjection(QPoint client) const;

  void Leave();

  /// True when somebody takes the mouse until it is released. Buttons look pressed from Press to Release.
  bool Press(QPoint client);
  void Drag(QPoint client) const;
  void Release();
  /// A field shows what lies so far to the right and below its beginning; nullptr for none.
  void Scroll(const DKDict* field, Point by);
  DKAnnotView GetLooks(double zoom) const { return {zoom, pressed_, false, scrolled_, scroll_}; }
  void Forget() { pressed_ = scrolled_ = nullptr; }  ///< the document goes

 private:
  /// Asks each kind about each annotation from the top, until one answers.
  void ask(QPoint client, const std::function<bool(PageItemKind& kind, const PageItem& item)>& answers) const;
  QString askText(QPoint client, QString (PageItemKind::*get)(const PageItem&) const) const;

  CTalvekSevoView& view_;
  std::vector<std::unique_ptr<PageItemKind>> kinds_;
  const DKDict *pressed_ = nullptr, *scrolled_ = nullptr;
  Point scroll_;
  PageItemKind* holder_ = nullptr;  ///< has the mouse
  int pressedPage_ = -1;
};
