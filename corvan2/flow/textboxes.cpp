#include "corvan2/flow/textboxes.h"

#include <algorithm>
#include <unordered_set>

#include "corvan2/flow/beginedit.h"
#include "corvan2/flow/stories.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dksel.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/visual/dkvisflags.h"
#include "global/vnkerror.h"

namespace {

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

Place placeOf(DKPage* page, const DKVisual* text) {
  if (!text || text->kind != DKVisualKind::Text) return {};
  for (DKTLStory* story : storiesOf(page)) {
    for (const DKTLLine& line : story->lines) {
      if (std::ranges::find(line.texts, text) != line.texts.end()) return {story, line.galley, line.first, line.end};
    }
  }
  return {};
}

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
    if (line.first >= place.end || line.end <= place.first) continue;
    for (DKText* text : line.texts) addObject(box, text, pickable);
    area = rectAddRect(area, dkTLLineGetBox(line));
  }
  if (box.objects.empty()) return box;
  const bool whole =
      place.first == wholeGalley(story, place.galley).first && place.end == wholeGalley(story, place.galley).end;
  box.frame = dkQuadTransform(quadFromRect(whole ? galley.box : area), galley.turn);
  box.paras = dkTLParaOf(story, place.end - 1) - dkTLParaOf(story, place.first) + 1;
  dkTLFindRules(story);
  for (const DKTLMark& mark : story.marks) {
    if (mark.galley == place.galley && mark.at >= place.first && mark.at < place.end)
      addObject(box, mark.path, pickable);
  }
  for (const DKTLUnder& under : dkTLGetUnder(story)) {
    const bool inside = std::ranges::all_of(under.chars, [&](const DKTLUnder::Chars& chars) {
      return chars.first >= place.first && chars.first < place.end;
    });
    if (!inside || under.page != galley.page) continue;
    for (int i = 0; i < dkPageGetAnnotCount(under.page); ++i) {
      if (dkPageGetAnnot(under.page, i) == under.annot) box.annots.push_back(dkPageGetAnnot(under.page, i));
    }
  }
  return box;
}

}  // namespace

std::vector<VNKTextBox> vnkPageFindTextBoxes(DKPage* page, const std::vector<DKVisual*>& objects) {
  std::vector<VNKTextBox> boxes;
  const Objects among(objects.begin(), objects.end());
  if (std::ranges::none_of(objects, [](const DKVisual* each) { return each->kind == DKVisualKind::Text; }))
    return boxes;
  const Objects pickable = pickableOf(page);
  for (DKTLStory* story : storiesOf(page)) {
    for (std::uint32_t galley = 0; galley < story->galleys.size(); ++galley) {
      if (story->galleys[galley].page != page) continue;
      const Place place = wholeGalley(*story, galley);
      const auto isAmong = [&](const DKText* text) { return among.contains(text) || !pickable.contains(text); };
      const auto lines = dkTLGalleyGetLines(*story, galley);
      if (!place.story ||
          !std::ranges::all_of(lines, [&](const DKTLLine& line) { return std::ranges::all_of(line.texts, isAmong); }))
        continue;
      VNKTextBox box = boxOf(place, pickable);
      if (!box.objects.empty() &&
          std::ranges::all_of(box.objects, [&](DKVisual* each) { return among.contains(each); }))
        boxes.push_back(std::move(box));
    }
  }
  return boxes;
}

bool vnkPageFindTextBox(DKPage* page, const DKVisual* text, VNKTextBox& box) {
  const Place line = placeOf(page, text);
  if (!line.story) return false;
  box = boxOf(wholeGalley(*line.story, line.galley), pickableOf(page));
  return std::ranges::find(box.objects, text) != box.objects.end();
}

bool vnkPageFindTextPara(DKPage* page, const DKVisual* text, VNKTextBox& para) {
  Place place = placeOf(page, text);
  if (!place.story) return false;
  const Place whole = wholeGalley(*place.story, place.galley);
  const std::uint32_t number = dkTLParaOf(*place.story, place.first);
  place.first = std::max(whole.first, dkTLParaStart(*place.story, number));
  place.end = std::min(whole.end, place.story->paras[number].end);
  para = boxOf(place, pickableOf(page));
  return std::ranges::find(para.objects, text) != para.objects.end();
}

int vnkTextBoxResize(DKPage* page, const DKVisual* text, const Quad& frame, VNKTextBox& box) {
  const Place place = placeOf(page, text);
  DKMatrix upright;
  if (!place.story || !calcInverseMatrix(upright, place.story->galleys[place.galley].turn))
    return vnkErrorSet(VNK_NOT_IN_SCOPE, "There is no such text box");
  const Rect wanted = rectFromQuad(dkQuadTransform(frame, upright));
  const int error =
      vnkChangeStory(*place.story, [&](DKTLStory& story) { return dkTLGalleyResize(story, place.galley, wanted); });
  if (error) return error;
  box = boxOf(wholeGalley(*place.story, place.galley), pickableOf(page));
  return 0;
}
