// Where a text is looked for, and the dialog in which that is chosen.
#pragma once

#include <QObject>
#include <functional>

#include "corvan2/doc/vnkreplace.h"
#include "platform/dialog.h"

class CTalvekSevoDoc;

struct SearchRange {
  enum Kind { Selection, Story, Page, All, Portfolio, Pages } kind = All;  ///< in the order of the form
  VNKFindPages pages = {};
  VNKFindAreas areas = {};  ///< of Selection and Story

  bool Has(int page) const { return pages.Has(page) && (kind > Story || areas.contains(page)); }
  /// "Search pages 3 - 7 odd pages only". Pages have their names in the document, if one is given.
  QString GetText(DKDoc* doc) const;

  /// Finds the marked text, the story with the caret or the current page as they are now. What is no longer marked
  /// stays the range. Returns why there is nothing to search; else an empty text.
  QString Renew();
  /// Some of the text on a page was replaced: the marked text goes with its letters.
  void Follow(int page, const DKPageText& before, const DKPageText& after);
};

/// The documents of a range: the one that is shown, then with the range Portfolio the other PDF files of its portfolio,
/// once round its list. Calls `each` with their places in the portfolio, or -1, until it returns an error. Files that
/// cannot be opened without a question are added to `unread`.
int ForEachSearchedDoc(CTalvekSevoDoc& document, const SearchRange& range, bool forward, QStringList& unread,
                       const std::function<int(DKDoc* doc, int member)>& each);
/// Lets `edit` change those that `has` something to be changed. Each is shown meanwhile, for it has its own steps of
/// Undo; then the first one is again. Those that may not be changed are added to `unread` too. False when `edit` was
/// refused or stopped.
bool EditSearchedDocs(CTalvekSevoDoc& document, const SearchRange& range, int permission, QStringList& unread,
                      const std::function<bool(DKDoc* doc)>& has, const std::function<bool()>& edit);
/// How many these are.
int CountSearchedDocs(const CTalvekSevoDoc& document, const SearchRange& range);
/// The name of one of a portfolio's files; empty for -1.
QString GetMemberName(DKDoc* portfolio, int member);

/// The line of a dialog that says where is searched: a click on it asks anew. The control is called "pages".
class SearchRangeLink : public QObject {
 public:
  enum Where { Document, Files };
  SearchRangeLink(CDialog& dialog, Where where);

  void Show();
  SearchRange range;

 private:
  void choose();
  void dropPlaces();

  CDialog& dialog_;
  const Where where_;
};
