/*
 * Compares the letters that texts need with those that fonts can show. Fonts of one name are
 * looked at together, in the document and among the installed ones, and collectMissing filters the
 * letters with a test that its caller supplies. dkFontAuditNeeds also asks for a substitute font,
 * while dkDocCheckFonts sets letters that an installed font has apart from those that are nowhere.
 * Two more functions make lists of letters, from a language or from a page, in the form that these
 * checks take.
 */
#include "dkd/font/dkfontaudit.h"

#include <unicode/ulocdata.h>
#include <unicode/uset.h>

#include <algorithm>
#include <map>
#include <memory>
#include <set>
#include <utility>

#include "dkd/font/dkfontembed.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkinstalledfonts.h"
#include "dkd/font/dkreplacedict.h"
#include "dkd/object/dkrelease.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "global/icharorder.h"
#include "global/ichartype.h"
#include "global/vnkutils.h"

namespace {

bool namesSymbols(std::string_view font) {
  const std::string name = vnkStrLower(font);
  for (const char* signs : {"wingdings", "webdings", "symbol", "dingbats"})
    if (name.find(signs) != std::string::npos) return true;
  // Finds fonts whose own names say nothing of symbols: the first family that would stand in for
  // them tells.
  const std::vector<std::string> standIns = dkFontStandInFamilies(name);
  return !standIns.empty() && (standIns[0] == "Standard Symbols PS" || standIns[0] == "D050000L");
}
bool isForSymbols(const DKFont* font) {
  return font->kind() == DKFont::Kind::Type3 || namesSymbols(font->wish().name);
}

// Every program knows how wide the letters of these are, and what they mean.
bool isStandard(const DKFont* font) {
  constexpr std::string_view kStandard[] = {
      "Courier",        "Courier-Bold",      "Courier-Oblique", "Courier-BoldOblique",  "Helvetica",
      "Helvetica-Bold", "Helvetica-Oblique", "Times-Roman",     "Times-Bold",           "Times-Italic",
      "Symbol",         "Times-BoldItalic",  "ZapfDingbats",    "Helvetica-BoldOblique"};
  return std::ranges::find(kStandard, font->wish().name) != std::end(kStandard);
}

// Calls `lacks(text)` for each letter, and for the letters of ligatures that are lacking.
template <class Lacks>
istr collectMissing(istrview letters, const Lacks& lacks) {
  istr missing;
  for (std::size_t at = 0; at < letters.size();) {
    const char32_t character = istrNext(letters, at);
    istr text;
    istrAppend(text, character);
    // Spaces never lack. The search comes before `lacks`, so a letter that is already listed isn't
    // looked up again.
    if (vnkIsSpace(character) || missing.find(text) != istr::npos || !lacks(text)) continue;
    // A ligature gets a second chance: U+FB01 is listed only if "fi" lacks as well. When spelling
    // out changes nothing, the first answer stands.
    const istr parts = istrSpellOut(text);
    if (parts == text || lacks(parts)) missing += text;
  }
  return missing;
}

}  // namespace

// One font must have the whole text: "f" in one subset and "i" in another don't make "fi".
static bool hasText(const std::vector<DKFont*>& fonts, const istr& text) {
  return std::ranges::any_of(fonts, [&](DKFont* font) { return dkFontFindMissing(font, text).empty(); });
}
static bool hasText(const std::vector<const DKInstalledFont*>& fonts, const istr& text) {
  return std::ranges::any_of(fonts, [&](const auto* font) { return dkInstalledFontHasText(*font, text); });
}

istr dkFontNameFindMissing(DKDoc* doc, std::string_view name, istrview letters) {
  const std::vector<DKFont*> fonts = dkDocGetMatchingFontsArray(doc, name);
  // Must come before the search, which would otherwise list ordinary letters for a font of
  // symbols.
  if (namesSymbols(name) || std::ranges::any_of(fonts, isForSymbols)) return {};
  const auto& installed = dkInstalledFontsByName(dkFontNameKey(name));
  return collectMissing(letters, [&](const istr& text) { return !hasText(fonts, text) && !hasText(installed, text); });
}

bool dkFontAuditNeeds(DKDoc* doc, std::vector<DKFontNeed>& needs) {
  bool any = false;
  for (DKFontNeed& need : needs) {
    need.missing = dkFontNameFindMissing(doc, need.font, need.letters);
    // The substitute is looked up only when something lacks; an empty name means there is none,
    // and the list stays as it is.
    const std::string by = need.missing.empty() ? std::string() : dkReplaceDictLookup(doc, need.font);
    if (by == kDKReplaceIgnore)
      need.missing.clear();
    else if (!by.empty())
      need.missing = dkFontNameFindMissing(doc, by, need.missing);
    any |= !need.missing.empty();
  }
  return any;
}

// ---- All fonts

// Two glyphs read as one Latin letter, as small capitals may do; scripts whose letters join have several for each. Text
// maps also name codes that show nothing, or the same glyph again.
static bool isAmbiguous(DKFont* font) {
  std::map<istr, std::pair<DKStream*, unsigned>> seen;
  bool ambiguous = false;
  const auto look = [&](const DKFontCode& code) {
    const istr text = font->toUnicode().Unicode(code.code);
    // The loop over the codes can't be stopped from here, so after the first find the rest return
    // at once. Texts that don't begin with a letter up to 'z' are passed over.
    if (ambiguous || text.empty() || text[0] > u'z' || !vnkIsAlpha(char32_t{text[0]})) return;
    if (!font->CanShow(code.code, code.length)) return;
    // Type 3 glyphs differ by their streams, others by their glyph numbers, so the pair tells both
    // sorts apart.
    const std::pair shown(font->CharProc(code.code), font->Glyph(code.code, code.length).glyph);
    // The first glyph for a text is stored and compared with itself, which gives false. If code 65
    // shows glyph 36 as "A" and code 193 shows glyph 210 as "A", the second differs from the
    // stored one.
    ambiguous = seen.try_emplace(text, shown).first->second != shown;
  };
  if (font->toUnicode().hasTexts()) dkFontForEachCode(font, look);
  return ambiguous;
}

// Fonts that were made from installed ones get more of their glyphs only where these are installed.
static bool isInFile(const std::vector<DKFont*>& fonts, const istr& text) {
  return std::ranges::any_of(fonts, [&](DKFont* font) {
    istr missing;
    if (!dkFontIsFromFile(font)) return dkFontFindMissing(font, text).empty();
    // The bytes don't matter here: an empty `missing` means that each character got a code.
    dkFontTextToString(font, text, &missing);
    return missing.empty();
  });
}

std::vector<DKFontAudit> dkDocCheckFonts(DKDoc* doc, istrview wanted, const std::vector<std::string>& names) {
  std::vector<DKFontAudit> audits;
  std::set<std::string> keys, done;
  for (const std::string& name : names) keys.insert(dkFontNameKey(name));
  const std::vector<DKFontListEntry> list = dkDocGetFontList(doc);  // a copy: asking for styles may add to it
  for (const DKFontListEntry& entry : list) {
    // The first entry with a key makes the audit for all fonts of that key. A name that wasn't
    // asked for is dropped before it gets into `done`.
    if ((!names.empty() && !keys.contains(entry.nameKey)) || !done.insert(entry.nameKey).second) continue;
    const std::vector<DKFont*> fonts = dkDocGetMatchingFontsArray(doc, entry.name);
    if (fonts.empty()) continue;
    const auto& installed = dkInstalledFontsByName(entry.nameKey);
    // The reference holds until the next emplace_back, so nothing else may be added to `audits`
    // during this round.
    DKFontAudit& audit = audits.emplace_back();
    audit.name = stripSubsetTag(entry.name);
    audit.count = static_cast<int>(fonts.size());
    audit.installed = !installed.empty();
    audit.style = dkFontGetStyleCode(fonts.front());
    // Runs through the whole list again, as styles come from the family and not just from this
    // name. The page becomes the lowest that is known: of -1, 7 and 3 it is 3.
    for (const DKFontListEntry& each : list) {
      if (each.familyKey == entry.familyKey)
        audit.styles[static_cast<int>(dkFontGetStyleCode(dkDocGetFont(doc, DKObj(each.dict))))] = true;
      if (each.nameKey == entry.nameKey && each.page >= 0 && (audit.page < 0 || each.page < audit.page))
        audit.page = each.page;
    }
    for (const DKInstalledFont* each : dkInstalledFontsByFamily(entry.familyKey))
      audit.styles[static_cast<int>(each->code)] = true;
    for (DKFont* font : fonts) {
      const bool type3 = font->kind() == DKFont::Kind::Type3;
      // Each test adds 0 or 1. A font without texts counts in `withoutTexts` if it is embedded and
      // can count in `unmapped` if it isn't, never in both.
      audit.unembedded += !type3 && !font->embedded();
      audit.withoutTexts += font->embedded() && !font->toUnicode().hasTexts();
      audit.unmapped += !type3 && !font->embedded() && !font->toUnicode().hasTexts() && !isStandard(font);
      audit.ambiguous += isAmbiguous(font);
    }
    // One font of symbols in the group is enough to skip the letters; the counts above stay in the
    // result.
    if (std::ranges::any_of(fonts, isForSymbols)) continue;
    // First what the file lacks, then what the installed fonts lack of that; the difference is
    // `onlyInstalled`. Wanted "aęж", with "a" in the file and "ę" installed: lacking is "ęж",
    // missing "ж", onlyInstalled "ę".
    const istr lacking = collectMissing(wanted, [&](const istr& text) { return !isInFile(fonts, text); });
    audit.missing = collectMissing(lacking, [&](const istr& text) { return !hasText(installed, text); });
    for (std::size_t at = 0; at < lacking.size();) {
      istr letter;
      istrAppend(letter, istrNext(lacking, at));
      if (audit.missing.find(letter) == istr::npos) audit.onlyInstalled += letter;
    }
  }
  return audits;
}

istr dkLanguageGetLetters(const std::string& language) {
  UErrorCode status = U_ZERO_ERROR;
  const std::unique_ptr<ULocaleData, DKRelease<ulocdata_close>> data(ulocdata_open(language.c_str(), &status));
  istr letters;
  // For an unknown language ICU gives default data with a warning, which U_FAILURE doesn't catch.
  // Without the second test such a language would seem to have letters.
  if (U_FAILURE(status) || status == U_USING_DEFAULT_WARNING) return letters;
  std::set<char32_t> all;
  for (char32_t digit = U'0'; digit <= U'9'; ++digit) all.insert(digit);
  for (const ULocaleDataExemplarSetType kind : {ULOCDATA_ES_STANDARD, ULOCDATA_ES_PUNCTUATION}) {
    // The case mappings bring in the capitals. As no set is passed in, ICU creates one, which the
    // pointer has to close.
    const std::unique_ptr<USet, DKRelease<uset_close>> set(
        ulocdata_getExemplarSet(data.get(), nullptr, USET_ADD_CASE_MAPPINGS, kind, &status));
    for (int i = 0; set && U_SUCCESS(status) && i < uset_getItemCount(set.get()); ++i) {
      // With these values the loop below does nothing if ICU fills in no range.
      UChar32 first = 0, last = -1;
      UChar text[8];
      const int length = uset_getItem(set.get(), i, &first, &last, text, std::size(text), &status);
      // A length of 0 means a range from `first` to `last`, both included. Items with a length are
      // strings of several characters and are left out.
      for (UChar32 each = first; length == 0 && each <= last; ++each) all.insert(static_cast<char32_t>(each));
    }
  }
  for (const char32_t letter : all) istrAppend(letters, letter);
  return letters;
}

istr dkPageGetLetters(DKPage* page) {
  constexpr char32_t kFirmHyphen = 0x2011;
  std::set<char32_t> all;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* visual = root->first; visual; visual = dkVisGetNextInTree(visual, root)) {
    if (visual->kind != DKVisualKind::Text) continue;
    const auto* text = static_cast<const DKText*>(visual);
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      const istr read = text->font->Unicode(c.code, c.length);
      for (std::size_t at = 0; at < read.size();) {
        const char32_t letter = istrNext(read, at);
        // Drops spaces and control characters up to U+0020. A firm hyphen counts as "-", so a page
        // that has both asks for one letter.
        if (letter > U' ') all.insert(letter == kFirmHyphen ? U'-' : letter);
      }
    });
  }
  istr letters;
  for (const char32_t letter : all) istrAppend(letters, letter);
  return letters;
}
