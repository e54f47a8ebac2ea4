/*
 * Compares what marks and structure elements say of a text, as ActualText and the like, with the
 * letters that are drawn. One walk over the page serves for this: it keeps a stack of open marks,
 * sums up the text in each and hands a mark over at its end. dkPageNoteSpoken has to leave the
 * first sums in the marks; a later walk that gets another sum knows that the text was edited.
 * Reading then skips such a mark, and dkPageCheckSpoken takes the outdated words away. The words
 * read last are kept until the page changes.
 */
#include "dkd/visual/dkspoken.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontface.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dknumtree.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktextsplit.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvisual.h"
#include "global/icharfold.h"
#include "global/icharorder.h"
#include "global/ichartype.h"

namespace {

constexpr int kDeepest = 100;
const std::array kSaid = {dkNameCreate("ActualText"), dkNameCreate("E")};
const DKName kAlt = dkNameCreate("Alt"), kSound = dkNameCreate("Phoneme"), kFigure = dkNameCreate("Figure"),
             kFormula = dkNameCreate("Formula");

const DKDict* propertiesOf(DKDoc* doc, const DKMark* mark) {
  return mark->type == DKMark::BeginWithProperties ? dkDocResolve(doc, mark->properties).asDict() : nullptr;
}

bool speaks(const DKDict* dict) {
  return std::ranges::any_of(kSaid, [dict](DKName key) { return dkDictFind(dict, key); });
}

// Not 0, which stands for nothing, and no code that a first letter could take back to it.
constexpr std::uint64_t kFirstSum = 0xCBF29CE484222325;
// Multiplying after each value makes the order count: the same letters in another order give
// another sum.
void mix(std::uint64_t& sum, std::uint64_t value) {
  sum = (sum ^ value) * 0x100000001B3;
}

// What letters mean, however they look and in however many pieces they are shown. Where only the structure might speak
// of them, which few documents do, their codes are enough.
void mixText(std::uint64_t& sum, const DKText* text, bool exactly) {
  // Codes mean something only together with their font. An exact sum goes by meaning and leaves
  // the font out, so the same words set in another font keep their sum.
  if (!exactly) mix(sum, text->font && text->font->dict() ? text->font->dict()->ref : 0);
  for (std::uint32_t i = 0; i < text->pieceCount; ++i) {
    const std::string_view bytes(text->pieces[i].bytes, text->pieces[i].length);
    if (!exactly || !text->font) {
      for (const char c : bytes) mix(sum, static_cast<unsigned char>(c));
      continue;
    }
    for (std::size_t at = 0; at < bytes.size();) {
      const DKFontChar c = text->font->Next(bytes, at);
      const istr meaning = text->font->Unicode(c.code, c.length);
      // A code without a meaning still counts, or exchanging it would go unnoticed.
      if (meaning.empty()) mix(sum, c.code);
      for (const ichar each : meaning) mix(sum, each);
    }
  }
}

struct Open {
  DKMark* mark;
  const DKGroup* form;  ///< that it stands in
  bool exactly;
  // 0 for a mark that says nothing and has no MCID: it gathers no texts and isn't visited.
  std::uint64_t sum = kFirstSum;
  std::vector<const DKText*> texts = {};
};

// Calls `visit(open)` at the end of each mark that says something, or whose element may.
template <class Visit>
void forEachSpoken(const DKPage* page, const Visit& visit) {
  // Marks nest, so a text counts for each open one that matters, and inner marks are visited
  // before those around them. The content of the page must have been read already.
  std::vector<Open> open;
  const DKGroup* root = page->content->root;
  const auto close = [&] {
    if (open.back().sum) visit(open.back());
    open.pop_back();
  };
  const auto walk = [&](const auto& self, const DKGroup* group, const DKGroup* form) -> void {
    const std::size_t outer = open.size();
    for (DKVisual* each = group->first; each; each = each->next) {
      if (each->kind == DKVisualKind::Text) {
        for (Open& one : open) {
          if (one.sum) mixText(one.sum, static_cast<const DKText*>(each), one.exactly);
          if (one.sum) one.texts.push_back(static_cast<const DKText*>(each));
        }
      } else if (each->kind == DKVisualKind::Group) {
        const auto* inner = static_cast<const DKGroup*>(each);
        self(self, inner, inner->form ? inner : form);
      } else if (each->kind == DKVisualKind::Mark) {
        auto* mark = static_cast<DKMark*>(each);
        if (mark->type == DKMark::Begin || mark->type == DKMark::BeginWithProperties) {
          const DKDict* properties = propertiesOf(page->doc, mark);
          const bool said = speaks(properties);
          // Marks that don't matter are put on the stack too, with 0, so that an End takes away
          // its own Begin and not that of another.
          open.push_back({mark, form, said, said || dkDictFind(properties, DKN.MCID) ? kFirstSum : 0});
        } else if (mark->type == DKMark::End && !open.empty()) {
          close();
        }
      }
    }
    // A mark may begin in one group and end in another, so plain groups leave theirs open. What a
    // form or the page leaves open ends with it.
    if (group->form || group == root) {
      while (open.size() > outer) close();
    }
  };
  walk(walk, root, nullptr);
}

// A word or less, on one line. Longer texts, such as the source of a formula, tell nothing of single letters.
bool isWithinWord(const std::vector<const DKText*>& texts, istrview said) {
  const auto isLetter = [](ichar c) {
    const bool joins = c == 0x200C || c == 0x200D;  // or keeps letters apart, in Persian
    // shareOut cuts the words at each ichar, so halves of surrogate pairs are refused here, as are
    // letters that run from right to left.
    return joins || (!vnkIsSpace(char32_t{c}) && !vnkIsRtl(char32_t{c}) && c != 0xAD && (c < 0xD800 || c > 0xDFFF));
  };
  constexpr double kSameLine = 0.5;  // of the size
  const auto isBeside = [&](const DKText* text) {
    const DKMatrix &m = text->matrix, &first = texts.front()->matrix;
    // The way from the first text along the upward axis of this one, times the length of that
    // axis; the limit has the same factor, which saves a division. With size 12 and the axis (0,
    // 2), a text 10 higher gives 20, within 0.5 * 12 * 4 = 24; one 13 higher gives 26 and is off
    // the line.
    const double up = (m.e - first.e) * m.c + (m.f - first.f) * m.d, size = std::hypot(m.c, m.d);
    return std::fabs(up) <= kSameLine * std::fabs(text->size) * size * size;
  };
  return !said.empty() && !texts.empty() && std::ranges::all_of(said, isLetter) && std::ranges::all_of(texts, isBeside);
}

bool isUnseenSign(istrview said) {
  constexpr istrview kUnseen = u"\u00AD\u200B\u2060";
  return !said.empty() && said.find_first_not_of(kUnseen) == istrview::npos;
}

bool isBlank(const DKText* text) {
  bool blank = true;
  dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    const istr letters = dkTextOfCode(text->font, c.code, c.length);
    // A code without letters counts as blank too, since all_of is true for an empty string.
    blank &= std::ranges::all_of(letters, [](ichar each) { return vnkIsSpace(char32_t{each}); });
  });
  return blank;
}

// One letter for each code, and the rest for the last.
void shareOut(const std::vector<const DKText*>& texts, istrview said, DKSpokenTexts& found) {
  istr own;
  std::vector<istr*> codes;
  for (const DKText* text : texts) {
    std::vector<istr>& letters = found[text];
    letters.clear();
    dkTextForEachChar(text,
                      [&](const DKPlacedChar& c) { letters.push_back(dkTextOfCode(text->font, c.code, c.length)); });
    // Pointers are taken once the list of this text is complete, as adding to it could move the
    // strings.
    for (istr& each : letters) own += each, codes.push_back(&each);
  }
  // Brackets in Hebrew and Arabic are said as they are read, and turned round again with their line.
  if (own == said || own == istrToShowFromRight(said) || codes.empty()) {
    // Words that agree with the letters need no entry. This also drops what a mark within this one
    // had left for the same texts.
    for (const DKText* text : texts) found.erase(text);
    return;
  }
  for (std::size_t i = 0; i < codes.size(); ++i) {
    // Three codes told as "fi" get "f", "i" and nothing; two codes told as "abc" get "a" and "bc".
    const std::size_t count = i + 1 == codes.size() ? said.size() : std::min<std::size_t>(said.size(), 1);
    *codes[i] = said.substr(0, count);
    said.remove_prefix(count);
  }
}

// The element of a mark in the document's structure.
DKDict* elementOf(const DKDict* owner, std::int64_t mcid) {
  const DKDict* tree = dkDictGetDict(dkDictGetDict(owner->doc->catalog, DKN.StructTreeRoot), DKN.ParentTree);
  const DKObj place = dkDictGet(owner, DKN.StructParents);
  if (!tree || !place.isNumber() || mcid < 0) return nullptr;
  // With StructParents 4 and MCID 2, this is the third entry of the array that ParentTree holds
  // under 4.
  return dkArrayGet(dkNumTreeGet(tree, place.asInt()).asArray(), static_cast<std::size_t>(mcid)).asDict();
}

istr lettersOf(const std::vector<const DKText*>& texts) {
  istr letters;
  for (const DKText* text : texts)
    dkTextForEachChar(text, [&](const DKPlacedChar& c) { letters += dkTextOfCode(text->font, c.code, c.length); });
  return letters;
}

// Their letters, with a sign for each other thing that can be seen: fonts may call a letter a blank.
istr inkOf(const std::vector<const DKText*>& texts) {
  istr ink;
  for (const DKText* text : texts)
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      const istr letters = dkTextOfCode(text->font, c.code, c.length);
      const DKFontGlyph glyph = text->font->Glyph(c.code, c.length);
      // The sign stands only for a glyph that has ink but whose letters can't be seen. Without a
      // face there is no ink to ask for, and the letters are taken as they are.
      const bool seen = std::ranges::any_of(letters, vnkIsSeen) || !glyph.face || !glyph.face->HasInk(glyph.glyph);
      ink += seen ? letters : istr(1, u'?');
    });
  return ink;
}

std::set<istr> numbersOf(istrview text) {
  std::set<istr> numbers;
  istr number;
  // The blank added here closes a number that the text ends with. "3.5 of 12" gives 3, 5 and 12.
  for (const ichar c : IstrFolded(text).text() + u' ')
    if (vnkIsDigit(c))
      number += c;
    else if (!number.empty())
      numbers.insert(std::exchange(number, {}));
  return numbers;
}

// Without signs, which many programs say otherwise, and small capitals.
istr wordsOf(istrview text) {
  const IstrFolded folded(text);
  istr words;
  for (const ichar c : folded.text())
    if (vnkIsAlnum(c)) words += vnkToLower(c);
  return words;
}

// Some programs draw bold letters twice, and say them once.
bool isDrawnTwice(const DKGroup* root, const DKText* text) {
  const istr letters = lettersOf({text});
  for (const DKVisual* each = root; each; each = dkVisGetNextInTree(each, root))
    if (each != text && each->kind == DKVisualKind::Text && rectOverlap(each->bbox, text->bbox) &&
        lettersOf({static_cast<const DKText*>(each)}) == letters)
      return true;
  // A text without letters or digits passes even if it is drawn once, as no word is lost with it.
  return wordsOf(letters).empty();
}

// Each frame of a page asks, and walks through all of it otherwise.
struct SpokenOfPage {
  // Weak, so that it keeps no content alive; once that is gone, the entry no longer fits.
  std::weak_ptr<const void> content;
  std::uint32_t changes = 0;  ///< of the page, when it was read
  DKSpokenTexts texts;
};

}  // namespace

// Sets the state that edits are measured against, so it has to run before them. A mark with 0 in
// its letters counts as new in dkPageCheckSpoken, and keeps its words.
void dkPageNoteSpoken(DKPage* page) {
  forEachSpoken(page, [page](const Open& open) {
    open.mark->letters = open.sum;
    page->content->speaks |= open.exactly;
  });
}

DKSpokenTexts dkPageGetSpoken(const DKPage* page) {
  if (!page->content || !page->content->speaks) return {};
  SpokenOfPage& known = dkDocCache<SpokenOfPage>(page->doc);
  // Content may be edited in place, so its being the same isn't enough: the count of changes must
  // agree too.
  if (known.content.lock() == page->content->life && known.changes == page->changeCount) return known.texts;
  DKSpokenTexts found;
  forEachSpoken(page, [&](const Open& open) {
    // Once its text has been edited, a mark's words may no longer fit, so the letters speak for
    // themselves.
    if (!open.exactly || open.mark->letters != open.sum) return;
    // Only ActualText stands in for letters; E is the long form of an abbreviation. A mark with E
    // alone gives an empty string here, which fails both tests below.
    const istr said = dkString2ichar(dkDictGet(propertiesOf(page->doc, open.mark), kSaid[0]).asString());
    if (isUnseenSign(said) && std::ranges::all_of(open.texts, isBlank)) {
      // One empty string for each code is what dkTextIsUnseenSign looks for.
      for (const DKText* text : open.texts) found[text].assign(dkTextGetCodeCount(text), {});
    } else if (isWithinWord(open.texts, said)) {
      shareOut(open.texts, said, found);
    }
  });
  known = {page->content->life, page->changeCount, found};
  return found;
}

// Pictures and abbreviations are told in other words, but with the numbers that stand there.
static bool keepsNumbers(DKName key, istrview said, istrview shown) {
  const std::set<istr> told = numbersOf(said), known = numbersOf(shown);
  // For "12 of 30", "page 12" passes and "page 13" doesn't. Numbers may be left out but not added.
  // A Phoneme passes only where no number is shown.
  return known.empty() || (key != kSound && std::ranges::includes(known, told));
}

bool dkPageSaysWhatItShows(DKPage* page) {
  const DKGroup* root = dkPageGetContent(page)->root;
  // Several marks may belong to one element, so its letters are gathered over the whole page
  // before they are compared.
  std::map<std::pair<const DKDict*, DKName>, istr> shown;
  bool alike = true;
  const auto describes = [](const DKDict* dict, DKName key) {
    const DKName role = dkDictGetName(dict, DKN.S);
    return key == kSound || key == kSaid[1] || (key == kAlt && (role == kFigure || role == kFormula));
  };
  const auto add = [&](const DKDict* dict, const std::vector<const DKText*>& texts) {
    for (const DKName key : {kSaid[0], kSaid[1], kAlt, kSound}) {
      const DKObj said = dkDictGet(dict, key);
      if (said.type != DKType::String) continue;
      // Words without a letter or digit would silence the text, so this passes only if each text
      // is drawn again elsewhere or has no words itself.
      if (wordsOf(dkString2ichar(said.asString())).empty() && !describes(dict, key))
        alike = alike && std::ranges::all_of(texts, [&](const DKText* text) { return isDrawnTwice(root, text); });
      else
        shown[{dict, key}] += inkOf(texts);
    }
  };
  forEachSpoken(page, [&](const Open& open) {
    const DKDict* properties = propertiesOf(page->doc, open.mark);
    add(properties, open.texts);
    const DKObj id = dkDictGet(properties, DKN.MCID);
    // An MCID counts within the form or page that the mark stands in. Without one, the -1 finds no
    // element.
    const DKDict* element = elementOf(open.form ? open.form->form->dict : page->dict, id.asInt(-1));
    // What a parent says takes in this text too, so it is gathered all the way up. The limit ends
    // the climb where parents run in a circle.
    for (int depth = 0; element && depth < kDeepest; element = dkDictGetDict(element, DKN.P), ++depth)
      add(element, open.texts);
  });
  return alike && std::ranges::all_of(shown, [&](const auto& each) {
           const auto& [dict, key] = each.first;
           const istr text = dkString2ichar(dkDictGet(dict, key).asString());
           if (describes(dict, key)) return keepsNumbers(key, text, each.second);
           const istr words = wordsOf(each.second), said = wordsOf(text);
           // The letters of a word can be told with blanks beside them.
           const bool blank = std::ranges::none_of(each.second, vnkIsSeen) && (said.size() > 1 || vnkHasDigit(said));
           // Signs alone, or ink without a known letter, can't be compared and pass. Where nothing
           // but blanks is known, a single letter such as "a" passes, while "ab" or "7" doesn't.
           return words == said || each.second.empty() || (words.empty() && !blank);
         });
}

bool dkTextIsUnseenSign(const DKText* text, const DKSpokenTexts& spoken) {
  const auto said = spoken.find(text);
  // shareOut can also leave a text with nothing but empty strings, where there are more codes than
  // letters, so the text itself must be blank too.
  return said != spoken.end() && std::ranges::all_of(said->second, &istr::empty) && isBlank(text);
}

void dkPageCheckSpoken(DKPage* page) {
  forEachSpoken(page, [page](const Open& open) {
    if (open.mark->letters == open.sum) return;
    const bool known = open.mark->letters != 0;
    open.mark->letters = open.sum;
    if (!known) return;  // it came with the edit
    const DKDict* properties = propertiesOf(page->doc, open.mark);
    const DKObj id = dkDictGet(properties, DKN.MCID);
    // This comes before the test below, because elements may hold words for the old text even
    // where the mark itself has none.
    if (id.isNumber()) dkTagForgetSpoken(open.form ? open.form->form->dict : page->dict, id.asInt(), kSaid);
    if (!open.exactly) return;
    // Other marks may use the same dictionary, so this one gets a copy, and only the copy loses
    // the words. The MCID stays, and with it the tie to the structure.
    DKDict* plain = dkDictCopy(page->doc, page->content->pool, properties);
    for (const DKName key : kSaid) dkDictRemove(plain, key);
    open.mark->properties = DKObj(plain);
  });
}

void dkTagForgetSpoken(const DKDict* owner, std::int64_t mcid, std::span<const DKName> keys) {
  DKDict* element = elementOf(owner, mcid);
  // Parents are cleared as well, or their words would go on speaking for the old text.
  for (int depth = 0; element && depth < kDeepest; element = dkDictGetDict(element, DKN.P), ++depth) {
    for (const DKName key : keys) {
      if (dkDictFind(element, key)) dkDictRemove(element, key);
    }
  }
}
