/*
 * Compares how pages look before and after an edit of one paragraph and lists what got worse, from
 * lost letters to a line that wrapped though it had room. A Judge holds both states by reference,
 * takes watermark sizes and line distance from the earlier one, and runs its checks in a fixed
 * order, which is also the order of the results. Some checks compare counts over the whole
 * document; others match texts and drawings by address, so both states have to refer to the same
 * objects. Tolerances are counts: a check reports only when it finds more than its limit. Geometry
 * that depends on the reading direction is worked out in turned coordinates, while the places
 * reported stay in those of the page.
 */
#include "tests/support/pageharms.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <unordered_map>

#include "tests/support/pageflaws.h"

namespace {

constexpr double kSame = 1;  // point: so far apart two things stand at one place

// Starts from the first box, so that the default Rect doesn't become part of the union; only an
// empty list gives that Rect back.
Rect aroundAll(const std::vector<Rect>& boxes) {
  Rect all = boxes.empty() ? Rect() : boxes.front();
  for (const Rect& box : boxes) all = rectUnion(all, box);
  return all;
}

// Null if that state has no such page. The pointer leads into `pages` and is good only as long as
// that stays unchanged.
const SeenPage* findPage(const SeenPages& pages, DKRef ref) {
  const auto found = std::ranges::find(pages.pages, ref, &SeenPage::page);
  return found == pages.pages.end() ? nullptr : &*found;
}

// Good for one comparison: both states are kept by reference and have to outlive it, and Run()
// gives its list of harms away at the end.
class Judge {
 public:
  Judge(const SeenPages& before, const SeenPages& after, int typed) : before_(before), after_(after), typed_(typed) {}

  // Flaws, lost letters and neighbours are compared over whole documents, drawings page by page.
  // What concerns the surroundings of the paragraph needs the edited page in both states and is
  // left out if either lacks it.
  std::vector<FoundHarm> Run() {
    countLost();
    compareFlaws(Harm::Lying, findLying, 1);  // new accents lie on their letters, new signs may touch a line
    compareFlaws(Harm::Crossed, findCrossed, 1);
    compareFlaws(Harm::Covered, findCovered, 1);
    findSpecks();
    compareFlaws(Harm::Faint, findFaint, 1);
    compareFlaws(Harm::Pressed, findPressed, 3);
    findShredded();
    findResized();
    findScattered();
    findParted();
    findUnmarked();
    for (const SeenPage& now : after_.pages)
      if (const SeenPage* was = findPage(before_, now.page)) compareDrawings(*was, now);
    // The page is looked up in both states by the reference from before, so that the same page is
    // compared even if the paragraph now goes on elsewhere.
    const SeenPage *was = findPage(before_, before_.edited), *now = findPage(after_, before_.edited);
    if (was && now) {
      findOutside(*was, *now), findMoved(*was, *now), findStretched(*was, *now);
      findWrapped(*was), findAstray(*now);
    }
    return std::move(harms_);
  }

 private:
  // `most` of them do no harm.
  void add(Harm harm, DKRef page, std::vector<Rect> places, std::size_t most) {
    // Braces are evaluated from left to right, so the size is read before the list is moved away.
    // With `most` at 2, two places are dropped and three are reported with a count of 3.
    if (places.size() > most) harms_.push_back({harm, static_cast<int>(places.size()), page, std::move(places)});
  }

  // The matrix of the earlier state serves for both, which makes boxes from before and after
  // comparable. In the result lines run from left to right and follow each other downwards, with
  // top greater than bottom.
  Rect toText(const Rect& onPage) const { return dkRectTransform(onPage, before_.paragraph.upright); }
  Rect aroundAll(const SeenParagraph& paragraph) const { return toText(::aroundAll(paragraph.lines)); }

  void countLost() {
    constexpr int kMost = 2;  // hyphens at line ends
    // Letters typed should have been added: with 100 before, 5 typed and 102 now, 100 + 5 - 102 =
    // 3 are lost, which is reported. The sum runs over all pages, so text that has gone to another
    // page isn't missed.
    int lost = typed_;
    for (const SeenPage& page : before_.pages) lost += countLetters(page);
    for (const SeenPage& page : after_.pages) lost -= countLetters(page);
    if (lost > kMost) harms_.push_back({Harm::Lost, lost, before_.edited, after_.paragraph.lines});
  }

  void findSpecks() {
    constexpr double kLegible = 4.9, kSmaller = 0.88;  // points; times the smallest letter before
    // Stays infinite if the story has no letters before, and then only the fixed limit counts.
    // With a smallest size of 8 the limit is min(4.9, 7.04) = 4.9; with 5 it is 4.4, so text that
    // was tiny already isn't blamed for staying so.
    double smallest = HUGE_VAL;
    for (const SeenPage& page : before_.pages)
      for (const SeenLetter& letter : page.letters)
        if (before_.paragraph.story.contains(letter.text)) smallest = std::min(smallest, letter.size);
    for (const SeenPage& page : after_.pages) {
      std::vector<Rect> specks;
      for (const SeenLetter& letter : page.letters)
        if (after_.paragraph.story.contains(letter.text) && letter.size < std::min(kLegible, kSmaller * smallest))
          specks.push_back(letter.body);
      add(Harm::Specks, page.page, std::move(specks), 0);
    }
  }

  // Those that there are more of than before, with the places of such as weren't there.
  void compareFlaws(Harm harm, std::vector<Flaw> (*find)(const SeenPage&), int most) {
    // How many flaws of each look are still unmatched. Looks hold no position, so a flaw that has
    // merely moved along with its text still finds its earlier self.
    std::map<decltype(Flaw::look), int> known;
    std::ptrdiff_t more = 0;
    for (const SeenPage& page : before_.pages)
      for (const Flaw& flaw : find(page))
        if (!isWanted(flaw, before_)) ++known[flaw.look], --more;
    // One entry stands for the whole document: its count is the net increase over all pages, while
    // page and places come from the page with the most fresh flaws. The two numbers may therefore
    // differ.
    FoundHarm worst{harm, 0, before_.edited, {}};
    for (const SeenPage& page : after_.pages) {
      std::vector<Rect> fresh;
      for (const Flaw& flaw : find(page)) {
        if (isWanted(flaw, after_)) continue;
        ++more;
        // Below zero, the flaw has no counterpart from before. If a look was there twice and is
        // there three times now, the third one met is fresh, whichever of the three is really new.
        if (--known[flaw.look] < 0) fresh.push_back(flaw.place);
      }
      if (fresh.size() > worst.places.size()) worst.page = page.page, worst.places = std::move(fresh);
    }
    // Flaws that went away are set off against new ones: four gone and five fresh make 1, which a
    // limit of 1 lets pass.
    worst.count = static_cast<int>(more);
    if (more > most) harms_.push_back(std::move(worst));
  }

  // The sizes of large letters over much of a page, such as "COPY".
  static std::set<long> findWatermarks(const SeenPages& pages) {
    constexpr int kLeast = 10;  // letters that they lie on
    // By size in whole points, so that the letters of one mark are counted together even if their
    // sizes differ slightly. Each flaw counts once, so a large letter over six small ones adds
    // six.
    std::map<long, int> covered;
    for (const SeenPage& page : pages.pages)
      for (const Flaw& flaw : findLying(page))
        if (const SeenLetter* mark = largeOneOf(flaw)) ++covered[std::lround(mark->size)];
    std::set<long> sizes;
    for (const auto& [size, count] : covered)
      if (count >= kLeast) sizes.insert(size);
    return sizes;
  }
  // Gives the larger letter of the pair whichever of the two it is, or null if the flaw has only
  // one letter or the sizes are alike. Beside text of 10 points a letter has to be larger than 30.
  static const SeenLetter* largeOneOf(const Flaw& flaw) {
    constexpr double kLarge = 3;  // times the size of the other
    if (!flaw.other) return nullptr;
    if (flaw.letter->size > kLarge * flaw.other->size) return flaw.letter;
    return flaw.other->size > kLarge * flaw.letter->size ? flaw.other : nullptr;
  }

  // From baseline to baseline of the paragraph, as its author has set it; a large number for a single line.
  static double findLeading(const SeenParagraph& paragraph) {
    // The smallest step down is taken, and steps of a point or less are passed over, as between
    // two pieces of one line or from the foot of a column up to the next. With bottoms at 700, 688
    // and 670 it is 12.
    double least = HUGE_VAL;
    for (std::size_t i = 1; i < paragraph.lines.size(); ++i)
      if (const double down = paragraph.lines[i - 1].bottom - paragraph.lines[i].bottom; down > kSame)
        least = std::min(least, down);
    return least;
  }

  // Text under a watermark, and lines of the paragraph as near to each other as their author had them.
  bool isWanted(const Flaw& flaw, const SeenPages& pages) const {
    // The sizes come from the earlier state even when flaws of the later one are judged, so large
    // letters that only came with the edit are no excuse.
    if (const SeenLetter* mark = largeOneOf(flaw); mark && watermarks_.contains(std::lround(mark->size))) return true;
    const auto isOwn = [&pages](const SeenLetter* letter) { return pages.paragraph.texts.contains(letter->text); };
    // `other` has to be the higher letter. With a leading of 12, two letters of the paragraph
    // whose bottoms are more than 11.5 apart are left alone. For a single line the leading is
    // infinite, so nothing passes here.
    return flaw.other && isOwn(flaw.letter) && isOwn(flaw.other) &&
           flaw.other->body.bottom - flaw.letter->body.bottom > leading_ - kSame / 2;
  }

  void findShredded() {
    constexpr double kWord = 4, kLess = 0.5;  // letters in a line; of what they had
    constexpr std::size_t kLeast = 3;         // lines
    // At least one line is assumed, which avoids dividing by zero for a paragraph without lines.
    const auto perLine = [](const SeenParagraph& paragraph) {
      return paragraph.letters / std::max(1.0, static_cast<double>(paragraph.lines.size()));
    };
    const SeenParagraph& now = after_.paragraph;
    // All three conditions are needed: a narrow column that had few letters in a line before is no
    // harm, nor is a short text. 60 letters that go from 2 lines to 20 fall from 30 to 3 in a line
    // and are reported.
    if (now.lines.size() >= kLeast && perLine(now) < kWord && perLine(now) < kLess * perLine(before_.paragraph))
      add(Harm::Shredded, after_.edited, now.lines, 0);
  }

  // By letters, for lines that are set anew have other texts.
  void findResized() {
    constexpr std::size_t kMost = 5;
    constexpr double kSteps = 20;  // of a point
    // For each letter shape, later minus earlier number at each size, in steps of a twentieth of a
    // point. A positive number is a surplus at that size, a negative one a shortage.
    std::map<std::pair<const DKFont*, std::uint32_t>, std::map<long, int>> sizes;
    const auto count = [&sizes](const SeenPages& pages, int sign) {
      for (const SeenPage& page : pages.pages)
        for (const SeenLetter& letter : page.letters)
          if (!pages.paragraph.texts.contains(letter.text))
            sizes[{letter.font, letter.code}][std::lround(kSteps * letter.size)] += sign;
    };
    count(before_, -1);
    count(after_, 1);
    std::vector<Rect> places;
    // Pairs a surplus at one size with a shortage at another. If one of four letters went from 10
    // points to 9, the map holds -1 at 200 and +1 at 180, and the letter of 9 points is reported.
    // Letters that were only added or removed have no partner and don't count.
    for (const SeenPage& page : after_.pages)
      for (const SeenLetter& letter : page.letters) {
        std::map<long, int>& own = sizes[{letter.font, letter.code}];
        const auto size = own.find(std::lround(kSteps * letter.size));
        const auto was = std::ranges::find_if(own, [](const auto& each) { return each.second < 0; });
        // The paragraph's own letters have to be ruled out first: they weren't counted, so `size`
        // may be the end of the map for them and must not be read.
        if (after_.paragraph.texts.contains(letter.text) || size->second <= 0 || was == own.end()) continue;
        // Both sides are used up, so one shortage accounts for only one letter.
        --size->second, ++was->second;
        places.push_back(letter.body);
      }
    add(Harm::Resized, after_.edited, std::move(places), kMost);
  }

  // Whether what the paragraph needs now had room in white below it.
  bool hadWhite(const SeenPage& page) const {
    constexpr double kMargin = 36, kApart = 24, kAboveFoot = 60;  // points
    constexpr double kFoot = 0.12;                                // of the page
    const Rect text = aroundAll(before_.paragraph), paper = toText(page.paper);
    // Only growth needs room; a paragraph that got shorter or kept its height needs none beyond
    // the usual distance.
    const double needed = std::max(aroundAll(after_.paragraph).height() - text.height(), 0.0);
    // The foot is a height on the unturned page, so it means nothing where the matrix mixes x into
    // y. Minus infinity then leaves the margin to decide.
    const double foot = before_.paragraph.upright.b == 0 ? page.foot : -HUGE_VAL;
    // An empty box at the lower margin, so that white reaching down to it is measured even if
    // nothing stands below the paragraph. Widths don't matter here, only top and bottom are read.
    std::vector<Rect> boxes{{std::max(paper.bottom + kMargin, foot), 0, paper.bottom, 0}};
    for (const SeenLetter& letter : page.letters) boxes.push_back(toText(letter.body));
    // Closed shapes such as frames and grounds are no obstacles, as the text may stand inside
    // them; pictures are.
    for (const SeenDrawing& drawing : page.drawings)
      if (!drawing.closed || drawing.picture) boxes.push_back(toText(drawing.box));
    std::ranges::sort(boxes, std::greater(), &Rect::top);
    // Goes down from the paragraph and measures each gap between what has been passed and the next
    // thing. With the text ending at 400, the next top at 340 and 24 points needed, 60 is more
    // than 24 + 24, so there was room; with 40 needed it isn't more than 64.
    double reached = text.bottom;
    for (const Rect& box : boxes) {
      const bool isFoot = box.top < paper.bottom + kFoot * paper.height();
      if (reached - box.top > needed + (isFoot ? kAboveFoot : kApart)) return true;
      // Boxes may be nested or overlap, so the lowest bottom so far counts and not that of the
      // last box.
      reached = std::min(reached, box.bottom);
    }
    return false;
  }

  // A page that exists only afterwards is a harm if the growth would have fitted into white on the
  // edited page.
  void findScattered() {
    const SeenPage* page = findPage(before_, before_.edited);
    const auto isNew = [this](const SeenPage& each) { return !findPage(before_, each.page); };
    const auto fresh = std::ranges::find_if(after_.pages, isNew);
    if (page && fresh != after_.pages.end() && hadWhite(*page))
      add(Harm::Scattered, page->page, after_.paragraph.lines, 0);
  }

  // Letters line by line, but those beside an edited text, which its own may lie on.
  static std::vector<std::vector<const SeenLetter*>> findRows(const SeenPage& page, const SeenParagraph& edited) {
    constexpr double kUneven = 0.6;  // points from one letter to the next higher one
    std::vector<std::vector<const SeenLetter*>> rows;
    // Needs the letters sorted by rising bottom. Each is compared with the one before it and not
    // with the first of the row, so a slightly uneven line stays one row. Rows come out from the
    // foot of the page upwards.
    for (const SeenLetter& letter : page.letters) {
      const auto isBeside = [&letter](const Rect& line) { return rectOverlapY(line, letter.body); };
      if (!letter.upright || std::ranges::any_of(edited.lines, isBeside)) continue;
      if (rows.empty() || letter.body.bottom - rows.back().back()->body.bottom > kUneven) rows.emplace_back();
      rows.back().push_back(&letter);
    }
    // Within a row the order so far is by height; words can only be read once it is by left edge.
    // A stable sort keeps letters at the same place in the same order.
    for (auto& row : rows)
      std::ranges::stable_sort(row, {}, [](const SeenLetter* letter) { return letter->body.left; });
    return rows;
  }

  // Pairs of words that stand beside each other, wherever that is.
  using Neighbours = std::map<std::pair<std::uint64_t, std::uint64_t>, std::vector<Rect>>;
  // Each pair is found under the hashes of its two words, with the box of the second word's last
  // letter for each time it occurs. Letters beside the lines of `without` are left out.
  static Neighbours findNeighbours(const SeenPages& pages, const SeenParagraph& without) {
    constexpr double kBlank = 0.16, kBeside = 1;  // ems from letter to letter
    constexpr double kAlike = 0.7;                // words beside much larger ones are none of that line
    Neighbours found;
    for (const SeenPage& page : pages.pages)
      for (const auto& row : findRows(page, without)) {
        // Zero stands for no word. One is added to each code so that letters with code 0 change
        // the hash too.
        std::uint64_t before = 0, word = 0;
        for (std::size_t i = 0; i < row.size(); ++i) {
          const SeenLetter& own = *row[i];
          word = word * 1'000'003 + own.code + 1;
          const SeenLetter* next = i + 1 < row.size() ? row[i + 1] : nullptr;
          // At the end of a row, or where sizes differ too much, the gap counts as wide, which
          // ends both the word and the chain. 8 beside 10 points still joins, 7 doesn't.
          const bool joins = next && std::min(next->size, own.size) > kAlike * std::max(next->size, own.size);
          const double gap = joins ? (next->body.left - own.body.right) / own.size : kBeside;
          // For letters of 10 points, a gap of 1 goes on with the word, 3 ends it and makes the
          // next one its neighbour, and 12 ends it without a neighbour.
          if (gap < kBlank) continue;
          if (before) found[{before, word}].push_back(own.body);
          before = gap < kBeside ? word : 0;
          word = 0;
        }
      }
    return found;
  }

  void findParted() {
    if (before_.paragraph.parted) return;  // nobody knows it on the next page
    // Nothing is left out of the later state, so words that now stand beside the paragraph's new
    // lines are still found. Only the earlier state skips what stood beside the edited lines.
    const Neighbours now = findNeighbours(after_, {});
    std::vector<Rect> parted;
    for (const auto& [words, places] : findNeighbours(before_, before_.paragraph)) {
      const auto found = now.find(words);
      const std::size_t left = found == now.end() ? 0 : found->second.size();
      // If a pair stood at three places and is found twice now, one is reported. Which one can't
      // be told, so it is the last in the list, at its place from before.
      for (std::size_t i = left; i < places.size(); ++i) parted.push_back(places[i]);
    }
    add(Harm::Parted, after_.edited, std::move(parted), 1);
  }

  // Words side by side on one line.
  struct Segment {
    std::uint64_t letters = 0;
    Rect box;
    double size = 0;
  };
  // Those of other texts, from top to bottom.
  static std::vector<Segment> findSegments(const SeenPage& page, const SeenParagraph& edited) {
    // Wider than the blank between words, so a segment is a run of words, while cells of a table
    // with a wider gap between them become segments of their own.
    constexpr double kBeside = 1;  // ems from letter to letter
    std::vector<Segment> segments;
    for (const auto& row : findRows(page, {})) {
      const SeenLetter* before = nullptr;
      for (const SeenLetter* letter : row) {
        if (edited.texts.contains(letter->text)) {
          // A letter of the edited text cuts the segment, so that what stands left and right of it
          // isn't taken for one run.
          before = nullptr;
          continue;
        }
        if (!before || letter->body.left - before->body.right > kBeside * letter->size)
          segments.push_back({0, letter->body, letter->size});
        Segment& own = segments.back();
        own.letters = own.letters * 1'000'003 + letter->code + 1;
        own.box = rectUnion(own.box, letter->body);
        before = letter;
      }
    }
    // Rows come from the foot upwards; findStretched() searches forward for what stands below and
    // needs them the other way round.
    std::ranges::reverse(segments);
    return segments;
  }

  // By a new line: what stands below a text that has only got longer goes down, and may have been near another one.
  // Rows of a table part for the longest of their cells: those have something beside them in the edited column.
  void findStretched(const SeenPage& was, const SeenPage& now) {
    if (!after_.paragraph.several) return;
    constexpr double kFarthest = 2.6, kMoved = 0.3;  // ems
    constexpr double kNear = 4;                      // lines; other cells of a column may be wider
    const std::vector<Segment> before = findSegments(was, before_.paragraph),
                               after = findSegments(now, after_.paragraph);
    const Rect column = ::aroundAll(before_.paragraph.lines);
    const double near =
        kNear * column.height() / static_cast<double>(std::max<std::size_t>(before_.paragraph.lines.size(), 1));
    // Filled completely before pointers into its lists are taken below. Later lookups may add
    // empty lists, but a map doesn't move the ones it has.
    std::map<std::uint64_t, std::vector<Rect>> places;
    for (const Segment& each : after) places[each.letters].push_back(each.box);
    std::map<std::uint64_t, std::size_t> known;
    std::vector<const Rect*> found;  // where each is now
    for (const Segment& each : before) {
      const std::vector<Rect>& own = places[each.letters];
      // Equal runs are matched by their order from the top: the second "Total" from before belongs
      // to the second one now. A null pointer marks a run that has no partner.
      const std::size_t number = known[each.letters]++;
      found.push_back(number < own.size() ? &own[number] : nullptr);
    }
    // Something on the same baseline, beside the line and at or near the edited column, makes it
    // part of a table row, which may rightly move with its cells.
    const auto isInRow = [&](const Segment& line) {
      return std::ranges::any_of(before, [&](const Segment& other) {
        return !rectOverlapX(other.box, line.box) && other.box.left < column.right + near &&
               other.box.right > column.left - near && std::fabs(other.box.bottom - line.box.bottom) < kSame;
      });
    };
    // A rule that lies between the two lines shows that they belong to different cells, so the
    // distance may change.
    const auto areCells = [&was](const Segment& line, const Segment& below) {
      return std::ranges::any_of(was.rules, [&](const Rect& rule) {
        return rectOverlapX(rule, below.box) && rule.top < line.box.top && rule.bottom > below.box.bottom;
      });
    };
    std::vector<Rect> stretched;
    for (std::size_t i = 0; i < before.size(); ++i) {
      const Segment& line = before[i];
      if (rectOverlapX(line.box, column) || !found[i]) continue;
      std::size_t next = i + 1;
      // The next run beneath has to overlap in width and be lower by more than half the size,
      // which passes over pieces of the same line.
      while (next < before.size() &&
             !(rectOverlapX(before[next].box, line.box) && before[next].box.bottom < line.box.bottom - line.size / 2))
        ++next;
      if (next == before.size() || !found[next]) continue;
      const Segment& below = before[next];
      const double apart = line.box.bottom - below.box.bottom, apartNow = found[i]->bottom - found[next]->bottom;
      if (apart < kFarthest * line.size && std::fabs(apartNow - apart) > kMoved * line.size &&
          !rectOverlapX(below.box, column) && !isInRow(below) && !areCells(line, below))
        stretched.push_back(*found[next]);
    }
    add(Harm::Stretched, now.page, std::move(stretched), 0);
  }

  // Where the next column of a table begins, as the rows above and below a line show it; `ends`: the line itself ends
  // where those above and below it do, as figures do, and grows to the left.
  static double findNextColumn(const SeenPage& page, const Rect& line, bool& ends) {
    constexpr double kNear = 2.6;                    // times the height of the line, up and down
    std::map<long, std::pair<double, double>> rows;  // by baseline: where the next text begins, and where one ends
    for (const SeenLetter& letter : page.letters) {
      const double away = std::fabs(letter.body.bottom - line.bottom);
      // Leaves out the row of the line itself and rows farther away than about two lines.
      if (away < line.height() / 2 || away > kNear * line.height()) continue;
      auto& [next, end] = rows.try_emplace(std::lround(letter.body.bottom), HUGE_VAL, HUGE_VAL).first->second;
      if (letter.body.left > line.right + kSame) next = std::min(next, letter.body.left);
      end = std::min(end, std::fabs(letter.body.right - line.right));
    }
    std::vector<double> begins;
    int ending = 0;
    for (const auto& [base, row] : rows) {
      if (row.first < HUGE_VAL) begins.push_back(row.first);
      ending += row.second < kSame;
    }
    // A single row with the same right end may be chance, so two are needed.
    ends = ending > 1;
    std::ranges::sort(begins);
    // The second smallest start is taken, so one row that begins early doesn't decide: from 200,
    // 310 and 312 it is 310. With fewer than two rows there is no sign of a column.
    return begins.size() > 1 ? begins[1] : HUGE_VAL;
  }

  // Up to what stands at its right, and no farther than other text of the page.
  void findWrapped(const SeenPage& was) {
    // Only a single line that became several can have wrapped needlessly, and not if the new text
    // has line breaks of its own.
    if (before_.paragraph.lines.size() != 1 || after_.paragraph.lines.size() < 2 || after_.paragraph.several) return;
    const Rect& line = before_.paragraph.lines.front();
    double right = line.right, needed = 0;
    // First the farthest right end of text on the page, then narrowed by the next column and by
    // obstacles on the same height, but never to less than the line's own end by the column.
    for (const SeenLetter& letter : was.letters) right = std::max(right, letter.body.right);
    bool ends = false;
    right = std::min(right, std::max(line.right, findNextColumn(was, line, ends)));
    if (ends) return;
    // Edges left of the line's end can't stop it from growing. Those at its right keep a distance
    // of one line height.
    const auto endAt = [&](double edge) {
      if (edge > line.right) right = std::min(right, edge - line.height());
    };
    for (const SeenLetter& letter : was.letters)
      if (rectOverlapY(letter.body, line)) endAt(letter.body.left);
    for (const SeenDrawing& drawing : was.drawings)
      if (rectOverlapY(drawing.box, line)) endAt(drawing.box.left), endAt(drawing.box.right);
    for (const Rect& field : was.fields)
      if (rectOverlapY(field, line)) endAt(field.left), endAt(field.right);
    // The new lines are put end to end, with a third of the height for the blank lost at each
    // break. From 72, widths of 200 and 40 at a height of 12 reach 72 + 204 + 44 = 320, so with
    // room up to 400 the wrap is reported.
    for (const Rect& each : after_.paragraph.lines) needed += each.width() + line.height() / 3;
    if (line.left + needed < right) add(Harm::Wrapped, was.page, after_.paragraph.lines, 0);
  }

  // Who types looks at the line, and finds its rest right beside or a few lines below it, with nothing between them.
  static constexpr double kMostAway = 4;  // times the size of its letters

  bool isNear(const SeenPage& now, const Rect& from, const Rect& to, double size) const {
    // The gaps are zero where the boxes overlap in that direction. At 10 points, 30 aside and 20
    // down make about 36, which is within the 40 allowed. Both boxes have to be in turned
    // coordinates.
    const double aside = std::max({to.left - from.right, from.left - to.right, 0.0}),
                 down = std::max({from.bottom - to.top, to.bottom - from.top, 0.0});
    // From one to the other; where they stand beside or below each other it is as wide as both.
    const Rect between{std::max(std::min(from.top, to.top), std::max(from.bottom, to.bottom)),
                       std::min(std::max(from.left, to.left), std::min(from.right, to.right)),
                       std::min(std::min(from.top, to.top), std::max(from.bottom, to.bottom)),
                       std::max(std::max(from.left, to.left), std::min(from.right, to.right))};
    return std::hypot(aside, down) <= kMostAway * size && std::ranges::none_of(now.letters, [&](const auto& letter) {
             return !after_.paragraph.texts.contains(letter.text) &&
                    rectHasPoint(between, rectCentre(toText(letter.body)));
           });
  }

  // Whether a text of that width, in up to four lines, had white near to it.
  bool hadWhiteNear(const SeenPage& now, const Rect& from, double width, double size) const {
    constexpr double kStep = 3, kLeading = 1.15, kReach = 0.25;  // points; ems from line to line, and around letters
    constexpr int kMostLines = 4;
    // The same reach as in isNear(), so the search below covers each place that could pass it, in
    // steps of three points.
    const double away = kMostAway * size;
    std::vector<Rect> taken;
    const auto take = [&](const Rect& onPage, double around) {
      taken.push_back(toText(onPage));
      rectGrow(taken.back(), around, around);
    };
    // Letters that went elsewhere leave their place free for the search. Those that stayed with
    // the paragraph do take up room.
    for (const SeenLetter& letter : now.letters)
      if (!after_.paragraph.apart.contains(letter.text)) take(letter.body, kReach * size);
    // A drawing under the middle of the text is what it stands on, such as a ground, and would
    // otherwise rule out all places within it.
    for (const SeenDrawing& drawing : now.drawings)
      if (drawing.seen && !rectHasPoint(toText(drawing.box), rectCentre(from))) take(drawing.box, 0);
    for (const Rect& rule : now.rules) take(rule, 0);
    for (const Rect& field : now.fields) take(field, 0);
    const Rect paper = toText(now.paper);
    for (int lines = 1; lines <= kMostLines; ++lines) {
      // Lines are rarely filled to the end, so with more than one line an em is added to each. A
      // text 120 wide at 10 points needs 70 by 21.5 on two lines.
      const double wide = width / lines + (lines > 1 ? size : 0), high = (1 + (lines - 1) * kLeading) * size;
      for (double bottom = from.bottom - away - high; bottom < from.top + away; bottom += kStep)
        for (double left = from.left - away - wide; left < from.right + away; left += kStep) {
          // The order is top, left, bottom, right.
          const Rect place{bottom + high, left, bottom, left + wide};
          if (rectInside(place, paper) && isNear(now, from, place, size) &&
              std::ranges::none_of(taken, [&](const Rect& each) { return rectOverlap(each, place); }))
            return true;
        }
    }
    return false;
  }

  // Where there is no white near to it, it is seen elsewhere, and people are told.
  void findAstray(const SeenPage& now) {
    const SeenParagraph& paragraph = after_.paragraph;
    std::vector<Rect> apart, home;
    double size = 0, width = 0;
    for (const SeenLetter& letter : now.letters) {
      if (!paragraph.texts.contains(letter.text)) continue;
      size = std::max(size, letter.size);
      const bool isApart = paragraph.apart.contains(letter.text);
      (isApart ? apart : home).push_back(letter.body);
      // Only letter widths are added up, whatever lines they are on now, which gives the length
      // the text would have on one line.
      width += isApart ? toText(letter.body).width() : 0;
    }
    if (apart.empty()) return;
    // If nothing stayed behind, the place where the paragraph was before is where people look.
    const Rect from = home.empty() ? aroundAll(before_.paragraph) : toText(::aroundAll(home)),
               to = toText(::aroundAll(apart));
    // Both are needed: the rest is too far away or cut off by other text, and there was a free
    // place nearer. Without such a place nothing is reported.
    if (!isNear(now, from, to, size) && hadWhiteNear(now, from, width, size))
      add(Harm::Astray, now.page, std::move(apart), 0);
  }

  using Places = std::unordered_map<const DKVisual*, const SeenDrawing*>;
  // Points into the drawings of `page`, which has to outlive the map. If one visual is drawn
  // several times, the last drawing counts.
  static Places placesOf(const SeenPage& page) {
    Places places;
    for (const SeenDrawing& each : page.drawings) places[each.visual] = &each;
    return places;
  }

  // Those that touch its words. Some are only looked for with the first edit.
  bool isMark(const SeenDrawing& drawing) const {
    // The boxes of the earlier page are used, so a mark that was only recognised afterwards counts
    // if it touched the paragraph before the edit.
    const auto touches = [&drawing](const Rect& line) { return touch(line, drawing.box, kSame); };
    return before_.paragraph.marks.contains(drawing.visual) ||
           (after_.paragraph.marks.contains(drawing.visual) && std::ranges::any_of(before_.paragraph.lines, touches));
  }

  // Letter paper, or a strip of it: what stands on that may go to the next strip.
  static bool isPaper(const SeenPage& page, const SeenDrawing& drawing) {
    constexpr double kWide = 0.95;  // of the page
    // A picture only has to span the width; its height is left open because of the strips.
    return drawing.picture && drawing.box.width() > kWide * page.paper.width();
  }

  static bool isApart(const SeenLetter& letter, const SeenLetter& next) {
    constexpr double kBlank = 0.16;  // ems
    return next.body.left - letter.body.right > kBlank * next.size;
  }
  // The row must not be empty, as the first letter is kept unseen. Taking three letters at most
  // means that a change further on in the word doesn't matter.
  static std::vector<const SeenLetter*> firstOfWord(std::vector<const SeenLetter*> row) {
    constexpr std::size_t kLetters = 3;
    std::size_t end = 1;
    while (end < std::min(row.size(), kLetters) && !isApart(*row[end - 1], *row[end])) ++end;
    row.resize(end);
    return row;
  }

  // The first letters of the word on a small ground, or right behind a bullet, tick or icon. `grows`: with its text.
  static std::vector<const SeenLetter*> findMarked(const SeenPage& page, const SeenDrawing& mark, bool grows = false) {
    constexpr double kHigh = 2.4, kSmall = 1.6, kBehind = 3, kWord = 0.16;  // ems
    constexpr double kThin = 1.5;                                           // points
    constexpr double kUneven = 0.3;                                         // of the size
    const Rect& box = mark.box;
    const double middle = (box.top + box.bottom) / 2;
    // Lines and cells of tables touch each other, and texts find other places in them.
    const auto touches = [&](const SeenDrawing& other) {
      return &other != &mark && touch(other.box, box, kSame) && !rectInsideTol(box, other.box, -kSame) &&
             !rectInsideTol(other.box, box, kSame);
    };
    std::vector<const SeenLetter*> row;
    if (!mark.seen || std::min(box.width(), box.height()) < kThin) return row;
    // A binary search, so the letters have to be sorted by bottom. It begins one box height lower,
    // for letters beside a small bullet may reach below it.
    const auto first = std::ranges::lower_bound(page.letters, box.bottom - box.height(), {},
                                                [](const SeenLetter& letter) { return letter.body.bottom; });
    for (auto letter = first; letter != page.letters.end() && letter->body.bottom < box.top; ++letter) {
      const Point centre = rectCentre(letter->body);
      // At 10 points, a bullet of 5 points with its word 8 points behind it passes: 5 is less than
      // 16, 8 less than 30. The word may also reach slightly into the box, and the middles must be
      // within 3 points of each other.
      const double size = letter->size, apart = letter->body.left - box.right;
      const bool on = (grows || box.height() < kHigh * size) && rectHasPoint(box, centre);
      const bool behind = std::max(box.width(), box.height()) < kSmall * size && apart > -kWord * size &&
                          apart < kBehind * size && std::fabs(centre.y - middle) < kUneven * size;
      if (letter->upright && (on || behind)) row.push_back(&*letter);
    }
    if (row.empty() || std::ranges::any_of(page.drawings, touches)) return {};
    // The last letter added is on the highest line. Letters more than half their size lower belong
    // to further lines on the same ground and are dropped, so that the first word is the one on
    // top.
    const double top = row.back()->body.bottom;
    std::erase_if(row, [top](const SeenLetter* each) { return each->body.bottom < top - each->size / 2; });
    std::ranges::sort(row, {}, [](const SeenLetter* letter) { return letter->body.left; });
    return firstOfWord(std::move(row));
  }

  // Words that had a mark and have none; one mark may have taken the place of another.
  void findUnmarked() {
    constexpr std::size_t kMap = 3000;  // drawings
    const auto readWord = [](const std::vector<const SeenLetter*>& word) {
      istr read;
      for (const SeenLetter* letter : word) read += letter->read;
      return read;
    };
    const auto isMap = [](const SeenPage& page) { return page.drawings.size() > kMap; };
    // Looking for a marked word goes through all drawings of the page again for each drawing, so
    // the effort grows with the square of their number.
    if (std::ranges::any_of(before_.pages, isMap) || std::ranges::any_of(after_.pages, isMap)) return;
    // Drawings that had a word before may grow with the text and still count as its ground, even
    // when they are now higher than a mark would be.
    std::unordered_set<const DKVisual*> marks;
    for (const SeenPage& page : before_.pages)
      for (const SeenDrawing& mark : page.drawings)
        if (!findMarked(page, mark).empty()) marks.insert(mark.visual);
    std::map<istr, int> marked;
    for (const SeenPage& page : after_.pages) {
      // A word with two drawings, such as a tick in a box, counts once; its first letter
      // identifies it.
      std::set<const SeenLetter*> known;
      const auto note = [&](const std::vector<const SeenLetter*>& word) {
        if (!word.empty() && known.insert(word.front()).second) ++marked[readWord(word)];
      };
      for (const SeenDrawing& mark : page.drawings) note(findMarked(page, mark, marks.contains(mark.visual)));
      // A letter that stands alone before a gap may be a bullet, so the word behind it counts as
      // marked. This can only spare words from being reported.
      for (const auto& row : findRows(page, {}))  // a drawn bullet may be a letter now
        for (std::size_t i = 1; i < row.size(); ++i)
          if (const bool alone = i == 1 || isApart(*row[i - 2], *row[i - 1]); alone && isApart(*row[i - 1], *row[i]))
            note(firstOfWord({row.begin() + static_cast<std::ptrdiff_t>(i), row.end()}));
    }
    std::vector<Rect> unmarked;
    std::set<const SeenLetter*> known;
    for (const SeenPage& page : before_.pages)
      for (const SeenDrawing& mark : page.drawings) {
        const auto word = findMarked(page, mark);
        if (word.empty() || !known.insert(word.front()).second) continue;
        // Where nothing was added on balance, a marked word of the paragraph itself may have been
        // deleted along with its mark.
        const bool mayBeGone = typed_ <= 0 && before_.paragraph.texts.contains(word.front()->text);
        // Words are compared by what they read, not by place. If three marked words begin with
        // "The" before and two now, one is reported.
        if (!mayBeGone && --marked[readWord(word)] < 0) unmarked.push_back(word.front()->body);
      }
    add(Harm::Unmarked, before_.edited, std::move(unmarked), 0);
  }

  void compareDrawings(const SeenPage& was, const SeenPage& now) {
    constexpr std::size_t kMap = 3000, kMostAside = 2;
    if (was.drawings.size() > kMap) return;
    // Drawings are matched by their visual; one that is gone now is passed over, as are invisible
    // ones, marks of the paragraph and letter paper.
    const Places places = placesOf(now);
    std::vector<Rect> aside, torn, left;
    std::vector<std::pair<const SeenDrawing*, const SeenDrawing*>> pairs;  // before and now
    for (const SeenDrawing& each : was.drawings) {
      const auto found = places.find(each.visual);
      if (found == places.end() || !each.seen || isMark(each) || isPaper(was, each)) continue;
      const Rect from = toText(each.box), to = toText(found->second->box);
      // Both edges have to move: a drawing that only grew on one side has stayed where it was.
      if (std::fabs(from.left - to.left) > kSame && std::fabs(from.right - to.right) > kSame)
        aside.push_back(found->second->box);
      pairs.emplace_back(&each, found->second);
    }
    // Sorted by left edge, so the inner loop can stop at the first drawing that begins right of
    // the current one instead of trying all pairs.
    std::ranges::sort(pairs, {}, [](const auto& pair) { return pair.first->box.left; });
    for (auto one = pairs.begin(); one != pairs.end(); ++one)
      for (auto other = one + 1; other != pairs.end() && other->first->box.left <= one->first->box.right + kSame / 2;
           ++other) {
        if (!touch(one->first->box, other->first->box, kSame / 2)) continue;
        // Touching is judged more loosely afterwards, 2 points against half a point, so that small
        // shifts don't count as torn. Pairs that still touch are tested for a picture that has
        // left its ground.
        if (!touch(one->second->box, other->second->box, 2 * kSame))
          torn.push_back(rectUnion(one->second->box, other->second->box));
        else if (leaves(*one->first, *other->first, *one->second, *other->second) ||
                 leaves(*other->first, *one->first, *other->second, *one->second))
          left.push_back(rectUnion(one->second->box, other->second->box));
      }
    add(Harm::Aside, now.page, std::move(aside), kMostAside);
    add(Harm::Torn, now.page, std::move(torn), 0);
    add(Harm::Left, now.page, std::move(left), 0);
  }

  // `a` is a copy, so that growing it leaves the caller's box alone.
  static bool touch(Rect a, const Rect& b, double within) {
    rectGrow(a, within, within);
    return rectOverlapX(a, b) && rectOverlapY(a, b);
  }

  static bool leaves(const SeenDrawing& picture, const SeenDrawing& ground, const SeenDrawing& pictureNow,
                     const SeenDrawing& groundNow) {
    return picture.picture && ground.ground && rectInsideTol(picture.box, ground.box, kSame) &&
           !rectInsideTol(pictureNow.box, groundNow.box, 2 * kSame);
  }

  // Programs draw a ground in strips, one for each line.
  static bool standsOn(const SeenPage& page, const SeenLetter& letter, const std::optional<DKRGB>& colour) {
    // Of several grounds beneath the letter the last in the list counts. Without a colour to
    // compare with, the answer is no.
    const SeenDrawing* beneath = nullptr;
    for (const SeenDrawing& each : page.drawings)
      if (each.order < letter.order && each.ground && rectHasPoint(each.box, rectCentre(letter.body))) beneath = &each;
    return colour && beneath && beneath->colour == colour;
  }

  // What goes on elsewhere has to be readable there, but doesn't belong into the box.
  bool isAtHome(const SeenLetter& letter) const {
    return after_.paragraph.texts.contains(letter.text) && !after_.paragraph.apart.contains(letter.text);
  }

  // A cell whose sides are lines: the next one below the text stays below it.
  void findBelowEdge(const SeenPage& was, const SeenPage& now, const Places& places) {
    constexpr double kThin = 3, kNear = 30;  // points
    const Rect text = ::aroundAll(before_.paragraph.lines);
    const SeenDrawing* edge = nullptr;
    // Looks for the nearest thin line that spans the text and lies less than 30 points below it.
    // Of two such lines the higher one wins, being the edge of the text's own cell.
    for (const SeenDrawing& each : was.drawings)
      if (each.seen && each.box.height() < kThin && each.box.left < text.left + kSame &&
          each.box.right > text.right - kSame && each.box.top < text.bottom && each.box.top > text.bottom - kNear &&
          (!edge || each.box.top > edge->box.top))
        edge = &each;
    const auto found = edge ? places.find(edge->visual) : places.end();
    // Reached both when there was no edge and when it isn't on the page any more.
    if (found == places.end()) return;
    std::vector<Rect> below;
    // Compared with where the edge is now, so an edge that went down along with the text does no
    // harm. Only letters entirely below it count.
    for (const SeenLetter& letter : now.letters)
      if (isAtHome(letter) && letter.body.top < found->second->box.bottom) below.push_back(letter.body);
    add(Harm::Outside, now.page, std::move(below), 1);
  }

  void findOutside(const SeenPage& was, const SeenPage& now) {
    const SeenDrawing* around = nullptr;
    const Rect text = ::aroundAll(before_.paragraph.lines);
    // Of closed shapes around the text the smallest is its own box; a frame around the whole page
    // would tell little.
    for (const SeenDrawing& each : was.drawings)
      if (each.closed && rectInsideTol(text, each.box, kSame) &&
          (!around || rectArea(each.box) < rectArea(around->box)))
        around = &each;
    const Places places = placesOf(now);
    if (!around) return findBelowEdge(was, now, places);
    const auto found = places.find(around->visual);
    if (found == places.end()) return;
    std::vector<Rect> outside;
    // A letter outside the box is still fine if it stands on a ground of the same colour, such as
    // the strip of a further line.
    for (const SeenLetter& letter : now.letters)
      if (isAtHome(letter) && !rectInsideTol(letter.body, found->second->box, kSame) &&
          !standsOn(now, letter, around->colour))
        outside.push_back(letter.body);
    add(Harm::Outside, now.page, std::move(outside), 0);
  }

  // A line of it may have gone from one to the other.
  bool standsInColumns() const {
    const std::vector<Rect>& lines = before_.paragraph.lines;
    // Lines that don't overlap the first one in width, or that stand higher than it, can only come
    // from another column. An empty list gives no, and front() isn't called then.
    return std::ranges::any_of(lines, [&](const Rect& line) {
      return !rectOverlapX(toText(line), toText(lines.front())) || toText(line).top > toText(lines.front()).top + kSame;
    });
  }

  // Where each thing stands; of texts their lowest letter does. What stands beside the paragraph goes with its lines.
  std::unordered_map<const void*, Rect> findOthers(const SeenPage& page, const SeenParagraph& paragraph,
                                                   const Rect& beside) const {
    std::unordered_map<const void*, Rect> others;
    // emplace() keeps the first entry for a text, and with letters sorted from the bottom that is
    // its lowest one. The order of the letters matters here.
    for (const SeenLetter& letter : page.letters)
      if (!paragraph.story.contains(letter.text)) others.emplace(letter.text, toText(letter.body));
    for (const SeenDrawing& drawing : page.drawings)
      if (drawing.seen && !paragraph.marks.contains(drawing.visual))
        others.emplace(drawing.visual, toText(drawing.box));
    std::erase_if(others, [&beside](const auto& each) { return rectOverlapY(each.second, beside); });
    return others;
  }

  void findMoved(const SeenPage& was, const SeenPage& now) {
    constexpr std::size_t kMost = 5;  // letters and drawings
    const Rect text = aroundAll(before_.paragraph), textNow = aroundAll(after_.paragraph);
    if (standsInColumns()) return;
    // If the height is the same, nothing has a reason to move. Otherwise what stands below may go
    // down, and only without earlier white is moving upwards excused as well.
    const bool same = std::fabs(text.height() - textNow.height()) < kSame;
    if (!same && !hadWhite(was)) return;
    const auto before = findOthers(was, before_.paragraph, text), after = findOthers(now, after_.paragraph, Rect());
    const auto hasMoved = [&](const void* thing) {
      const auto old = before.find(thing), fresh = after.find(thing);
      if (old == before.end() || fresh == after.end()) return false;
      const Rect &from = old->second, &to = fresh->second;
      const double aside = std::fabs(to.left - from.left), up = to.bottom - from.bottom;
      // After a change in height, only things from above the paragraph that went straight up by
      // more than a point count. One whose bottom goes from 500 to 512 with its left edge
      // unchanged is reported, one that goes down to 488 isn't.
      return same ? std::max(aside, std::fabs(up)) > kSame : from.bottom >= text.top && aside < kSame && up > kSame;
    };
    std::vector<Rect> moved;
    // Counts letters, not texts: once a text has moved, each of its letters adds a place, so a
    // moved text of six letters is over the limit on its own.
    for (const SeenLetter& letter : now.letters)
      if (hasMoved(letter.text)) moved.push_back(letter.body);
    for (const SeenDrawing& drawing : now.drawings)
      if (hasMoved(drawing.visual)) moved.push_back(drawing.box);
    add(Harm::Moved, now.page, std::move(moved), kMost);
  }

  // Members are initialised in this order, and the two fields computed below read before_, so it
  // has to stay in front of them.
  const SeenPages &before_, &after_;
  const int typed_;
  const std::set<long> watermarks_ = findWatermarks(before_);
  const double leading_ = findLeading(before_.paragraph);
  std::vector<FoundHarm> harms_;
};

}  // namespace

// The names are found by the number of the enumerator, so they have to stand in the order of Harm,
// and a new enumerator needs its name at the same position.
const char* nameOf(Harm harm) {
  constexpr const char* kNames[] = {"lost",      "lying",    "crossed",   "covered",  "specks",  "faint", "pressed",
                                    "outside",   "shredded", "resized",   "aside",    "torn",    "left",  "moved",
                                    "scattered", "parted",   "stretched", "unmarked", "wrapped", "astray"};
  return kNames[static_cast<std::size_t>(harm)];
}

// The Judge lives only for this call, and the harms returned hold their own copies of the places,
// so they don't depend on it.
std::vector<FoundHarm> findHarms(const SeenPages& before, const SeenPages& after, int typed) {
  return Judge(before, after, typed).Run();
}

// Gives for example "lost 3, faint 2", in the order of the list, and an empty text if there are no
// harms.
std::string describe(std::span<const FoundHarm> harms) {
  std::string text;
  for (const FoundHarm& each : harms)
    text += (text.empty() ? "" : ", ") + std::string(nameOf(each.harm)) + ' ' + std::to_string(each.count);
  return text;
}
