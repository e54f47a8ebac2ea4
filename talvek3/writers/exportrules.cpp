/*
 * Settles which settings an export can use and how its pages are read. exportGetAbilities sorts
 * formats into groups by number and file suffix; exportGetEffective clears or forces settings that
 * a format can't combine; exportGetReadOptions turns the outcome into options for reading. The
 * last one takes most settings as they are, so they must have gone through exportGetEffective
 * first.
 */
#include "talvek3/writers/exportrules.h"

#include <string_view>

#include "talvek3/writers/exportconfig.h"

namespace {

// As the preferences number the formats.
enum {
  kPlain = 0,
  kSimple = 1,
  kHTML3 = 2,
  kHTML4 = 3,
  kCSS = 4,
  kBook = 5,
  kBookCSS = 6,
  kRich = 7,
  kLastRich = 9,
  kPalm = 10
};

}  // namespace

ExportAbilities exportGetAbilities(const ExportKind& kind) {
  const bool web = kind.number >= kSimple && kind.number <= kCSS;
  const bool rich = kind.number >= kRich && kind.number <= kLastRich,
             book = kind.number == kBook || kind.number == kBookCSS;
  const bool word = std::string_view(kind.suffix) == "docx";
  // Plain text, Palm and folders have no links, and a format numbered below 0 has them only as
  // docx or where its own `read` asks for layout.
  return {.text = web || rich || kind.number == kPlain || kind.number == kPalm,
          .pictures = web || rich || book || kind.IsFolder(),
          .web = web,
          .layout = web || rich || word || kind.number == kPlain,
          .links = kind.number != kPlain && kind.number != kPalm && !kind.IsFolder() &&
                   (kind.number > 0 || word || kind.read.layout)};
}

ExportSettings exportGetEffective(const ExportKind& kind, ExportSettings s, bool articles) {
  const ExportAbilities can = exportGetAbilities(kind);
  s.tabTable = s.tabTable || exportHasFeature(s.configFile, "Tab Table");
  // Cleared here already, as the tests of retainLayout further down rely on it.
  if (!can.layout || articles) s.retainLayout = 0;
  if (!kind.inPieces) s.filePerPage = 0;
  s.renderPage = s.renderPage || exportHasFeature(s.configFile, "Full Page Render Zone");
  // Whole pages are pictures only where these are files of their own.
  if (!can.web) s.renderPage = false;
  if (s.renderPage) s.outputText = 0, s.outputImages = 1;
  // Something must be written: text comes back where both are off or a format lacks one of them.
  // Page pictures stay without text, since renderPage is left on only for web pages, which can do
  // both.
  if (!can.text || !can.pictures || (!s.outputText && !s.outputImages)) s.outputText = 1;
  if (!can.web) s.imageSubfolder = false;
  if (s.retainLayout) {
    s.includeCaptions = 0;
    s.preserveLineBreaks = 0;
    // Lines stand as they did, and so do the hyphens at their ends.
    if (kind.number == kPlain || kind.number == kSimple || kind.number == kCSS) s.dehyphenation = 0;
    if (kind.number == kCSS) s.filePerPage = 1;
  }
  const bool book = kind.number == kBook || kind.number == kBookCSS;
  if (book) s.bookmarks = 1;
  if (!book && (!can.web || articles)) s.bookmarks = 0;
  // Comes after bookmarks are settled, for frames are only kept together with them.
  if (!s.bookmarks || kind.number < kHTML3) s.useFrames = 0;
  if (s.preserveLineBreaks) s.dehyphenation = 0;
  // What lies within the file is what every reader knows.
  constexpr int kLastJPEG = 1, kPNG = 5;
  // Numbers above 1 become 5, while 0 and 1 stay.
  if (!can.web && !kind.IsFolder() && s.imageFormat > kLastJPEG) s.imageFormat = kPNG;
  if (s.renderPage) s.opiNames = false;
  return s;
}

VNKReadOptions exportGetReadOptions(const ExportKind& kind, const ExportSettings& s) {
  constexpr double kTenths = 10, kLeastSize = 20;
  VNKReadOptions options = kind.read;
  options.layout = (options.layout && !kind.IsFolder()) || s.retainLayout;
  options.pictures = !options.layout || kind.number == kHTML3 || kind.number == kHTML4;
  const bool word = std::string_view(kind.suffix) == "docx";
  options.icons = !options.layout && (word || (exportGetAbilities(kind).pictures && s.outputImages));
  options.keepLines = s.preserveLineBreaks;
  options.keepHyphens = !s.dehyphenation;
  options.partedWords = s.retainLayout && (word || (kind.number >= kRich && kind.number <= kLastRich));
  options.variableFonts =
      !word && std::string_view(kind.suffix) != "pptx" && !(kind.number >= kRich && kind.number <= kLastRich);
  options.drawings = s.illustrations;
  options.labels = s.retainLayout && (kind.number == kPlain || kind.number == kSimple || kind.number == kCSS);
  // Without pictures nothing else would show it.
  options.textInPictures = !s.ignoreText || kind.number == kPlain || kind.number == kPalm;
  options.inTurn = !options.layout && (kind.number == kPlain || kind.number == kPalm);
  options.captions = s.includeCaptions;
  options.outline = s.bookmarks;
  options.articles = s.complexLayout;
  options.dialogue = s.interpretAsBook;
  options.fromRight = s.rightToLeft;
  // Blanks side by side mean something only where lines stay as they are.
  options.singleBlanks = kind.number != kPlain && !(s.retainLayout && kind.number == kSimple);
  // In tenths: a limit of 85 gives 8.5, and 0 or less falls back to 20, thus 2.
  options.limits.size = (s.fontSizeLimit > 0 ? s.fontSizeLimit : kLeastSize) / kTenths;
  // Comes after the settings, so that they don't overwrite what the configuration file puts into
  // the options.
  exportReadConfig(s.configFile, options);
  options.fonts = exportReadFontRules(s.fontsFile);
  return options;
}
