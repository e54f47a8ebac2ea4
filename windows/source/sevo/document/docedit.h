// What an edit changes, for those who show the document.
#pragma once

#include <QRectF>

struct DocChange {
  enum What {
    Look = 1,      ///< what pages show
    Text = 2,      ///< what they say
    Annots = 4,    ///< comments, links, fields
    PageList = 8,  ///< which pages there are, or their sizes: `first` is then the one to be shown
    Bookmarks = 16,
    Layers = 32,
    Facts = 64,  ///< titles, labels, restrictions, guides
  };
  int what = 0;
  int first = -1, last = -1;  ///< pages; -1 for a change of the document as a whole
  QRectF area = {};           ///< of one page, in points as it is shown, when no more of it was touched

  bool Has(int kinds) const { return (what & kinds) != 0; }
  bool Touches(int page) const { return page >= first && page <= last; }
};
