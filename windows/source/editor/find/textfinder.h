// Goes from match to match of a text, page after page, and marks those of the page that is shown. Each dialog that
// looks for text has one.
#pragma once

#include <QObject>
#include <vector>

#include "corvan2/vnkreplace.h"

class CMainFrame;
class QPainter;

/// Where text is looked for.
struct FindPages {
  int first = 0, last = -1;  ///< -1: to the end of the document
  int restriction = 0;       ///< 1: even pages only, 2: odd ones, as people count them
  VNKFindAreas marked = {};  ///< the text that was marked, when only that is searched
  bool Has(int page) const;
};

class TextFinder : public QObject {
 public:
  explicit TextFinder(CMainFrame& frame);

  enum Result { Found, NotFound, Stopped };
  /// From the match that is shown, or from the page that is, once round the document. `window` shows how far it is.
  Result Next(const DKTextSearch& search, bool forward, QWidget* window);
  /// Whether the page has a match. Show shows the first one, then.
  bool FindOn(int page, const DKTextSearch& search);
  Result Show(QWidget* window) { return show(page_, 0, window); }
  /// The nearest match on a page to a place in its text.
  Result ShowNear(const DKTextSearch& search, int page, std::size_t place, QWidget* window);

  /// Whether a match of this text stands out.
  bool Shows(const DKTextSearch& search) const { return page_ >= 0 && search == search_; }
  int page() const { return page_; }
  std::size_t current() const { return current_; }  ///< among the page's matches
  std::size_t count() const { return boxes_.size(); }
  QRectF GetPlace() const;  ///< of the current one, in points of the page as it is shown

  /// Invisible text, as below the picture of a scan, and text beside the page are found too.
  bool IsSeen() const { return seen_[current_]; }

  /// After a page was edited: goes on at this match, or at the next page with one.
  Result GoOn(int page, std::size_t match, QWidget* window);
  void Forget();

  FindPages pages;

 private:
  bool searchPage(int page);
  Result searchFrom(int page, bool forward, QWidget* window);
  /// A window over the match gives way to it.
  Result show(int page, std::size_t match, QWidget* window);
  void paint(QPainter& painter, int page) const;

  CMainFrame& frame_;
  DKTextSearch search_;
  int page_ = -1;  ///< whose matches these are
  std::vector<DKTextRange> ranges_;
  std::vector<std::vector<Rect>> boxes_;  ///< of each, as the page is shown
  std::vector<bool> seen_;
  std::size_t current_ = 0;
};
