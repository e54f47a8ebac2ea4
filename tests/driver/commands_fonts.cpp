// What fonts have, and what is done to them.
#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "corvan2/doc/recognise/readcodes.h"
#include "corvan2/doc/replace/fontreport.h"
#include "corvan2/doc/replace/replacefonts.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkfontsigns.h"
#include "dkd/font/dkinstalledfonts.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/save/dksave.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/driver/commands.h"

namespace {

// Names must match exactly. The result points at the element of the list, not at a copy, so it
// lasts no longer than that element.
const DKInstalledFont* findInstalled(const std::string& name) {
  for (const DKInstalledFont& font : dkGetInstalledFontList()) {
    if (font.name == name) return &font;
  }
  return nullptr;
}

// How commands name a sign: its character, else the number of its glyph or its code.
std::string nameOf(const DKFontSign& sign) {
  char name[24];
  // Codes are written with two hex digits for each byte of their length: 0x41 gives 41 with length
  // 1 and 0041 with length 2. insertSign compares its words with these names, so a change here
  // changes what that command accepts.
  if (sign.font)
    std::snprintf(name, sizeof name, "%0*X", sign.code.length * 2, sign.code.code);
  else if (sign.character)
    std::snprintf(name, sizeof name, "U+%04X", static_cast<unsigned>(sign.character));
  else
    std::snprintf(name, sizeof name, "%u", sign.glyph);
  return name;
}

// An installed font goes before one of the same name in the document. The document is asked only
// when no installed font has the name.
DKFontSigns findSigns(DKDoc* doc, const std::string& name) {
  const DKInstalledFont* installed = findInstalled(name);
  return installed ? DKFontSigns(*installed) : DKFontSigns(doc, name);
}

int signs(DKDoc*, const Options& options, const Words& words) {
  // The command opens its file by itself, because with a single word there is none: that word is
  // then an installed font. doc is declared before the signs that are made from it, so it is
  // destroyed after them.
  std::unique_ptr<DKDoc> doc;
  if (words.size() > 1) {
    if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  } else if (!findInstalled(words[0])) {
    return vnkErrorSet(VNK_DOES_NOT_EXIST, "The font %s is not installed", words[0].c_str());
  }
  // findInstalled can't give nullptr here, as the branch above has already returned for a font
  // that isn't installed.
  const DKFontSigns signs = doc ? DKFontSigns(doc.get(), words[1]) : DKFontSigns(*findInstalled(words[0]));
  for (const DKFontSign& sign : signs.list()) {
    const istr text = signs.GetText(sign);
    std::size_t at = 0;
    // Just the first character of the text gets its name, so a ligature that stands for "ffi" is
    // listed with the name of "f". Signs without text skip istrNext and have an empty column.
    const std::string name = text.empty() ? std::string() : vnkCharName(istrNext(text, at));
    std::printf("%s\t%s\t%s\t%s\n", nameOf(sign).c_str(), signs.GetGlyphName(sign).c_str(), name.c_str(),
                oneLine(istrtoUTF8(text)).c_str());
  }
  return 0;
}

// Each is chosen and inserted by itself, at the end of the page's first text, with a blank behind it.
int insertSign(DKDoc* doc, const Options&, const Words& words) {
  DKPage* page = findPage(doc, words[2]);
  if (!page) return VNK_OUT_OF_RANGE;
  std::vector<DKTLStory*> stories;
  if (const int error = vnkPageBeginEdit(page, stories)) return error;
  if (stories.empty()) return vnkErrorSet(VNK_DOES_NOT_EXIST, "The page has no text");
  const DKFontSigns signs = findSigns(doc, words[3]);
  const int error = vnkChangeStory(*stories[0], [&](DKTLStory& story) {
    // Both ends of the selection are the end of the story, so it starts out empty and the first
    // sign replaces nothing. The same selection then serves all signs and blanks.
    DKTLSelection at{&story, dkTLStoryEnd(story), dkTLStoryEnd(story)};
    for (std::size_t i = 4; i < words.size(); ++i) {
      // nameOf is applied to each sign before comparing, so words must be spelt as `signs` prints
      // them, with capital hex digits: U+00E9 is found and U+00e9 is not.
      const auto sign = std::ranges::find(signs.list(), words[i], nameOf);
      if (sign == signs.list().end())
        return vnkErrorSet(VNK_DOES_NOT_EXIST, "%s has no sign %s", words[3].c_str(), words[i].c_str());
      const auto use = signs.Take(doc, *sign, false);
      if (!use) return vnkErrorSet(VNK_NOT_AVAILABLE, "%s can't be embedded", words[3].c_str());
      if (const int refused = dkTLInsertSign(at, *use)) return refused;
      if (const int refused = dkTLInsertText(at, u" ")) return refused;
    }
    return 0;
  });
  // When the change gives an error, such as for a sign the font doesn't have, the output file
  // isn't written.
  return error ? error : dkDocSave(doc, words[1]);
}

// The reader gets all unreadable fonts at once and runs a single time; its results are then
// fetched font by font. Without such fonts the loop does nothing and the document is saved all the
// same.
int readCodes(DKDoc* doc, const Options&, const Words& words) {
  const std::vector<DKFont*> fonts = vnkDocFindUnreadableFonts(doc);
  VNKCodeReader reader(doc, fonts, words[2]);
  if (const int error = reader.Run(nullptr)) return error;
  for (DKFont* font : fonts) {
    const DKCodeTexts texts = reader.GetTexts(font);
    std::printf("%s\t%zu read\t%zu unknown\n", dkFontGetName(font).c_str(), texts.size(),
                reader.GetUnknown(font).size());
    // A font for which nothing was read keeps what it has, instead of getting an empty table.
    if (!texts.empty()) dkFontWriteToUnicode(font, texts);
  }
  return dkDocSave(doc, words[1]);
}

// The common end of replaceFont and replaceSize, which differ only in the fields of what they set.
// Nothing is printed or saved when the exchange itself fails.
int exchange(DKDoc* doc, const std::string& out, const VNKFontExchange& what) {
  VNKExchanged done;
  if (const int error = vnkDocExchangeFont(doc, what, nullptr, done)) return error;
  std::printf("%d letters changed, %d texts have no room now, %d keep their size, missing: %s\n", done.letters,
              done.withoutRoom, done.kept, istrtoUTF8(done.missing).c_str());
  return dkDocSave(doc, out);
}

int replaceFont(DKDoc* doc, const Options&, const Words& words) {
  VNKFontExchange what;
  what.font = words[2];
  // The old font is passed on by name, but the new one has to be found first, since the exchange
  // takes the font itself.
  what.newFont = dkDocGetFontByName(doc, words[3], false);
  if (!what.newFont) return vnkErrorSet(VNK_DOES_NOT_EXIST, "There is no font %s", words[3].c_str());
  return exchange(doc, words[1], what);
}

int replaceSize(DKDoc* doc, const Options&, const Words& words) {
  VNKFontExchange what;
  // atof gives 0 for a word that isn't a number, without an error.
  what.size = std::atof(words[2].c_str());
  what.newSize = std::atof(words[3].c_str());
  // Without the fifth word the font's name stays at its default, and the sizes alone say what to
  // exchange.
  if (words.size() > 4) what.font = words[4];
  return exchange(doc, words[1], what);
}

// The last word is a language, a file whose first page has the letters, or nothing for the document's own letters.
int fontReport(DKDoc* doc, const Options&, const Words& words) {
  istr letters = dkLanguageGetLetters(words[2]);
  // A word for which there are no letters as a language is taken as the path of a file. A misspelt
  // language therefore ends in the error of opening that file.
  if (letters.empty()) {
    std::unique_ptr<DKDoc> other;
    if (const int error = dkDocOpen(words[2], {}, other)) return error;
    // The letters are put into the outer variable because the other document is closed at the end
    // of this block.
    letters = dkPageGetLetters(dkDocGetPage(other.get(), 0));
  }
  VNKFontReport report;
  report.fonts = dkDocCheckFonts(doc, letters);
  report.colourSpaces = vnkDocListColourSpaces(doc, nullptr);
  report.styles = true;
  // The lines printed here come from the same list that goes into the written report, so both
  // agree about the fonts.
  for (const DKFontAudit& font : report.fonts)
    std::printf("%s\t%s\t%s\n", font.name.c_str(), istrtoUTF8(font.missing).c_str(),
                istrtoUTF8(font.onlyInstalled).c_str());
  return vnkWriteFile(words[1], vnkFontReportWrite(report, words[0]));
}

int letters(DKDoc*, const Options&, const Words& words) {
  std::printf("%s\n", istrtoUTF8(dkLanguageGetLetters(words[0])).c_str());
  return 0;
}

// Those of all installed fonts that the document uses.
int embedLetters(DKDoc* doc, const Options&, const Words& words) {
  int fixed = 0;
  // Kept in a variable because it is needed twice: the check and the embedding must go by the same
  // letters, or the list of missing ones wouldn't fit what is embedded.
  const istr wanted = dkLanguageGetLetters(words[2]);
  if (const int error = vnkDocEmbedMissingLetters(doc, dkDocCheckFonts(doc, wanted), wanted, fixed)) return error;
  std::printf("%d fonts\n", fixed);
  return dkDocSave(doc, words[1]);
}

const DriverCommand kFontReport(
    "font-report FILE OUT.html LANGUAGE|FILE.pdf\n"
    "         font, letters that are missing, and those that only the installed font has",
    3, 3, fontReport);
const DriverCommand kLetters("letters LANGUAGE", 1, 1, letters, false);
const DriverCommand kEmbedLetters("embed-letters IN OUT LANGUAGE", 3, 3, embedLetters);
const DriverCommand kReplaceFont("replace-font IN OUT OLD NEW", 4, 4, replaceFont);
// The upper limit of 5 allows the one optional word that replaceSize looks for with words.size() >
// 4.
const DriverCommand kReplaceSize("replace-size IN OUT OLD NEW [FONT]", 4, 5, replaceSize);
const DriverCommand kReadCodes(
    "read-codes IN OUT LANGUAGE\n"
    "         has the pages recognised for fonts that don't say what their letters are: eng, deu+fra ...",
    3, 3, readCodes);
// Takes one or two words, and signs tells its two forms apart by that number alone. The false goes
// with its unused DKDoc*.
const DriverCommand kSigns(
    "signs FONT | FILE FONT\n"
    "         what a font has: code, glyph, name and text",
    1, 2, signs, false);
// At least 5 words means one sign or more, as the signs start at index 4.
const DriverCommand kInsertSign(
    "insert-sign IN OUT PAGE FONT CODE ...\n"
    "         signs of a font, by their codes as `signs` tells them, behind the first text of a page",
    5, 5000, insertSign);

}  // namespace
