// Text on its way to a translator and back, without file format or page objects.
//
// A paragraph is known by a number that is made of its text, so any copy of the document will do for the way back.
// Letters that look otherwise than the rest of their paragraph, or lie under a link, are a run with a number that is
// made of their look: the translator only has to keep it.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "dkd/edit/dkselformat.h"
#include "dkd/font/dkfontaudit.h"
#include "dkd/layout/dkautofit.h"
#include "global/ichar.h"

struct DKDoc;
struct DKPage;
class VNKProgress;

/// What letters of the document look like, for files that tell it.
struct TransSeen {
  std::string family = {};
  double size = 0, rise = 0, scale = 1;  ///< points; points; horizontal
  bool bold = false, italic = false, underline = false;
  bool isRaw = false;  ///< signs of a font that no other font shows by their letters
  DKRGB colour = {};
  std::uint32_t link = 0;  ///< the number of the annotation that lies on it
};

/// What a translator asks for besides the words.
struct TransWish {
  DKTLFormat format = {};
  std::string family = {};
  int swatch = -1;                    ///< of the document's colours, see dkDocGetColourCatalogue
  std::string link = {};              ///< an address, or "xref:1A" for the link that the document has by this number
  std::optional<double> resize = {};  ///< times the size that its letters have
  std::optional<DKRGB> colour = {};
  bool IsEmpty() const {
    return dkTLFormatIsEmpty(format) && family.empty() && swatch < 0 && link.empty() && !resize && !colour;
  }
};

struct TransRun {
  istr text;     ///< "\t", and U+2028 where the author ended a line
  int look = 0;  ///< its number; 0: as most letters of the paragraph
  TransSeen seen = {};
  bool fixedPitch = false;                     ///< in the document: commands, names of files, program text
  bool isApart = false;                        ///< begins with wide white, as text behind the word "Keywords" does
  std::shared_ptr<const TransWish> wish = {};  ///< mostly none
};
struct TransAlign {
  DKTLAlign align = DKTLAlign::Left;
  DKTLLastLine lastLine = DKTLLastLine::Left;  ///< of a justified paragraph
};
struct TransPara {
  std::int32_t id = 0;
  int page = 0, level = 0;  ///< the second: of a list item, from 1
  std::vector<TransRun> runs = {};
  Rect line = {};                        ///< its first one, on the page as it is shown
  TransAlign stands = {};                ///< in the document, as people see it
  std::optional<TransAlign> align = {};  ///< that the translator asked for
  istr GetText() const;
};
struct TransGalley {
  std::int64_t id = 0, previous = 0, next = 0;
  int page = 0;
  Rect box = {};  ///< on the page as it is shown
};
struct TransStory {
  int page = 0;
  std::vector<TransGalley> galleys = {};
  int mark = 0;  ///< its place in the order that people gave to text boxes; 0 for none
  std::vector<TransPara> paras = {};
};

/// What goes out: pages from 0, both included; -1 is the last one.
struct TransWhat {
  int first = 0, last = -1;
  /// Numbers count the paragraphs of these pages only: for text that comes back at once.
  bool alone = false;
  std::function<bool(const DKTLStory&)> wants = {};  ///< empty: all stories
  bool markedOnly = false;                           ///< text boxes that people have marked for that
  /// Without numbers and signs. People translate them too: "1,234.50" is "1.234,50" in German.
  bool wordsOnly = false;
};
/// Reads the paragraphs that begin on these pages. The document stays as it is. Returns 0 or an error
/// code.
int dkTranslateExport(DKDoc* doc, const TransWhat& what, VNKProgress& progress, std::vector<TransStory>& stories);

/// Whether a page has anything to translate.
bool dkPageHasWords(DKPage* page);
/// In which language its text is: "de"; empty when it doesn't tell.
std::string dkPageGetLanguage(DKPage* page);

struct TransHow {
  int first = 0, last = -1;
  bool alone = false;                               ///< see TransWhat
  std::unordered_set<std::int32_t> only = {};       ///< paragraphs; empty: all
  std::optional<DKTLAutofitSettings> fitting = {};  ///< for texts that have no room
  bool resetSpacing = false, resetScale = false;    ///< of letters and words; their width
  std::string language = {};                        ///< that it is in now, as "es"
};
/// What is usual for text that is longer than the one before.
constexpr DKTLAutofitSettings kTransFitting{.shrink = true, .shrinkFonts = true, .shrinkLeading = true};

struct TransDone {
  int replaced = 0, same = 0;
  int broken = 0;                          ///< that a translator couldn't give back, or that weren't found again
  int overset = 0, fitted = 0;             ///< stories
  std::vector<std::int32_t> unknown = {};  ///< numbers that no paragraph has
  std::optional<bool> fromRight = {};      ///< the text has changed its direction to this
  std::vector<std::string> fonts = {};     ///< that came in place of others, "Old: New"
  istr leftOut = {};                       ///< signs that no font has
};
/// Puts paragraphs that differ in the place of those with the same numbers. Those that come back without text, or
/// broken, keep theirs.
int dkTranslateImport(DKDoc* doc, const std::vector<TransStory>& stories, const TransHow& how, VNKProgress& progress,
                      TransDone& done);
/// Changes nothing: `done` tells what an import would replace. `needs` gets what each font would have to show.
int dkTransFlightCheck(DKDoc* doc, const std::vector<TransStory>& stories, const TransHow& how, VNKProgress& progress,
                       TransDone& done, std::vector<DKFontNeed>& needs);

/// What stood in the paragraph at a point of a page, in page space, before it was translated; empty when it wasn't.
istr dkTranslateGetOriginal(DKPage* page, Point point);

struct TransLanguage {
  std::string code, name, nativeName;  ///< "es", "Spanish", "español"
  bool fromRight = false;
};
/// Apertium, a web service, a table in a test.
class Translator {
 public:
  virtual ~Translator() = default;
  /// Into which it translates.
  virtual int GetLanguages(std::vector<TransLanguage>& languages) = 0;
  /// Paragraphs as HTML, each in its place; one that comes back empty couldn't be translated.
  virtual int Translate(std::vector<std::string>& paragraphs, const std::string& to, VNKProgress& progress) = 0;
  std::string from;  ///< the language of the text: wanted, or found by the last call
};
