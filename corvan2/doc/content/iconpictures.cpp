/*
 * Private signs of icon fonts become pictures in two passes. The first goes through a page's
 * visible texts and keeps the sign, box and page of each in the icons of the items. The second
 * walks the finished contents, looks up the nearest icon for each such sign in a paragraph, adds a
 * picture to the signs of the content and puts a run with its number in the sign's place. Icons
 * have to be noted before they are drawn; where there are none, the second pass changes nothing,
 * not even the words of pictures.
 */
#include "corvan2/doc/content/iconpictures.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "corvan2/doc/items/pageitems.h"
#include "corvan2/page/basics/unreadable.h"
#include "dkd/font/dkfontface.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvisquery.h"

namespace {

constexpr int kInvisible = 3;  // mode of texts

// As large as it is drawn, where its font has outlines. Those that draw their letters themselves only have stand-ins.
Rect boxOf(const DKText* text, const DKPlacedChar& c) {
  const DKFontGlyph glyph = text->font->Glyph(c.code, c.length);
  Rect box;
  bool any = false;
  if (glyph.face && text->font->kind() != DKFont::Kind::Type3) {
    for (const Point& each : glyph.face->Outline(glyph.glyph).points) {
      const Point p = dkPointTransform({each.x * glyph.stretch, each.y}, c.matrix);
      // The first point sets the box instead of widening it, so that what the empty box held
      // doesn't count.
      if (!std::exchange(any, true)) box = {p.y, p.x, p.y, p.x};
      rectAddPoint(box, p);
    }
  }
  // Also for outlines without points, which would leave the box unset.
  return any ? box : rectFromQuad(dkTextCell(text, c));
}

class IconDrawer {
 public:
  // The marks are counted once, so no icon may be added while this one works.
  explicit IconDrawer(VNKPageItems& items) : items_(items), used_(items.icons.size()) {}

  void Draw(std::vector<DItem>& items) {
    vnkForEachItem(items, [this](DItem& item) {
      if (auto* para = std::get_if<ParaInfo>(&item.what)) draw(item, *para);
      if (auto* picture = std::get_if<PictureInfo>(&item.what)) silence(picture->words);
    });
  }

 private:
  // Nobody can read them aloud.
  static void silence(istr& words) {
    // From the end, since erasing moves only what has been looked at.
    for (std::size_t at = words.size(); at-- > 0;) {
      if (!vnkIsPrivateSign(words[at])) continue;
      // A sign between blanks takes one of them along: of "a * b" with a sign for the star stays
      // "a b", while "a*b" becomes "ab".
      const bool apart = at + 1 < words.size() && words[at + 1] == u' ' && (at == 0 || words[at - 1] == u' ');
      words.erase(at, apart ? 2 : 1);
    }
  }

  // Whoever reads a list has no bullets that are pictures, but a picture can stand where the bullet did.
  void draw(const DItem& item, ParaInfo& para) {
    // This only asks whether there is an icon. The sign moves into the text, where the loop below
    // finds it first and takes the icon; the tab stays behind the picture.
    if (para.label.size() == 1 && vnkIsPrivateSign(para.label[0]) && find(item, para.label[0]) >= 0) {
      const int style = para.runs.empty() ? 0 : para.runs.front().style;
      para.runs.insert(para.runs.begin(), {para.label + u'\t', style});
      para.label.clear();
      para.props.list = DKTLList::None;
    }
    std::vector<TextRun> runs;
    for (TextRun& run : para.runs) {
      for (std::size_t at = 0; !run.markup && at < run.text.size();) {
        const int icon = vnkIsPrivateSign(run.text[at]) ? find(item, run.text[at]) : -1;
        if (icon < 0) {
          ++at;
          continue;
        }
        // Copies keep the style. With a sign at 1 in "a*b", "a" and the picture become runs of
        // their own, "b" stays in this one, and the search begins at 0 again.
        TextRun before = run, sign = run;
        before.text.resize(at);
        if (!before.text.empty()) runs.push_back(std::move(before));
        sign.text.clear();
        sign.picture = take(icon);
        runs.push_back(std::move(sign));
        run.text.erase(0, std::exchange(at, 0) + 1);
      }
      // A run without text still counts if it stands for a picture or a note.
      if (!run.text.empty() || run.picture >= 0 || run.note >= 0) runs.push_back(std::move(run));
    }
    para.runs = std::move(runs);
  }

  // The first one that stands there and has no picture yet. A text that goes on elsewhere has its last ones there, and
  // what stands in the head of all pages was drawn on one of them.
  int find(const DItem& item, ichar sign) const {
    int found = -1;
    double least = HUGE_VAL;
    for (std::size_t i = 0; i < items_.icons.size(); ++i) {
      constexpr double kPage = 1e4, kUsed = 1e6;  // points that it counts as farther away
      const VNKIcon& icon = items_.icons[i];
      if (icon.sign != sign) continue;
      // Nothing is added while the centre lies within the item. An unused icon two pages away
      // counts 20000 and so wins over a used one in the right place, which counts 1000000. Used
      // ones can serve again, and of equal ones the first noted wins.
      const Point centre = rectCentre(icon.box);
      const Rect& box = item.box;
      const double off = std::max({box.left - centre.x, centre.x - box.right, 0.0}) +
                         std::max({box.bottom - centre.y, centre.y - box.top, 0.0}) +
                         kPage * std::abs(icon.page - item.page) + (used_[i] ? kUsed : 0);
      if (off < least) least = off, found = static_cast<int>(i);
    }
    return found;
  }

  int take(int number) {
    const VNKIcon& icon = items_.icons[static_cast<std::size_t>(number)];
    used_[static_cast<std::size_t>(number)] = true;
    DItem picture;
    picture.page = icon.page;
    picture.box = icon.box;
    picture.what = PictureInfo{.captions = {}};
    // Runs hold the number of the entry, so entries must keep their places.
    items_.content.signs.push_back(std::move(picture));
    return static_cast<int>(items_.content.signs.size()) - 1;
  }

  VNKPageItems& items_;
  std::vector<bool> used_;
};

}  // namespace

void vnkItemsNoteIcons(VNKPageItems& items) {
  const DKGroup* root = dkPageGetContent(items.page)->root;
  const DKSpokenTexts spoken = dkPageGetSpoken(items.page);
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Text || dkVisIsHidden(items.page, each)) continue;
    const auto* text = static_cast<const DKText*>(each);
    // Mode 7 leaves 3 as well and is skipped, too.
    if (text->mode % 4 == kInvisible) continue;
    const std::vector<istr> signs = vnkTextGetLetters(text, spoken);
    std::size_t at = 0;
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      // Counts on for every character, also those skipped below, or later ones would get the wrong
      // reading.
      const istr& read = signs[at++];
      const ichar sign = read.empty() || read == u"\uFFFD" ? kVNKNamelessSign : read[0];
      if (!vnkIsPrivateSign(sign)) return;
      // In the space of the items' boxes, with which it is compared later.
      const Rect box = dkRectTransform(boxOf(text, c), items.shown);
      if (box.width() > 0 && box.height() > 0) items.icons.push_back({items.index, box, sign});
    });
  }
}

void vnkItemsDrawIcons(VNKPageItems& items) {
  if (items.icons.empty()) return;
  // One for all texts and notes, so that an icon taken in one of them counts as used in the next.
  IconDrawer drawer(items);
  for (std::vector<DItem>* texts : vnkContentListTexts(items.content)) drawer.Draw(*texts);
  for (std::vector<DItem>& note : items.content.notes) drawer.Draw(note);
}
