#include "corvan2/flow/net/whitebelow.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/net/framewhite.h"
#include "corvan2/flow/state/flowtext.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

constexpr double kUp = 0.7, kDown = 0.2;  // ems that a line of text reaches from its baseline
constexpr double kLeans = 1e-3;           // of its height; nobody sees that

// ---- What has moved

// How far each thing went down.
struct TakenWhite {
  std::weak_ptr<const void> by;    ///< the life of the text
  std::weak_ptr<const void> life;  ///< of the page's objects
  std::uint32_t changeCount = 0;   ///< of the page
  Point down{0, -1};               ///< a point down, for its readers, in page space
  std::vector<std::pair<DKVisual*, double>> moved;
  std::vector<std::pair<DKPathObject*, const Point*>> shapes;  ///< as they were
  std::vector<std::pair<DKDict*, double>> annots;

  DKMatrix Way(double by) const { return dkMatrixTranslation(by * down.x, by * down.y); }
};
// A text that got none the last time.
struct RefusedWhite {
  std::weak_ptr<const void> life;
  std::size_t length = 0;      ///< its characters then
  double asked = 0, most = 0;  ///< how much was asked for now, and then
  double spare = 0;            ///< all that there was instead
};
struct TakenWhites {
  std::unordered_map<DKRef, TakenWhite> pages;
  RefusedWhite refused[2];  ///< to its row, and to a line of its own below that
};

// ---- What stands there

// What goes down as a whole. Its place is that for people who read the text upright, as all places below.
struct Item {
  double top, bottom;
  double left, right;
  double place;  ///< its baseline or middle, which says to which side of a cut it belongs
  std::vector<DKVisual*> visuals = {};
  DKDict* annot = nullptr;
  bool turned = false, picture = false;
};

// Some height without any text, field or edge.
struct Strip {
  double top, bottom;
  bool closed;  ///< an edge is right below it: people write there
};

// A subpath as the points from `first` on.
struct Part {
  std::uint32_t first, end;
  bool curved;
  Rect box;
};
std::vector<Part> partsOf(const DKPath& path, const DKMatrix& upright) {
  std::vector<Part> parts;
  std::uint32_t at = 0;
  for (std::uint32_t i = 0; i < path.opCount; ++i) {
    const std::uint8_t op = path.ops[i];
    const std::uint32_t count = op == DKPath::Curve ? 3 : op == DKPath::Close ? 0 : 1;
    if (op == DKPath::Move || parts.empty())
      parts.push_back({at, at, false, {-HUGE_VAL, HUGE_VAL, HUGE_VAL, -HUGE_VAL}});
    Part& part = parts.back();
    part.curved |= op == DKPath::Curve;
    for (; part.end < at + count; ++part.end) {
      const Point p = dkPointTransform(path.points[part.end], upright);
      part.box = {std::max(part.box.top, p.y), std::min(part.box.left, p.x), std::min(part.box.bottom, p.y),
                  std::max(part.box.right, p.x)};
    }
    at += count;
  }
  std::erase_if(parts, [](const Part& part) { return part.first == part.end; });
  return parts;
}

class WhiteTaker {
 public:
  WhiteTaker(DKTLStory& story, double base)
      : story_(story),
        page_(story.galleys.front().page),
        upright_(uprightOf(story.galleys.front())),
        paper_(dkRectTransform(page_->cropBox, upright_)),
        size_(story.lines.front().size),
        own_(dkTLGetTexts(story)),
        base_(base),
        cut_(base - kDown * size_) {}

  bool Run(double more, TakenWhite& taken) {
    constexpr std::size_t kMost = 2500;  // things that can be moved while people wait for a key
    constexpr double kParts = 1024;      // so nothing is lost on the way down and up again
    more = std::ceil(more * kParts) / kParts;
    if (!findParagraphs()) return false;
    findObjects(dkPageGetContent(page_)->root);
    findAnnots();
    leaveCards();
    if (items_.size() + paths_.size() > kMost || isTurnedLabel()) return false;
    leaveMargins();
    leavePaper();
    if (!leavePictures()) return false;
    placeCut();
    if (!share(more)) return false;
    move(taken);
    return true;
  }

  /// All white that was found, when it was too little.
  double Spare() const {
    double spare = 0;
    for (const auto& [at, by] : given_) spare += by;
    return spare;
  }

 private:
  static DKMatrix uprightOf(const DKTLGalley& galley) {
    DKMatrix upright;
    return calcInverseMatrix(upright, galley.turn) ? upright : DKMatrix();
  }

  // ---- Reading the page

  // A column of figures, or of the letters that rows begin with, has a line in each row.
  static bool isText(const DKTLStory& story) {
    constexpr double kSign = 2.5;  // ems
    return std::ranges::any_of(story.lines, [&story](const DKTLLine& line) {
      return line.width > kSign * line.size &&
             std::any_of(story.chars.begin() + line.first, story.chars.begin() + line.end,
                         [](const DKTLChar& c) { return vnkIsAlpha(c.unit); });
    });
  }

  // Such as the name of a column that was centred by hand, each line of which reads like a paragraph. Rows of a form
  // begin below each other, and have a field each.
  bool isLabel(const DKTLStory& story) const {
    constexpr std::size_t kMostLines = 4;
    constexpr double kApart = 1.7, kWidest = 12;  // ems
    const std::vector<DKTLLine>& lines = story.lines;
    const double size = lines.front().size;
    if (story.galleys.size() > 1 || lines.size() > kMostLines) return false;
    const auto isApart = [=](const DKTLLine& above, const DKTLLine& next) {
      return above.y - next.y > kApart * size || vnkIsSamePlace(above.x, next.x);
    };
    const auto isWide = [=](const DKTLLine& line) { return line.width > kWidest * size; };
    if (std::ranges::adjacent_find(lines, isApart) != lines.end() || std::ranges::any_of(lines, isWide)) return false;
    for (int i = 0; i < dkPageGetAnnotCount(page_); ++i) {
      const DKDict* annot = dkPageGetAnnot(page_, i);
      Rect box;
      if (!annot || !dkAnnotGetRect(annot, box)) continue;
      box = dkRectTransform(box, upright_);
      if (box.top > lines.back().y && box.bottom < lines.front().y) return false;
    }
    return true;
  }

  // Paragraphs of other texts stay whole, and so do labels.
  bool findParagraphs() {
    std::vector<DKTLStory*> stories;
    if (vnkPageBeginEdit(page_, stories)) return vnkErrorClear(), false;
    for (const DKTLStory* story : stories) {
      if (story == &story_ || !isText(*story)) continue;
      std::uint32_t para = 0;
      const bool label = isLabel(*story);
      for (const DKTLLine& line : story->lines) {
        const DKTLGalley& galley = story->galleys[line.galley];
        if (galley.page != page_ || line.texts.empty()) continue;
        while (!label && para + 1 < story->paras.size() && line.first >= story->paras[para].end) ++para;
        for (const DKText* text : line.texts) paragraphs_.try_emplace(text, std::pair(story, para));
      }
    }
    return true;
  }

  void findObjects(const DKGroup* group) {
    for (DKVisual* each = group->first; each; each = each->next) {
      if (each->excluded) continue;  // what a text had before stands where it left it
      const auto* inner = each->kind == DKVisualKind::Group ? static_cast<const DKGroup*>(each) : nullptr;
      const auto holds = [inner](const DKText* text) { return dkVisHasAncestor(text, inner); };
      if (inner && (!dkVisIsForm(inner) || std::ranges::any_of(own_, holds)))
        findObjects(inner);
      else if (each->kind == DKVisualKind::Text)
        addText(static_cast<DKText*>(each));
      else if (each->kind == DKVisualKind::Path)
        addPath(static_cast<DKPathObject*>(each));
      else if (Rect box; each->kind != DKVisualKind::Mark && vnkGetSeenBox(page_, each, box))
        addWhole(each, dkRectTransform(box, upright_));
    }
  }

  void addText(DKText* text) {
    if (own_.contains(text)) return;
    const DKMatrix m = dkMatrixConcat(text->matrix, upright_);
    const Rect bounds = dkRectTransform(text->bbox, upright_);
    const bool upright = std::fabs(m.b) + std::fabs(m.c) < kLeans * m.d;
    const double size = upright ? text->size * m.d : 0;
    Item item{upright ? m.f + kUp * size : bounds.top,
              upright ? m.f - kDown * size : bounds.bottom,
              bounds.left,
              bounds.right,
              upright ? m.f : rectCentre(bounds).y,
              {text},
              nullptr,
              !upright};
    const auto paragraph = paragraphs_.find(text);
    if (paragraph == paragraphs_.end()) {
      items_.push_back(std::move(item));
      return;
    }
    const auto [known, fresh] = numbers_.try_emplace(paragraph->second, items_.size());
    if (fresh) {
      items_.push_back(std::move(item));
      return;
    }
    Item& whole = items_[known->second];
    whole = {std::max(whole.top, item.top),
             std::min(whole.bottom, item.bottom),
             std::min(whole.left, item.left),
             std::max(whole.right, item.right),
             std::max(whole.place, item.place),
             std::move(whole.visuals),
             nullptr,
             whole.turned};
    whole.visuals.push_back(text);
  }

  // Thin lines and the edges of grounds; their sides get longer.
  void addPath(DKPathObject* path) {
    constexpr double kEdge = 0.5;  // points
    Rect seen;
    if (!vnkGetDrawnBox(page_, path, seen)) seen = path->bbox;
    seen = dkRectTransform(seen, upright_);
    paths_.push_back(path);
    for (const Part& part : partsOf(path->path, upright_)) {
      const Rect& box = part.box;
      if (box.left > seen.right || box.right < seen.left || box.bottom > seen.top || box.top < seen.bottom) continue;
      if (box.width() < kVNKRuleThin && box.height() > kVNKRuleThin) {
        ends_.push_back(box.top), ends_.push_back(box.bottom);
        continue;
      }
      if (isWhole(part)) {
        edges_.push_back({box.top, box.left, box.bottom, box.right});
        continue;
      }
      for (const double y : {box.top, box.bottom}) {
        edges_.push_back({y + kEdge, box.left, y - kEdge, box.right});
        ends_.push_back(y);
      }
      if (box.height() < kVNKRuleThin) rules_.push_back(box);
    }
  }

  // A coloured card beside the text, with lines of its own: what stands on it stays, and its foot goes down with the
  // page.
  void leaveCards() {
    constexpr double kLeast = 6, kApart = 0.5;  // ems
    constexpr int kFewest = 2;                  // texts
    const Rect& frame = story_.galleys.front().box;
    for (const DKPathObject* path : paths_) {
      Rect card;
      if (!path->fill || path->stroke || !vnkGetDrawnBox(page_, path, card)) continue;
      card = dkRectTransform(card, upright_);
      const auto isOn = [&card](const Item& item) {
        return item.left > card.left && item.right < card.right && item.top < card.top && item.bottom > card.bottom;
      };
      const auto touches = [&](const Rect& edge) {  // as cells of a table do
        return edge.right > card.left - kApart * size_ && edge.left < card.right + kApart * size_ &&
               edge.top < card.top - 1 && edge.bottom > card.bottom + 1;
      };
      if (std::min(card.width(), card.height()) < kLeast * size_ || card.top < base_ + size_ || card.bottom > cut_ ||
          (card.left < frame.right && card.right > frame.left) || std::ranges::count_if(items_, isOn) < kFewest ||
          std::ranges::any_of(edges_, touches))
        continue;
      std::erase_if(items_, isOn);
      cards_.insert(path);
    }
  }

  // Boxes to tick, and shapes.
  bool isWhole(const Part& part) const {
    constexpr double kSquare = 0.6;  // of the longer side
    const double width = part.box.width(), height = part.box.height();
    return part.curved || (isSmall(part.box) && std::min(width, height) > kVNKRuleThin &&
                           std::min(width, height) > kSquare * std::max(width, height));
  }

  bool isSmall(const Rect& box) const {
    constexpr double kSmall = 2;  // ems
    return std::max(box.width(), box.height()) < kSmall * size_;
  }

  // What one ticks goes with the line that it stands beside, and not by its own height.
  double placeOf(const Rect& box) const {
    constexpr double kBeside = 1.5;  // ems
    const double middle = rectCentre(box).y;
    if (!isSmall(box)) return middle;
    double place = middle, nearest = kBeside * size_;
    for (const Item& text : items_) {
      if (text.annot || text.picture || text.turned || middle < text.place - kDown * size_ ||
          middle > text.place + kUp * size_)
        continue;
      const double white = std::max(text.left - box.right, box.left - text.right);
      if (white < nearest) place = text.place, nearest = white;
    }
    return place;
  }

  void addWhole(DKVisual* visual, const Rect& box) {
    items_.push_back({box.top, box.bottom, box.left, box.right, rectCentre(box).y, {visual}, nullptr, false, true});
  }

  // The page is read in another direction, as beside the axis of a chart.
  bool isTurnedLabel() const { return 2 * std::ranges::count_if(items_, &Item::turned) > std::ssize(items_); }

  // Letter paper is no thing on the page.
  void leavePaper() {
    if (std::ranges::none_of(items_, &Item::picture)) return;
    std::vector<Rect> texts;
    for (const Item& item : items_)
      if (!item.picture) texts.push_back({item.top, item.left, item.bottom, item.right});
    const auto paper = vnkGalleyFindPaper(story_, story_.galleys.front(), vnkPageFindDrawn(page_), std::move(texts));
    std::erase_if(items_, [&paper](const Item& item) { return item.picture && paper.contains(item.visuals.front()); });
  }

  // Pictures from above the cut to below it can't go down. Those beside all that does stay.
  bool leavePictures() {
    const auto isAcross = [this](const Item& item) {
      return item.picture && item.top > base_ + size_ && item.bottom < cut_ - size_;
    };
    const auto isBeside = [&](const Item& picture) {
      return isAcross(picture) && std::ranges::none_of(items_, [&](const Item& item) {
               return !item.picture && item.left < picture.right && item.right > picture.left && item.place < cut_;
             });
    };
    std::vector<Item> moving;
    std::ranges::remove_copy_if(items_, std::back_inserter(moving), isBeside);
    items_ = std::move(moving);
    return std::ranges::none_of(items_, isAcross);
  }

  void findAnnots() {
    for (int i = 0; i < dkPageGetAnnotCount(page_); ++i) {
      DKDict* annot = dkPageGetAnnot(page_, i);
      Rect box;
      if (!annot || !dkAnnotGetRect(annot, box)) continue;
      box = dkRectTransform(box, upright_);
      items_.push_back({box.top, box.bottom, box.left, box.right, placeOf(box), {}, annot});
    }
  }

  // Forms may set the answers of a row a little higher than its question.
  bool isInRow(double place) const {
    constexpr double kOff = 0.4;  // ems
    return place < base_ && place > base_ - kOff * size_;
  }

  // ---- Where white comes from

  // Tables may have the lines of each column by themselves.
  std::vector<Rect> joinRules() const {
    std::vector<Rect> rules = rules_, joined;
    std::ranges::sort(rules, {}, [](const Rect& rule) { return std::pair(rule.top, rule.left); });
    for (const Rect& rule : rules) {
      const bool goesOn = !joined.empty() && vnkIsSamePlace(joined.back().top, rule.top) &&
                          rule.left < joined.back().right + kVNKSamePlace;
      if (goesOn)
        joined.back().right = std::max(joined.back().right, rule.right);
      else
        joined.push_back(rule);
    }
    return joined;
  }

  // Large letters from head to foot beside all lines say what the sheet is for.
  void leaveMargins() {
    constexpr double kLong = 100;  // points
    double left = HUGE_VAL, right = -HUGE_VAL;
    for (const Rect& rule : joinRules())
      if (rule.width() > kLong) left = std::min(left, rule.left), right = std::max(right, rule.right);
    if (left > right) return;
    std::erase_if(items_, [=](const Item& item) { return item.right < left || item.left > right; });
  }

  // Lines and the sides of boxes that meet near the cut stay on one side of it.
  void placeCut() {
    constexpr double kClear = 0.75, kStep = 0.25;  // points
    const double highest = base_ + kDown * size_;
    double cut = cut_;
    const auto isNear = [&cut](double y) { return std::fabs(y - cut) < kClear; };
    while (cut < highest && std::ranges::any_of(ends_, isNear)) cut += kStep;
    if (cut < highest) cut_ = cut;
  }

  static constexpr double kFoot = 12;  // points at the edge of the paper that printers leave free

  std::vector<Strip> findStrips() const {
    struct Taken {
      double top, bottom;
      bool edge;
    };
    std::vector<Taken> taken{{paper_.bottom + kFoot, paper_.bottom, false}};
    // Its own lines go down, too.
    if (story_.flow && !story_.flow->first.empty())
      taken.push_back({cut_, story_.flow->first.back().y - kDown * size_, false});
    for (const Item& item : items_)
      if (!item.turned) taken.push_back({item.top, item.bottom, item.annot != nullptr});
    for (const Rect& edge : edges_) taken.push_back({edge.top, edge.bottom, true});
    std::ranges::sort(taken, std::greater(), &Taken::top);
    std::vector<Strip> strips;
    double reached = cut_;  // what lies beyond the paper has nothing to give
    for (const Taken& each : taken) {
      if (each.top < reached && reached > paper_.bottom) strips.push_back({reached, each.top, each.edge});
      reached = std::min(reached, each.bottom);
    }
    return strips;
  }

  // Each gives some of its white, the next one first. Where that is too little, all texts come as close as lines do.
  bool share(double more) {
    constexpr double kBetweenLines = 0.45, kToWriteIn = 1.8;  // ems that stay
    constexpr double kPart = 0.5, kMuch = 2;                  // of the rest; ems that are enough anywhere
    constexpr double kClose = 0.1;                            // ems between lines that are set without any white
    std::vector<double> rest;
    double left = 0;
    for (const Strip& strip : findStrips()) {
      const bool foot = strip.bottom < paper_.bottom + kFoot + 1;
      const double white = strip.top - strip.bottom, kept = (strip.closed ? kToWriteIn : kBetweenLines) * size_;
      const double spare = std::max((foot ? 1 : kPart) * (white - kept), strip.closed ? 0 : white - kMuch * size_);
      const double given = std::clamp(spare, 0.0, more);
      given_.push_back({(strip.top + strip.bottom) / 2, given});
      more -= given;
      if (more <= 0) return true;
      rest.push_back(std::max(white - given - (strip.closed ? kToWriteIn : kClose) * size_, 0.0));
      left += rest.back();
    }
    const double part = left > 0 ? std::min(more / left, 1.0) : 0;
    for (std::size_t i = 0; i < rest.size(); ++i) given_[i].second += part * rest[i];
    return more <= left;
  }

  double wayOf(double y) const {
    if (y >= cut_) return 0;
    double way = 0;
    for (const auto& [at, by] : given_)
      if (y > at) way += by;
    return way;
  }

  double wayOfWhole(double place) const { return isInRow(place) ? 0 : wayOf(place); }

  // ---- Moving

  void move(TakenWhite& taken) {
    const Point down = dkVectorTransform({0, -1}, story_.galleys.front().turn);
    taken.down = {std::round(down.x), std::round(down.y)};  // so nothing is lost there either
    std::map<double, std::vector<DKVisual*>> together;
    for (const Item& item : items_) {
      const double way = wayOfWhole(item.place);
      if (way == 0) continue;
      for (DKVisual* visual : item.visuals) together[way].push_back(visual), taken.moved.emplace_back(visual, way);
      if (item.annot) taken.annots.emplace_back(item.annot, way);
    }
    for (const auto& [way, visuals] : together)
      if (dkVisListTransform(page_, visuals, taken.Way(way))) vnkErrorClear();
    for (DKPathObject* path : paths_) reshape(path, taken);
  }

  void reshape(DKPathObject* path, TakenWhite& taken) {
    const DKPath& old = path->path;
    Point* points = nullptr;
    for (const Part& part : partsOf(old, upright_)) {
      const bool isOne = isWhole(part) && !cards_.contains(path);
      const double whole = isOne ? wayOfWhole(placeOf(part.box)) : 0;
      for (std::uint32_t i = part.first; i < part.end; ++i) {
        const double way = isOne ? whole : wayOf(dkPointTransform(old.points[i], upright_).y);
        if (way == 0) continue;
        if (!points) {
          points = dkPageGetContent(page_)->pool.NewArray<Point>(old.pointCount);
          std::copy_n(old.points, old.pointCount, points);
        }
        points[i] = dkPointTransform(points[i], taken.Way(way));
      }
    }
    if (!points) return;
    taken.shapes.emplace_back(path, old.points);
    dkPathReshape(page_, path, points);
  }

  DKTLStory& story_;
  DKPage* page_;
  const DKMatrix upright_;  ///< from page space
  const Rect paper_;
  const double size_;
  const std::unordered_set<const DKText*> own_;
  const double base_;
  double cut_;  ///< what stands below it goes down
  std::unordered_map<const DKText*, std::pair<const DKTLStory*, std::uint32_t>> paragraphs_;
  std::map<std::pair<const DKTLStory*, std::uint32_t>, std::size_t> numbers_;  ///< of their items
  std::vector<Item> items_;
  std::vector<DKPathObject*> paths_;
  std::unordered_set<const DKPathObject*> cards_;  ///< beside the text
  std::vector<Rect> edges_, rules_;
  std::vector<double> ends_;
  std::vector<std::pair<double, double>> given_;  ///< at which heights, and how much
};

// Other texts go with their objects.
void follow(DKTLStory& story, const TakenWhite& taken, double sign) {
  std::unordered_map<const DKVisual*, Point> moved;
  for (const auto& [visual, way] : taken.moved) moved[visual] = {sign * way * taken.down.x, sign * way * taken.down.y};
  for (const auto& [path, points] : taken.shapes) {
    const Point from = points[0], to = path->path.points[0];
    if (!pointsEqual(from, to)) moved[path] = {to.x - from.x, to.y - from.y};
  }
  DKPage* page = story.galleys.front().page;
  vnkStoriesFollow(story, moved, {});
  dkTLNoteFollowers(story);
  dkTLAddDamage(story, page, page->cropBox, !taken.annots.empty());
}

}  // namespace

static RefusedWhite& findRefused(const DKTLStory& story, VNKWhiteFor what) {
  TakenWhites& known = dkDocCache<TakenWhites>(story.galleys.front().page->doc);
  return known.refused[what == VNKWhiteFor::Row ? 0 : 1];
}

bool vnkStoryTakeWhiteBelow(DKTLStory& story, double base, double more, VNKWhiteFor what) {
  constexpr std::size_t kNextTry = 10;  // characters later
  DKPage* page = story.galleys.front().page;
  const VNKOtherStories others(page->doc, &story);
  RefusedWhite& known = findRefused(story, what);
  const std::size_t length = story.chars.size();
  known.asked = more;
  if (known.life.lock() == story.life && length >= known.length && length - known.length < kNextTry &&
      more >= known.most)
    return false;
  TakenWhite taken;
  if (WhiteTaker taker(story, base); !taker.Run(more, taken)) {
    vnkStoryRefuseWhite(story, what);
    known.spare = taker.Spare();
    return false;
  }
  for (const auto& [annot, way] : taken.annots) dkAnnotMove(annot, taken.Way(way));
  follow(story, taken, 1);
  taken.by = story.life;
  taken.life = dkPageGetContent(page)->life;
  taken.changeCount = page->changeCount;
  dkDocCache<TakenWhites>(page->doc).pages[page->ref] = std::move(taken);
  return true;
}

void vnkStoryRefuseWhite(const DKTLStory& story, VNKWhiteFor what) {
  RefusedWhite& known = findRefused(story, what);
  known.life = story.life;
  known.length = story.chars.size();
  known.most = known.spare = known.asked;
}

double vnkStoryGetSpareWhite(const DKTLStory& story) {
  const RefusedWhite& known = findRefused(story, VNKWhiteFor::Row);
  return known.life.lock() == story.life ? known.spare : 0;
}

static TakenWhite* findTaken(const DKTLStory& story) {
  const DKPage* page = story.galleys.front().page;
  auto& pages = dkDocCache<TakenWhites>(page->doc).pages;
  const auto found = pages.find(page->ref);
  return found == pages.end() ? nullptr : &found->second;
}

static bool isCurrent(const TakenWhite& taken, const DKTLStory& story) {
  DKPage* page = story.galleys.front().page;
  return taken.by.lock() == story.life && taken.life.lock() == dkPageGetContent(page)->life &&
         taken.changeCount == page->changeCount;
}

bool vnkStoryHasWhiteBelow(const DKTLStory& story) {
  const TakenWhite* taken = findTaken(story);
  return taken && isCurrent(*taken, story);
}

void vnkStoryNoteWhite(const DKTLStory& story) {
  TakenWhite* taken = findTaken(story);
  if (taken && taken->by.lock() == story.life) taken->changeCount = story.galleys.front().page->changeCount;
}

bool vnkStoryGiveWhiteBack(DKTLStory& story) {
  DKPage* page = story.galleys.front().page;
  TakenWhite* known = findTaken(story);
  if (!known) return false;
  const VNKOtherStories others(page->doc, &story);
  const TakenWhite taken = std::move(*known);
  dkDocCache<TakenWhites>(page->doc).pages.erase(page->ref);
  if (!isCurrent(taken, story)) return false;
  std::map<double, std::vector<DKVisual*>> together;
  for (const auto& [visual, way] : taken.moved) together[way].push_back(visual);
  for (const auto& [way, visuals] : together)
    if (dkVisListTransform(page, visuals, taken.Way(-way))) vnkErrorClear();
  for (const auto& [annot, way] : taken.annots) dkAnnotMove(annot, taken.Way(-way));
  TakenWhite back = taken;
  for (auto& [path, points] : back.shapes) {
    const Point* now = path->path.points;
    dkPathReshape(page, path, points);
    points = now;
  }
  follow(story, back, -1);
  return true;
}
