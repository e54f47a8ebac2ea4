// Texts whose pages look as in the document. What stands there is told by the style:
//
//   [PAGE]
//   Layout =lines;      each line in its place, and in it each word; a picture of the rest lies behind
//   Layout =frames;     each frame in its place, with paragraphs that people can go on writing
//   Layout =letters;    plain letters on a grid, as on a typewriter
//
// In the first two `item` of the scene is the line, the word or the frame, so that POSX, WIDTH and the like tell of it.
#include <algorithm>
#include <cmath>

#include "global/vnkerror.h"
#include "global/vnkmiddle.h"
#include "global/vnkprogress.h"
#include "talvek3/writers/exportframes.h"
#include "talvek3/writers/styledtext.h"

namespace {

// Writes a page in one of three ways, which share the scene: each method sets the item, paragraph
// and letters it is about before it puts markup, and the markup is filled in from there. The scene
// holds plain pointers, often to locals, so they have to be set anew before the next markup is
// put.
class LaidWriter : public StyledText {
 public:
  using StyledText::StyledText;

 private:
  void writeBody() override {
    allLooks_ = true;
    const std::string& kind = style_.GetText("PAGE", "Layout");
    lineBreak_ = &style_.GetText("PARA", "Forced Break");
    // Half of the progress is shared out among the pages; the 1 keeps content without pages from
    // dividing by 0.
    const double step = progress_.total() / 2 / static_cast<double>(std::max<std::size_t>(content_.pages.size(), 1));
    std::size_t index = 0;
    constexpr ExportSteps kExact{.size = 0.1};
    const ExportFrameFinder frames(content_, exportWordAscent, kind == "lines" ? kExact : ExportSteps{});
    if (kind == "frames") scene_.widths = &frames.letters();
    fail(exportForEachPage(content_, [&](const VNKPageLook& page, std::span<const DItem> items) -> int {
      if (progress_.Add(step) || progress_.CheckCancel()) return VNK_CANCEL;
      DItem whole;
      // Stands for the page as a whole, with a box from corner to corner, so that the markup of
      // the page can ask for its size like that of any item.
      whole.page = page.page;
      whole.box = {page.height, 0, 0, page.width};
      scene_.item = &whole;
      scene_.page = &page;
      findSection(page.page);
      // The break goes between pages, so the first one gets none.
      if (index++ > 0) putStart(style_.GetMarkup("PAGE BREAK"));
      putStart(style_.GetMarkup("PAGE"));
      out_ += pageHead_;
      // Any name besides "letters" and "frames" is written as lines, but only "lines" itself gets
      // the exact steps and a ground made for words.
      if (kind == "letters") {
        writeGrid(page, items);
      } else {
        writeGround(whole, kind == "lines" ? ExportOver::Words : ExportOver::Upright);
        kind == "frames" ? writeFrames(frames, items) : writeLines(frames.widths(), items);
      }
      // The layouts leave the item at a line or frame of their own that is gone by now, while what
      // closes the page is again about the page.
      scene_.item = &whole;
      endLetters("Page");
      out_ += pageFoot_;
      putEnd(style_.GetMarkup("PAGE"));
      scene_.item = nullptr;
      scene_.page = nullptr;
      return error_;
    }));
  }

  void findSection(int page) {
    // The pages of a section must be sorted for this search. If several sections have the page,
    // the last wins; if none has it, the section of the page before stays.
    for (std::size_t i = 0; i < scene_.sections.size(); ++i)
      if (std::ranges::binary_search(scene_.sections[i].pages, page)) scene_.section = i;
  }

  // What a page shows besides its text.
  void writeGround(const DItem& page, ExportOver over) {
    // Without a document, or if the style has no markup for a ground, nothing is drawn at all.
    if (!scene_.doc || style_.GetMarkup("GROUND").start.empty()) return;
    ExportPicture picture;
    const int error = exportDrawGround(scene_.doc, page.page, over, progress_, picture);
    fail(error);
    // An empty picture is no error: the page then has no ground.
    if (error || picture.bytes.empty()) return;
    DItem ground = page;
    ground.what = PictureInfo{};
    putPicture(ground, "GROUND", picture);
  }

  // ---- Lines and their words

  void writeLines(const ExportLetterWidths& widths, std::span<const DItem> items) {
    for (const DItem& item : items) {
      const ParaInfo* para = std::get_if<ParaInfo>(&item.what);
      if (!para) {
        putTargets(item);
        continue;
      }
      scene_.para = para;
      bool first = true;
      std::size_t run = 0, letters = 0;
      for (const LinePlace& line : para->lines) {
        if (line.words.empty()) continue;
        const CharStyle& largest = largestOf(*para, line);
        scene_.letters = &largest;
        DItem place = item;  // from where the middle of its letters begins
        // Moves the start from the baseline by part of the letter size, at right angles to the
        // line: straight up for a turn of 0, to the left for 90 degrees. Vertical text is not
        // moved.
        const double up = para->vertical ? 0 : kHalfAscent * largest.size, angle = degToRad(item.turn);
        const Point start{line.start.x - up * std::sin(angle), line.start.y + up * std::cos(angle)};
        // The box is that of the line before its turn: its width to the right, its letter size
        // downwards. The turn itself stays in the copied item.
        place.box = {start.y, start.x, start.y - largest.size, start.x + line.width};
        scene_.item = &place;
        putStart(style_.GetMarkup("LINE"));
        // The targets of the item go into the first line that has words, and only there.
        if (std::exchange(first, false)) putTargets(item);
        std::vector<Piece> pieces;
        for (const WordPlace& word : line.words)
          addPieces(widths, *para, exportGetWordParts(*para, word, run, letters), word, pieces);
        writePieces(*para, pieces);
        putEnd(style_.GetMarkup("LINE"));
      }
      scene_.para = nullptr;
    }
  }

  // The line must have words. A run counts if it shares a letter with the line: for letters 20 to
  // 45, a run from 40 to 60 does, one that begins at 45 doesn't. Of equal sizes the first run
  // wins; the usual letters serve if none has a size above 0.
  const CharStyle& largestOf(const ParaInfo& para, const LinePlace& line) const {
    const CharStyle* largest = &scene_.usual[0].letters;
    std::size_t at = 0;
    double size = 0;
    for (const TextRun& run : para.runs) {
      const CharStyle& style = content_.styles[static_cast<std::size_t>(run.style)];
      const bool inLine = at < line.words.back().end && at + run.text.size() > line.words.front().first;
      if (inLine && style.size > size) largest = &style, size = style.size;
      at += run.text.size();
    }
    return *largest;
  }

  // A word, or a part of it that is raised or lowered.
  struct Piece {
    WordPlace place;
    double stretch = 1;  // so that its letters are as wide as they were
  };

  // Cuts a word where raised or lowered parts meet the others, and finds for each piece how far
  // its letters must be stretched to fill the width they had. Neighbouring parts of the same kind
  // end up in one piece.
  void addPieces(const ExportLetterWidths& widths, const ParaInfo& para, const std::vector<ExportWordPart>& parts,
                 const WordPlace& word, std::vector<Piece>& pieces) const {
    constexpr double kSame = 0.01, kLeast = 0.4, kMost = 2.5;
    constexpr double kOnLine = 0.5;  // points
    const auto isRaised = [this](const ExportWordPart& part) {
      return content_.styles[static_cast<std::size_t>(part.look)].script != 0;
    };
    double letters = 0, raised = 0;  // the widths of both
    bool known = !parts.empty();
    for (const ExportWordPart& part : parts) {
      const double own = para.vertical ? 0 : widths.GetOwn(part.look, part.letters);
      // A single part without a width makes the sum useless, so the whole word then stays in one
      // piece with no stretch. Vertical text takes that way too, as its widths are set to 0.
      known = known && own > 0;
      isRaised(part) ? raised += own : letters += own;
    }
    const double lift = para.vertical || std::fabs(word.up) < kOnLine ? 0 : word.up, width = word.right - word.left;
    const bool alone = word.end - word.first == 1;  // in a comb its cell is known, not its width
    if (!known || width <= 0 || alone) {
      pieces.push_back({word});
      // Markup raises such parts already, and a lift on top of that would move them twice.
      pieces.back().place.up = std::ranges::any_of(parts, isRaised) ? 0 : lift;
      return;
    }
    // The others are known to be as wide as their like; what is left is that of the raised ones.
    double stretch = width / (letters + raised), small = stretch;
    if (letters > 0 && raised > 0) {
      double rest = width;
      for (const ExportWordPart& part : parts)
        if (!isRaised(part)) rest -= widths.Get(part.look, part.letters);
      // If the usual widths of the others add up to 52 in that word, 8 are left for the raised
      // ones: small becomes 0.8 and stretch 1.3, which fills 60 again. A rest outside 0.4 to 2.5
      // times their own width is not believed, and the shared stretch stays.
      if (rest > kLeast * raised && rest < kMost * raised) {
        small = rest / raised;
        stretch = (width - rest) / letters;
      }
    }
    WordPlace place{word.first, word.first, word.left, word.left};
    for (std::size_t i = 0; i < parts.size(); ++i) {
      const bool up = isRaised(parts[i]);
      place.end += static_cast<std::uint32_t>(parts[i].letters.size());
      place.right += widths.GetOwn(parts[i].look, parts[i].letters) * (up ? small : stretch);
      if (i + 1 < parts.size() && isRaised(parts[i + 1]) == up) continue;
      // Only the stretch is kept within limits, not the place, so the pieces still end where the
      // word does. What differs from 1 by less than a hundredth becomes exactly 1.
      const double by = std::clamp(up ? small : stretch, kLeast, kMost);
      place.up = up ? 0 : lift;  // markup raises the others
      pieces.push_back({place, std::fabs(by - 1) < kSame ? 1 : by});
      place = {place.end, place.end, place.right, place.right};
    }
  }

  // Each is as wide as up to the next one, so that no font moves those behind it.
  void writePieces(const ParaInfo& para, const std::vector<Piece>& pieces) {
    // The line that writeLines has set; the places of words count from its left edge. The item is
    // put back to it after each piece, as `place` ends with the loop.
    const DItem& outer = *scene_.item;
    for (std::size_t i = 0; i < pieces.size(); ++i) {
      const WordPlace& word = pieces[i].place;
      const bool last = i + 1 == pieces.size();
      const double right = last ? word.right : pieces[i + 1].place.left;
      DItem place = outer;
      place.box.left = outer.box.left + word.left;
      // If the next piece begins further left than this one, the width becomes 0 rather than
      // negative.
      place.box.right = outer.box.left + std::max(right, word.left);
      scene_.item = &place;
      scene_.fit = pieces[i].stretch;
      scene_.up = word.up;
      putStart(style_.GetMarkup("WORD"));
      // Letters go up to where the next piece begins, so blanks between two words are written with
      // the first of them.
      writeLetters(para, word.first, last ? word.end : pieces[i + 1].place.first);
      endLetters("Word");
      putEnd(style_.GetMarkup("WORD"));
      scene_.item = &outer;
    }
    // Fit and lift belong to pieces only; left as they are, they would also apply to what is
    // written next.
    scene_.fit = 1;
    scene_.up = 0;
  }

  // ---- Frames

  void writeFrames(const ExportFrameFinder& finder, std::span<const DItem> items) {
    for (ExportFrame& frame : finder.Find(items)) {
      // Slanted frames get no markup of their own, only their targets, so that these aren't lost.
      if (exportIsSlanted(frame.turn)) {
        for (const DItem& item : frame.items) putTargets(item);
        continue;
      }
      // Has to come before the box and the turn of the frame are copied into `place`.
      exportTurnByQuarters(frame);
      DItem place = frame.items.front();
      place.box = frame.box;
      place.turn = frame.turn;
      scene_.item = &place;
      putStart(style_.GetMarkup("GALLEY"));
      for (std::size_t i = 0; i < frame.items.size(); ++i) {
        const DItem& item = frame.items[i];
        // A frame must hold at least one item and nothing but paragraphs, with one fit for each;
        // std::get throws on another kind.
        const ParaInfo& para = std::get<ParaInfo>(item.what);
        scene_.fit = frame.fits[i];
        scene_.para = &para;
        scene_.letters = &scene_.usual[0].letters;
        // A twip is a twentieth of a point: 6 points make 120.
        scene_.after = twips(para.props.spaceAfter);
        putStart(style_.GetMarkup("PARA"));
        putTargets(item);
        // The label is not among the runs, so it is written first, as a paragraph of one run.
        if (!para.label.empty()) {
          ParaInfo label;
          label.runs = {exportGetLabel(para)};
          writeRuns(label);
        }
        writeRuns(para);
        endLetters("Paragraph");
        putEnd(style_.GetMarkup("PARA"));
        scene_.para = nullptr;
      }
      endLetters("Galley");
      putEnd(style_.GetMarkup("GALLEY"));
    }
  }

  // ---- Letters on a grid

  struct GridLine {
    const ParaInfo* para;
    const LinePlace* line;
    double x, y;
    std::size_t first, end;       ///< letters
    const DItem* item = nullptr;  ///< that begins here
  };

  // Cuts the lines of all paragraphs into pieces, gathers those at about the same height into
  // rows, and writes the rows from top to bottom. Blanks and empty lines stand for the distances.
  void writeGrid(const VNKPageLook& page, std::span<const DItem> items) {
    std::vector<GridLine> lines = gridLines(items);
    // Items without a piece, such as pictures or paragraphs without words, would never come up in
    // a row, so their targets go first. The others follow in writeRow.
    for (const DItem& item : items)
      if (!item.targets.empty() && std::ranges::find(lines, &item, &GridLine::item) == lines.end()) putTargets(item);
    // What comes next needs at least one piece, for the smallest x as well as for the middle
    // height.
    if (lines.empty()) return;
    const double width = letterWidth(lines), height = lineHeight(lines);
    const double left = std::ranges::min(lines, {}, &GridLine::x).x;
    // Baselines that are nearly the same make a row.
    std::ranges::stable_sort(lines, std::greater(), &GridLine::y);
    double last = page.height - std::max(page.top, 0.0);
    for (std::size_t i = 0; i < lines.size();) {
      std::size_t end = i;
      while (end < lines.size() && lines[i].y - lines[end].y < height / 3) ++end;
      constexpr double kMostEmpty = 5;
      const double empty = i == 0 ? 0 : std::clamp(std::floor((last - lines[i].y) / height + 0.3) - 1, 0.0, kMostEmpty);
      for (int n = 0; n < static_cast<int>(empty); ++n) out_ += '\n';
      // Taken before the sort by x, which may put another piece of the row at this place.
      last = lines[i].y;
      std::ranges::stable_sort(lines.begin() + static_cast<std::ptrdiff_t>(i),
                               lines.begin() + static_cast<std::ptrdiff_t>(end), {}, &GridLine::x);
      writeRow(std::span(lines).subspan(i, end - i), left, width);
      i = end;
    }
  }

  // Lines fall into pieces where more than two blanks are between words.
  std::vector<GridLine> gridLines(std::span<const DItem> items) const {
    constexpr double kGap = 2.5;  // widths of a blank
    std::vector<GridLine> lines;
    for (const DItem& item : items) {
      const ParaInfo* para = std::get_if<ParaInfo>(&item.what);
      if (!para) continue;
      // A blank is taken as a quarter of the letter size: at 12 points, words less than 7.5 apart
      // stay in one piece.
      const double blank = exportGetSize(content_, *para) / 4 * kGap;
      const std::size_t first = lines.size();
      for (const LinePlace& line : para->lines) {
        for (std::size_t i = 0; i < line.words.size(); ++i) {
          const WordPlace& word = line.words[i];
          if (i > 0 && word.left - line.words[i - 1].right < blank)
            lines.back().end = word.end;
          else
            lines.push_back({para, &line, line.start.x + word.left, line.start.y, word.first, word.end});
        }
      }
      // Only the first piece of a paragraph carries the item, so its targets are written once.
      if (first < lines.size()) lines[first].item = &item;
    }
    return lines;
  }

  double letterWidth(const std::vector<GridLine>& lines) const {
    std::vector<double> widths;
    for (const GridLine& line : lines) {
      // Counts blanks too, over the whole line rather than the piece. Lines of fewer than 10
      // letters say too little about the width.
      const std::size_t count = line.line->words.back().end - line.line->words.front().first;
      constexpr std::size_t kLeast = 10;
      if (count >= kLeast && line.line->width > 0) widths.push_back(line.line->width / static_cast<double>(count));
    }
    constexpr double kUsual = 6;
    if (widths.empty()) return kUsual;
    // The lower quarter, not the middle: of 8 widths the third smallest. A small width puts
    // columns further apart and so leaves room for lines with narrow letters.
    const auto middle = widths.begin() + static_cast<std::ptrdiff_t>(widths.size() / 4);
    std::ranges::nth_element(widths, middle);
    return std::max(*middle, 1.0);
  }

  double lineHeight(const std::vector<GridLine>& lines) const {
    std::vector<double> heights;
    for (const GridLine& line : lines) heights.push_back(exportGetLeading(content_, *line.para));
    // At least 1, as writeGrid divides by it, and a row needs a height above 0 to take in even its
    // own first piece.
    return std::max(vnkGetMiddle(std::move(heights)), 1.0);
  }

  void writeRow(std::span<const GridLine> row, double left, double width) {
    std::size_t column = 0;
    for (const GridLine& line : row) {
      // With left at 72 and letters 6 wide, a piece at 180 begins in column 18.
      const auto wanted = static_cast<std::size_t>(std::max(std::floor((line.x - left) / width + 0.5), 0.0));
      // If the pieces before have already passed that column, one blank still keeps the two apart.
      const std::size_t blanks = wanted > column ? wanted - column : column > 0 ? 1 : 0;
      out_.append(blanks, ' ');
      column += blanks + (line.end - line.first);
      scene_.para = line.para;
      if (line.item) putTargets(*line.item);
      writeLetters(*line.para, line.first, line.end);
      endLetters("Word");
      scene_.para = nullptr;
    }
    out_ += '\n';
  }
};

}  // namespace

int exportMakeLaid(std::string_view style, DKDoc* doc, const VNKContent& content, const ExportSettings& settings,
                   const std::string& path, VNKProgress& progress, const ExportSavePicture& save, std::string& text) {
  return LaidWriter(doc, content, settings, path, progress, save).Run(style, text);
}
