#include "corvan2/flow/rows/sharedtable.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <functional>
#include <map>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/pagetags.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/tables/taggedtables.h"
#include "corvan2/page/tree/pagetree.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dktag.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"

namespace {

constexpr double kPixel = 0.8;  // points; browsers draw lines at whole pixels, but not their texts
constexpr double kExact = 0.2;  // points; one column may stand nearly there by chance
constexpr double kAround = 4;   // points; so far from a table its lines may stand
constexpr std::array kSides{VNKSide::Left, VNKSide::Right, VNKSide::Centre};

// What a page has of a table.
struct Part {
  DKPage* page = nullptr;
  std::shared_ptr<const VNKPage> reading = vnkPageRead(page);
  std::vector<VNKGrid> grids = reading->grids;
  const VNKGrid* grid = nullptr;
  VNKPageTags tags = {};
  std::vector<VNKDrawn> drawn = {};
  std::vector<Rect> words = {};  ///< grounds that are as wide as words

  void Read() {
    tags = vnkPageReadTags(page);
    drawn = vnkPageFindDrawn(page);
  }
};

// Reads the table around a text.
class TableReader {
 public:
  TableReader(const DKTLStory& story, const VNKSharedTable* last, VNKSharedTable& table)
      : story_(story), last_(last), table_(table) {
    parts_.push_back({.page = story.galleys.front().page});
  }

  /// False where no table is.
  bool Run() {
    if (vnkDocIsFromBrowser(own().page->doc)) {
      parts_.front().grids = vnkPageFindTagged(*own().reading, true);
      findGrid();
    }
    byTags_ = own().grid != nullptr;
    if (!byTags_) {
      parts_.front().grids = own().reading->grids;
      findGrid();
    }
    if (!own().grid || own().grid->columns.size() < 3) return false;
    parts_.front().Read();
    findOtherPages();
    if (!findCells()) return false;
    const bool seen = isLastSeen();
    table_.whole.assign(countColumns(), false);
    table_.shared =
        seen ? last_->shared && takeLast() : !isTypeset() && findEdges() && (isShared() || (trimCells() && isShared()));
    if (!seen && table_.shared) {
      findFree();
    }
    for (const Part& part : parts_) addPage(part);
    return true;
  }

 private:
  const Part& own() const { return parts_.front(); }
  std::size_t countColumns() const { return own().grid->columns.size() - 1; }
  static bool isLevel(const Part& part, const VNKGrid& grid) {
    return dkMatrixIsIdentity(part.reading->turns[grid.turn]);
  }

  // Typesetters make the white between words themselves, and draw no blanks. Their columns keep their width.
  bool isTypeset() const {
    bool hasGaps = false;
    for (const VNKSharedCell& cell : table_.cells) {
      if (!cell.story || cell.story.get() == &story_) continue;
      for (const DKTLChar& c : cell.story->chars) {
        if (c.flags & DKTL_BLANK) return false;
        hasGaps |= (c.flags & DKTL_GAP) != 0;
      }
    }
    return hasGaps;
  }

  void findGrid() {
    for (const VNKGrid& grid : own().grids)
      if (isLevel(own(), grid) && findColumns(own(), grid, story_.lines.front())) parts_.front().grid = &grid;
  }

  // The element of a table that has most texts of a grid; nullptr where nothing says so.
  static const DKDict* findElement(const Part& part, const VNKGrid& grid) {
    std::map<const DKDict*, std::pair<int, double>> tables;  // how many texts, and where the highest one stands
    for (const auto& [visual, elements] : part.tags)
      if (DKTagTable found;
          rectHasPoint(grid.box, rectCentre(visual->bbox)) && vnkTagFindCell(part.page->doc, elements.back(), found)) {
        auto& [count, top] = tables.try_emplace(found.table, 0, visual->bbox.top).first->second;
        ++count;
        top = std::max(top, visual->bbox.top);
      }
    const auto most = std::ranges::max_element(tables, {}, [](const auto& each) { return each.second; });
    return most == tables.end() ? nullptr : most->first;
  }

  // The tags of a browser's print say which tables go on there.
  void findOtherPages() {
    constexpr int kMost = 12;  // on each side; longer tables would take too long for a key
    DKDoc* doc = own().page->doc;
    const DKDict* element = element_ = vnkDocIsFromBrowser(doc) ? findElement(own(), *own().grid) : nullptr;
    tagged_ = element != nullptr;
    const int page = dkDocFindPage(doc, own().page->ref);
    for (const int step : {-1, 1})
      for (int i = 1; element && i <= kMost; ++i) {
        DKPage* next = dkDocGetPage(doc, page + step * i);
        if (!next) break;
        Part part{.page = next};
        if (byTags_) std::ranges::copy(vnkPageFindTagged(*part.reading, true), std::back_inserter(part.grids));
        if (part.grids.empty()) break;
        part.Read();
        for (const VNKGrid& grid : part.grids)
          if (isLevel(part, grid) && grid.columns.size() == own().grid->columns.size() &&
              findElement(part, grid) == element)
            part.grid = &grid;
        if (!part.grid) break;
        parts_.push_back(std::move(part));
      }
  }

  // With what is drawn in it.
  void addPage(const Part& part) {
    Rect box = findBox(part);
    box.left = table_.box.left, box.right = table_.box.right;
    if (const DKTLLine& line = story_.lines.back(); &part == &own())  // which may be in a row that has just begun
      box.bottom = std::min(box.bottom, line.y - static_cast<double>(line.size));
    const Rect around{box.top + kVNKOnSharedEdge, box.left - kVNKOnSharedEdge, box.bottom - kVNKOnSharedEdge,
                      box.right + kVNKOnSharedEdge};  // lines on its edges have no width of their own
    for (const VNKDrawn& each : part.drawn)
      if (rectInsideTol(each.box, around, 0)) table_.drawn.insert(each.visual);
    table_.pages.push_back({part.page, box.top, box.bottom});
  }

  // The first one and the end of those in which a line stands.
  static std::optional<std::pair<int, int>> findColumns(const Part& part, const VNKGrid& grid, const DKTLLine& line) {
    const Point middle{line.x + line.width / 2, line.y + static_cast<double>(line.size) / 4};
    int number = vnkGridFindCell(grid, middle);
    if (number < 0 && isNextRow(part, grid, line.y))
      number = vnkGridFindCell(grid, {middle.x, (grid.rows[grid.rows.size() - 2] + grid.rows.back()) / 2});
    if (number < 0) return {};
    const VNKGridCell& cell = grid.cells[static_cast<std::size_t>(number)];
    return std::pair(cell.column, cell.column + cell.columnSpan);
  }

  // Whether no tag says to which cell a line belongs: that of a new row stands where another one was, such as the sums
  // below the items of a bill, whose cells reach over several columns.
  static bool isNew(const Part& part, const DKTLLine& line) {
    return std::ranges::none_of(line.texts, [&part](const DKText* text) { return part.tags.contains(text); });
  }

  static std::pair<int, int> findColumnAt(const VNKGrid& grid, double x) {
    const auto edge = std::upper_bound(grid.columns.begin() + 1, grid.columns.end() - 1, x);
    const int column = static_cast<int>(edge - grid.columns.begin()) - 1;
    return {column, column + 1};
  }

  // A new row below all others is read as one only when most of its cells have texts. It is like the last one, and
  // stands as far below that as that below the row above it.
  static bool isNextRow(const Part& part, const VNKGrid& grid, double base) {
    double last = HUGE_VAL, above = HUGE_VAL;
    for (const VNKLine& line : part.reading->lines) {
      if (!dkMatrixIsIdentity(part.reading->turns[line.turn]) ||
          vnkGridFindCell(grid, {line.left + 1, line.base + 1}) < 0)
        continue;
      if (line.base < last - kVNKNear)
        above = std::exchange(last, line.base);
      else if (line.base > last + kVNKNear)
        above = std::min(above, line.base);
    }
    return std::fabs(last - base - above + last) < kVNKNear;
  }

  bool findCells() {
    VNKKnownStories& known = dkDocCache<VNKKnownStories>(own().page->doc);
    ++known.changing;  // who changes a text may know others that are replaced now
    std::vector<DKTLStory*> stories;
    const bool failed = std::any_of(parts_.begin() + 1, parts_.end(),
                                    [&](const Part& part) { return vnkPageBeginEdit(part.page, stories) != 0; });
    --known.changing;
    if (failed) return vnkErrorClear(), false;
    for (Part& part : parts_) {
      const auto found = known.pages.find(part.page->ref);
      if (found == known.pages.end()) return false;
      for (const std::shared_ptr<DKTLStory>& story : found->second.stories)
        if (!addCell(part, story)) return false;
    }
    return std::ranges::any_of(table_.cells, [](const VNKSharedCell& cell) { return !cell.story; });
  }
  // What stands right above a table may have been read as a row of it.
  bool isOfOthers(const Part& part, const DKTLStory& story) const {
    const std::vector<DKText*> texts = story.lines.empty() ? std::vector<DKText*>() : story.lines.front().texts;
    const auto tag = texts.empty() ? part.tags.end() : part.tags.find(texts.front());
    DKTagTable found;
    return element_ && tag != part.tags.end() &&
           (!vnkTagFindCell(part.page->doc, tag->second.back(), found) || found.table != element_);
  }

  // It stands above all columns or below them, and needs none of them wider.
  bool isCaption(const Part& part, const DKTLStory& story) const {
    static const DKName kCaption = dkNameCreate("Caption");
    const std::vector<DKText*> texts = story.lines.empty() ? std::vector<DKText*>() : story.lines.front().texts;
    const auto tag = texts.empty() ? part.tags.end() : part.tags.find(texts.front());
    const DKDict* caption =
        tag == part.tags.end() ? nullptr : dkTagFindAncestor(part.page->doc, tag->second.back(), kCaption);
    return caption && element_ && dkDictGetDict(caption, DKN.P) == element_;
  }

  // False when a text lies in several columns, or goes on elsewhere.
  bool addCell(Part& part, const std::shared_ptr<DKTLStory>& story) {
    const bool own = story.get() == &story_;
    if (!own && isCaption(part, *story)) {
      VNKSharedCell caption;
      caption.story = story;
      caption.page = part.page;
      caption.end = static_cast<int>(countColumns());
      caption.left = HUGE_VAL;
      for (const DKTLLine& line : story->lines) {
        caption.left = std::min(caption.left, line.x);
        caption.right = std::max(caption.right, line.x + line.width);
      }
      table_.cells.push_back(std::move(caption));
      return true;
    }
    if (isOfOthers(part, *story)) return true;
    std::optional<VNKSharedCell> cell;
    for (const DKTLLine& line : story->lines) {
      const DKTLGalley& galley = story->galleys[line.galley];
      const bool isHere = galley.page == part.page && dkMatrixIsIdentity(galley.turn);
      auto columns = isHere ? findColumns(part, *part.grid, line) : std::nullopt;
      if (columns && byTags_ && isNew(part, line)) columns = findColumnAt(*part.grid, line.x + line.width / 2);
      if (!columns && !cell) continue;
      if (!columns || story->galleys.size() > 1) return false;
      if (!cell)
        cell = VNKSharedCell{.story = own ? nullptr : story,
                             .page = part.page,
                             .first = columns->first,
                             .end = columns->second,
                             .needs = vnkStoryGetNeeds(*story),
                             .left = line.x,
                             .right = line.x + line.width};
      if (cell->first != columns->first) return false;
      cell->left = std::min(cell->left, line.x);
      cell->right = std::max(cell->right, line.x + line.width);
      addGrounds(part, line, *cell);
    }
    if (!cell || cell->needs.most == 0) return !own;
    const auto tag =
        story->lines.front().texts.empty() ? part.tags.end() : part.tags.find(story->lines.front().texts.front());
    static const DKName kHead = dkNameCreate("TH");
    cell->isHead = tag != part.tags.end() && dkTagFindAncestor(part.page->doc, tag->second.back(), kHead);
    if (own) table_.own = table_.cells.size();
    table_.cells.push_back(std::move(*cell));
    return true;
  }

  // Those around words, not around their cell: they end where the words do, but for those of a text that begins.
  static void addGrounds(Part& part, const DKTLLine& line, VNKSharedCell& cell) {
    constexpr double kWhite = 0.7, kHigh = 1.8;  // ems
    const double size = static_cast<double>(line.size), left = line.x, right = line.x + line.width;
    for (const VNKDrawn& each : part.drawn) {
      const Rect& box = each.box;
      if (each.visual->kind != DKVisualKind::Path || box.height() > kHigh * size || box.height() < size / 2 ||
          box.bottom > line.y || box.top < line.y || box.left < left - kWhite * size || box.left > left + kPixel ||
          (box.right > right + kWhite * size && !isOfWords(part, box)) || box.width() < size / 2 ||
          isOfColumn(part, box))
        continue;
      part.words.push_back(box);
      cell.before = std::max(cell.before, left - box.left);
      cell.behind = std::max(cell.behind, std::min(box.right - right, kWhite * size));
    }
  }

  // Whether a ground is as wide as those above and below it, though their words are shorter: it belongs to its cell.
  static bool isOfColumn(const Part& part, const Rect& ground) {
    constexpr std::ptrdiff_t kLeast = 2;  // the one of a new row waits for its words
    constexpr double kShorter = 1.5;      // ems
    const auto isShort = [&](const VNKDrawn& each) {
      const Rect& box = each.box;
      if (std::fabs(box.left - ground.left) > kVNKExactly || std::fabs(box.right - ground.right) > kVNKExactly)
        return false;
      double right = -HUGE_VAL, size = 0;
      for (const VNKLine& line : part.reading->lines)
        if (rectHasPoint(box, {line.left + 1, line.base + 1}) && line.right > right)
          right = line.right, size = line.size;
      return size > 0 && box.right - right > kShorter * size;
    };
    return std::ranges::count_if(part.drawn, isShort) >= kLeast;
  }

  static bool isOfWords(const Part& part, const Rect& drawn) {
    return std::ranges::any_of(part.words, [&drawn](const Rect& ground) {
      return std::fabs(drawn.height() - ground.height()) < kVNKExactly ||
             (rectHasPointTol(ground, rectCentre(drawn), kPixel) && drawn.height() < ground.height());
    });
  }

  // What is drawn at one side of its texts ends where it does, but for a few boxes in its cells. `ends`: the nearest to
  // the texts first.
  static std::optional<double> findSide(const std::vector<double>& ends) {
    const auto countAt = [&ends](double end) {
      return std::ranges::count_if(ends, [end](double each) { return std::fabs(each - end) < kVNKNear; });
    };
    std::ptrdiff_t most = 0;
    for (const double end : ends) most = std::max(most, countAt(end));
    const auto found = std::ranges::find_if(ends, [&](double end) { return 2 * countAt(end) >= most; });
    return found == ends.end() ? std::nullopt : std::optional(*found);
  }

  // The lines and grounds of its rows end where it does.
  Rect findBox(const Part& part) const {
    const Rect& grid = part.grid->box;
    Rect box{grid.top, -HUGE_VAL, grid.bottom, HUGE_VAL};
    std::vector<double> lefts, rights;
    for (const VNKDrawn& each : part.drawn) {
      const double middle = rectCentre(each.box).y;
      if (isOfWords(part, each.box) || each.visual->kind != DKVisualKind::Path || middle > grid.top + kAround ||
          middle < grid.bottom - kAround || each.box.height() > grid.height() + 2 * kAround)
        continue;
      if (each.box.left < left_ + kVNKNear) lefts.push_back(each.box.left);
      if (each.box.right > right_ - kVNKNear) rights.push_back(each.box.right);
      box.top = std::max(box.top, each.box.top);
      box.bottom = std::min(box.bottom, each.box.bottom);
    }
    std::ranges::sort(lefts, std::greater());
    std::ranges::sort(rights);
    box.left = findSide(lefts).value_or(-HUGE_VAL);
    box.right = findSide(rights).value_or(HUGE_VAL);
    return box;
  }
  bool findEdges() {
    constexpr double kMost = 2;  // ems; short texts in the middle of wide columns don't show the white of these
    left_ = HUGE_VAL, right_ = -HUGE_VAL;
    for (const VNKSharedCell& cell : table_.cells)
      left_ = std::min(left_, cell.left - cell.before), right_ = std::max(right_, cell.right + cell.behind);
    Rect& box = table_.box;
    box = findBox(own());
    for (const Rect& rule : vnkPageFindRules(own().page))
      if (rule.height() > kAround && rule.width() < kVNKRuleThin && rectOverlapY(rule, box) && rule.left > left_ &&
          rule.right < right_ && !isOfWords(own(), rule))
        walls_.push_back(rectCentre(rule).x);
    mostWhite_ = kMost * static_cast<double>(story_.lines.front().size);
    if (std::isinf(box.left) || std::isinf(box.right)) return findUnseenEdges() || tagged_;
    const Rect seen = box;
    if ((isCard(seen) || isTight(seen)) && findUnseenEdges()) return true;
    box = seen;
    return std::min(left_ - box.left, box.right - right_) < mostWhite_ && box.width() < own().page->cropBox.width();
  }

  // Whether its longest texts keep as far from both ends of a tagged table.
  bool isTight(const Rect& seen) const {
    return tagged_ && std::fabs(left_ - seen.left - seen.right + right_) < 2 * kPixel;
  }

  // Whether nothing is drawn at the edges of a tagged table but a card around it, which gets as wide as that needs.
  bool isCard(const Rect& seen) {
    constexpr double kSame = 0.4;  // ems
    const double before = left_ - seen.left, behind = seen.right - right_;
    if (!tagged_ || before < kPixel || std::fabs(before - behind) > kSame * mostWhite_ / 2) return false;
    table_.around.clear();
    for (const VNKDrawn& each : own().drawn)
      if (rectInsideTol(each.box, seen, kAround)) {
        if (each.box.height() < seen.height() - kAround) return false;
        table_.around.insert(each.visual);
      }
    return true;
  }

  static bool isBroken(const VNKSharedCell& cell) { return cell.right - cell.left < cell.needs.most - kVNKNear; }

  // Columns of a browser that are as wide as their longest texts are equally far apart.
  bool findUnseenEdges() {
    if (!vnkDocIsFromBrowser(own().page->doc)) return false;
    const std::vector<Column> columns = readColumns();
    const double white = columns[1].left - columns[0].right;
    bool even = white >= 0 && white <= mostWhite_ && !(tagged_ && std::ranges::any_of(table_.cells, isBroken));
    for (std::size_t i = 1; i < columns.size(); ++i)
      even &= std::fabs(columns[i].left - columns[i - 1].right - white) < kPixel;
    if (!even) return false;
    table_.box.left = left_ - white / 2;
    table_.box.right = right_ + white / 2;
    return fits_ = true;
  }

  // A table that is wider than its texts: how wide, tells how far apart its columns begin.
  bool spreadOut() {
    constexpr double kStep = 0.75;  // points; a pixel
    std::vector<double> lefts;
    for (const Column& column : readColumns()) lefts.push_back(column.left);
    table_.whole.assign(countColumns(), false);
    const std::vector<VNKColumnNeeds> needs = table_.GetNeeds();
    const double size = static_cast<double>(story_.lines.front().size);
    double least = HUGE_VAL, white = 0, width = 0;
    const auto tryWith = [&](double each) {  // so much white in each column
      double texts = 0, error = 0;
      for (std::size_t i = 0; i + 1 < needs.size(); ++i) texts += needs[i].most + each;
      const double part = (lefts.back() - lefts.front()) / texts;
      for (std::size_t i = 0; i + 1 < needs.size(); ++i)
        error = std::max(error, std::fabs(part * (needs[i].most + each) - (lefts[i + 1] - lefts[i])));
      if (part < 1 || error > least - kExact) return;
      least = error, white = each, width = part * (texts + needs.back().most + each);
    };
    tryWith(size / 2);  // two columns don't tell
    for (double each = 0; each < mostWhite_; each += kStep) tryWith(each);
    table_.box.left = left_ - white / 2;
    table_.box.right = table_.box.left + width;
    return least < kPixel && table_.box.right < findAround().right + kPixel;
  }

  // The white in each cell, by what is seen at both edges of the table. Texts that don't reach an edge tell nothing of
  // it there: then it is mostly as wide as at the other one.
  bool obeys() {
    const Rect box = table_.box;
    const double before = std::max(left_ - box.left, 0.0), behind = std::max(box.right - right_, 0.0);
    if (std::fabs(before - behind) < kPixel)
      return obeys(left_ - before, right_ + before, before, before) ||
             obeys(left_ - behind, right_ + behind, behind, behind);
    const double least = std::min(before, behind);
    return obeys(box.left, box.right, least, least) ||
           (std::max(before, behind) < mostWhite_ && obeys(box.left, box.right, before, behind));
  }

  bool isIn(const VNKSharedCell& cell, std::size_t column) const {
    return cell.first == static_cast<int>(column) && cell.end == cell.first + 1;
  }
  bool isShared() {
    const bool seen = !std::isinf(table_.box.width());
    if ((seen && (obeys() || fillsBox(table_.box))) || fillsBox(findAround())) return true;
    return !seen && std::ranges::none_of(table_.cells, isBroken) && spreadOut() && obeys();
  }

  // How wide a table is, tells its frame, or the text around it. Its texts keep as far from one side of that as from
  // the other; how far they keep from each other, where its columns begin.
  bool fillsBox(const Rect& box) {
    constexpr double kStep = 0.75;  // points; a pixel
    const double beside = left_ - box.left;
    if (!tagged_ || std::isinf(box.width()) || beside < -kPixel || beside > mostWhite_) return false;
    const VNKSharedTable found = table_;
    std::optional<VNKSharedTable> best;
    double least = HUGE_VAL;
    for (double white = 0; white < mostWhite_; white += kStep)
      for (const double behind : {beside, white}) {  // cells may have white at one side only
        if (!obeys(left_ - white / 2, box.right - behind + white / 2, white / 2, white / 2)) continue;
        double error = 0;
        for (const VNKSharedCell& cell : table_.cells) error += std::fabs(cell.off);
        if (error < least) least = error, best = table_;
      }
    table_ = best ? std::move(*best) : found;
    return best.has_value();
  }

  // The card around it, or else the margins of the page.
  Rect findAround() const {
    const Rect &paper = own().page->cropBox, &grid = own().grid->box;
    double margin = left_;
    for (const VNKLine& line : own().reading->lines)
      if (!line.running) margin = std::min(margin, line.left);
    Rect around{paper.top, margin, paper.bottom, paper.right - margin + paper.left};
    for (const VNKDrawn& each : own().drawn)
      if (rectInside(grid, each.box) && each.box.width() < around.width()) around = each.box;
    return around;
  }

  // What somebody has typed since tells nothing of how it was made.
  bool isLastSeen() const {
    return last_ && last_->CountColumns() == countColumns() &&
           std::ranges::any_of(last_->pages, [this](const VNKSharedTable::OnPage& each) {
             return each.page == own().page && each.top > own().grid->box.bottom && each.bottom < own().grid->box.top;
           });
  }
  // Texts that were just typed or broken needn't stand there yet.
  bool takeLast() {
    constexpr double kMost = 0.8;  // of all texts
    VNKSharedTable table = *last_;
    table.pages.clear();
    table.drawn.clear();
    table.cells = table_.cells;
    table.own = table_.own;
    std::swap(table, table_);
    const auto counts = countSides();
    const auto stands = std::ranges::count_if(table_.cells, [&](VNKSharedCell& cell) {
      return placeCell(cell, counts[static_cast<std::size_t>(cell.first)]);
    });
    if (static_cast<double>(stands) > kMost * static_cast<double>(table_.cells.size())) return true;
    std::swap(table, table_);
    return false;
  }

  // Beside an empty cell a text seems to have both. False where none ends before the next column.
  bool trimCells() {
    std::vector<double> lefts(table_.CountColumns() + 1, HUGE_VAL);
    for (const VNKSharedCell& cell : table_.cells)
      if (cell.end == cell.first + 1) {
        double& left = lefts[static_cast<std::size_t>(cell.first)];
        left = std::min(left, cell.left);
      }
    bool any = false;
    for (VNKSharedCell& cell : table_.cells)
      for (; cell.end > cell.first + 1 && cell.right < lefts[static_cast<std::size_t>(cell.end) - 1]; any = true)
        --cell.end;
    return any;
  }

  struct Column {
    double left = HUGE_VAL, right = -HUGE_VAL;  ///< of its texts, with their grounds
  };
  std::vector<Column> readColumns() const {
    std::vector<Column> columns(countColumns());
    for (const VNKSharedCell& cell : table_.cells) {
      if (cell.end != cell.first + 1) continue;
      Column& column = columns[static_cast<std::size_t>(cell.first)];
      column.left = std::min(column.left, cell.left - cell.before);
      column.right = std::max(column.right, cell.right + cell.behind);
    }
    return columns;
  }

  // Amounts with their currency, which end below each other.
  bool isOfFigures(std::size_t column) const {
    double leftmost = HUGE_VAL, rightmost = -HUGE_VAL, right = HUGE_VAL, left = -HUGE_VAL;
    for (const VNKSharedCell& cell : table_.cells) {
      if (!isIn(cell, column)) continue;
      leftmost = std::min(leftmost, cell.left), left = std::max(left, cell.left);
      rightmost = std::max(rightmost, cell.right), right = std::min(right, cell.right);
    }
    return rightmost - right < kVNKNear && left - leftmost > kVNKNear;
  }

  // Tries which columns are never broken, for only where words have no room one can see it.
  bool obeys(double left, double right, double before, double behind) {
    constexpr std::size_t kMostOpen = 5;
    table_.box.left = left;
    table_.box.right = right;
    table_.before = before;
    table_.behind = behind;
    table_.whole.assign(countColumns(), false);
    std::vector<std::size_t> open;
    for (std::size_t column = 0; column < table_.CountColumns() && open.size() < kMostOpen; ++column) {
      const auto mayBreak = [&](const VNKSharedCell& cell) {
        return isIn(cell, column) && cell.needs.least < cell.needs.most;
      };
      const auto isBroken = [&](const VNKSharedCell& cell) {
        return mayBreak(cell) && cell.right - cell.left < cell.needs.most - kVNKNear;
      };
      if (std::ranges::any_of(table_.cells, mayBreak) && std::ranges::none_of(table_.cells, isBroken))
        open.push_back(column);
    }
    for (const std::size_t column : open) table_.whole[column] = isOfFigures(column);
    const std::vector<char> usual = table_.whole;
    for (std::uint32_t others = 0; others < 1U << open.size(); ++others) {
      for (std::size_t i = 0; i < open.size(); ++i)
        table_.whole[open[i]] = static_cast<char>((usual[open[i]] != 0) != ((others >> i & 1) != 0));
      if (standsSo() && tells()) return true;
    }
    return false;
  }

  double offOf(const VNKSharedCell& cell, VNKSide side) const {
    const auto [left, right] = table_.GetRoom(cell, table_.edges);
    return vnkSideOf(side, cell.left, cell.right) - vnkSideOf(side, left, right);
  }
  // How many texts of each column stand at each side of it.
  std::vector<std::array<int, kSides.size()>> countSides() const {
    std::vector<std::array<int, kSides.size()>> counts(table_.CountColumns());
    for (const VNKSharedCell& cell : table_.cells)
      for (const VNKSide side : kSides)
        counts[static_cast<std::size_t>(cell.first)][static_cast<std::size_t>(side)] +=
            std::fabs(offOf(cell, side)) < kVNKNear;
    return counts;
  }

  // Columns nearly as wide as each other are what any program makes.
  bool areEven() const {
    const double nearly = tagged_ ? kPixel : 3;  // points
    const double usual = table_.box.width() / static_cast<double>(table_.CountColumns());
    for (std::size_t i = 1; i < table_.edges.size(); ++i)
      if (std::fabs(table_.edges[i] - table_.edges[i - 1] - usual) > nearly) return false;
    return true;
  }

  bool isEdge(double wall) const {
    return std::ranges::any_of(table_.edges, [wall](double edge) { return std::fabs(edge - wall) < kVNKOnSharedEdge; });
  }

  // A browser puts them into the middle unless their style says something else.
  VNKSide findSideOfHeads() const {
    const auto isTold = [this](const VNKSharedCell& cell) {
      return cell.isHead && std::fabs(offOf(cell, VNKSide::Left) - offOf(cell, VNKSide::Centre)) > kVNKNear;
    };
    const auto told = std::ranges::find_if(table_.cells, isTold);
    return told != table_.cells.end() && std::fabs(offOf(*told, VNKSide::Left)) < kVNKNear ? VNKSide::Left
                                                                                           : VNKSide::Centre;
  }

  // At which side of its column a text stands. `count`: how many of that do at each. False where it stands at none.
  bool placeCell(VNKSharedCell& cell, const std::array<int, kSides.size()>& count) const {
    // What fills its column stands at all sides of it: there it goes with the others.
    auto sides = kSides;
    std::ranges::stable_sort(sides, std::greater(),
                             [&count](VNKSide side) { return count[static_cast<std::size_t>(side)]; });
    if (cell.isHead)
      std::ranges::stable_partition(sides, [heads = findSideOfHeads()](VNKSide side) { return side == heads; });
    const auto side =
        std::ranges::find_if(sides, [&](VNKSide each) { return std::fabs(offOf(cell, each)) < kVNKNear; });
    cell.side = side == sides.end() ? sides.front() : *side;
    cell.off = side == sides.end() ? 0 : offOf(cell, *side);
    return side != sides.end();
  }

  // Whether all texts stand at a side of their columns, and lines between these.
  bool standsSo() {
    table_.edges = table_.ShareOut();
    if (!std::ranges::all_of(walls_, [this](double wall) { return isEdge(wall); })) return false;
    constexpr std::size_t kFirst = 2;  // with the end of its paragraph
    const auto counts = countSides();
    std::size_t others = 0;  // such as lists and program text in a box, which have white of their own
    return std::ranges::all_of(table_.cells, [&](VNKSharedCell& cell) {
      constexpr std::size_t kMost = 5;  // one of so many
      if (!placeCell(cell, counts[static_cast<std::size_t>(cell.first)])) {
        cell.side = VNKSide::Left;
        cell.off = offOf(cell, cell.side);
        return tagged_ && cell.off > 0 && ++others * kMost < table_.cells.size();
      }
      // The first letter of a new text may stand nearly in the middle.
      if (!cell.story && story_.chars.size() <= kFirst && std::fabs(cell.off) > kExact) cell.off = 0;
      return true;
    });
  }

  // Whether only this rule puts them there.
  bool tells() {
    const bool exact = std::ranges::all_of(table_.cells, [](const auto& cell) { return std::fabs(cell.off) < kExact; });
    tells_ = 0;
    // What stands at the edges of the table would do so in any.
    for (std::size_t column = 0; column < table_.CountColumns(); ++column)
      tells_ += std::ranges::any_of(table_.cells, [&](const VNKSharedCell& cell) {
        return isIn(cell, column) && !(column == 0 && cell.side == VNKSide::Left) &&
               !(column + 1 == table_.CountColumns() && cell.side == VNKSide::Right);
      });
    return (fits_ || !areEven()) && tells_ > (exact || tagged_ ? 0 : 1);
  }

  // Borders that cells share lie half in each of them, but those around the table wholly in it.
  bool fitsItsTexts() {
    const auto columns = static_cast<double>(table_.CountColumns());
    double all = 0;
    for (const VNKColumnNeeds& each : table_.GetNeeds()) all += each.most;
    const double over = all - table_.box.width();
    if (std::fabs(over) < kPixel) return true;
    if (over < 0 || over > kPixel * columns) return false;
    const VNKSharedTable found = table_;
    table_.before -= over / columns / 2;
    table_.behind -= over / columns / 2;
    if (standsSo()) return true;
    table_ = found;
    return false;
  }

  // The text around it has as much white at one side of the page as at the other, or ends where its lines do.
  void findFree() {
    constexpr double kApart = 12, kMiddle = 4;  // points; the latter: as far as lines show where they had to end
    double margin = left_;
    if (!fitsItsTexts()) return;
    for (const VNKLine& line : own().reading->lines)
      if (!line.running) margin = std::min(margin, line.left);
    const Rect& paper = own().page->cropBox;
    const double left = margin, right = paper.right - margin + paper.left, middle = rectCentre(table_.box).x;
    const auto isAround = [&](const VNKGalley& text) {
      return text.lines.size() > 1 && std::fabs(text.box.left - left) < kVNKNear &&
             std::fabs(middle - rectCentre(text.box).x) < kMiddle;
    };
    const bool centred = std::fabs(middle - (left + right) / 2) < kPixel ||
                         (table_.box.left > left + kApart && std::ranges::any_of(own().reading->galleys, isAround));
    const bool ends = std::min(std::fabs(right_ - right), std::fabs(table_.box.right - right)) < 2 * kPixel;
    const double most = centred || ends ? right - left : right - table_.box.left;
    table_.free = {most, centred ? VNKSide::Centre : ends ? VNKSide::Right : VNKSide::Left};
    // One that runs over the edge of the text, where it can be scrolled, would have broken its lines if it could.
    if (table_.box.width() > most + kPixel) table_.free = {HUGE_VAL, VNKSide::Left};
  }

  const DKTLStory& story_;
  const VNKSharedTable* last_;
  VNKSharedTable& table_;
  std::deque<Part> parts_;           ///< that of the text first
  bool byTags_ = false;              ///< nobody would see it without these
  double left_ = 0, right_ = 0;      ///< of all its texts
  const DKDict* element_ = nullptr;  ///< of the table, if it has tags
  bool tagged_ = false;              ///< the tags of a browser's print say that it is a table
  bool fits_ = false;                ///< no column is wider than its texts
  double mostWhite_ = 0;             ///< beside the texts of a cell
  std::vector<double> walls_;        ///< upright lines in it
  int tells_ = 0;                    ///< so many columns stand where only this rule puts them
};

}  // namespace

VNKColumnNeeds vnkStoryGetNeeds(const DKTLStory& story) {
  constexpr std::uint16_t kBlank = DKTL_GAP | DKTL_BLANK, kEnd = DKTL_PARA_END | DKTL_LINE_BREAK;
  VNKColumnNeeds needs;
  double line = 0, word = 0;
  for (const DKTLChar& c : story.chars) {
    if (c.flags & kEnd) {
      line = word = 0;
      continue;
    }
    if (c.flags & DKTL_SOFT_HYPHEN) continue;
    const double width = dkTLCharWidth(story, c);
    line += width;
    word = c.flags & kBlank ? 0 : word + width;
    if (!(c.flags & kBlank)) needs.Join({word, line});
    if (c.flags & DKTL_MAY_END) word = 0;
  }
  return needs;
}

std::vector<VNKColumnNeeds> VNKSharedTable::GetNeeds() const {
  std::vector<VNKColumnNeeds> needs(CountColumns());
  for (const VNKSharedCell& cell : cells) {
    const auto column = static_cast<std::size_t>(cell.first);
    if (cell.end == cell.first + 1)
      needs[column].Join({whole[column] ? cell.GetNeeds().most : cell.GetNeeds().least, cell.GetNeeds().most});
  }
  for (VNKColumnNeeds& each : needs) {
    each.least += before + behind;
    each.most += before + behind;
  }
  // What a text over several columns lacks they get in proportion to the most that they need, and evenly where they
  // have no texts of their own.
  for (const VNKSharedCell& cell : cells) {
    if (cell.end == cell.first + 1) continue;
    const std::span own(needs.begin() + cell.first, needs.begin() + cell.end);
    VNKColumnNeeds all;
    for (const VNKColumnNeeds& each : own) all.least += each.least, all.most += each.most;
    const double least = std::max(cell.GetNeeds().least + before + behind - all.least, 0.0);
    const double most = std::max(cell.GetNeeds().most + before + behind - all.most, 0.0);
    for (VNKColumnNeeds& each : own) {
      const double part = all.most > 0 ? each.most / all.most : 1 / static_cast<double>(own.size());
      each.least += part * least;
      each.most += part * most;
    }
  }
  return needs;
}

std::vector<double> VNKSharedTable::ShareOut() const {
  const std::vector<VNKColumnNeeds> needs = GetNeeds();
  double left = box.left, width = box.width();
  if (free) {
    width = 0;
    for (const VNKColumnNeeds& each : needs) width += each.most;
    width = std::min(width, free->most);
    left = vnkSideOf(free->keeps, box.left, box.right - width);
  }
  return vnkShareOutWidth(left, width, needs);
}

std::shared_ptr<VNKSharedTable> vnkStoryFindSharedTable(const DKTLStory& story, const VNKSharedTable* last) {
  auto table = std::make_shared<VNKSharedTable>();
  return TableReader(story, last, *table).Run() ? table : nullptr;
}
