// What an edit changes, for those who show the document; see CTalvekSevoDoc::Edit.
#pragma once

#include <QRectF>
#include <algorithm>
#include <cstdint>
#include <vector>

#include "dkd/visual/dkvisplaces.h"
#include "global/ichar.h"
#include "global/quad.h"

struct DocChange {
  enum What {
    Look = 1,      ///< what pages show
    Text = 2,      ///< what they say
    Annots = 4,    ///< comments, links, fields
    Values = 128,  ///< what fields hold
    PageList = 8,  ///< which pages there are, or their sizes: `first` is then the one to be shown
    Bookmarks = 16,
    Layers = 32,
    Facts = 64,     ///< titles, labels, restrictions, guides
    Members = 256,  ///< the files of a portfolio
  };
  int what = 0;
  int first = -1, last = -1;  ///< pages; -1 for a change of the document as a whole
  QRectF area = {};           ///< of one page, in points as it is shown, when no more of it was touched
  bool typed = false;         ///< by whoever is typing or drawing, who goes on with it
  bool atOnce = false;        ///< nothing outside the area looks different, and the next key waits for it
  istr field = {};            ///< the name of the one whose value changes; signatures can lock some

  bool Has(int kinds) const { return (what & kinds) != 0; }
  /// What both have changed, one after the other.
  void Join(const DocChange& other) {
    const bool samePage = other.first == first && other.last == last;
    area = samePage && !area.isNull() && !other.area.isNull() ? area | other.area : QRectF();
    what |= other.what;
    first = std::min(first, other.first);
    last = std::max(last, other.last);
  }
};

/// Objects that are selected, or the caret of whoever types, so that they can be found in another state of the
/// document.
struct DocSelection {
  int page = -1;
  std::vector<DKVisPlace> places = {};
  bool typing = false;
  Point caret = {};         ///< in page space
  std::int64_t marked = 0;  ///< characters before the caret that are selected; negative: behind it
  bool paragraph = false;   ///< with the end of the paragraph, right behind the caret
  int comment = -1;         ///< that is selected, by its place among the annotations of the page
  int box = -1;             ///< a link, field or part of an article: its place among those of the page
};
