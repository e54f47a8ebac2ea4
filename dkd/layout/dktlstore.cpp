/*
 * Writes a story's layout into the records that its frames and text objects carry: how frames are
 * chained, which frame and paragraph a text belongs to, and what stood between it and the text
 * before. Frames are prepared first, because texts point to their records. Then one pass over the
 * lines, in story order, gathers line ends, blanks and hyphens after each line and hands them to
 * the next text, or to the frame when it is left. After an edit, old and new records are compared,
 * and pages are told of texts whose records differ.
 */
#include "dkd/layout/dktlstore.h"

#include <algorithm>
#include <vector>

#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkemptyframes.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dkstylestore.h"
#include "dkd/layout/dktlmake.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlreading.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"
#include "global/ichartype.h"

namespace {

class Store {
 public:
  Store(DKTLStory& story, bool edited) : story_(story), doc_(story.pages.front().page->doc), edited_(edited) {}

  void Run() {
    prepareFrames();
    // A story that goes on from something before it starts as if a line had wrapped; otherwise the
    // first frame's `lineBefore` stays empty.
    if (story_.openBefore) last_ = DKTLLineEnd::Wrap;
    for (const DKTLLine& line : story_.lines) {
      if (line.galley != galley_) enter(line.galley);
      if (!line.texts.empty()) storeLine(line);
      endLine(line);
    }
    leave();
    if (!edited_) return;
    // Has to wait for the last `leave()`, which fills in `emptyBehind` and `lastLine`.
    findChangedFrames();
    dkTLStoreEmptyFrames(story_);
  }

 private:
  VNKChain& poolOf(const DKTLGalley& galley) const { return dkPageGetContent(galley.page)->pool; }

  // Place, tabs, mark and reading aren't compared, so a difference in these alone doesn't count as
  // a change here.
  static bool saysTheSame(const DKTextLayout& a, const DKTextLayout& b) {
    return a.frame == b.frame && a.para == b.para && a.lineBefore == b.lineBefore && a.ends == b.ends &&
           a.blanksBefore == b.blanksBefore;
  }
  static bool saysTheSame(const DKTextFrame& a, const DKTextFrame& b) {
    constexpr double kSame = 0.001;
    for (int i = 0; i < 4; ++i) {
      if (!pointsNear(a.quad.p[i], b.quad.p[i], kSame)) return false;
    }
    return a.next == b.next && a.previous == b.previous && a.lastLine == b.lastLine && a.emptyBehind == b.emptyBehind &&
           a.overset == b.overset && a.others == b.others;
  }
  // A changed frame is reported through one of its texts; frames without a stored text are passed
  // over.
  void findChangedFrames() {
    for (std::size_t i = 0; i < story_.galleys.size(); ++i) {
      const DKTLGalley& galley = story_.galleys[i];
      if (shows_[i] && !saysTheSame(before_[i], *galley.stored)) dkVisSetChanged(galley.page, shows_[i]);
    }
  }

  void prepareFrames() {
    stored_.assign(story_.galleys.size(), true);
    shows_.assign(story_.galleys.size(), nullptr);
    // One line that shares objects with another is enough to leave all texts of its frame without
    // a layout.
    for (const DKTLLine& line : story_.lines) {
      if (dkTLLineIsShared(story_, line)) stored_[line.galley] = false;
    }
    // All ids must exist before the next loop, as `link` reads those of both neighbours.
    for (DKTLGalley& galley : story_.galleys) {
      if (!galley.id || !galley.stored) galley.stored = poolOf(galley).New<DKTextFrame>();
      if (!galley.id) galley.id = dkDocNextGID(doc_);
    }
    for (std::size_t i = 0; i < story_.galleys.size(); ++i) {
      const DKTLGalley& galley = story_.galleys[i];
      DKTextFrame& frame = *galley.stored;
      // Copied before anything is overwritten, for the comparison in `findChangedFrames`.
      before_.push_back(frame);
      frame.id = galley.id;
      frame.quad = dkQuadTransform(quadFromRect(galley.box), galley.turn);
      frame.overset = galley.overset;
      frame.others = galley.dict;
      frame.texts = 0;
      frame.lineBefore = frame.lastLine = {};
      frame.emptyBehind = 0;
      link(galley, i > 0 ? &story_.galleys[i - 1] : nullptr, frame.previous, frame.previousPage);
      link(galley, i + 1 < story_.galleys.size() ? &story_.galleys[i + 1] : nullptr, frame.next, frame.nextPage);
    }
  }
  static void link(const DKTLGalley& galley, const DKTLGalley* other, std::int64_t& id, DKRef& page) {
    id = other ? other->id : 0;
    // The page is named just for a neighbour on another page; 0 stands for the same page or no
    // neighbour.
    page = other && other->page != galley.page ? other->page->ref : 0;
  }

  void enter(std::uint32_t galley) {
    leave();
    galley_ = galley;
    story_.galleys[galley].stored->lineBefore = last_;
    first_ = true;
    ends_ = 0;
    hyphen_ = false;
    blanks_ = 0;
  }
  // Without a text in the frame, each counted end is an empty line. With one, the first end is
  // that of the text's own line: a paragraph's last line and two empty paragraphs give `ends_` 3
  // and `emptyBehind` 2.
  void leave() {
    if (galley_ == kNone) return;
    DKTextFrame& frame = *story_.galleys[galley_].stored;
    // The last text ends with one of them.
    frame.emptyBehind = static_cast<std::uint16_t>(std::max(ends_ - (first_ ? 0 : 1), 0));
    const bool open = story_.openBehind && galley_ + 1 == story_.galleys.size();
    if (frame.next || open) frame.lastLine = last_;
  }

  // Lines without a text are empty; the next text tells of them.
  void endLine(const DKTLLine& line) {
    const std::uint16_t flags = line.end > line.first ? story_.chars[line.end - 1].flags : 0;
    hyphen_ = flags & DKTL_SOFT_HYPHEN || line.hyphen > 0 || endsInWord(line);
    blanks_ = blanksBehind(line);
    last_ = flags & DKTL_PARA_END     ? DKTLLineEnd::Para
            : flags & DKTL_LINE_BREAK ? DKTLLineEnd::Break
            : hyphen_                 ? DKTLLineEnd::Hyphen
                                      : DKTLLineEnd::Wrap;
    // Relies on the order of DKTLLineEnd: wraps and hyphens lie below Break and aren't counted. An
    // empty `end_` is less than any value, so `max` takes `last_` then.
    if (last_ < DKTLLineEnd::Break) return;
    ++ends_;
    end_ = std::max(end_, last_);
  }

  // A word may be parted without a hyphen.
  bool endsInWord(const DKTLLine& line) const {
    constexpr std::uint16_t kEnds = DKTL_GAP | DKTL_BLANK | DKTL_PARA_END | DKTL_LINE_BREAK | DKTL_MAY_END | DKTL_TAB;
    // DKTL_MAY_END matters just on the line's last character; on the next one it doesn't keep the
    // two from being one word.
    return line.end > line.first && line.end < story_.chars.size() && !(story_.chars[line.end - 1].flags & kEnds) &&
           !(story_.chars[line.end].flags & kEnds & ~DKTL_MAY_END);
  }

  // One blank that isn't shown is found by itself, unless the line could end there without one.
  std::uint8_t blanksBehind(const DKTLLine& line) const {
    std::uint32_t end = line.end;
    while (end > line.first && story_.chars[end - 1].flags & (DKTL_GAP | DKTL_BLANK)) --end;
    const std::uint32_t blanks = line.end - end;
    if (end == line.first || blanks == 0) return 0;
    const bool tab = line.end < story_.chars.size() && story_.chars[line.end].flags & DKTL_TAB;
    const bool usual = blanks == 1 && !tab && !(story_.chars[end - 1].flags & DKTL_MAY_END);
    if (usual) return 0;
    // Blanks that the objects show needn't be noted: three behind the word, one of them shown,
    // give 2. The inner `min` keeps the unsigned difference from wrapping around, the outer one
    // keeps it within a byte.
    return static_cast<std::uint8_t>(std::min(blanks - std::min(blanks, shownBlanks(line)), 100U));
  }
  static std::uint32_t shownBlanks(const DKTLLine& line) {
    std::uint32_t count = 0;
    if (line.texts.empty()) return count;
    const DKText* text = line.texts.back();
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      const istr read = dkTextOfCode(text->font, c.code, c.length);
      // Any other character, or a code without text, starts the count again, so what remains is
      // the run of blanks at the end.
      count = !read.empty() && vnkIsSpace(static_cast<char32_t>(read[0])) ? count + 1 : 0;
    });
    return count;
  }

  void storeLine(const DKTLLine& line) {
    // `para_` only moves forward, which needs lines in the order of their characters.
    const DKTLGalley& galley = story_.galleys[line.galley];
    while (para_ + 1 < story_.paras.size() && story_.paras[para_].end <= line.first) ++para_;
    DKTextLayout layout{galley.stored, dictOf(story_.paras[para_], line), {}, 0, blanks_, {}};
    // `hyphen_` and `blanks_` still tell of the line before; `endLine` sets them for this one
    // afterwards.
    layout.lineBefore = ends_ > 0 ? end_ : hyphen_ ? DKTLLineEnd::Hyphen : DKTLLineEnd::Wrap;
    layout.ends = static_cast<std::uint16_t>(std::min(ends_, 255));
    const auto isNoted = [](const DKText* text) { return text->layout != nullptr; };  // by dkTLShow, or in the file
    if (stored_[line.galley] && std::none_of(line.texts.begin(), line.texts.end(), isNoted))
      dkTLNotePlaces(story_, line);
    for (DKText* text : line.texts) {
      if (!stored_[line.galley]) {
        text->layout = nullptr;
        continue;
      }
      layout.place = {text->matrix.e, text->matrix.f};
      // The record is overwritten as a whole below, so what was noted in it earlier is carried
      // over first.
      layout.tabsBefore = text->layout ? text->layout->tabsBefore : 0;  // dkTLShow has noted these
      layout.mark = text->layout ? text->layout->mark : u'\0';
      layout.reading = text->layout ? text->layout->reading : nullptr;
      if (!text->layout) text->layout = poolOf(galley).New<DKTextLayout>();
      if (edited_ && !saysTheSame(*text->layout, layout)) dkVisSetChanged(galley.page, text);
      *text->layout = layout;
      shows_[line.galley] = text;
      // What came before the line is told by its first text alone; the others get empty values.
      layout.lineBefore.reset();
      layout.ends = 0;
      layout.blanksBefore = 0;
      ++galley.stored->texts;
    }
    first_ = hyphen_ = false;
    blanks_ = 0;
    ends_ = 0;
    end_.reset();
  }

  const DKDict* dictOf(DKTLPara& para, const DKTLLine& line) {
    // Asks for a dictionary again only when the paragraph's properties have changed since the last
    // one; font and size come from the line's first character.
    if (para.dict && para.props == para.dictProps) return para.dict;
    const DKTLStyle& style = story_.styles[story_.chars[line.first].style];
    para.dict = dkDocGetParaDict(doc_, para.props, style.font, dkTLStyleGetSize(style), para.dict);
    para.dictProps = para.props;
    return para.dict;
  }

  static constexpr std::uint32_t kNone = 0xFFFFFFFF;
  DKTLStory& story_;
  DKDoc* doc_;
  const bool edited_;
  // By frame.
  std::vector<char> stored_;
  std::vector<DKTextFrame> before_;
  std::vector<const DKText*> shows_;  ///< one of its texts
  std::uint32_t galley_ = kNone;
  std::size_t para_ = 0;
  // Since the last text of the frame.
  bool first_ = true, hyphen_ = false;
  std::uint8_t blanks_ = 0;  ///< see DKTextLayout
  int ends_ = 0;
  std::optional<DKTLLineEnd> end_;
  std::optional<DKTLLineEnd> last_;  ///< what ended the line before, in whatever frame
};

}  // namespace

// The constructor needs a first page, and `dictOf` a style.
void dkTLStoreLayout(DKTLStory& story, bool edited) {
  if (!story.pages.empty() && !story.styles.empty()) Store(story, edited).Run();
}
