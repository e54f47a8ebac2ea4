// Without what may have come later both revisions have to give the same pixels, for the same objects always do. Then
// all that came later is drawn, too: every sign that it lies on has to stay legible. Fields that nobody can fill in
// belong to the page, for people take them for a part of it.
#include "dkd/security/dksignlooks.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>
#include <vector>

#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontalike.h"
#include "dkd/form/dkannotborder.h"
#include "dkd/form/dkannotdraw.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "rip/rip.h"
#include "rip/ripsigns.h"

namespace {

using Picture = std::unique_ptr<RipSurface>;

constexpr double kScale = 2;          // pixels a point
constexpr double kMostPixels = 16e6;  // of a picture
constexpr double kMargin = 36;        // points: as much of the page belongs to what has changed
constexpr double kRow = 120;          // the same where words could go on in what was added
constexpr std::size_t kMostLetters = 60;

// Draws the page in both revisions, with and without what came later, and compares the pictures.
// All of them have one scale and one paper box, taken from the present page, so a place means the
// same in each. fieldsLast_ has to be set before drawing, for every view is made with it.
class Looks {
 public:
  Looks(DKPage* before, DKPage* now, const DKLaterLooks& later, VNKProgress* progress)
      : before_(before), now_(now), later_(later), progress_(progress) {
    const double area = dkPageGetShownWidth(now) * dkPageGetShownHeight(now);
    // Two pixels a point unless the page is huge: 4000 by 4000 points would make 64 million
    // pixels, so the scale drops to sqrt(16e6 / 16e6) = 1.
    scale_ = std::min(kScale, std::sqrt(kMostPixels / std::max(area, 1.0)));
    // Pages count upwards and pictures downwards, hence the negative scale and the shift by the
    // height.
    toPicture_ = dkMatrixConcat(dkPageGetMatrix(now), {scale_, 0, 0, -scale_, 0, dkPageGetShownHeight(now) * scale_});
    paper_ = ripPageBox(now, scale_, scale_);
    added_ = later.comments;
    added_.insert(later.widgets.begin(), later.widgets.end());
    // Closed fields that showed something before are taken out again, which leaves them in
    // pictures drawn without open_. Closed fields that showed nothing stay in.
    open_ = added_;
    for (int i = 0; i < dkPageGetAnnotCount(before); ++i) {
      const DKDict* annot = dkPageGetAnnot(before, i);
      if (!annot || !later.closed.contains(annot->ref)) continue;
      if (showsAnything(annot)) open_.erase(annot->ref);
    }
  }

  // Tries up to four views: on screen and on paper, with fields in their usual order and above the
  // comments. The first error or difference ends it. A result of 0 with `where` still empty means
  // that none was found.
  int Find(std::string& where) {
    for (const bool last : {false, true}) {
      if (last && !hasFieldAtComment()) break;
      fieldsLast_ = last;
      for (const bool print : {false, true}) {
        // The paper view is skipped where both revisions give the same annotations on paper as on
        // screen.
        if (print && !isPrintedOtherwise(before_) && !isPrintedOtherwise(now_)) break;
        if (const int error = find(print, where); error || !where.empty()) return error;
      }
    }
    // What nobody sees is searched, copied and read aloud.
    if (before_ != now_ && textOf(before_) != textOf(now_)) where = describe({});
    return 0;
  }

  // Draws the page in both orders and looks for lost signs each way round, since either order may
  // be the one that hides something. A page that cannot be drawn counts as having no single order.
  bool HasOneOrder() {
    if (!hasFieldAtComment()) return true;
    RipLater anywhere;
    anywhere.signatures.push_back(paper_);
    for (const bool print : {false, true}) {
      if (print && !isPrintedOtherwise(now_)) break;
      Picture first, last;
      bool flawed = false;
      fieldsLast_ = false;
      if (draw(now_, print, {}, first, flawed)) return false;
      fieldsLast_ = true;
      if (draw(now_, print, {}, last, flawed) || !findOtherSign(*first, *last, print, anywhere).empty() ||
          !findOtherSign(*last, *first, print, anywhere).empty())
        return false;
    }
    return true;
  }

 private:
  // First both revisions are drawn without what was added and must agree in each pixel. Then the
  // page with its later fields, but without later comments, is held against the picture without
  // them, and signs that got lost are looked for.
  int find(bool print, std::string& where) const {
    Picture before, now, whole, signedLook;
    RipBox other;
    bool flawed = false, later = false;
    if (const int error = draw(now_, print, added_, now, flawed)) return error;
    if (before_ != now_) {
      if (const int error = draw(before_, print, added_, before, flawed)) return error;
      if (differ(*before, *now, other)) {
        where = describe(other);
        return 0;
      }
    }
    if (!hasLater()) return 0;
    // From here `now` shows the earlier revision with its closed fields, because those count as
    // part of the page.
    if (open_.size() < added_.size())
      if (const int error = draw(before_, print, open_, now, flawed)) return error;
    if (const int error = draw(now_, print, later_.comments, whole, later)) return error;
    // Two flags keep apart whose fault an incomplete picture is: the places of later fields become
    // doubtful only if the page without them was drawn in full.
    const RipLater places = findLater(later && !flawed);
    other = findOtherSign(*now, *whole, print, places);
    const RipBox covered = other.empty() ? findCovered(*now, *whole) : other;
    // What its own old look has hidden was not seen at signing either.
    if (!covered.empty())
      if (const int error = draw(before_, print, later_.comments, signedLook, flawed)) return error;
    if (!other.empty() && before_ != now_ && findOtherSign(*signedLook, *whole, print, places).empty()) other = {};
    if (other.empty() && !covered.empty()) other = findCovered(*signedLook, *whole);
    // Asked before `where` is filled, so a cancelled search reports no place.
    if (progress_ && progress_->CheckCancel()) return VNK_CANCEL;
    if (!other.empty()) where = describe(other);
    return 0;
  }

  // Some programs draw fields above all comments. One of both may be seen on paper only.
  bool hasFieldAtComment() const {
    std::vector<Rect> fields, comments;
    for (int i = 0; i < dkPageGetAnnotCount(now_); ++i) {
      const DKDict* annot = dkPageGetAnnot(now_, i);
      Rect place;
      if (!annot || later_.comments.contains(annot->ref)) continue;
      // Something not seen on the screen counts as well if it has an appearance and a rectangle.
      if (!dkAnnotGetSeenRect(now_, annot, place) && !(dkAnnotGetAppearance(annot) && dkAnnotGetRect(annot, place)))
        continue;
      (dkDictGet(annot, DKN.Subtype).isName(DKN.Widget) ? fields : comments).push_back(place);
    }
    return std::ranges::any_of(comments, [&](const Rect& comment) {
      return std::ranges::any_of(fields, [&](const Rect& field) { return rectOverlap(comment, field); });
    });
  }

  // Keeps a pointer to `without`, so the set must outlive the view. In draw it does, even when the
  // caller passes a temporary one, for that lives until the call returns.
  DKAnnotView viewOf(bool print, const std::set<DKRef>& without) const {
    DKAnnotView view;
    view.print = print;
    view.without = &without;
    view.fieldsLast = fieldsLast_;
    return view;
  }
  int draw(DKPage* page, bool print, const std::set<DKRef>& without, Picture& picture, bool& flawed) const {
    RipParams params;
    params.page = page;
    params.scaleX = params.scaleY = scale_;
    params.annotView = viewOf(print, without);
    params.progress = progress_;
    params.flawed = &flawed;
    return ripRender(params, picture);
  }

  static istr textOf(DKPage* page) {
    istr text;
    const DKPageContent* content = dkPageGetContent(page);
    for (const DKVisual* each = content->root; each; each = dkVisGetNextInTree(each, content->root))
      if (each->kind == DKVisualKind::Text) addText(static_cast<const DKText*>(each), text);
    return text;
  }
  static void addText(const DKText* line, istr& text) {
    dkTextForEachChar(line, [&](const DKPlacedChar& c) { text += dkTextOfCode(line->font, c.code, c.length); });
  }

  bool hasLater() const {
    if (later_.anything) return true;
    for (int i = 0; i < dkPageGetAnnotCount(now_); ++i) {
      const DKDict* annot = dkPageGetAnnot(now_, i);
      if (annot && later_.widgets.contains(annot->ref)) return true;
    }
    return false;
  }

  static bool isPrintedOtherwise(const DKPage* page) {
    for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
      const std::int64_t flags = dkDictGetInt(dkPageGetAnnot(page, i), DKN.F);
      // Screen and paper agree only for an annotation that prints and is not kept from view. With
      // the print flag missing, or the other one set, the two differ.
      if ((flags & (DK_ANNOT_PRINT | DK_ANNOT_NO_VIEW)) != DK_ANNOT_PRINT) return true;
    }
    return false;
  }

  // What has other pixels, as one box.
  static bool differ(RipSurface& a, RipSurface& b, RipBox& where) {
    // The box starts inside out, so it stays empty if no row differs. Pictures of unequal size
    // count as different all over.
    const RipBox& box = a.box();
    where = {box.right, box.bottom, box.left, box.top};
    if (box != b.box()) {
      where = box;
      return true;
    }
    for (int y = box.top; y < box.bottom; ++y) {
      if (std::memcmp(a.at(box.left, y), b.at(box.left, y), static_cast<std::size_t>(box.width()) * 4) == 0) continue;
      // The searches from both sides need no bounds, since the row is known to hold a differing
      // pixel. A pixel is four bytes.
      int left = box.left, right = box.right;
      while (std::memcmp(a.at(left, y), b.at(left, y), 4) == 0) ++left;
      while (std::memcmp(a.at(right - 1, y), b.at(right - 1, y), 4) == 0) --right;
      where = {std::min(where.left, left), std::min(where.top, y), std::max(where.right, right), y + 1};
    }
    return !where.empty();
  }

  // Among the signs that stand where something was drawn, or beside it.
  RipBox findOtherSign(RipSurface& now, RipSurface& whole, bool print, RipLater places) const {
    places.progress = progress_;
    RipBox changed;
    differ(now, whole, changed);
    // Places whose look is in doubt count as changed even if no pixel differs there.
    for (const RipBox& each : places.unknown) changed = changed.empty() ? each : around(changed, each);
    if (changed.empty()) return {};
    const auto with = [&](double margin) {
      // Margins are in points: 36 of them are 72 pixels at a scale of 2.
      const int more = static_cast<int>(margin * scale_);
      return RipBox{changed.left - more, changed.top - more, changed.right + more, changed.bottom + more};
    };
    const std::vector<RipLetter> letters = findLetters(with(kRow), print);
    const RipBox other = ripFindOtherSign(now, whole, with(kMargin), scale_, letters, places);
    return other.empty() ? ripFindContinued(now, whole, with(kRow), scale_, letters, places) : other;
  }
  // Lines and frames are there to write on, but what leans is a cross or a tick.
  static bool leans(const DKPath& path) {
    constexpr double kLeast = 2;  // points
    const Point* point = path.points;
    for (std::uint32_t i = 0; i < path.opCount; ++i) {
      // Both directions must exceed 2 points: a line from (0, 0) to (10, 1) is still level, one to
      // (5, 8) leans.
      if (i > 0 && path.ops[i] == DKPath::Line &&
          std::min(std::fabs(point->x - point[-1].x), std::fabs(point->y - point[-1].y)) > kLeast)
        return true;
      // Keeps `point` in step with the operators: a curve has three points, closing none, the
      // others one.
      point += path.ops[i] == DKPath::Close ? 0 : path.ops[i] == DKPath::Curve ? 3 : 1;
    }
    return false;
  }
  RipBox findCoveredCross(RipSurface& without, RipSurface& with, const RipBox& place) const {
    constexpr int kInk = 128, kHidden = 100;  // of 255
    const DKGroup* root = dkPageGetContent(now_)->root;
    for (const DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
      if (each->kind != DKVisualKind::Path || !leans(static_cast<const DKPathObject*>(each)->path)) continue;
      const RipBox box = ripBoxIntersect(toPicture(each->bbox), place);
      int ink = 0, hidden = 0;
      for (int y = box.top; y < box.bottom; ++y)
        for (int x = box.left; x < box.right; ++x) {
          const int before = without.at(x, y)[1], after = with.at(x, y)[1];
          ink += before < kInk;
          hidden += before < kInk && after > before + kHidden;
        }
      // A quarter of the dark pixels must have become much lighter: of 40, at least 10. The first
      // test keeps out paths that have no dark pixels at all.
      if (hidden > 0 && 4 * hidden >= ink) return box;
    }
    return {};
  }
  // Drawings that something later hides.
  RipBox findCovered(RipSurface& without, RipSurface& with) const {
    RipBox covered;
    for (int i = 0; i < dkPageGetAnnotCount(now_) && covered.empty(); ++i) {
      const DKDict* annot = dkPageGetAnnot(now_, i);
      Rect rect;
      if (!annot || !later_.widgets.contains(annot->ref) || !dkAnnotGetRect(annot, rect)) continue;
      covered = ripFindCovered(without, with, toPicture(rect), scale_);
      if (covered.empty()) covered = findCoveredCross(without, with, toPicture(rect));
    }
    return covered;
  }
  static RipBox around(const RipBox& a, const RipBox& b) {
    return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right), std::max(a.bottom, b.bottom)};
  }

  RipBox toPicture(const Rect& place) const { return ripBoxAround(dkRectTransform(place, toPicture_), paper_); }

  // `unclear`: not all of what came later could be shown.
  RipLater findLater(bool unclear) const {
    RipLater places;
    if (later_.anything) places.unknown.push_back(toPicture(*later_.anything));
    std::set<DKRef> offered;
    for (int i = 0; i < dkPageGetAnnotCount(before_); ++i) {
      const DKDict* annot = dkPageGetAnnot(before_, i);
      Rect place;
      if (!annot) continue;
      offered.insert(annot->ref);
      if (!later_.widgets.contains(annot->ref) && dkAcroFormGetKind(annot) == DKFieldKind::Signature &&
          showsAnything(annot) && dkAnnotGetRect(annot, place))
        places.earlier.push_back(toPicture(place));
    }
    for (int i = 0; i < dkPageGetAnnotCount(now_); ++i) {
      const DKDict* annot = dkPageGetAnnot(now_, i);
      Rect place;
      if (!annot || !later_.widgets.contains(annot->ref) || !dkAnnotGetRect(annot, place)) continue;
      // Every field that is no box goes to `signatures`, text fields too.
      const bool signature = dkAcroFormGetKind(annot) == DKFieldKind::Signature;
      (dkFieldIsBox(dkAcroFormGetKind(annot)) ? places.boxes : places.signatures).push_back(toPicture(place));
      // A signature field that the earlier revision did not have; `offered` holds all annotations
      // that were there.
      if (signature && !offered.contains(annot->ref)) places.placed.push_back(toPicture(place));
      // Other programs make up what is missing, and go on where this one has stopped.
      if (unclear || (signature && !isDrawnAlike(annot))) places.unknown.push_back(toPicture(place));
    }
    return places;
  }
  // True only if the field has an appearance and its texts use fonts that are the same everywhere,
  // since another program may put in a different font.
  bool isDrawnAlike(const DKDict* annot) const {
    const std::unique_ptr<DKPageContent> look = dkPageGetAppearance(now_, annot);
    for (const DKVisual* each = look ? look->root : nullptr; each; each = dkVisGetNextInTree(each, look->root))
      if (each->kind == DKVisualKind::Text && !dkFontIsEverywhere(*static_cast<const DKText*>(each)->font))
        return false;
    return dkAnnotGetAppearance(annot);
  }
  bool showsAnything(const DKDict* annot) const {
    const std::unique_ptr<DKPageContent> look = dkPageGetAppearance(before_, annot);
    // A single item below the root is not enough: there must be a second one after it in the tree.
    return look && look->root->first && dkVisGetNextInTree(look->root->first, look->root);
  }

  // Forms print "20", and people write the rest of the year.
  static bool isCentury(istrview line) {
    // The sign before the last two must be no digit: "June 20" passes and so does "20" alone, but
    // "2020" does not.
    const std::size_t before = line.size() - std::min<std::size_t>(line.size(), 3);
    return (line.ends_with(u"20") || line.ends_with(u"19")) && !(line.size() > 2 && vnkIsDigit(line[before]));
  }
  // Two noughts make a hundred times as much of a price.
  bool hasYearBehind(const RipBox& cell) const {
    // Reaches as far to the right as the cell is high, so a field further away does not count.
    const RipBox behind{cell.right, cell.top, cell.right + cell.height(), cell.bottom};
    for (int i = 0; i < dkPageGetAnnotCount(now_); ++i) {
      const DKDict* annot = dkPageGetAnnot(now_, i);
      Rect place;
      if (!annot || !open_.contains(annot->ref) || !dkAnnotGetRect(annot, place)) continue;
      const istr value = dkAcroFormGetValue(annot);
      // "24" can complete a year, but "00" or "05" cannot.
      const bool year = value.size() == 2 && vnkAreDigits(value) && value[0] != u'0';
      if (year && !ripBoxIntersect(behind, toPicture(place)).empty()) return true;
    }
    return false;
  }

  // All that people see, within `area`. What was read from a scan lies over it unseen, and may be wrong.
  std::vector<RipLetter> findLetters(const RipBox& area, bool print) const {
    std::vector<RipLetter> letters;
    const auto add = [&](const DKGroup* root) {
      for (const DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
        const auto* text = each->kind == DKVisualKind::Text ? static_cast<const DKText*>(each) : nullptr;
        // Of the text modes, 3 paints nothing and 7 only clips; both leave 3 when divided by 4.
        if (!text || text->mode % 4 == 3 || ripBoxIntersect(toPicture(text->bbox), area).empty()) continue;
        istr line;
        const std::size_t begin = letters.size();
        dkTextForEachChar(text, [&](const DKPlacedChar& c) {
          const istr letter = dkTextOfCode(text->font, c.code, c.length);
          line += letter;
          // These are left out of the letters but stay in `line`, which the tests below read as a
          // whole.
          if (letter == u" " || letter == u"_" || letter == u"." || letter == u"\u2026") return;  // to sign on
          const Quad cell = dkQuadTransform(dkTextCell(text, c), toPicture_);
          const double along = std::fabs(cell.p[3].x - cell.p[0].x), down = std::fabs(cell.p[3].y - cell.p[0].y);
          // A character whose text is unknown counts as a figure.
          letters.push_back({ripBoxAround(rectFromQuad(cell), paper_), letter.empty() || vnkIsDigit(letter.front()),
                             down > along, letter == u":"});
        });
        // A line of nothing but slashes and blanks, as between the parts of a date, is there to be
        // written around, so its letters are marked open.
        const bool strokes = line.find_first_not_of(u"/ ") == line.npos;
        for (std::size_t i = begin; i < letters.size(); ++i) letters[i].open = strokes;
        // The two figures of the century lose their mark, so that the year written behind them
        // does not look like a changed number.
        if (isCentury(line) && hasYearBehind(letters.back().cell))
          for (std::size_t i = letters.size() - 2; i < letters.size(); ++i) letters[i].figure = false;
      }
    };
    add(dkPageGetContent(before_)->root);
    for (const std::unique_ptr<DKPageContent>& look : dkPageGetAppearances(before_, viewOf(print, open_)))
      add(look->root);
    return letters;
  }

  // The page, and the text that stood there.
  std::string describe(const RipBox& box) const {
    const std::string page = "page " + std::to_string(dkDocFindPage(before_->doc, before_->ref) + 1);
    DKMatrix toPage;
    // Without a box, or a way back to the page, the page number has to do.
    if (box.empty() || !calcInverseMatrix(toPage, toPicture_)) return page;
    const Rect place = dkRectTransform({static_cast<double>(box.bottom), static_cast<double>(box.left),
                                        static_cast<double>(box.top), static_cast<double>(box.right)},
                                       toPage);
    const DKGroup* root = dkPageGetContent(before_)->root;
    const DKVisual* each = root;
    // Takes the first text in drawing order that touches the place, which need not be the nearest.
    while (each && (each->kind != DKVisualKind::Text || !rectOverlap(each->bbox, place)))
      each = dkVisGetNextInTree(each, root);
    if (!each) return page;
    istr text;
    addText(static_cast<const DKText*>(each), text);
    // Cut before the conversion, so that no character is split between its UTF-8 bytes.
    return page + ", \"" + istrtoUTF8(text.substr(0, kMostLetters)) + '"';
  }

  DKPage *before_, *now_;
  // Held by reference, so the caller's object must outlive this one.
  const DKLaterLooks& later_;
  std::set<DKRef> added_;  // all that came later
  std::set<DKRef> open_;   // the same without fields that nobody can fill in and that showed something
  VNKProgress* progress_;
  bool fieldsLast_ = false;
  double scale_;  // pixels a point
  DKMatrix toPicture_;
  RipBox paper_;
};

}  // namespace

// `where` is emptied first, so text from an earlier call cannot pass for a finding.
int dkPageFindOtherLook(DKPage* before, DKPage* now, const DKLaterLooks& later, VNKProgress* progress,
                        std::string& where) {
  where.clear();
  return Looks(before, now, later, progress).Find(where);
}

bool dkPageHasOneOrder(DKPage* page, VNKProgress* progress) {
  const DKLaterLooks nothing;
  // The same page stands for both revisions and nothing came later, so the order of fields and
  // comments is all that can differ.
  return Looks(page, page, nothing, progress).HasOneOrder();
}
