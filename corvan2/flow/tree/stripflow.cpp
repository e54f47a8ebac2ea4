/*
 * Carries a change in the height of one text through the pages behind it, in two stages. Find
 * builds a strip of pages, grows the edited line or the note in it, cuts the strip into pages
 * again and judges the result, with the document left as it is. Show then moves the things, puts
 * the lines of the story into the frames of their new pages and writes them. The stages share
 * strip_ and things_, so Show needs a Find that succeeded. Heights on a page count upwards here,
 * so a line that goes down gets a smaller y.
 */
#include "corvan2/flow/tree/stripflow.h"

#include <algorithm>
#include <cmath>

#include "corvan2/flow/state/knownstories.h"
#include "corvan2/flow/tree/stripmoves.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dktlshow.h"

static constexpr double kSame = 0.05;  // points

// Each call of findOn that gets past its first check replaces strip_, so what the accessors tell
// afterwards belongs to the last try.
bool VNKStripFlow::Find() {
  return vnkStripFind([this](int pages) { return findOn(pages); });
}

// Whether a text goes on in another column of its page: a browser cuts each of them by itself.
static bool goesOnBeside(const DKTLStory& story, std::uint32_t galley) {
  const DKTLGalley& own = story.galleys[galley];
  // Beside means on the same page, at the same height in part, with no overlap from left to right.
  return vnkDocIsFromBrowser(own.page->doc) && std::ranges::any_of(story.galleys, [&own](const DKTLGalley& each) {
           return each.page == own.page && !rectOverlapX(each.box, own.box) && rectOverlapY(each.box, own.box);
         });
}

VNKStripFound VNKStripFlow::findOn(int pages) {
  if (goesOnBeside(story_, change_.galley)) return VNKStripFound::Nothing;
  std::unordered_set<const DKVisual*> frame;
  for (const VNKFlowMark& line : change_.before)
    if (line.galley == change_.galley && line.text) frame.insert(line.text);
  const VNKFlowMark* line = nullptr;  // the last one that was edited
  // Lines at the end that only make room don't count as edited: with 10 lines and 2 behind, the
  // search starts at index 7 and goes up. `behind` must not exceed the number of lines, or the
  // unsigned start wraps round.
  for (std::size_t i = change_.before.size() - change_.behind; i-- > 0 && !line;)
    if (change_.before[i].galley == change_.galley && change_.before[i].text) line = &change_.before[i];
  const DKVisual* last = line ? line->text : nullptr;
  strip_ = std::make_unique<VNKPageStrip>(story_.galleys[change_.galley].page, pages, last, frame);
  if (!strip_->Learn()) return VNKStripFound::Nothing;
  const VNKNode* edited = line ? vnkTreeFindLine(tree(), *line) : nullptr;
  // A text that the tree of the page lacks may still be a note at its foot, which grows in another
  // way.
  if (!edited) return last ? findForNote(last) : VNKStripFound::Nothing;
  VNKTreeMoves moves(tree(), foot());
  const double row = story_.flow->steps->row;
  // The last step left in `row` what a begun paragraph added. A change by the opposite amount
  // takes that back: after a row of 14, one by -14 makes the sum 0, and the text shrinks as a row,
  // too.
  const bool goes = row > 0 && std::fabs(row + change_.by) < kSame;
  isRow_ = moves.GrowText(*edited, change_.by, change_.begun || goes);
  // Needs the moves of GrowText, as lines that only make room get their places from them.
  const std::vector<VNKStripLine> lines = getLines(moves);
  std::vector<Rect> texts;
  for (const VNKStripLine& line : lines)
    if (line.page == strip_->pages().edited && line.base > foot())
      texts.push_back(vnkNodeBoxOfLine(line.base, line.size, line.left, line.right));
  // Asked before the cut, so that a layout without room on the edited page is given up early.
  if (!moves.IsSound(change_.own) || !moves.HaveRoom(*edited, change_.own, texts)) return VNKStripFound::Nothing;
  strip_->Cut(moves, change_.own, lines);
  return judge();
}

// Its foot stays, and the text above it makes room.
VNKStripFound VNKStripFlow::findForNote(const DKVisual* text) {
  isNote_ = strip_->GrowNote(text, change_.by);
  if (!isNote_) return VNKStripFound::Nothing;
  strip_->Cut(VNKTreeMoves(tree(), foot()), {}, {});
  // The note may only grow upwards, so the result counts only if the grown note stays on its page.
  return strip_->pages().notes.GrownStays() ? judge() : VNKStripFound::Nothing;
}

VNKStripFound VNKStripFlow::judge() {
  if (strip_->LeavesCover() || strip_->ChangesLevelColumns()) return VNKStripFound::Nothing;
  if (strip_->IsOpen()) return VNKStripFound::Open;
  const bool canMove = vnkStripCanMove(*strip_, change_.own);
  // The answer is still Nothing in this case. The flag lets the caller tell a change that keeps
  // all on its page from one that has no answer at all.
  staysOnPage_ = !canMove && !strip_->Flows() && strip_->pages().browser;
  return canMove ? VNKStripFound::Places : VNKStripFound::Nothing;
}

// The line that stood in its place; nullptr for a new one.
const VNKFlowMark* VNKStripFlow::findBefore(std::size_t line) const {
  const std::size_t now = things_.size(), was = change_.before.size();
  if (line + change_.behind >= now) return &change_.before[line + was - now];
  return line + change_.behind < was ? &change_.before[line] : nullptr;
}

// Where a line stood that has its place on the paper, such as the title of a form; nullptr for all others.
const VNKFlowMark* VNKStripFlow::findFixed(std::size_t line) const {
  const VNKFlowMark* was = line < things_.size() ? findBefore(line) : nullptr;
  if (!was || !was->text) return nullptr;
  const DKTLGalley& galley = story_.galleys[was->galley];
  const int page = strip_->pages().FindPage(galley.page, galley.box.left);
  // The page is in the strip but its tree lacks the text, so no cut will move it.
  return page >= 0 && !strip_->pages()[page].tree.Find(was->text) ? was : nullptr;
}

// The raised numbers and stars in a line.
static std::vector<istr> findSigns(const DKTLStory& story, const DKTLLine& line) {
  constexpr double kUp = 0.1;  // of the size
  std::vector<istr> signs;
  bool within = false;
  for (std::uint32_t i = line.first; i < line.end; ++i) {
    const DKTLChar& c = story.chars[i];
    const DKTLStyle& style = story.styles[c.style];
    // At size 10 a character counts from a rise of more than 1 point. Raised neighbours make one
    // sign, so a raised 12 is one, while a space between the digits makes two.
    const bool raised = style.shape.f + style.rise * style.shape.d > kUp * static_cast<double>(line.size) &&
                        !(c.flags & (DKTL_PARA_END | DKTL_LINE_BREAK)) && c.unit != u' ';
    if (raised && !within) signs.emplace_back();
    if (raised) signs.back() += static_cast<ichar>(c.unit);
    within = raised;
  }
  return signs;
}

// Its sides for people who read from left to right.
static Rect sidesOf(const DKTLStory& story, const DKTLLine& line) {
  // An empty line still gets the width of its size, so that its sides enclose something when its
  // page is looked up.
  const double width = std::max<double>(line.width, line.size);
  return dkTLGalleyFromLeft(story.galleys[line.galley], {0, line.x, 0, line.x + width});
}

std::vector<VNKStripLine> VNKStripFlow::getLines(const VNKTreeMoves& moves) {
  // Sized first, because findBefore and findFixed count the lines by it. Each entry is an index
  // into `lines` for now, and Show turns it into one into the strip's things.
  things_.assign(vnkFlowGetMarks(story_).size(), {});
  std::vector<VNKStripLine> lines;
  for (std::size_t i = 0; i < things_.size(); ++i) {
    const DKTLLine& line = story_.lines[i];
    const Rect sides = sidesOf(story_, line);
    const int page = strip_->pages().FindPage(story_.galleys[line.galley].page, sides.left);
    if (page < 0 || findFixed(i)) continue;
    const VNKFlowMark* was = findBefore(i);
    const VNKNode* node = was ? strip_->pages()[page].tree.Find(was->text) : nullptr;
    // A line that only makes room starts from its old place, less the way its node moves down, and
    // not from where the story has laid it out.
    const bool goesDown = page == strip_->pages().edited && node && i + change_.behind >= things_.size();
    things_[i] = lines.size();
    const double y = line.y - (i == change_.begun ? change_.white : 0), size = line.size;
    lines.push_back({node, page, goesDown ? was->y - moves.Of(*node) : y, size, sides.left, sides.right,
                     (line.flags & DKTL_LINE_FIRST) != 0, findSigns(story_, line)});
  }
  return lines;
}

int VNKStripFlow::Show() {
  // The strip keeps its things in its own order, so this turns the numbers of lines into those of
  // things. It changes things_ in place, which is why Show can run just once for each Find.
  std::vector<std::size_t> places(things_.size());
  for (std::size_t i = 0; i < strip_->items().size(); ++i)
    if (const auto line = strip_->items()[i].line) places[*line] = i;
  for (std::optional<std::size_t>& thing : things_)
    if (thing) thing = places[*thing];
  const VNKStripMoved moved = vnkStripMove(*strip_, change_.own, [this](DKPage* on, const Rect& area, bool annots) {
    dkTLAddDamage(story_, on, area, annots);
  });
  placeLines(moved.pages);
  dkTLOriginalsFollow(story_, moved.moved);
  // Keeps the height of a begun row for the next change, which findOn compares with its own to see
  // whether the row goes again.
  story_.flow->steps =
      std::make_shared<VNKTreeSteps>(VNKTreeSteps{.steps = {}, .laidOut = true, .row = isRow_ ? change_.by : 0});
  vnkFlowFitGalleys(story_);
  if (const int error = dkTLShow(story_)) return error;
  vnkStripCopyHeads(*strip_, moved);
  auto& known = dkDocCache<VNKKnownStories>(moved.pages.front()->doc).pages;
  for (const DKPage* each : moved.reached)
    if (const auto of = known.find(each->ref); of != known.end()) of->second.moreTexts = true;
  vnkStoriesFollow(story_, moved.moved, moved.gone);
  return 0;
}

// Blank lines go with the one above them.
void VNKStripFlow::placeLines(const std::vector<DKPage*>& pages) {
  // The whole note is lifted by its growth, so its last line ends where it did before: by 12, a
  // line at 60 comes to 72. No other frame changes.
  if (isNote_) {
    for (DKTLLine& line : story_.lines)
      if (line.galley == change_.galley) line.y += change_.by, line.flags |= DKTL_LINE_MOVED;
    const auto first = std::ranges::find(story_.lines, change_.galley, &DKTLLine::galley);
    return vnkFlowBeginAt(story_, change_.galley, *first);
  }
  const std::size_t known = story_.galleys.size();
  int above = -1;  // page
  double down = 0;
  // `above` and `down` hold the page and the shift of the last line that has a thing. If that went
  // from 300 to 280, a blank line at 286 goes to 266 on the same page. Fixed lines return to their
  // old height and leave both as they are.
  for (std::size_t i = 0; i < story_.lines.size(); ++i) {
    DKTLLine& line = story_.lines[i];
    DKPage* from = story_.galleys[line.galley].page;
    const int was = strip_->pages().FindPage(from, sidesOf(story_, line).left);
    if (was < 0) continue;
    double y = line.y - down;
    const VNKFlowMark* fixed = findFixed(i);
    if (fixed) {
      y = fixed->y;
    } else if (i < things_.size() && things_[i]) {
      above = strip_->things()[*things_[i]].page;
      y = strip_->GetBase(*things_[i]);
      down = line.y - y;
    }
    const int to = above < 0 ? was : above;
    const double aside = strip_->pages().LeftOf(to) - strip_->pages().LeftOf(was);
    // This may add a frame to story_.galleys, so no reference to one may be held across the call.
    const std::uint32_t galley =
        fixed ? fixed->galley : galleyOn(pages[static_cast<std::size_t>(to)], line.galley, aside);
    if (galley == line.galley && std::fabs(y - line.y) < kSame) continue;
    if (story_.galleys[galley].page != from && !line.texts.empty()) dkTLLineLeave(story_, line);
    // The frame there may be wider, by what stands beside it.
    if (!fixed) line.x += dkTLGalleyIsFromRight(story_.galleys[galley]) ? -aside : aside;
    line.y = y;
    line.galley = galley;
    line.flags |= DKTL_LINE_MOVED;
  }
  // A frame starts at its first line, which may be another one now. New frames are taken without a
  // look at the strip, which may not know their page.
  for (std::uint32_t i = 0; i < story_.galleys.size(); ++i) {
    const auto first = std::ranges::find(story_.lines, i, &DKTLLine::galley);
    const bool isNew = i >= known;  // perhaps on a new page
    if (first != story_.lines.end() &&
        (isNew || strip_->pages().FindPage(story_.galleys[i].page, sidesOf(story_, *first).left) >= 0))
      vnkFlowBeginAt(story_, i, *first);
  }
}

// The frame of the story that a line comes to. Those of other pages are made when lines need them.
std::uint32_t VNKStripFlow::galleyOn(DKPage* page, std::uint32_t from, double aside) {
  const DKTLGalley& own = story_.galleys[from];
  if (own.page == page && aside == 0) return from;
  if (dkTLGalleyIsFromRight(own)) aside = -aside;
  // What stands above all columns, such as the note of a table, takes none of their lines.
  const auto isFixed = [this](std::uint32_t galley) {
    const int at = strip_->pages().FindPage(story_.galleys[galley].page, story_.galleys[galley].box.left);
    const auto isOwn = [galley](const VNKFlowMark& line) { return line.galley == galley && line.text; };
    return at >= 0 && std::ranges::any_of(change_.before, isOwn) &&
           std::ranges::none_of(change_.before, [&](const VNKFlowMark& line) {
             return isOwn(line) && strip_->pages()[at].tree.Find(line.text);
           });
  };
  // A frame fits if its left side lies less than half a width from the expected place: for one at
  // 72 that is 200 wide, with a shift of 230, between 202 and 402.
  for (std::uint32_t i = 0; i < story_.galleys.size(); ++i) {
    const DKTLGalley& each = story_.galleys[i];
    if (each.page == page && !isFixed(i) && std::fabs(each.box.left - aside - own.box.left) < own.box.width() / 2)
      return i;
  }
  // The copy keeps the measures and the style of the old frame, but must drop its number, its
  // links and what is stored for it, or two frames would claim the same ones.
  DKTLGalley galley = own;
  galley.id = galley.previous = galley.next = 0;
  galley.page = page;
  galley.box.left += aside;
  galley.box.right += aside;
  galley.stored = nullptr;
  galley.dict = nullptr;  // it is the other page's, and goes with it
  galley.around.clear();
  galley.boxesOver = 0;
  story_.galleys.push_back(std::move(galley));
  dkTLNotePage(story_, page);
  dkTLHomeOn(story_, page, strip_->FindNext(page));
  return static_cast<std::uint32_t>(story_.galleys.size() - 1);
}
