// Where a text is looked for, and the dialog in which that is chosen.
#pragma once

#include <QObject>
#include <functional>

#include "corvan2/doc/replace/vnkreplace.h"
#include "platform/dialog.h"

class CTalvekSevoDoc;

struct SearchRange {
  enum Kind { Selection, Story, Page, All, Portfolio, Pages } kind = All;  ///< in the order of the form
  VNKFindPages pages = {};
  VNKFindAreas areas = {};  ///< of Selection and Story

  bool HasPortfolio() const { return kind == Portfolio; }
  bool Has(int page) const { return pages.Has(page) && (kind > Story || areas.contains(page)); }
  /// "Search pages 3 - 7 odd pages only". Pages have their names in the document, if one is given.
  QString GetText(DKDoc* doc) const;

  /// Finds the marked text, the story with the caret or the current page as they are now. What is no longer marked
  /// stays the range. Returns why there is nothing to search; else an empty text.
  QString Renew();
  /// Some of the text on a page was replaced: the marked text goes with its letters.
  void Follow(int page, const DKPageText& before, const DKPageText& after);
};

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
