/*
 * Finds the frame or paragraph that a text is set in, with everything that belongs to it, and
 * makes, resizes, links and unlinks frames. A lookup turns an object into a Place, a range of
 * characters in one frame, from which boxOf and addRules collect objects and annotations. Stories
 * that are made, joined or split here are also entered in VNKKnownStories, which lists a story
 * under the pages where it has frames. Those lists own the stories, while callers hold plain
 * pointers and references.
 */
#include "corvan2/flow/textboxes.h"

#include <algorithm>
#include <unordered_set>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/frames/titlerules.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/flow/stories.h"
#include "corvan2/page/basics/hyphens.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dknewtext.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkgalleylinks.h"
#include "dkd/layout/dkrunaround.h"
#include "dkd/layout/dktlmake.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextsplit.h"
#include "dkd/visual/dkvisflags.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

// The range is half open. A null story means that nothing was found, so it has to be tested before
// the rest is used.
struct Place {
  DKTLStory* story = nullptr;
  std::uint32_t galley = 0;
  std::uint32_t first = 0, end = 0;  // characters of the box, or of one of its paragraphs
};

using Objects = std::unordered_set<const DKVisual*>;

Objects pickableOf(DKPage* page) {
  const std::vector<DKVisual*> all = dkPageGetPickable(page);
  return {all.begin(), all.end()};
}

// A page that can't be prepared counts as one without stories: lookups then find nothing instead
// of failing.
std::vector<DKTLStory*> storiesOf(DKPage* page) {
  const VNKErrorGuard guard;
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(page, stories)) stories.clear();
  return stories;
}

// The characters that stand in a frame.
Place wholeGalley(DKTLStory& story, std::uint32_t galley) {
  const auto lines = dkTLGalleyGetLines(story, galley);
  if (lines.empty()) return {};
  return {&story, galley, lines.front().first, lines.back().end};
}

// Gives only the characters of the line that holds the text. Callers widen them to the frame or
// the paragraph.
Place placeOf(DKPage* page, const DKVisual* text) {
  if (!text || text->kind != DKVisualKind::Text) return {};
  for (DKTLStory* story : storiesOf(page)) {
    for (const DKTLLine& line : story->lines) {
      if (std::ranges::find(line.texts, text) != line.texts.end()) return {story, line.galley, line.first, line.end};
    }
  }
  return {};
}

// Keeps the order in which objects are found and takes each once, since one may be reached from
// several lines or marks.
void addObject(VNKTextBox& box, DKVisual* object, const Objects& pickable) {
  if (pickable.contains(object) && std::ranges::find(box.objects, object) == box.objects.end())
    box.objects.push_back(object);
}

// What belongs to these characters.
VNKTextBox boxOf(const Place& place, const Objects& pickable) {
  DKTLStory& story = *place.story;
  const DKTLGalley& galley = story.galleys[place.galley];
  VNKTextBox box;
  Rect area;
  for (const DKTLLine& line : dkTLGalleyGetLines(story, place.galley)) {
    // Any overlap counts: for characters 10 to 20, a line from 15 to 25 belongs to the place, but
    // one that begins at 20 or ends at 10 doesn't.
    if (line.first >= place.end || line.end <= place.first) continue;
    for (DKText* text : line.texts) addObject(box, text, pickable);
    area = rectAddRect(area, dkTLLineGetBox(line));
  }
  // Without a text that can be picked there is no box. Callers tell this by the empty list, as the
  // other fields keep their defaults.
  if (box.objects.empty()) return box;
  // A whole frame keeps its own box, with any room left below the text. A part of it gets only the
  // area of its lines.
  const bool whole =
      place.first == wholeGalley(story, place.galley).first && place.end == wholeGalley(story, place.galley).end;
  box.frame = dkQuadTransform(quadFromRect(whole ? galley.box : area), galley.turn);
  box.fromRight = dkTLGalleyIsFromRight(galley);
  // The end is exclusive and may already be the start of the next paragraph, hence the step back.
  // From paragraph 2 to paragraph 4 makes 3.
  box.paras = dkTLParaOf(story, place.end - 1) - dkTLParaOf(story, place.first) + 1;
  dkTLFindRules(story);
  for (const DKTLMark& mark : story.marks) {
    if (mark.galley == place.galley && mark.at >= place.first && mark.at < place.end)
      addObject(box, mark.path, pickable);
  }
  for (const DKTLUnder& under : dkTLGetUnder(story)) {
    // Each range has to begin inside the place, so a link that also covers words of another
    // paragraph is left out. An annotation without ranges passes, and then the page alone decides.
    const bool inside = std::ranges::all_of(under.chars, [&](const DKTLUnder::Chars& chars) {
      return chars.first >= place.first && chars.first < place.end;
    });
    if (!inside || under.page != galley.page) continue;
    // Taking the pointer from the page's own list leaves out an annotation that is no longer
    // there.
    for (int i = 0; i < dkPageGetAnnotCount(under.page); ++i) {
      if (dkPageGetAnnot(under.page, i) == under.annot) box.annots.push_back(dkPageGetAnnot(under.page, i));
    }
  }
  return box;
}

// Titles take the rules that they stand on along, as far as these are `among` what was chosen.
void addRules(VNKTextBox& box, const Place& place, const Objects& among) {
  for (DKVisual* rule : vnkLinesFindRules(*place.story, place.galley, place.first, place.end))
    addObject(box, rule, among);
}

}  // namespace

// The objects must not be null. Rules under titles are added last and only if chosen, so a rule
// that wasn't chosen doesn't keep its box from being found.
std::vector<VNKTextBox> vnkPageFindTextBoxes(DKPage* page, const std::vector<DKVisual*>& objects) {
  std::vector<VNKTextBox> boxes;
  const Objects among(objects.begin(), objects.end());
  if (std::ranges::none_of(objects, [](const DKVisual* each) { return each->kind == DKVisualKind::Text; }))
    return boxes;
  const Objects pickable = pickableOf(page);
  for (DKTLStory* story : storiesOf(page)) {
    for (std::uint32_t galley = 0; galley < story->galleys.size(); ++galley) {
      // A story may run over several pages, and only its frames on this one count.
      if (story->galleys[galley].page != page) continue;
      const Place place = wholeGalley(*story, galley);
      // Texts that can't be picked could not have been chosen, so they don't count against the
      // box.
      const auto isAmong = [&](const DKText* text) { return among.contains(text) || !pickable.contains(text); };
      const auto lines = dkTLGalleyGetLines(*story, galley);
      if (!place.story ||
          !std::ranges::all_of(lines, [&](const DKTLLine& line) { return std::ranges::all_of(line.texts, isAmong); }))
        continue;
      VNKTextBox box = boxOf(place, pickable);
      // This also asks for the marks: when all words are chosen but not the line under them, the
      // box isn't reported.
      if (!box.objects.empty() &&
          std::ranges::all_of(box.objects, [&](DKVisual* each) { return among.contains(each); })) {
        addRules(box, place, among);
        boxes.push_back(std::move(box));
      }
    }
  }
  return boxes;
}

bool vnkPageFindTextBox(DKPage* page, const DKVisual* text, VNKTextBox& box) {
  const Place line = placeOf(page, text);
  if (!line.story) return false;
  const Place whole = wholeGalley(*line.story, line.galley);
  const Objects pickable = pickableOf(page);
  box = boxOf(whole, pickable);
  addRules(box, whole, pickable);
  // False when the text itself can't be picked, although `box` has been filled by then.
  return std::ranges::find(box.objects, text) != box.objects.end();
}

bool vnkPageFindTextPara(DKPage* page, const DKVisual* text, VNKTextBox& para) {
  Place place = placeOf(page, text);
  if (!place.story) return false;
  const Place whole = wholeGalley(*place.story, place.galley);
  const std::uint32_t number = dkTLParaOf(*place.story, place.first);
  // A paragraph may go on in another frame, so it is cut to this one: characters 180 to 260 in a
  // frame that holds 100 to 200 leave 180 to 200.
  place.first = std::max(whole.first, dkTLParaStart(*place.story, number));
  place.end = std::min(whole.end, place.story->paras[number].end);
  const Objects pickable = pickableOf(page);
  para = boxOf(place, pickable);
  addRules(para, place, pickable);
  return std::ranges::find(para.objects, text) != para.objects.end();
}

int vnkTextBoxResize(DKPage* page, const DKVisual* text, const Quad& frame, VNKTextBox& box) {
  const Place place = placeOf(page, text);
  DKMatrix upright;
  // The new frame comes in page space and is needed in that of the galley, so a turn without an
  // inverse can't be resized.
  if (!place.story || !calcInverseMatrix(upright, place.story->galleys[place.galley].turn))
    return vnkErrorSet(VNK_NOT_IN_SCOPE, "There is no such text box");
  const Rect wanted = rectFromQuad(dkQuadTransform(frame, upright));
  const int error =
      vnkChangeStory(*place.story, [&](DKTLStory& story) { return dkTLGalleyResize(story, place.galley, wanted); });
  if (error) return error;
  // Read anew, because the frame may hold other characters after its lines were set again.
  box = boxOf(wholeGalley(*place.story, place.galley), pickableOf(page));
  return 0;
}

// ---- Frames that are made and linked by hand

// It may grow down to the next text, or nearly to the page's edge.
DKTLGalley vnkPageNewGalley(DKPage* page, const Rect& box, bool fromRight) {
  constexpr double kMargin = 18;  // points
  DKTLGalley galley;
  DKMatrix toPage, upright;
  galley.page = page;
  // Without an inverse, only the page of the galley is set.
  if (!calcInverseMatrix(toPage, dkPageGetMatrix(page))) return galley;
  const double way = fromRight ? -1 : 1;
  // The shift is left out, and the first axis is turned round for text from the right. For a page
  // whose matrix is the identity this gives 1, 0, 0, 1 or -1, 0, 0, 1.
  galley.turn = {way * toPage.a, way * toPage.b, toPage.c, toPage.d, 0, 0};
  calcInverseMatrix(upright, galley.turn);
  const DKMatrix place = dkMatrixConcat(toPage, upright);
  galley.box = dkRectTransform(box, place);
  galley.lowest = dkPointTransform({0, kMargin}, place).y;
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(page, stories)) stories.clear();
  for (const DKTLStory* story : stories) {
    for (const DKTLLine& line : story->lines) {
      const DKTLGalley& each = story->galleys[line.galley];
      if (each.page != page || line.flags & DKTL_LINE_OVERSET) continue;
      // Other frames may be turned differently, so their lines go to page space first and then
      // into that of the new frame.
      const Rect other = dkRectTransform(dkTLLineGetBox(line), dkMatrixConcat(each.turn, upright));
      // A line counts if it shares some width with the box and its top is under that of the box.
      // With tops at 500 and 300 below a box that begins at 700, the frame may grow down to 500.
      const bool below = other.left < galley.box.right && other.right > galley.box.left && other.top < galley.box.top;
      if (below) galley.lowest = std::max(galley.lowest, other.top);
    }
  }
  return galley;
}

int vnkPageNewTextBox(DKPage* page, const Rect& box, DKFont* font, double size, istrview string, DKTLSelection& at) {
  constexpr double kLeading = 1.2;  // times the size
  DKTLSourceGalley source;
  std::size_t next = 0;
  // The first character decides the direction. An empty string counts as text from the left.
  source.galley = vnkPageNewGalley(page, box, !string.empty() && vnkIsRtl(istrNext(string, next)));
  source.galley.dict = dkTLFramePutOver(page->doc, nullptr);
  const Rect& frame = source.galley.box;
  // The base line lies one size below the top of the frame: at 688 for a top of 700 and a size of
  // 12.
  const Point begin = dkPointTransform({frame.left, frame.top - size}, source.galley.turn);
  DKText* text = nullptr;
  const std::shared_ptr<const VNKPage> read = vnkPageGetAnalysis(page);
  const std::string_view patterns = read ? vnkVocabularyGetPatterns(read->vocabulary) : std::string_view();
  const VNKOtherStories others(page->doc);
  if (const int error = dkPageInsertText(page, begin, font, size, string, text)) return error;
  // All codes of the new text make one line that ends its paragraph.
  source.lines = {{{{text, 0, static_cast<std::uint32_t>(dkTextGetCodeCount(text)), false}}, DKTLLineEnd::Para}};
  source.paras = {{.leading = kLeading * size}};
  auto story = std::make_shared<DKTLStory>();
  if (const int error = dkTLCreateFromTexts({&source, 1}, *story)) return error;
  story->patterns = patterns;      // a new text is in the language of those around it
  story->lines[0].x = frame.left;  // of text from the right, the letter was put beyond it
  story->lines[0].flags |= DKTL_LINE_MOVED;
  VNKKnownStories::OfPage& known = dkDocCache<VNKKnownStories>(page->doc).pages[page->ref];
  known.life = dkPageGetContent(page)->life;
  // This entry owns the story once the function returns; `at` has only a plain pointer to it. The
  // life above is taken after the insertion, so it is that of the content with the new text.
  known.stories.push_back(story);
  at = {story.get(), dkTLStoryEnd(*story), dkTLStoryEnd(*story), true};
  return 0;
}

static bool hasFrameOn(const DKTLStory& story, DKRef page) {
  return std::any_of(story.galleys.begin(), story.galleys.end(),
                     [page](const DKTLGalley& galley) { return galley.page->ref == page; });
}

int vnkAddGalley(DKTLStory& story, const DKTLGalley& galley) {
  // Dropped before the frames change, so that vnkUndoChange finds no steps that were kept for the
  // former ones.
  story.flow = nullptr;
  return dkTLAddGalley(story, galley);
}

int vnkLinkStories(DKTLStory& story, DKTLStory& next) {
  DKDoc* doc = story.pages.front().page->doc;
  const VNKOtherStories others(doc, &story);
  story.flow = nullptr;
  if (const int error = dkTLLinkGalleys(story, next)) return error;
  VNKKnownStories& known = dkDocCache<VNKKnownStories>(doc);
  std::shared_ptr<DKTLStory> joined;
  for (const auto& [ref, of] : known.pages) {
    // The story comes as a plain reference, so its owner is looked up in the lists, to be shared
    // with further pages. If no list has it, none gets it below.
    for (const auto& each : of.stories) joined = each.get() == &story ? each : joined;
  }
  for (auto& [ref, of] : known.pages) {
    const auto has = [&of](const DKTLStory& wanted) {
      return std::find_if(of.stories.begin(), of.stories.end(),
                          [&](const auto& each) { return each.get() == &wanted; });
    };
    // This may release the last owner of `next`, so callers must not use it afterwards. Later
    // rounds compare only its address.
    if (const auto gone = has(next); gone != of.stories.end()) of.stories.erase(gone);
    // If the other story stood on page 2 alone, page 2 now lists the joined one in its place.
    if (joined && has(story) == of.stories.end() && hasFrameOn(story, ref)) of.stories.push_back(joined);
  }
  return 0;
}

// The story must have another frame left. When it has frames on pages 1 and 2 and loses the
// second, page 1 goes on listing it and page 2 lists the new story instead.
int vnkUnlinkGalley(DKTLStory& story, std::uint32_t galley) {
  const VNKOtherStories others(story.pages.front().page->doc, &story);
  story.flow = nullptr;
  auto own = std::make_shared<DKTLStory>();
  if (const int error = dkTLUnlinkGalley(story, galley, *own)) return error;
  if (const int error = dkTLShow(*own)) return error;
  VNKKnownStories& known = dkDocCache<VNKKnownStories>(story.pages.front().page->doc);
  for (auto& [ref, of] : known.pages) {
    const auto left = std::ranges::find(of.stories, &story, &std::shared_ptr<DKTLStory>::get);
    if (left != of.stories.end() && !hasFrameOn(story, ref)) {
      // Kept here, because the caller still holds a reference to the story and this list may have
      // been its last owner.
      known.replaced.push_back(std::move(*left));
      of.stories.erase(left);
    }
    if (hasFrameOn(*own, ref)) of.stories.push_back(own);
  }
  return 0;
}
