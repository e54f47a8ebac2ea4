/*
 * Sorts what a page shows into columns of running text, footnotes, and running heads and feet. The
 * constructor reads the page with its surroundings, finds its blocks, and takes out small print at
 * the side before anything is measured. Run then gathers the signs of notes, since addNotes uses
 * them up as it pairs them with notes, and goes through the columns twice: first those of text,
 * then notes and bands that lie across them, which are checked against the boxes of the first
 * pass. Where the columns don't fit together, it returns an empty result, without notes or running
 * texts either.
 */
#include "corvan2/flow/tree/textcolumns.h"

#include <algorithm>
#include <span>

#include "corvan2/page/basics/labels.h"
#include "corvan2/page/columns/columnspeech.h"
#include "corvan2/page/columns/vnkblock.h"
#include "corvan2/page/lines/linefacts.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/sheet/lookaround.h"

namespace {

// Serves for one Run: that uses up the signs and moves the result away. It works on a copy of the
// page, as lines are taken out of its blocks. signs_ points into the words of that copy, so these
// must stay where they are once findSigns has run.
class Reader {
 public:
  explicit Reader(DKPage* page) : read_(*vnkPageRead(page)) {
    const VNKSurroundings around = vnkPageLookAround(read_, kPagesAround);
    result_.lowest = around.lowest;
    result_.last = around.last;
    result_.filled = around.filled;
    result_.loneFirst = around.loneFirst;
    result_.loneLast = around.loneLast;
    vnkPageFindBlocks(read_, around);
    leaveOutSidePrint();
  }

  VNKTextPage Run() {
    findSigns();
    for (std::uint32_t i = 0; i < read_.blocks.size(); ++i)
      if (block(i).kind == VNKBlockKind::Running) add(i, result_.running);
    std::vector<Rect> boxes;
    std::vector<VNKColumnSpeech> speeches;
    for (const VNKColumn& column : read_.columns) {
      if (isAcross(column) || areNotes(column)) continue;
      const double left = findLeft(column);
      result_.columns.emplace_back(left, column.box.right - left);
      boxes.push_back(column.box);
      const VNKColumnSpeech speech = vnkColumnReadSpeech(read_, column);
      const auto isUnlike = [&speech](const VNKColumnSpeech& other) { return speech.IsUnlike(other); };
      if (std::ranges::any_of(speeches, isUnlike)) return {};
      speeches.push_back(speech);
      // The column was just appended, so its index is the size less one. A block of notes may
      // still end up among the things of the column, when addNotes finds no sign for it.
      for (const std::uint32_t i : column.blocks)
        isNote(i) && isAtFoot(column, i) ? addNotes(i, result_.columns.size() - 1)
                                         : add(i, result_.columns.back().things);
      for (const std::uint32_t i : column.blocks) result_.columns.back().lines += block(i).lines.size();
    }
    for (const VNKColumn& column : read_.columns) {
      if (areNotes(column)) {
        for (const std::uint32_t i : column.blocks) addNotes(i, {});
      } else if (isAcross(column)) {
        // A band may lie above the columns, but not below the head of one. Heights grow upwards:
        // for a column whose top is at 700, a band with its bottom at 698 passes, as the limit is
        // 697, and one at 690 leaves the page without columns.
        for (std::size_t i = 0; i < boxes.size(); ++i) {
          if (column.box.bottom < boxes[i].top - kSame) return {};
          result_.columns[i].under = true;
        }
      }
    }
    // Text goes on from one column to the next only where they are beside each other, so two that
    // share some of their width spoil the result.
    for (std::size_t i = 0; i < boxes.size(); ++i)
      for (std::size_t j = 0; j < i; ++j)
        if (rectOverlapX(boxes[i], boxes[j])) return {};
    return std::move(result_);
  }

 private:
  static constexpr double kSame = 3;  // points

  const VNKBlock& block(std::uint32_t i) const { return read_.blocks[i]; }
  bool isNote(std::uint32_t i) const { return block(i).kind == VNKBlockKind::Note && block(i).placed; }
  // Those of a table stand right below it, and text or a figure below them.
  bool isAtFoot(const VNKColumn& column, std::uint32_t note) const {
    const auto lowest = [this](std::uint32_t i) { return read_.lines[block(i).lines.back()].base; };
    // The last lines are compared, and a lower one has a smaller base. Blocks without lines, such
    // as a mere drawing, don't count, and are sorted out before back() would need a line.
    return std::ranges::none_of(column.blocks, [&](std::uint32_t i) {
      return !isNote(i) && !block(i).lines.empty() && !block(note).lines.empty() && lowest(i) < lowest(note);
    });
  }
  // Short ones are read as text that is placed there.
  bool areNotes(const VNKColumn& column) const {
    // A column without blocks would pass here as notes; leaveOutSidePrint has dropped such columns
    // before.
    return std::ranges::all_of(column.blocks, [this](std::uint32_t i) { return isNote(i); }) ||
           (isAcross(column) &&
            std::ranges::all_of(column.blocks, [this](std::uint32_t i) { return block(i).placed; }) &&
            std::ranges::all_of(read_.columns, [&](const VNKColumn& each) { return each.box.top >= column.box.top; }));
  }

  // Whether a text is small print at the side of the longest one, such as who wrote it: that keeps its place on the
  // paper.
  bool isSidePrint(const VNKGalley& galley, const VNKGalley& longest) const {
    constexpr double kSmaller = 0.9, kNarrow = 0.7;
    const auto isSmaller = [&](const VNKGalley& each) {
      return read_.lines[each.lines.back()].size < kSmaller * read_.lines[longest.lines.back()].size;
    };
    // Text of full size in the same stretch of the page makes the small one a part of that column,
    // such as a caption. The longest galley counts here too, so what overlaps its width is never
    // side print.
    const auto isInColumn = [&](const VNKGalley& each) {
      return rectOverlapX(each.box, galley.box) && rectOverlapY(each.box, longest.box) && !isSmaller(each);
    };
    // Beside a longest text of 10 points and a width of 300, print has to be smaller than 9 points
    // and narrower than 210.
    return rectOverlapY(galley.box, longest.box) && isSmaller(galley) &&
           galley.box.width() < kNarrow * longest.box.width() && std::ranges::none_of(read_.galleys, isInColumn);
  }

  void leaveOutSidePrint() {
    std::unordered_set<std::uint32_t> print;
    const auto longest =
        std::ranges::max_element(read_.galleys, {}, [](const VNKGalley& galley) { return galley.lines.size(); });
    // Without galleys there is no longest one, but then this loop doesn't run, and nothing is read
    // through the end iterator.
    for (const VNKGalley& galley : read_.galleys)
      if (isSidePrint(galley, *longest)) print.insert(galley.lines.begin(), galley.lines.end());
    for (VNKColumn& column : read_.columns) {
      std::size_t gone = 0;
      // Blocks lose their lines but stay in the list of the page, since columns and parts refer to
      // them by index.
      for (const std::uint32_t i : column.blocks)
        gone += std::erase_if(read_.blocks[i].lines, [&print](std::uint32_t line) { return print.contains(line); });
      if (gone == 0) continue;
      std::erase_if(column.blocks, [this](std::uint32_t i) { return block(i).lines.empty(); });
      if (!column.blocks.empty()) column.box.left = findLeft(column);
    }
    std::erase_if(read_.columns, [](const VNKColumn& column) { return column.blocks.empty(); });
  }

  // Whether it stands above or below others that are beside each other.
  bool isAcross(const VNKColumn& column) const {
    // A title from 50 to 550 overlaps columns from 50 to 290 and from 310 to 550, which don't
    // overlap each other: so it lies across. Over a single column it doesn't.
    std::vector<const VNKColumn*> under;
    for (const VNKColumn& other : read_.columns)
      if (&other != &column && rectOverlapX(other.box, column.box)) under.push_back(&other);
    return std::ranges::any_of(under, [&under](const VNKColumn* one) {
      return std::ranges::any_of(under, [one](const VNKColumn* other) { return !rectOverlapX(one->box, other->box); });
    });
  }

  // Of its lines: grounds and signs may hang out of one column and not of the next.
  double findLeft(const VNKColumn& column) const {
    constexpr double kSameLeft = 0.5;  // points
    std::vector<double> lefts;
    for (const std::uint32_t i : column.blocks)
      for (const std::uint32_t line : block(i).lines) lefts.push_back(read_.lines[line].left);
    std::ranges::sort(lefts);
    // The leftmost edge that two lines share, so that one line hanging out doesn't count: 68, 72,
    // 72.3 and 90 give 72. Where no two agree, the box has to do.
    const auto two =
        std::ranges::adjacent_find(lefts, [](double left, double next) { return next - left < kSameLeft; });
    return two == lefts.end() ? column.box.left : *two;
  }

  void findSigns() {
    for (const VNKBlock& each : read_.blocks)
      if (each.kind != VNKBlockKind::Note && each.kind != VNKBlockKind::Table && each.column >= 0)
        for (const std::uint32_t i : each.lines) {
          const VNKLine& line = read_.lines[i];
          // Starts behind the first word, as a mark at the head of a line has no text before it
          // there. A mark that is alone on its line is looked at below.
          for (std::size_t at = 1; at < line.words.size(); ++at)
            if (vnkLineHasNote(read_, line, line.words[at])) signs_.push_back(&read_.words[line.words[at]]);
          // One may have had no room behind its text.
          const VNKWord& first = read_.words[line.words.front()];
          if (line.words.size() == 1 && vnkIsNoteMark(vnkWordText(read_, first))) signs_.push_back(&first);
        }
  }

  void addLine(std::uint32_t i, std::unordered_set<const DKVisual*>& things) const {
    for (const std::uint32_t word : read_.lines[i].words) things.insert(read_.words[word].text);
  }

  void add(std::uint32_t i, std::unordered_set<const DKVisual*>& things) const {
    // Parts are blocks themselves, so what they hold is added by the same way down. Things are a
    // set: what is reached twice counts once.
    things.insert(block(i).drawn.begin(), block(i).drawn.end());
    for (const std::uint32_t line : block(i).lines) addLine(line, things);
    for (const std::uint32_t part : block(i).parts) add(part, things);
  }

  void addNotes(std::uint32_t i, std::optional<std::size_t> column) {
    const std::size_t first = result_.notes.size();
    bool begins = true;
    for (const std::uint32_t number : block(i).lines) {
      const istrview label = vnkWordText(read_, read_.words[read_.lines[number].words.front()]);
      const auto sign =
          std::ranges::find_if(signs_, [&](const VNKWord* each) { return vnkWordText(read_, *each) == label; });
      // The first line begins a note even without a sign; later ones do so only where their first
      // word is a sign still waiting, and otherwise go on with the note above. With signs 1 and 2,
      // lines that begin with "1", "see" and "2" make two notes, the first of two lines.
      if (begins || sign != signs_.end())
        result_.notes.push_back({istr(label), sign == signs_.end() ? nullptr : (*sign)->text, column});
      // Each sign serves one note, so that a label used again on the page finds the next sign of
      // that name. It has to go after its text was taken for the note.
      if (sign != signs_.end()) signs_.erase(sign);
      if (begins) result_.notes.back().things.insert(block(i).drawn.begin(), block(i).drawn.end());
      addLine(number, result_.notes.back().things);
      begins = false;
    }
    // Taken after the loop, since adding notes may move them in memory. When the block is given
    // back to its column, no sign was found, so none has been used up for it.
    const auto notes = std::span(result_.notes).subspan(first);
    if (!column || std::ranges::any_of(notes, &VNKFootnote::sign)) return;
    result_.notes.resize(first);  // they belong to a table
    add(i, result_.columns[*column].things);
  }

  VNKPage read_;
  std::vector<const VNKWord*> signs_;  ///< whose notes weren't found yet
  VNKTextPage result_;
};

}  // namespace

VNKTextPage vnkPageReadColumns(DKPage* page) {
  return Reader(page).Run();
}
