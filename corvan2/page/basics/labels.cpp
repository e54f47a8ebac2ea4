#include "corvan2/page/basics/labels.h"

#include <algorithm>
#include <iterator>

#include "global/icharcase.h"
#include "global/ichartype.h"

namespace {

// In lower case; a dot behind them is passed over.
constexpr istrview kFigures[] = {
    u"figure",      u"fig",     u"table",      u"tab",     u"listing",   u"algorithm", u"scheme",  u"plate",
    u"chart",       u"exhibit", u"diagram",    u"photo",   u"abbildung", u"abb",       u"bild",    u"tabelle",
    u"algorithmus", u"tableau", u"figura",     u"tabla",   u"cuadro",    u"gráfico",   u"tabela",  u"quadro",
    u"tabella",     u"figuur",  u"afbeelding", u"tabel",   u"figur",     u"tabell",    u"kuva",    u"kuvio",
    u"taulukko",    u"obrázek", u"obr",        u"tabulka", u"obrázok",   u"tabuľka",   u"slika",   u"tablica",
    u"preglednica", u"rysunek", u"rys",        u"joonis",  u"mynd",      u"tafla",     u"fíor",    u"tábla",
    u"ffigur",      u"tabl",    u"figură",     u"tabelul", u"şekil",     u"resim",     u"tablo",   u"çizelge",
    u"фигура",      u"фиг",     u"рисунок",    u"рис",     u"таблица",   u"табл",      u"таблиця", u"слика",
    u"табела",      u"شكل",     u"شکل",        u"جدول",    u"איור",      u"טבלה",      u"תרשים",
};
constexpr istrview kBeforeFigures[] = {u"supplemental", u"supplementary", u"supporting", u"extended",
                                       u"data",         u"additional",    u"appendix",   u"online"};
constexpr istrview kNumberedFigures[] = {u"ábra", u"táblázat", u"kép"};  // "3. ábra"
constexpr istrview kChapters[] = {
    u"chapter",   u"appendix", u"part",      u"section",    u"annex",     u"kapitel",   u"anhang",    u"teil",
    u"abschnitt", u"chapitre", u"annexe",    u"partie",     u"section",   u"capítulo",  u"apéndice",  u"anexo",
    u"parte",     u"sección",  u"apêndice",  u"seção",      u"capitolo",  u"appendice", u"sezione",   u"hoofdstuk",
    u"bijlage",   u"deel",     u"paragraaf", u"bilag",      u"afsnit",    u"bilaga",    u"avsnitt",   u"luku",
    u"liite",     u"osa",      u"kapitola",  u"příloha",    u"část",      u"príloha",   u"časť",      u"poglavlje",
    u"dodatak",   u"poglavje", u"dodatek",   u"rozdział",   u"załącznik", u"część",     u"peatükk",   u"lisa",
    u"kafli",     u"viðauki",  u"caibidil",  u"aguisín",    u"pennod",    u"atodiad",   u"capitolul", u"anexa",
    u"bölüm",     u"ek",       u"глава",     u"приложение", u"часть",     u"част",      u"раздел",    u"розділ",
    u"додаток",   u"частина",  u"поглавље",  u"додатак",    u"الفصل",     u"فصل",       u"פרק",       u"נספח",
};
constexpr istrview kNumberedChapters[] = {u"fejezet", u"melléklet", u"függelék", u"rész"};  // "3. fejezet"
constexpr istrview kRowNumbers[] = {
    // without the signs and blanks in them
    u"no",     u"nos", u"num",    u"slno",  u"srno",     u"sno",  u"serialno", u"item",   u"itemno", u"nr",   u"lfdnr",
    u"lfnr",   u"pos", u"posnr",  u"posno", u"position", u"poz",  u"lp",       u"pč",     u"č",      u"čís",  u"nro",
    u"número", u"núm", u"numéro", u"rb",    u"rbr",      u"ssz",  u"sıra",     u"sırano", u"nrcrt",  u"nrd",  u"номер",
    u"ном",    u"пп",  u"поз",    u"αα",    u"序号",     u"序號", u"번호",     u"순번",   u"連番",   u"ردیف", u"م",
};

template <std::size_t N>
bool has(const istrview (&words)[N], istrview word) {
  return std::find(std::begin(words), std::end(words), word) != std::end(words);
}

bool isBlank(istrview text, std::size_t at) {
  return at < text.size() && vnkIsSpace(char32_t{text[at]});
}
std::size_t skipBlanks(istrview text, std::size_t at) {
  while (isBlank(text, at)) ++at;
  return at;
}

// Letters in lower case, and where they end.
istr wordAt(istrview text, std::size_t& at) {
  istr word;
  for (; at < text.size() && vnkIsAlpha(char32_t{text[at]}); ++at) word += vnkToLower(text[at]);
  return word;
}

bool isRoman(istrview text) {
  return !text.empty() && text.find_first_not_of(u"IVXLC") == istrview::npos;
}

// "3", "3.1", "A.2", "IV", "3-1": where it ends, without a dot behind it. Its parts are counted.
std::size_t numberEnd(istrview text, std::size_t at, int& parts) {
  constexpr int kMostDigits = 3, kMostParts = 6;
  const std::size_t first = at;
  parts = 0;
  while (at < text.size() && parts < kMostParts) {
    std::size_t end = at;
    while (end < text.size() && vnkIsDigit(text[end])) ++end;
    if (end - at > kMostDigits) return first;
    if (end == at && parts == 0) {  // a letter or a Roman number comes first only
      while (end < text.size() && vnkIsAlpha(char32_t{text[end]})) ++end;
      const bool letter = end - at == 1 && !vnkIsLower(char32_t{text[at]});
      if (!letter && !isRoman(text.substr(at, end - at))) return first;
    }
    if (end == at) break;
    ++parts;
    at = end;
    const bool goesOn = at + 1 < text.size() && (text[at] == u'.' || text[at] == u'-') && vnkIsDigit(text[at + 1]);
    if (!goesOn) break;
    ++at;
  }
  return at;
}

// "table 3" within a sentence. Fonts with small capitals may tell their first letters as small ones: "tABLE 3".
bool beginsSmall(istrview text) {
  return !text.empty() && vnkIsLower(char32_t{text[0]}) && (text.size() == 1 || vnkToLower(text[1]) == text[1]);
}

}  // namespace

std::size_t vnkGetCaptionLabel(istrview text) {
  std::size_t at = skipBlanks(text, 0);
  int parts = 0;
  if (at < text.size() && vnkIsDigit(text[at])) {
    at = numberEnd(text, at, parts);
    if (at < text.size() && text[at] == u'.') ++at;
    at = skipBlanks(text, at);
    const istr word = wordAt(text, at);
    return has(kNumberedFigures, word) ? at : 0;
  }
  if (beginsSmall(text.substr(at))) return 0;
  istr word = wordAt(text, at);
  while (has(kBeforeFigures, word)) word = wordAt(text, at = skipBlanks(text, at));
  if (!has(kFigures, word)) return 0;
  if (at < text.size() && text[at] == u'.') ++at;
  at = skipBlanks(text, at);
  const std::size_t number = at;
  constexpr std::size_t kSeries = 3;  // letters, as in "A1" and "BR3"
  std::size_t digit = at;
  while (digit < text.size() && digit - at < kSeries && vnkToLower(text[digit]) != text[digit]) ++digit;
  at = numberEnd(text, digit < text.size() && vnkIsDigit(text[digit]) ? digit : at, parts);
  if (at == number) return 0;
  if (at < text.size() && vnkIsLower(char32_t{text[at]})) ++at;  // "3a"
  if (at == text.size()) return at;
  const std::size_t next = skipBlanks(text, at);
  if (next > at) {
    if (next == text.size()) return next;
    const char32_t letter{text[next]};
    const bool title = vnkIsAlpha(letter) && vnkToLower(letter) != letter;
    const bool dash = vnkIsHyphen(letter) || letter == U'|' || letter == U':';
    return title || dash || letter == U'(' ? at : 0;
  }
  return istrview(u".:)–—").find(text[at]) != istrview::npos && (at + 1 == text.size() || isBlank(text, at + 1))
             ? at + 1
             : 0;
}

VNKHeadingNumber vnkGetHeadingNumber(istrview text) {
  VNKHeadingNumber found;
  std::size_t at = skipBlanks(text, 0), word = at;
  if (has(kChapters, wordAt(text, word)) && skipBlanks(text, word) == text.size()) {
    found.end = text.size();
    found.depth = 1;
    found.chapter = true;
    return found;
  }
  if (isBlank(text, word) && has(kChapters, wordAt(text, word = at))) {
    const std::size_t number = skipBlanks(text, word);
    const std::size_t end = numberEnd(text, number, found.depth);
    if (end > number && (end == text.size() || !vnkIsAlpha(char32_t{text[end]}))) found.chapter = true, at = end;
  }
  if (!found.chapter) {
    const std::size_t number = at;
    at = numberEnd(text, at, found.depth);
    if (at == number) return {};
    // A capital alone is the first word of a sentence.
    const bool letter = vnkIsAlpha(char32_t{text[number]}) && found.depth == 1;
    if (letter && !(at < text.size() && (text[at] == u'.' || text[at] == u')'))) return {};
  }
  if (at < text.size() && istrview(u".:)").find(text[at]) != istrview::npos) ++at;
  if (at < text.size() && !isBlank(text, at)) return {};
  found.end = skipBlanks(text, at);
  if (!found.chapter) {
    std::size_t behind = found.end;
    found.chapter = has(kNumberedChapters, wordAt(text, behind));
    if (found.chapter) found.end = skipBlanks(text, behind);
  }
  return found;
}

bool vnkIsLabelAlone(istrview text) {
  constexpr std::size_t kLongest = 8;
  while (!text.empty() && vnkIsSpace(char32_t{text.back()})) text.remove_suffix(1);
  return text.size() > 1 && text.size() <= kLongest && istrIsListLabel(text) &&
         (istrview(u"([{").find(text.front()) != istrview::npos || istrview(u".)").find(text.back()) != istrview::npos);
}

bool vnkIsNoteMark(istrview text) {
  constexpr std::size_t kLongest = 3;
  return !text.empty() && text.size() <= kLongest &&
         (vnkAreDigits(text) || text.find_first_not_of(u"*†‡§¶∗⋆") == istrview::npos);
}

bool vnkNamesRowNumbers(istrview head) {
  istr letters;
  bool sign = false;  // nothing but that names them, too
  for (const ichar c : head) {
    if (vnkIsAlpha(char32_t{c}) && c != u'º' && c != u'ª') letters += vnkToLower(c);
    sign |= c == u'#' || c == u'№';
    if (vnkIsDigit(char32_t{c})) return false;
  }
  return letters.empty()   ? sign
         : letters == u"n" ? head.find_first_of(u"°º") != istrview::npos
                           : has(kRowNumbers, letters);
}
