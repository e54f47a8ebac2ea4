/*
 * Applies a change to text that is selected as objects or marked on pages, as one edit of the
 * document. Get turns either kind of selection into ranges of stories; Edit and EditParas put
 * these in order from back to front and pass them to edit. That runs the change story by story,
 * notes the damage and whether text has lost its room, and afterwards selects the objects that
 * show the text now. Ranges are positions among a story's characters, so their order matters
 * whenever a change alters the number of characters.
 */
#include "editor/text/textobjects.h"

#include <algorithm>
#include <set>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkvisplaces.h"
#include "editor/text/textchange.h"
#include "global/quad.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"

namespace {

// Goes down into groups, however deep. A text for which dkTLSelectText gives no story is left out,
// and other kinds of object add nothing.
void addText(std::vector<DKTLSelection>& ranges, std::span<DKTLStory* const> stories, const DKVisual* visual) {
  if (visual->kind == DKVisualKind::Text) {
    const DKTLSelection range = dkTLSelectText(stories, static_cast<const DKText*>(visual));
    if (range.story) ranges.push_back(range);
  } else if (visual->kind == DKVisualKind::Group) {
    const auto* group = static_cast<const DKGroup*>(visual);
    for (const DKVisual* each = group->first; each; each = each->next) addText(ranges, stories, each);
  }
}

// The objects that show a range now.
void addObjects(std::vector<DKVisual*>& objects, const DKTLSelection& range) {
  DKTLStory* const stories[] = {range.story};
  for (const DKTLLine& line : range.story->lines) {
    // Ranges include first but not last, so one that begins at 5 doesn't touch a line that ends at
    // 5.
    if (line.first >= range.last || line.end <= range.first) continue;
    for (DKText* text : line.texts) {
      const DKTLSelection shown = dkTLSelectText(stories, text);
      if (shown.first < range.last && shown.last > range.first) objects.push_back(text);
    }
  }
}

// The paragraphs that ranges touch, from the last to the first.
std::vector<DKTLSelection> parasOf(std::vector<DKTLSelection> ranges) {
  for (DKTLSelection& range : ranges) {
    const DKTLStory& story = *range.story;
    // The last letter is at end() - 1. With paragraphs that end at 10 and 25, a range from 3 to 10
    // stays in the first one; asked with 10, the second would count too.
    const std::uint32_t first = dkTLParaOf(story, range.begin()), last = dkTLParaOf(story, range.end() - 1);
    // A paragraph's end lies behind its last character, which the range leaves out: with ends at
    // 10 and 25, the second paragraph becomes 10 to 24.
    range = {range.story, first ? story.paras[first - 1].end : 0, story.paras[last].end - 1};
  }
  std::sort(ranges.begin(), ranges.end(), [](const auto& a, const auto& b) {
    // std::less orders pointers to unrelated objects, which a plain < needn't do. Ranges of one
    // story thus stand together, as the loop below compares neighbours.
    return a.story != b.story ? std::less<>()(a.story, b.story) : a.first > b.first;
  });
  std::vector<DKTLSelection> paras;
  for (const DKTLSelection& range : ranges) {
    DKTLSelection* below = paras.empty() || paras.back().story != range.story ? nullptr : &paras.back();
    // The 1 stands for the character left out above, so adjoining paragraphs join as well: 0 to 9
    // meets 10 to 24, as 9 + 1 reaches 10.
    if (below && range.last + 1 >= below->first)
      below->first = std::min(below->first, range.first);
    else
      paras.push_back(range);
  }
  return paras;
}

// Marked places end with their letters, and letters of a line have the same height there and here.
void addMarked(std::vector<DKTLSelection>& ranges, DKTLStory& story, const DKPage* page, std::span<const Quad> marked) {
  const std::size_t known = ranges.size();
  for (const DKTLLine& line : story.lines) {
    if (story.galleys[line.galley].page != page) continue;
    const Rect box = rectFromQuad(dkTLLineGetQuad(story, line, line.first, line.end));
    const auto isBeside = [&box](const Quad& each) { return rectOverlap(rectFromQuad(each), box); };
    // A quick test with upright boxes spares the letters of lines away from the marks. For turned
    // text it may let too much through; the letters then decide.
    if (std::ranges::none_of(marked, isBeside)) continue;
    for (std::uint32_t at = line.first; at < line.end; ++at) {
      const Rect letter = rectFromQuad(dkTLLineGetQuad(story, line, at, at + 1));
      const Point middle = rectCentre(letter);
      // A letter counts when its middle is marked, so a mark that just touches a neighbour doesn't
      // take it too. Characters without width are passed over, but can come in by the joining
      // below.
      if (letter.width() <= 0 ||
          std::ranges::none_of(marked, [&](const Quad& each) { return quadContainsPoint(each, middle); }))
        continue;
      const auto isBetween = [](const DKTLChar& c) {
        return (c.flags & (DKTL_PARA_END | DKTL_LINE_BREAK | DKTL_TAB | DKTL_GAP | DKTL_BLANK | DKTL_SOFT_HYPHEN)) != 0;
      };
      const std::vector<DKTLChar>& chars = story.chars;
      // With 4 and 5 marked, the stretch between them is empty and the range becomes 4 to 6; a
      // blank at 6 and a marked letter at 7 make it 4 to 8. Ranges from earlier calls, up to
      // known, may be of another story and aren't extended.
      if (ranges.size() > known && std::all_of(chars.begin() + ranges.back().last, chars.begin() + at, isBetween))
        ranges.back().last = at + 1;
      else
        ranges.push_back({&story, at, at + 1});
    }
  }
}

}  // namespace

std::vector<DKTLSelection> FindMarkedTexts(const std::map<int, std::vector<Quad>>& places) {
  std::vector<DKTLSelection> ranges;
  for (const auto& [index, marked] : places) {
    DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
    std::vector<DKTLStory*> stories;
    // A page that fails is passed over with its error cleared, so that the other pages are still
    // searched.
    if (!page || vnkPageBeginEdit(page, stories)) {
      vnkErrorClear();
      continue;
    }
    for (DKTLStory* each : stories) addMarked(ranges, *each, page, marked);
  }
  return ranges;
}

TextObjects::Selected TextObjects::Get() const {
  const CTalvekSevoDoc& document = frame_.GetActiveDocument();
  const DocSelection selected = document.getSelection ? document.getSelection() : DocSelection();
  Selected objects;
  // Selected objects go before marked text. Where text is marked, all stays empty, by which edit
  // knows that there is no selection to restore.
  if (selected.places.empty()) {
    const std::map<int, std::vector<Quad>> marked = frame_.GetSevoView().GetMarkedText().places;
    if (marked.empty()) return objects;
    objects.page = dkDocGetPage(document.GetDKDoc(), marked.begin()->first);
    objects.texts = FindMarkedTexts(marked);
    return objects;
  }
  objects.page = dkDocGetPage(document.GetDKDoc(), selected.page);
  objects.all = dkPageFindAtPlaces(objects.page, selected.places);
  std::vector<DKTLStory*> stories;
  // The objects are returned even so, but without texts, and edit then does nothing.
  if (vnkPageBeginEdit(objects.page, stories)) return vnkErrorClear(), objects;
  for (const DKVisual* each : objects.all) addText(objects.texts, stories, each);
  return objects;
}

int TextObjects::Edit(const char* name, const Change& change) {
  Selected objects = Get();
  // A ligature that is opened moves all behind it.
  std::sort(objects.texts.begin(), objects.texts.end(), [](const auto& a, const auto& b) { return a.first > b.first; });
  // The ranges are objects.texts itself, so what a change does to them counts when edit looks for
  // the new objects. EditParas passes ranges of its own and leaves texts as Get found them.
  return edit(name, objects, objects.texts, change);
}

int TextObjects::EditParas(const char* name, const Change& change) {
  Selected objects = Get();
  std::vector<DKTLSelection> paras = parasOf(objects.texts);
  return edit(name, objects, paras, change);
}

int TextObjects::edit(const char* name, Selected& objects, std::vector<DKTLSelection>& ranges, const Change& change) {
  if (ranges.empty()) return 0;
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  const int index = dkDocFindPage(document.GetDKDoc(), objects.page->ref);
  DocChange what{DocChange::Look | DocChange::Text, index, index};
  int error = 0;
  TextRest worst = TextRest::None;  // of what has lost its room
  document.Edit(name, DK_PERM_MODIFY, what, [&] {
    std::set<const DKTLStory*> changed;
    for (std::size_t i = ranges.size(); i-- > 0;) {  // those behind may go to another page
      DKTLStory* const each = ranges[i].story;
      // The first range met of a story has its other ranges changed along with it, so those are
      // skipped here.
      if (!changed.insert(each).second) continue;
      const TextRest before = GetTextRest(*each);
      std::vector<DKTLDamage> damage;
      const auto changeAll = [&](DKTLStory& story) {
        for (DKTLSelection& range : ranges) {
          // A range that fails doesn't stop the others: its code is kept for the return value, the
          // last one if several fail. An error of vnkChangeStory itself is handed to document.Edit
          // instead.
          if (const int failed = range.story == &story ? change(range) : 0) error = failed;
        }
        return 0;
      };
      if (const int failed = vnkChangeStory(*each, changeAll, &damage)) return failed;
      NoteDamage(damage, what);
      // A story whose state is the same as before is no news. Of the others the worst is kept, so
      // one notice follows the whole edit.
      if (const TextRest rest = GetTextRest(*each); rest != before) worst = std::max(worst, rest);
    }
    return 0;
  });
  if (worst != TextRest::None) ShowTextRest(worst);
  if (objects.all.empty()) return error;  // what is marked stays so by itself
  // Texts were made anew; pictures and groups are what they were.
  std::erase_if(objects.all, [](const DKVisual* each) { return each->kind == DKVisualKind::Text; });
  for (const DKTLSelection& range : objects.texts) addObjects(objects.all, range);
  // The selection is kept as places, which Get looks up again, since the text objects are replaced
  // by an edit.
  document.setSelection({index, dkPageGetPlaces(objects.page, objects.all)});
  return error;
}
