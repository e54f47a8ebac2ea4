#include "corvan2/page/basics/unreadable.h"

#include <map>
#include <unordered_map>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkknownfonts.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvisquery.h"

namespace {

constexpr double kLargePart = 0.5;  // of the page
constexpr int kInvisible = 3;       // mode of texts

bool isPicture(const DKVisual* visual) {
  return visual->kind == DKVisualKind::Image;
}

double areaOf(const Rect& rect) {
  return rect.width() * rect.height();
}

}  // namespace

std::vector<istr> vnkTextGetLetters(const DKText* text, const DKSpokenTexts& spoken) {
  if (const auto said = spoken.find(text); said != spoken.end()) return said->second;
  std::vector<istr> letters;
  dkTextForEachChar(text,
                    [&](const DKPlacedChar& c) { letters.push_back(dkTextOfCode(text->font, c.code, c.length)); });
  return letters;
}

VNKUnreadable vnkPageFindUnreadable(DKPage* page, Point point) {
  const DKGroup* root = dkPageGetContent(page)->root;
  std::vector<Rect> pictures;
  std::size_t hit = 0;  // the number of the picture at the point, from 1
  bool letters = false, recognised = false;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    const bool picture = isPicture(each);
    const bool behind = each->kind == DKVisualKind::Text && static_cast<const DKText*>(each)->mode % 4 == kInvisible;
    const bool text = each->kind == DKVisualKind::Text && !behind;
    recognised |= behind;
    Rect seen;
    if ((!picture && !text) || dkVisIsHidden(page, each) || !dkVisGetVisibleRect(page, each, seen) ||
        !rectIntersect(seen, Rect(seen), each->bbox))
      continue;
    const bool here = rectHasPoint(seen, point);
    if (text) letters |= here;
    if (!picture) continue;
    pictures.push_back(seen);
    if (here) hit = pictures.size();
  }
  if (letters) return VNKUnreadable::Letters;
  if (!hit) return VNKUnreadable::None;
  const Rect strip = pictures[hit - 1];
  double covered = 0;
  for (const Rect& each : pictures) {
    if (vnkIsNear(each.left, strip.left) && vnkIsNear(each.right, strip.right)) covered += areaOf(each);
  }
  if (covered < kLargePart * areaOf(page->cropBox)) return VNKUnreadable::None;
  return recognised ? VNKUnreadable::Recognised : VNKUnreadable::Picture;
}

std::set<const DKFont*> vnkPageFindUnreadableFonts(DKPage* page, bool signs) {
  constexpr ichar kBracketPart = 0x239B, kLastBracketPart = 0x23AE;  // which join in their own font only
  const auto isSign = [](ichar c) { return vnkIsPrivateSign(c) || (c >= kBracketPart && c <= kLastBracketPart); };
  struct Balance {
    int sum = 0;                                   // letters that are known, less those that aren't
    std::unordered_map<std::uint32_t, int> codes;  // what each counts
  };
  std::map<const DKFont*, Balance> balance;
  const DKGroup* root = dkPageGetContent(page)->root;
  const DKSpokenTexts spoken = dkPageGetSpoken(page);
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Text) continue;
    const auto* text = static_cast<const DKText*>(each);
    if (spoken.contains(text)) continue;  // the document tells its letters
    auto& [sum, codes] = balance[text->font];
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      const auto [known, fresh] = codes.try_emplace(c.code);
      if (fresh) {
        const istr letter = text->font->Unicode(c.code, c.length);
        const bool unknown = letter.empty() || letter[0] == 0xFFFD || (signs && isSign(letter[0]));
        known->second = letter == u" " || letter == u"\u00A0" ? 0 : unknown ? -1 : 1;
      }
      sum += known->second;
    });
  }
  std::set<const DKFont*> fonts;
  for (const auto& [font, known] : balance)
    if (known.sum < 0 || dkKnownFontDraws(font->wish().name)) fonts.insert(font);
  return fonts;
}
