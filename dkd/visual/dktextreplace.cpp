#include "dkd/visual/dktextreplace.h"

#include <vector>

#include "dkd/document/dkpage.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisuals.h"
#include "global/vnkerror.h"

namespace {

// Many files have no blanks but move the next word on, in thousandths of the font's size.
constexpr double kSmallestGap = 170, kUsualGap = 278;

double usualGap(const DKText* text) {
  double sum = 0;
  int count = 0;
  for (std::uint32_t i = 0; i + 1 < text->pieceCount; ++i) {
    if (-text->pieces[i].adjust < kSmallestGap) continue;
    sum -= text->pieces[i].adjust;
    ++count;
  }
  return count ? sum / count : kUsualGap;
}

std::vector<istr> wordsOf(istrview string) {
  std::vector<istr> words(1);
  for (const ichar unit : string) {
    if (unit != u' ')
      words.back() += unit;
    else
      words.emplace_back();
  }
  return words;
}

}  // namespace

istr dkTextGetString(const DKText* text) {
  istr result;
  for (std::uint32_t i = 0; i < text->pieceCount; ++i) {
    const DKTextPiece& piece = text->pieces[i];
    const std::string_view bytes(piece.bytes, piece.length);
    for (std::size_t at = 0; at < bytes.size();) {
      const DKFontChar c = text->font->Next(bytes, at);
      result += text->font->Unicode(c.code, c.length);
    }
    const bool gap = -piece.adjust >= kSmallestGap && i + 1 < text->pieceCount;
    if (gap && !result.empty() && result.back() != u' ') result += u' ';
  }
  return result;
}

int dkTextSetString(DKPage* page, DKText* text, istrview string) {
  istr letters;
  for (const ichar unit : string) {
    if (unit != u' ') letters += unit;
  }
  DKFont* font = text->font;
  if (!dkFontAddCharacters(font, letters).empty()) font = dkFontFindSubstituteForText(page->doc, font, letters);
  if (!font) return vnkErrorSet(VNK_NOT_AVAILABLE, "No font has all characters of '%s'", istrtoUTF8(string).c_str());

  const bool blanks = dkFontCheckChar(font, U' ');
  const std::vector<istr> words = blanks ? std::vector<istr>{istr(string)} : wordsOf(string);
  const double gap = usualGap(text);
  VNKChain& pool = dkPageGetContent(page)->pool;
  auto* pieces = pool.NewArray<DKTextPiece>(words.size());
  for (std::size_t i = 0; i < words.size(); ++i) {
    const std::string bytes = dkFontTextToString(font, words[i]);
    pieces[i] = {pool.Strdup(bytes), static_cast<std::uint32_t>(bytes.size()), i + 1 < words.size() ? -gap : 0};
  }
  if (font != text->font) {
    text->font = font;
    text->fontObject = font->dict()->ref ? DKObj::Ref(font->dict()->ref) : DKObj(font->dict());
  }
  text->pieces = pieces;
  text->pieceCount = static_cast<std::uint32_t>(words.size());
  dkVisUpdateBounds(text);
  dkVisSetChanged(page, text);
  return 0;
}
