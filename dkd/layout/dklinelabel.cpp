#include "dkd/layout/dklinelabel.h"

#include <algorithm>
#include <cmath>

#include "dkd/document/dkpage.h"
#include "dkd/edit/dknewtext.h"
#include "dkd/font/dkknownfonts.h"
#include "dkd/visual/dkcolourlike.h"
#include "dkd/visual/dkoutlines.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"

namespace {

constexpr double kMargin = 0.5;                   // points
constexpr double kSize = 0.8, kHalfHigh = 0.36;   // of the room; of the size, where the middle of capitals is
constexpr double kSmaller = 0.8, kLeastSize = 1;  // points

// A text that is only there to be drawn. Gives nullptr when the font lacks some of it.
class Words {
 public:
  Words(DKPage* page, DKFont* font, double size, istrview words) : page_(page) {
    if (dkPageInsertText(page, {}, font, size, words, text_)) text_ = nullptr;
  }
  ~Words() {
    for (DKVisual *each = text_, *next; each; each = next) {
      next = each->next;
      dkVisRemove(each);
    }
  }
  Words(const Words&) = delete;
  Words& operator=(const Words&) = delete;

  double width() const {
    return text_ && !text_->next ? dkTextForEachChar(text_, [](const DKPlacedChar&) {}).x : 0;
  }
  DKPathObject* Draw(const DKMatrix& place) {
    text_->matrix = place;
    return dkTextDrawPath(page_, text_);
  }

 private:
  DKPage* page_;
  DKText* text_ = nullptr;
};

istr repeated(istrview label, double times) {
  constexpr double kMost = 1000;
  istr words(label);
  for (int i = 1; i < std::min(times, kMost); ++i) words.append(u" ").append(label);
  return words;
}

}  // namespace

DKPathObject* dkLineAddLabel(DKPage* page, DKPathObject* line, istrview label) {
  Point from, to;
  if (!dkPathGetLine(line->path, from, to)) return nullptr;
  const double length = std::hypot(to.x - from.x, to.y - from.y), room = length - 2 * kMargin;
  double size = kSize * (dkVisGetLineWidth(line) - 2 * kMargin);
  if (size < kLeastSize || room <= 0) return nullptr;
  const VNKErrorGuard guard;
  DKFont* font = dkDocGetFont(page->doc, DKObj(dkFontCreateStandard(page->doc, dkNameCreate("Helvetica"))));
  const double one = Words(page, font, size, istr(label) + u" ").width();
  if (one <= 0) return nullptr;
  Words words(page, font, size, repeated(label, std::floor(room / one)));
  double scale = 1;
  while (words.width() * scale > room) scale *= kSmaller;
  if (words.width() <= 0 || size * scale < kLeastSize) return nullptr;

  const Point along{(to.x - from.x) / length * scale, (to.y - from.y) / length * scale};
  const double x = (length / scale - words.width()) / 2, y = -kHalfHigh * size;
  DKPathObject* path = words.Draw(
      {along.x, along.y, -along.y, along.x, from.x + along.x * x - along.y * y, from.y + along.y * x + along.x * y});
  if (!path) return nullptr;
  // Whoever knows the line by its name asks both for the colour of their strokes.
  path->gstate = line->gstate;
  path->layer = line->layer;
  dkVisLinkAfter(line->parent, line, path);
  dkVisSetFillColour(page, path, dkColourLegibleOn(page, line->gstate->stroke.rgb()));
  dkVisUpdateBounds(path);
  return path;
}

DKPathObject* dkLineFindLabel(const DKPathObject* line) {
  DKVisual* next = line->next;
  if (!line->lineUid || !next || next->kind != DKVisualKind::Path) return nullptr;
  auto* path = static_cast<DKPathObject*>(next);
  return path->lineUid && path->fill && !path->stroke && !dkPathIsRectangle(path->path) ? path : nullptr;
}
