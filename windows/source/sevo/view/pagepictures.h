// Pictures of pages, drawn when the user does nothing else, and kept while there is room.
//
// Painting only ever uses finished pictures. A page that has none at the present zoom shows an older one scaled, or
// what its drawing has done so far. Of a page much larger than the window only a part is drawn.
#pragma once

#include <QImage>
#include <QRect>
#include <functional>
#include <map>

#include "dkd/form/dkannot.h"
#include "rip/rip.h"

class QPainter;

/// The sheet that a picture lies on, with a thin outline: white pages end where others begin, on any ground.
void PaintPaper(QPainter& painter, const QRect& place);

class PagePictures {
 public:
  struct Wish {
    int page;
    double scale;  ///< device pixels a point
    QRect seen;    ///< in device pixels of the page
    DKAnnotView annots = {};
  };

  /// Paints what there is of a page into a rectangle of the painter; `ratio` is device pixels a pixel.
  void Paint(QPainter& painter, int page, const QRect& place, double scale, double ratio) const;

  /// Whether the picture of a page shows all that is seen of it.
  bool Has(const Wish& wish) const;

  /// Draws a page. `progress` is called now and then, says what became new, and answers whether to stop; true when
  /// the picture was finished, and the page was not dropped meanwhile.
  bool Draw(DKDoc* doc, const Wish& wish, const std::function<bool(bool fresh)>& progress);

  /// Draws a part of a page anew into its finished picture, at once; in points of the page as it is shown. False when
  /// there is no such picture: then the page has to be drawn as a whole.
  bool Patch(DKDoc* doc, int page, const QRectF& area, const DKAnnotView& annots);

  /// Whether something of the page could not be shown; tells it once for each drawing.
  bool TakeFlaw(int page);

  /// Whether the paths show that clip others. True when that is new: pictures that were drawn before stay as they are.
  bool ShowClips(bool on) { return std::exchange(clips_, on) != on; }

  /// The page has changed: its picture stays only until there is a new one.
  void Drop(int page);
  /// So have these, or with -1 for the first one the document as a whole: DocChange::first and last.
  void Drop(int first, int last);
  void DropAll();
  void Clear();
  /// Lets pictures go that are far from the current page, until the rest takes less than this.
  void Limit(int current, qsizetype bytes);

 private:
  struct Picture {
    QImage image;
    QRect page, part;  ///< all of the page, and what was to be drawn of it; in device pixels
    double scale = 0;
    int updates = 0;  ///< how often an unfinished drawing has shown more
    bool finished = false;
    bool failed = false;  ///< cannot be drawn; not tried again until it changes
    bool flawed = false;  ///< something is missing, and nobody was told
  };
  RipParams paramsFor(DKPage* page, double scale, const QRect& part, const DKAnnotView& annots) const;
  void paint(QPainter& painter, const Picture& picture, const QRect& place, double scale, double ratio) const;

  bool clips_ = false;
  std::map<int, Picture> pictures_;
  std::map<int, Picture> older_;  ///< at another zoom or place, or of what the page was, until the new one is finished
};
