/*
 * Finds out which text the codes of given fonts stand for, from the shapes of their glyphs and
 * from pages that are drawn and recognised. Run first lists the codes of all pages, where new ones
 * have their shapes compared. Then it reads pages in batches, and glyphs vote for the letters of
 * the words in which they lie. GetTexts and GetUnknown weigh shapes against votes through
 * winnerOf, and can be asked after each batch. vnkDocFindUnreadableFonts stands apart and picks
 * fonts whose codes mostly say nothing.
 */
#include "corvan2/doc/recognise/readcodes.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <thread>

#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkglyphnames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "global/icharorder.h"
#include "global/ichartype.h"
#include "global/vnkfile.h"
#include "global/vnkocr.h"
#include "global/vnkprogress.h"
#include "rip/ripfile.h"

namespace {

constexpr double kDotsPerInch = 150;  // as good as 300, and much faster
constexpr double kMiddle = 0.25;      // of a letter above its baseline, in parts of the size
constexpr double kSameLetter = 1;     // pixels between copies that make a letter bold
constexpr int kMostTries = 3;         // pages for a code that nobody can read
constexpr std::size_t kMostAtOnce = 4;
constexpr std::size_t kLongestLigature = 3;
constexpr int kPoll = 50;  // milliseconds

// Owns the picture's file: it is deleted with the reading, also when Run leaves early with an
// error or is cancelled.
struct Reading {
  int page;
  std::string picture;
  VNKOCR ocr;
  ~Reading() { vnkUnlink(picture); }
};

// Marks join the letter before them, so "e" with a separate accent is one letter and can match one
// glyph. A mark at the beginning stands alone.
std::vector<istr> lettersOf(istrview word) {
  std::vector<istr> letters;
  for (std::size_t at = 0; at < word.size();) {
    const std::size_t first = at;
    const char32_t character = istrNext(word, at);
    if (vnkIsMark(character) && !letters.empty())
      letters.back() += word.substr(first, at - first);
    else
      letters.emplace_back(word.substr(first, at - first));
  }
  return letters;
}

bool isRightToLeft(istrview word) {
  for (std::size_t at = 0; at < word.size();)
    if (vnkIsRtl(istrNext(word, at))) return true;
  return false;
}

}  // namespace

VNKCodeReader::VNKCodeReader(DKDoc* doc, const std::vector<DKFont*>& fonts, std::string languages)
    : doc_(doc), languages_(std::move(languages)) {
  // Fonts are numbered from 0 in their order; one that comes twice keeps its first number.
  for (const DKFont* font : fonts) numbers_.emplace(font, static_cast<std::uint32_t>(numbers_.size()));
}

// The font's number fills the upper 32 bits: code 0x41 of font 2 is 0x200000041. The font has to
// be one that the constructor was given.
std::uint64_t VNKCodeReader::keyOf(const DKFont* font, std::uint32_t code) const {
  return std::uint64_t{numbers_.at(font)} << 32 | code;
}

// ---- What pages show

void VNKCodeReader::readShape(DKFont* font, const DKFontGlyph& glyph, Code& code) {
  const DKFontWish& wish = font->wish();
  code.same = shapes_.ReadSame(*glyph.face, glyph.glyph, wish);
  if (code.same.certain) return;
  const auto [version, fresh] = versions_.try_emplace(font);
  // Asked once for each font, with its glyphs from this face, because one glyph alone doesn't
  // tell.
  if (fresh) {
    std::vector<unsigned> glyphs;
    for (const DKFontCode& each : dkFontGetMappableChars(font))
      if (const DKFontGlyph other = font->Glyph(each.code, each.length); other.face == glyph.face)
        glyphs.push_back(other.glyph);
    version->second = shapes_.IsVersion(*glyph.face, glyphs, wish);
  }
  if (version->second) {
    code.same = {shapes_.ReadVersion(*glyph.face, glyph.glyph, wish), true};
    const bool cyrillic = languages_.starts_with("rus") || languages_.starts_with("bul");  // and not Greek
    // winnerOf takes the first character when no vote decides, so the order matters: here Cyrillic
    // ones come before others that look the same. For other languages the order stays.
    std::ranges::stable_partition(code.same.characters,
                                  [cyrillic](ichar c) { return cyrillic && c >= 0x400 && c < 0x530; });
    if (!code.same.characters.empty()) return;
    // Takes back the certainty that was set above, or the code would count as known without a
    // text.
    code.same = {};
  }
  code.drawn = shapes_.Read(*glyph.face, glyph.glyph, wish, false);
  code.sign = shapes_.Read(*glyph.face, glyph.glyph, wish, true);
}

std::vector<VNKCodeReader::Glyph> VNKCodeReader::findGlyphs(DKPage* page) {
  constexpr double kScale = kDotsPerInch / 72;
  std::vector<Glyph> glyphs;
  const DKMatrix& shown = dkPageGetMatrix(page);
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* visual = root->first; visual; visual = dkVisGetNextInTree(visual, root)) {
    if (visual->kind != DKVisualKind::Text) continue;
    const auto* text = static_cast<const DKText*>(visual);
    if (!numbers_.contains(text->font)) continue;
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      const std::uint64_t key = keyOf(text->font, c.code);
      // A code is judged where it is first met; later pages find the result in codes_.
      const auto [place, fresh] = codes_.try_emplace(key);
      if (fresh) {
        const DKFontGlyph glyph = text->font->Glyph(c.code, c.length);
        // A glyph from a font program is blank without ink; one without a face is blank if it has
        // no procedure that draws it.
        place->second.blank = glyph.face ? !glyph.face->HasInk(glyph.glyph) : !text->font->CharProc(c.code);
        if (glyph.face && !place->second.blank) readShape(text->font, glyph, place->second);
      }
      // Blank codes are not returned, so they neither take part in votes nor draw pages into the
      // reading. GetTexts makes them spaces.
      if (place->second.blank) return;
      // A point in the body of the letter, halfway to the next one, falls into the word's box more
      // surely than its origin on the baseline.
      const Point middle{(c.pen.x + c.next.x) / 2, c.pen.y + kMiddle * text->font->em()};
      const Point at = dkPointTransform(dkPointTransform(middle, c.matrix), shown);
      const Glyph made{key, at.x * kScale, at.y * kScale};
      // Bold made by printing twice would count as two glyphs, and the word would no longer match
      // its letters. Copies 0.3 points apart are 0.6 pixels apart here, so the second is dropped.
      const bool copy = !glyphs.empty() && glyphs.back().key == key &&
                        std::hypot(glyphs.back().x - made.x, glyphs.back().y - made.y) < kSameLetter;
      if (!copy) glyphs.push_back(made);
    });
  }
  return glyphs;
}

int VNKCodeReader::listCodes(VNKProgress* progress) {
  pages_.resize(doc_->pages.size());
  const auto list = [this](DKPage* page, int i) {
    std::vector<std::uint64_t>& codes = pages_[static_cast<std::size_t>(i)];
    for (const Glyph& glyph : findGlyphs(page)) codes.push_back(glyph.key);
    // Each code counts once for a page, however often it is shown, so choosePage compares kinds of
    // codes and not amounts of text.
    std::ranges::sort(codes);
    const auto [first, last] = std::ranges::unique(codes);
    codes.erase(first, last);
    return 0;
  };
  return dkDocForEachPage(doc_, dkDocGetAllPages(doc_), progress, list, 0);
}

// The page with most codes that nobody has voted on; what it shows counts as tried from now on. -1 when none has any.
int VNKCodeReader::choosePage() {
  const auto needs = [this](std::uint64_t key) {
    const Code& code = codes_[key];
    return !isKnown(code) && code.tried < kMostTries;
  };
  std::ptrdiff_t most = 0;
  int best = -1;
  for (std::size_t i = 0; i < pages_.size(); ++i) {
    const std::ptrdiff_t count = std::ranges::count_if(pages_[i], needs);
    // Starting from 0, this passes over pages without open codes, and of equal pages the first one
    // wins.
    if (count <= most) continue;
    most = count;
    best = static_cast<int>(i);
  }
  if (best < 0) return -1;
  // Counted before the page is read. A code that stays unread after three pages asks for no more,
  // even if it is on a hundred.
  for (const std::uint64_t key : pages_[static_cast<std::size_t>(best)]) ++codes_[key].tried;
  // An emptied page can't be chosen again, so Run comes to an end.
  pages_[static_cast<std::size_t>(best)].clear();
  return best;
}

// ---- Votes

void VNKCodeReader::vote(const std::vector<Glyph>& glyphs, const std::vector<VNKOCRLine>& lines) {
  struct Placed {
    double along;
    std::uint64_t key;
  };
  for (const VNKOCRLine& line : lines) {
    // Rounds the angle to a quarter turn and measures along that direction: for a line at 88
    // degrees, glyphs are sorted by y instead of x.
    const double turn = std::round(line.angle / 90) * M_PI / 2, right = std::cos(turn), up = std::sin(turn);
    for (const VNKOCRWord& word : line.words) {
      std::vector<Placed> in;
      for (const Glyph& glyph : glyphs) {
        if (rectHasPoint(word.box, {glyph.x, glyph.y})) in.push_back({glyph.x * right + glyph.y * up, glyph.key});
      }
      if (in.empty()) continue;
      std::ranges::sort(in, {}, &Placed::along);
      const istr spelt = istrSpellOut(word.text);
      // Glyphs are sorted by place, but the letters come in reading order.
      if (isRightToLeft(spelt)) std::ranges::reverse(in);
      Word found;
      found.letters = lettersOf(spelt);
      for (const Placed& each : in) found.glyphs.push_back(each.key);
      // A sign that stands alone is often taken for another one.
      const bool alone = found.letters.size() == 1 && !vnkIsAlnum(char32_t{spelt[0]});
      // With equal numbers each glyph votes for the letter at its position. More letters than
      // glyphs point to a ligature and wait for voteForJoined; fewer can't be matched, and the
      // word is dropped.
      if (found.letters.size() == found.glyphs.size() && !alone) {
        for (std::size_t i = 0; i < found.glyphs.size(); ++i) ++codes_[found.glyphs[i]].votes[found.letters[i]];
      } else if (found.letters.size() > found.glyphs.size()) {
        joined_.push_back(std::move(found));
      }
    }
  }
}

// Characters of the same shape come first, and votes only choose among them. Then comes the text
// read from the drawing, then a vote for a letter or digit. A sign from the shape beats votes for
// other signs, which count only without it. The result is empty if there is nothing at all.
istr VNKCodeReader::winnerOf(const Code& code) {
  const auto best = std::ranges::max_element(code.votes, {}, [](const auto& each) { return each.second; });
  if (const istr& same = code.same.characters; !same.empty()) {
    const bool voted = best != code.votes.end() && best->first.size() == 1 && same.find(best->first) != istr::npos;
    return voted ? best->first : istr(1, same[0]);
  }
  if (!code.drawn.empty()) return code.drawn;
  const bool isLetter = best != code.votes.end() && vnkIsAlnum(char32_t{best->first[0]});
  return isLetter || (code.sign.empty() && best != code.votes.end()) ? best->first : code.sign;
}

// A code that has only `sign` is not known yet: votes may still show that it is a letter.
bool VNKCodeReader::isKnown(const Code& code) {
  return !code.votes.empty() || !code.drawn.empty() || code.same.certain;
}

// All glyphs but one are known, and they are the beginning and the end of the word.
void VNKCodeReader::voteForJoined() {
  // Collected apart, so that the winners stay the same while the words are compared.
  std::unordered_map<std::uint64_t, std::map<istr, int>> votes;
  for (const Word& word : joined_) {
    std::size_t first = 0, last = 0;  // known ones from both ends
    const std::size_t glyphs = word.glyphs.size(), letters = word.letters.size();
    const auto fits = [&](std::size_t glyph, std::size_t letter) {
      return winnerOf(codes_[word.glyphs[glyph]]) == word.letters[letter];
    };
    while (first < glyphs && fits(first, first)) ++first;
    while (last < glyphs && fits(glyphs - 1 - last, letters - 1 - last)) ++last;
    // For "office" with one glyph for "ffi" there are 4 glyphs and 6 letters. One fits from the
    // front and two from the back, so one glyph is left for the three letters between them.
    if (first + last + 1 != glyphs || letters - first - last > kLongestLigature) continue;
    istr text;
    for (std::size_t i = first; i < letters - last; ++i) text += word.letters[i];
    ++votes[word.glyphs[first]][text];
  }
  for (const auto& [key, found] : votes) {
    // The larger count, not the sum: joined_ keeps its words over all batches, and they are
    // counted anew each time.
    for (const auto& [text, count] : found) codes_[key].votes[text] = std::max(codes_[key].votes[text], count);
  }
}

int VNKCodeReader::Run(VNKProgress* progress, const std::function<void()>& each) {
  if (progress) progress->Status(0, "Looking for text...");
  if (const int error = listCodes(progress)) return error;
  // Half the threads, but from 1 to 4. An unknown number is given as 0 and leads to 1.
  const std::size_t atOnce = std::clamp<std::size_t>(std::thread::hardware_concurrency() / 2, 1, kMostAtOnce);
  for (;;) {
    std::vector<std::unique_ptr<Reading>> readings;
    // The pages of a batch are chosen before any of them has voted, so they may share codes.
    while (readings.size() < atOnce) {
      const int page = choosePage();
      if (page < 0) break;
      if (progress) progress->Status(0, "Reading page %d...", page + 1);
      auto reading = std::make_unique<Reading>();
      reading->page = page;
      RipParams params;
      params.page = dkDocGetPage(doc_, page);
      params.device = RipDevice::Grey;
      // The same scale as in findGlyphs, or the glyphs would miss the boxes of the words.
      params.scaleX = params.scaleY = kDotsPerInch / 72;
      params.annotations = false;
      params.progress = progress;
      if (const int error = vnkTmpName(reading->picture, ".png")) return error;
      RipImageFile file;
      file.path = reading->picture;
      file.dotsPerInch = kDotsPerInch;
      if (const int error = ripRenderImage(params, file)) return error;
      if (const int error = reading->ocr.Start(reading->picture, kDotsPerInch, languages_, VNKOCRLayout::Page))
        return error;
      readings.push_back(std::move(reading));
    }
    // No page has an open code any more.
    if (readings.empty()) return 0;
    for (const auto& reading : readings) {
      // Waits in short steps, so that cancelling takes effect while a page is being recognised.
      while (!reading->ocr.Wait(kPoll)) {
        if (progress && progress->CheckCancel()) return VNK_CANCEL;
      }
      std::vector<VNKOCRLine> lines;
      if (const int error = reading->ocr.Finish(lines)) return error;
      vote(findGlyphs(dkDocGetPage(doc_, reading->page)), lines);
    }
    voteForJoined();
    // By now all votes of this batch are in, so the caller can take better texts before the next
    // one.
    if (each) each();
  }
}

// ---- Answers

DKCodeTexts VNKCodeReader::GetTexts(const DKFont* font) const {
  DKCodeTexts texts;
  const std::uint64_t number = numbers_.at(font);
  for (const auto& [key, code] : codes_) {
    if (key >> 32 != number) continue;
    // Codes without an answer are left out; GetUnknown lists those. The cast in the next line cuts
    // the font's number off the key.
    const istr text = code.blank ? istr(u" ") : winnerOf(code);
    if (!text.empty()) texts.emplace(static_cast<std::uint32_t>(key), text);
  }
  return texts;
}

std::vector<std::uint32_t> VNKCodeReader::GetUnknown(const DKFont* font) const {
  std::vector<std::uint32_t> unknown;
  const std::uint64_t number = numbers_.at(font);
  for (const auto& [key, code] : codes_) {
    if (key >> 32 == number && !code.blank && winnerOf(code).empty())
      unknown.push_back(static_cast<std::uint32_t>(key));
  }
  std::ranges::sort(unknown);
  return unknown;
}

// A map, a name or the program's own table has to tell. Codes alone mean nothing: programs count them as they like.
static bool isTold(DKFont* font, const DKFontCode& code) {
  if (font->kind() == DKFont::Kind::Composite) {
    const istr text = font->Unicode(code.code, code.length);
    // Control characters and the private area from E000 to F8FF count as not told, as they name no
    // character that can be read.
    return !text.empty() && text[0] >= u' ' && !(text[0] >= 0xE000 && text[0] <= 0xF8FF);
  }
  if (!dkGlyphNameToUnicode(dkFontGetGlyphName(font, code)).empty()) return true;
  const DKFontGlyph glyph = font->Glyph(code.code, code.length);
  return glyph.face && glyph.face->UnicodeOfGlyph(glyph.glyph);
}

std::vector<DKFont*> vnkDocFindUnreadableFonts(DKDoc* doc) {
  std::vector<DKFont*> fonts;
  for (const DKFontListEntry& entry : dkDocGetFontList(doc)) {
    DKFont* font = dkDocGetFont(doc, DKObj(entry.dict));
    // Fonts whose map to Unicode has texts are left alone, whether those are right or not.
    if (!font || entry.page < 0 || !font->embedded() || font->toUnicode().hasTexts()) continue;
    const std::vector<DKFontCode> codes = dkFontGetMappableChars(font);
    const auto told = std::ranges::count_if(codes, [&](const DKFontCode& code) { return isTold(font, code); });
    // Fewer than half have to be told: 4 of 10 make the font unreadable, 5 don't. A font without
    // codes isn't listed, as 0 is not less than 0.
    if (told * 2 < std::ssize(codes)) fonts.push_back(font);
  }
  return fonts;
}
