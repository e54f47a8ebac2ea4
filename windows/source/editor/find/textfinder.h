// Goes from match to match of a text, page after page, and marks those of the page that is shown. Each dialog that
// looks for text has one.
#pragma once

#include <QObject>
#include <QStringList>
#include <vector>

#include "editor/find/searchrange.h"

class CMainFrame;
class QPainter;
class VNKProgress;

/// The letter of a page's text that is nearest to a point.
std::size_t FindNearestLetter(const DKPageText& text, Point point);

class TextFinder : public QObject {
 public:
  explicit TextFinder(CMainFrame& frame);

  enum Result { Found, NotFound, Stopped };
  /// From the match that is shown, the marked text or the caret, or else from the page that is shown: once round the
  /// range. `window` shows how far it is. With `takesMarked` the marked text itself may be the first match.
  Result Next(const DKTextSearch& search, const SearchRange& range, bool forward, QWidget* window,
              bool takesMarked = false);
  /// Whether the page has a match; with `fromCaret` only what the search above would begin with. Show shows it, then.
  bool FindOn(int page, const DKTextSearch& search, const SearchRange& range, bool fromCaret = false);
  Result Show(QWidget* window) { return show(page_, current_, window); }
  /// The nearest match on a page to a place in its text.
  Result ShowNear(const DKTextSearch& search, int page, std::size_t place, QWidget* window);

  /// Whether a match of this text stands out.
  bool Shows(const DKTextSearch& search) const { return !matches_.empty() && search == search_; }
  int page() const { return page_; }
  std::size_t number() const { return matches_[current_].number; }       ///< among all that a search of the page gives
  bool GoesOn() const { return !matches_[current_].rest.empty(); }       ///< on the next page
  const DKTextRange& range() const { return matches_[current_].range; }  ///< in the page's text
  const DKTextRange& behind() const { return matches_[current_].behind; }  ///< where it goes on, in that page's text
  /// Where it goes on on its own page, in lines that are texts by themselves.
  const std::vector<DKTextRange>& lines() const { return matches_[current_].lines; }
  /// Invisible text, as below the picture of a scan, and text beside the page are found too.
  bool IsSeen() const { return matches_[current_].seen; }
  /// It has no room in its box; that is shown and marked in its place.
  bool IsOverset() const { return seen_.length > 0; }
  /// The search has come round to the match that it began with.
  bool IsAtStart() const { return atStart_; }
  /// "Page 3: 1 of 2".
  QString GetPlaceText() const;
  /// Files of a portfolio that the last search could not open.
  const QStringList& unread() const { return unread_; }

  /// After a page was edited: goes on at the first match behind a place in its text, or at the next page with one.
  Result GoOn(const SearchRange& range, int page, std::size_t place, QWidget* window);
  void Forget();
  /// Marks the match for typing, copying and whatever else is done with text.
  void Select() const;
  /// A window over the match gives way to it.
  void Uncover(QWidget& window) const;

  /// Of the profile: whether letters become large enough to be read.
  static constexpr char kZoomKey[] = "Find Replace/Auto Zoom";

 private:
  struct Match {
    std::size_t number;
    DKTextRange range;
    std::vector<Rect> boxes;  ///< as the page is shown
    double height;            ///< of its letters, in points
    bool seen;
    bool invisible;               ///< its letters have no colour: it belongs to a scan, or has no room
    std::vector<Rect> rest = {};  ///< on the next page
    DKTextRange behind = {};      ///< the same in that page's text
    std::vector<DKTextRange> lines = {};
  };
  struct Place {
    int member = -1, page = -1;  ///< in its portfolio, and in the document
    std::size_t place = 0;       ///< in the page's text
    bool operator==(const Place&) const = default;
  };

  bool searchPage(int page);
  void addParted(DKPage* page, const DKPageText& text, std::size_t number);
  void addOverLines(const DKPage* page, const DKPageText& text, std::size_t& number);
  std::size_t findStart(int page, bool forward, bool takesMarked, bool again) const;
  bool chooseMatch(std::size_t place, bool forward);
  bool searchPages(DKDoc* doc, int member, int from, int count, bool forward, VNKProgress& progress, double share);
  Result searchFrom(int page, bool forward, QWidget* window);
  Result show(int page, std::size_t match, QWidget* window);
  void findSeen(const Match& match);
  DKTLSelection findInStory() const;
  void mark(int page, Point end, std::int64_t length) const;
  void zoomTo(const Match& match);
  QRectF placeOf(const Match& match) const;  ///< in points of the page as it is shown
  void paint(QPainter& painter, int page) const;

  CMainFrame& frame_;
  DKTextSearch search_;
  SearchRange range_;
  int page_ = -1;  ///< whose matches these are
  std::vector<Match> matches_;
  std::size_t current_ = 0;
  struct Seen {
    int page = -1;
    QRectF place = {};  ///< in points of the page as it is shown
    Point end = {};     ///< of the text that is marked in place of the match, in page space
    std::int64_t length = 0;
  } seen_;              ///< of the match that is shown
  Place start_, last_;  ///< of the first match of this search, and of the one that was shown last
  bool atStart_ = false;
  QStringList unread_;
};
