/*
 * Makes invisible text that lies over a picture visible, either for ranges of a page's text or for
 * the paragraph around a selection. Both ways collect texts and pass them to showLines, which
 * keeps the hidden ones on pictures, draws the page without its text, and shows whole lines with
 * the help of that print. A result of 0 with `shown` false means that there was nothing to do.
 * After a change, the selection is looked up anew by its place on the page and the characters
 * around it.
 */
#include "corvan2/doc/recognise/showscanned.h"

#include <algorithm>
#include <unordered_set>

#include "corvan2/flow/frames/beginedit.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkocrlayer.h"
#include "dkd/edit/dksel.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"
#include "global/vnkimagein.h"
#include "rip/rip.h"

namespace {

constexpr int kInvisible = 3;  // the mode of such text

int drawPrint(DKPage* page, double dotsPerInch, VNKImage& print) {
  RipParams params;
  params.page = page;
  params.scaleX = params.scaleY = dotsPerInch / 72;
  // Without texts and annotations, the print holds what the page's pictures show and not a second
  // copy of the words.
  params.texts = params.annotations = false;
  // The size comes from the same scale as the drawing itself; it has to agree with the bands,
  // whose pixels are appended without any position.
  const RipBox box = ripPageBox(page, params.scaleX, params.scaleY);
  print.width = box.width();
  print.height = box.height();
  print.channels = 3;
  print.rows.reserve(static_cast<std::size_t>(print.width) * static_cast<std::size_t>(print.height) * 3);
  // Bands are appended as they arrive, so the picture is right only if they come from top to
  // bottom and are as wide as the print.
  return ripRenderBands(params, [&print](RipSurface& band) {
    for (int y = band.box().top; y < band.box().bottom; ++y) {
      const std::uint8_t* pixel = band.at(band.box().left, y);
      for (int x = 0; x < print.width; ++x, pixel += static_cast<int>(RipPixel::RGB))
        print.rows.append(reinterpret_cast<const char*>(pixel), 3);
    }
    return 0;
  });
}

using Texts = std::unordered_set<const DKText*>;

/// Which of them are invisible over a picture. Programs hide text for other reasons as well.
Texts findScanned(DKPage* page, const Texts& texts) {
  Texts scanned;
  // The owner of a character may be null, which counts as not hidden.
  const auto isHidden = [](const DKText* text) { return text && text->mode == kInvisible; };
  // Saves collecting the pictures of pages that have no hidden text among these.
  if (std::ranges::none_of(texts, isHidden)) return scanned;
  const std::vector<DKImage*> pictures = dkPageGetImageArray(page, true);
  for (const DKText* text : texts) {
    const auto liesOn = [text](const DKImage* each) {
      // The middle of the text decides, so a box that sticks out a little over the picture's edge
      // still counts.
      return !each->excluded && rectHasPoint(each->bbox, rectCentre(text->bbox));
    };
    // isHidden must come first: liesOn reads the text's box and would fail on null.
    if (isHidden(text) && std::ranges::any_of(pictures, liesOn)) scanned.insert(text);
  }
  return scanned;
}

/// Shows the lines that hold any of these.
int showLines(DKPage* page, const Texts& texts, bool& shown) {
  shown = false;
  const Texts wanted = findScanned(page, texts);
  // A page that can't be edited, or a document in correction mode, is left as it is and is no
  // error.
  if (wanted.empty() || !dkPageIsEditable(page) || dkDocGetOCRCorrectionMode(page->doc)) return 0;
  const double dotsPerInch = dkPageGetRecognisingDpi(page);
  if (dotsPerInch == 0) return 0;
  VNKImage print;
  if (const int error = drawPrint(page, dotsPerInch, print)) return error;
  std::vector<DKHiddenLine> lines = dkPageReadHiddenLines(page, dotsPerInch, print);
  bool any = false;
  for (DKHiddenLine& line : lines) {
    // One wanted text is enough for its whole line, so that no line is left half hidden.
    line.wanted = std::ranges::any_of(line.texts, [&wanted](const DKText* each) { return wanted.contains(each); });
    any |= line.wanted;
  }
  if (!any) return 0;
  int words = 0;
  // All lines are passed on, and `wanted` marks those to show.
  const int error = dkPageShowHidden(page, lines, dotsPerInch, print, words);
  shown = words > 0;
  return error;
}

}  // namespace

int vnkPageShowScanned(DKPage* page, const DKPageText& text, std::span<const DKTextRange> ranges, bool& shown) {
  Texts wanted;
  for (const DKTextRange& range : ranges) {
    // Widens the range to whole paragraphs. With paragraphs at 0, 40 and 90, ten characters from
    // 50 give 40 to 90, and a range from 30 to 50 gives 0 to 90. This needs the starts in
    // ascending order.
    std::size_t first = 0, end = text.text.size();
    for (const std::size_t para : text.paras) {
      if (para <= range.first) first = para;
      if (para >= range.first + range.length) end = std::min(end, para);
    }
    // Owners run parallel to the characters, so the same positions serve for both. Visible texts
    // get in as well, and findScanned drops them later.
    wanted.insert(text.owners.begin() + static_cast<std::ptrdiff_t>(first),
                  text.owners.begin() + static_cast<std::ptrdiff_t>(end));
    // Words that couldn't become letters with the others lie between them, and may be read as a text of their own.
    Rect para;
    // The box around all characters of these paragraphs, in which the tree is then searched for
    // hidden words that own none of them.
    for (std::size_t i = first; i < end; ++i) para = rectAddRect(para, text.boxes[i]);
    const DKGroup* root = dkPageGetContent(page)->root;
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      if (each->kind != DKVisualKind::Text || !rectHasPoint(para, rectCentre(each->bbox))) continue;
      const auto* word = static_cast<const DKText*>(each);
      if (word->mode == kInvisible) wanted.insert(word);
    }
  }
  return showLines(page, wanted, shown);
}

// The place in a text where the same letters stand around the caret as before: those that are seen now are a little
// wider or narrower than the others were.
static std::uint32_t findSame(const DKTLStory& story, std::uint32_t near, const istr& before, const istr& behind) {
  constexpr std::uint32_t kFar = 12;
  const std::uint32_t end = dkTLStoryEnd(story);
  std::uint32_t best = near;
  std::size_t most = 0;
  // Positions are unsigned, and a plain difference would wrap round when `at` lies before `near`.
  const auto distance = [near](std::uint32_t at) { return at > near ? at - near : near - at; };
  for (std::uint32_t at = near > kFar ? near - kFar : 0; at <= std::min(end, near + kFar); ++at) {
    const auto size = static_cast<std::uint32_t>(before.size());
    const istr left = dkTLGetStr(story, at > size ? at - size : 0, at),
               right = dkTLGetStr(story, at, std::min(end, at + static_cast<std::uint32_t>(behind.size())));
    // Counts equal characters outwards from the place, to the left and to the right. With "sca"
    // before and "nned" behind, the right place scores 7. At the ends of the story the strings are
    // shorter, which mismatch allows for as it gets both ends.
    const auto same = static_cast<std::size_t>(
        std::mismatch(left.rbegin(), left.rend(), before.rbegin(), before.rend()).first - left.rbegin() +
        (std::mismatch(right.begin(), right.end(), behind.begin(), behind.end()).first - right.begin()));
    // Among equals the nearest place wins. If nothing matches anywhere, `near` itself stays.
    if (same > most || (same == most && distance(at) < distance(best))) best = at;
    most = std::max(most, same);
  }
  return best;
}

int vnkShowScanned(DKTLSelection& selection, bool& shown) {
  constexpr double kReach = 20;          // points
  constexpr std::uint32_t kAround = 12;  // characters
  shown = false;
  const DKTLStory& story = *selection.story;
  // A copy is widened to the paragraph, so that the caller's selection keeps its ends.
  DKTLSelection range = selection;
  dkTLSelectParagraph(range);
  std::vector<std::pair<DKPage*, Texts>> pages;
  for (const DKTLLine& line : story.lines) {
    // An empty paragraph has a range without length; counting it as one character long still finds
    // its line.
    if (line.end <= range.begin() || line.first >= std::max(range.end(), range.begin() + 1)) continue;
    for (const DKText* text : line.texts) {
      if (text->mode != kInvisible) continue;
      DKPage* page = story.galleys[line.galley].page;
      if (pages.empty() || pages.back().first != page) pages.push_back({page, {}});
      pages.back().second.insert(text);
    }
  }
  // The caret's place, the characters around it and the length are taken before any page changes,
  // as they are what the selection is restored from.
  const DKTLCaret caret = dkTLGetCaret(story, selection.caret());
  if (pages.empty() || !caret.page) return 0;
  const std::uint32_t last = selection.last, end = dkTLStoryEnd(story);
  const istr before = dkTLGetStr(story, last > kAround ? last - kAround : 0, last),
             behind = dkTLGetStr(story, last, std::min(end, last + kAround));
  // Signed, because a selection may run backwards: from 25 to 10 it is -15.
  const std::int64_t length = std::int64_t{last} - selection.first;
  for (const auto& [page, texts] : pages) {
    bool some = false;
    if (const int error = showLines(page, texts, some)) return error;
    shown |= some;
  }
  // Nothing has changed, so the selection is still right.
  if (!shown) return 0;
  std::vector<DKTLStory*> stories;
  if (const int error = vnkPageBeginEdit(caret.page, stories)) return error;
  DKTLPlace place;
  // The middle of the caret lies within its line, while its foot or head may be as near to the
  // next one.
  const Point middle{(caret.foot.x + caret.head.x) / 2, (caret.foot.y + caret.head.y) / 2};
  DKTLStory* found = dkTLFindNearest(stories, caret.page, middle, kReach, place);
  if (!found) return vnkErrorSet(VNK_DOES_NOT_EXIST, "The text is not found any more");
  selection.story = found;
  selection.last = findSame(*found, place.at, before, behind);
  // Keeps the length and direction, as far as the story reaches. The sum is done in 64 bits, so
  // that a selection longer than what lies before it ends at 0 and doesn't wrap round.
  selection.first =
      static_cast<std::uint32_t>(std::clamp<std::int64_t>(selection.last - length, 0, dkTLStoryEnd(*found)));
  // The line end belongs to the place that was found by distance; if the characters moved the
  // caret elsewhere, it no longer holds.
  selection.atLineEnd = place.atLineEnd && selection.last == place.at;
  selection.within = 0;
  return 0;
}
