// Letters share few styles, so a style is changed once, and the letters take what became of it.
//
// Where the text around has the wanted font, size or colour already, letters get that very style. So what was made bold
// and then isn't any more is again what the file had, and its lines take their old objects back.

#include "dkd/edit/dkselformat.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <unordered_map>

#include "dkd/document/dkchanges.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkkerning.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dkparachange.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlbefore.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/visual/dkcolourlike.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dkvispaint.h"
#include "global/icharorder.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkmiddle.h"

namespace {

constexpr std::uint16_t kSigns = DKTL_PARA_END | DKTL_LINE_BREAK | DKTL_TAB;
constexpr double kRisen = 0.05;                           // of the size; less is no rise
constexpr double kSmaller = 0.9;                          // times the letters around them are superscripts at most
constexpr double kScriptSize = 0.625, kScriptRise = 0.5;  // of new ones, in parts of the size around and of their own
constexpr double kNearScript = 1.4;                       // points by which those that are there may differ in size
constexpr double kLeastGap = 0.1, kMostGap = 0.7;         // ems, between two words

bool isLetter(const DKTLChar& c) {
  return c.code != kNoCode && !(c.flags & (kSigns | DKTL_GAP | DKTL_BLANK));
}

// ---- What letters are painted with

struct Painted {
  bool fill, stroke;
};
Painted paintedBy(int mode) {
  const int paint = mode & 3;
  return {paint == 0 || paint == 2, paint == 1 || paint == 2};
}
int modeFor(int mode, Painted painted) {
  return (mode & 4) | (painted.fill ? (painted.stroke ? 2 : 0) : (painted.stroke ? 1 : 3));
}

bool isBold(const DKTLStyle& style) {
  return dkFontStyleIsBold(dkFontGetStyleCode(style.font)) || dkTLStyleIsOutlined(style);
}
bool isItalic(const DKTLStyle& style) {
  return dkFontStyleIsItalic(dkFontGetStyleCode(style.font));
}

// A colour that looks like one of the text is that one: it may be black in a space that the press wants.
bool sameColour(const DKColour& a, const DKColour& b) {
  if (a.isPattern() || b.isPattern()) return dkColourEqual(a, b);
  constexpr float kSame = 0.5F / 255;
  const DKRGB one = a.rgb(), other = b.rgb();
  return std::fabs(one.r - other.r) < kSame && std::fabs(one.g - other.g) < kSame && std::fabs(one.b - other.b) < kSame;
}

// Whether letters that are painted so look alike with both states.
bool sameState(const DKGState& a, const DKGState& b, Painted painted) {
  const auto sameDash = [&] {
    return a.dash.count == b.dash.count && a.dash.phase == b.dash.phase &&
           std::equal(a.dash.lengths, a.dash.lengths + a.dash.count, b.dash.lengths);
  };
  const bool line = !painted.stroke ||
                    (sameColour(a.stroke, b.stroke) && std::fabs(a.lineWidth - b.lineWidth) < 1e-7 &&
                     a.miterLimit == b.miterLimit && a.lineCap == b.lineCap && a.lineJoin == b.lineJoin && sameDash());
  return line && (!painted.fill || sameColour(a.fill, b.fill)) && a.ext == b.ext && a.fillAlpha == b.fillAlpha &&
         a.strokeAlpha == b.strokeAlpha && a.blend == b.blend && a.softMask == b.softMask && a.intent == b.intent;
}

// ---- Height and spacing, in parts of the size

double letterUnit(const DKTLStyle& style) {  // of text space
  return std::max(std::fabs(style.size) * style.font->em(), 1e-6);
}
double riseOf(const DKTLStyle& style) {
  const double up = std::hypot(style.shape.c, style.shape.d);
  return (style.rise * up + style.shape.f) / std::max(dkTLStyleGetSize(style), 1e-6);
}
void setRise(DKTLStyle& style, double rise) {
  style.shape.f = 0;
  style.rise = rise * letterUnit(style);
}
double widthOf(const DKTLStyle& style) {
  return style.scale * std::hypot(style.shape.a, style.shape.b) / std::hypot(style.shape.c, style.shape.d);
}

// The letters around a superscript or subscript: the nearest ones of the paragraph that stand on the line, before it or
// behind it, of which it has a usual part of the size. nullptr for any other letter.
const DKTLStyle* findScriptBase(const DKTLStory& story, std::uint32_t at) {
  constexpr double kUsualPart = 0.65, kClearly = 0.1;
  const DKTLStyle& own = story.styles[story.chars[at].style];
  if (std::fabs(riseOf(own)) < kRisen) return nullptr;
  const DKTLStyle* base = nullptr;
  double least = 1;
  const auto look = [&](std::uint32_t i) {
    const DKTLStyle& style = story.styles[story.chars[i].style];
    if (!isLetter(story.chars[i]) || std::fabs(riseOf(style)) >= kRisen) return false;
    const double part = dkTLStyleGetSize(own) / dkTLStyleGetSize(style), far = std::fabs(part - kUsualPart);
    if (part < kSmaller && far < least - (base ? kClearly : 0)) base = &style, least = far;
    return true;
  };
  const auto endsPara = [&](std::uint32_t i) { return (story.chars[i].flags & DKTL_PARA_END) != 0; };
  for (std::uint32_t i = at; i-- > 0 && !endsPara(i) && !look(i);) {
  }
  for (std::uint32_t i = at; i < story.chars.size() && !endsPara(i) && !look(i); ++i) {
  }
  // The number of a new footnote stands alone in its paragraph until more is typed.
  for (std::uint32_t i = at; !base && i-- > 0 && !look(i);) {
  }
  return base;
}

}  // namespace

bool dkTLIsScript(const DKTLStory& story, std::uint32_t at) {
  return findScriptBase(story, at) != nullptr;
}

double dkTLCharGetSize(const DKTLStory& story, std::uint32_t at) {
  const DKTLStyle* base = findScriptBase(story, at);
  return dkTLStyleGetSize(base ? *base : story.styles[story.chars[at].style]);
}

// ---- Looking

static DKTLFormat formatAt(const DKTLStory& story, std::uint32_t at) {
  const DKTLStyle& style = story.styles[story.chars[at].style];
  const DKTLStyle* base = findScriptBase(story, at);
  const Painted painted = paintedBy(style.mode);
  DKTLFormat format;
  format.font = style.font;
  format.size = dkTLCharGetSize(story, at);
  format.rise = std::fabs(riseOf(style)) < 1e-4 ? 0 : riseOf(style);
  format.letterSpace = style.charSpace / letterUnit(style);
  format.wordSpace = style.wordSpace / letterUnit(style);
  format.scale = widthOf(style);
  format.bold = isBold(style);
  format.italic = isItalic(style);
  format.script = !base ? 0 : riseOf(style) > 0 ? 1 : -1;
  format.underline = style.underline;
  format.strike = style.strike;
  if (!style.gstate) return format;
  format.fill = {painted.fill, style.gstate->fill};
  format.stroke = {painted.stroke && !dkTLStyleIsOutlined(style), style.gstate->stroke};
  if (format.stroke->on) format.lineWidth = style.gstate->lineWidth * dkTLStyleGetPenScale(style);
  return format;
}

bool dkTLFormatIsEmpty(const DKTLFormat& f) {
  return !(f.font || f.size || f.rise || f.letterSpace || f.wordSpace || f.scale || f.bold || f.italic || f.script ||
           f.underline || f.strike || f.fill || f.stroke || f.lineWidth);
}

void dkTLFormatKeepCommon(DKTLFormat& common, const DKTLFormat& other) {
  constexpr double kSameSize = 0.05, kSamePart = 0.0005;
  const auto keepNear = [](std::optional<double>& a, const std::optional<double>& b, double same) {
    if (a && (!b || std::fabs(*a - *b) >= same)) a.reset();
  };
  const auto keepEqual = [](auto& a, const auto& b) {
    if (a != b) a.reset();
  };
  const auto keepPaint = [](std::optional<DKTLPaint>& a, const std::optional<DKTLPaint>& b) {
    if (a && (!b || a->on != b->on || (a->on && !sameColour(a->colour, b->colour)))) a.reset();
  };
  const auto family = [](const DKFont* font) { return dkFontFamilyKey(font->wish().name); };
  if (common.font && (!other.font || family(*common.font) != family(*other.font))) common.font.reset();
  keepNear(common.size, other.size, kSameSize);
  keepNear(common.lineWidth, other.lineWidth, kSamePart);
  for (const auto member : {&DKTLFormat::rise, &DKTLFormat::letterSpace, &DKTLFormat::wordSpace, &DKTLFormat::scale})
    keepNear(common.*member, other.*member, kSamePart);
  keepEqual(common.bold, other.bold);
  keepEqual(common.italic, other.italic);
  keepEqual(common.script, other.script);
  const auto keepLine = [](std::optional<DKTLLineStyle>& a, const std::optional<DKTLLineStyle>& b) {
    if (a && (!b || a->on != b->on)) return a.reset();
    if (a) a->mixed |= b->mixed | dkTLLineCompare(*a, *b);
  };
  keepLine(common.underline, other.underline);
  keepLine(common.strike, other.strike);
  keepPaint(common.fill, other.fill);
  keepPaint(common.stroke, other.stroke);
}

DKTLFormat dkTLSelectGetFormat(const DKTLSelection& range) {
  if (!range.story || range.story->styles.empty()) return {};
  dkTLFindRules(*range.story);
  const DKTLStory& story = *range.story;
  std::uint32_t first = range.begin(), end = range.end();
  if (range.empty()) {
    first = dkTLFindModel(story, first);
    end = first + 1;
  }
  std::optional<DKTLFormat> common;
  std::vector<bool> seen(story.styles.size());
  const auto look = [&](bool letters) {
    for (std::uint32_t i = first; i < end; ++i) {
      const DKTLChar& c = story.chars[i];
      if (seen[c.style] || c.flags & DKTL_LABEL || (letters && !isLetter(c))) continue;
      seen[c.style] = true;
      const DKTLFormat format = formatAt(story, i);
      common ? dkTLFormatKeepCommon(*common, format) : void(common = format);
    }
  };
  look(true);
  if (!common) look(false);  // blanks, or an empty paragraph
  if (!common) return {};
  for (const bool blanks : {false, true}) {
    std::optional<double>& space = blanks ? common->wordSpace : common->letterSpace;
    const std::optional<double> usual = dkTLFindUsualAdjust(story, first, end, blanks);
    if (!usual) space.reset();
    if (space) *space -= *usual / 1000;
  }
  return *common;
}

// ---- Changing

namespace {

class Formatter {
 public:
  Formatter(DKTLStory& story, const DKTLFormat& format)
      : story_(story), format_(format), doc_(story.pages.front().page->doc) {}

  int Run(DKTLSelection& range, istr* missing) {
    first_ = range.begin();
    end_ = range.end();
    if (takesBack()) return restore();
    findNeighbours();
    spread_ = dkTLFindUsualAdjust(story_, first_, end_, false).value_or(0);
    wordSpread_ = dkTLFindUsualAdjust(story_, first_, end_, true).value_or(0);
    plan();
    if (!missing_.empty() && (missing || !anyChange())) {
      if (missing) *missing = missing_;
      return vnkErrorSet(VNK_NOT_AVAILABLE, "No suitable font has the characters '%s'", istrtoUTF8(missing_).c_str());
    }
    if (!anyChange()) return 0;
    touch();
    noteSizes();
    apply();
    // Letters that join have codes of their own in each font.
    const bool otherFont =
        std::any_of(looks_.begin(), looks_.end(), [](const auto& each) { return each.second.otherFont; });
    if (otherFont) dkTLJoinLetters(story_, first_, end_);
    closeLigatures(range);
    if (const int error = flow()) return error;
    return openLigatures(range);
  }

 private:
  // ---- Bold and italic letters that become again what they were

  // The letters that the selection had, whatever was between: no font that looks like theirs is as good as their own.
  template <class Visit>
  bool forEachOriginal(const Visit& visit) {
    for (std::uint32_t para = dkTLParaOf(story_, first_); para <= dkTLParaOf(story_, end_ - 1); ++para) {
      const std::uint32_t start = dkTLParaStart(story_, para);
      if (!story_.paras[para].edited) return false;  // another one may have had these words
      const std::span<const DKTLChar> original = dkTLParaGetOriginal(story_, para);
      if (original.empty()) return false;
      for (std::uint32_t i = std::max(start, first_); i < std::min(story_.paras[para].end, end_); ++i) {
        if (!(story_.chars[i].flags & DKTL_LABEL) && !visit(story_.chars[i], original[i - start])) return false;
      }
    }
    return true;
  }
  bool takesBack() {
    DKTLFormat others = format_;
    others.bold.reset();
    others.italic.reset();
    if ((!format_.bold && !format_.italic) || !dkTLFormatIsEmpty(others)) return false;
    bool changes = false;
    return forEachOriginal([&](const DKTLChar& now, const DKTLChar& before) {
             if (!isLetter(now)) return true;
             changes |= now.style != before.style;
             return isWanted(story_.styles[now.style], story_.styles[before.style]) &&
                    story_.homePages[now.home] == story_.homePages[before.home];
           }) &&
           changes;
  }
  bool isWanted(const DKTLStyle& now, const DKTLStyle& before) const {
    return isBold(before) == format_.bold.value_or(isBold(now)) &&
           isItalic(before) == format_.italic.value_or(isItalic(now)) && areAlikeBesideFont(now, before);
  }
  int restore() {
    touch();
    forEachOriginal([](DKTLChar& now, const DKTLChar& before) {
      const std::uint32_t home = now.home;
      now = before;
      now.home = home;
      return true;
    });
    story_.edited = true;
    return flow();
  }

  /// What becomes of letters.
  struct Look {
    std::uint16_t style = 0;
    bool otherFont = false;
    bool standsIn = false;  ///< for the font of the letters around it, which lacks the letter
  };

  // ---- The text around

  // All styles, those first that stand nearest to the selected letters.
  void findNeighbours() {
    std::vector<std::uint32_t> far(story_.styles.size(), 0xFFFFFFFF);
    stylePages_.assign(far.size(), story_.pages.size() == 1 ? story_.pages[0].page : nullptr);
    for (std::uint32_t i = 0; i < story_.chars.size(); ++i) {
      const DKTLChar& c = story_.chars[i];
      far[c.style] = std::min(far[c.style], i < first_ ? first_ - i : i < end_ ? 0xFFFFFFFE : i - end_ + 1);
      stylePages_[c.style] = story_.homePages[c.home];
    }
    for (std::size_t i = 0; i < far.size(); ++i) neighbours_.push_back(static_cast<std::uint16_t>(i));
    std::stable_sort(neighbours_.begin(), neighbours_.end(), [&](auto a, auto b) { return far[a] < far[b]; });
  }

  // ---- Which letters there are

  // What a font has to have for them: a ligature can be opened.
  static istr needOf(const istr& read) { return istrSpellOut(read); }

  istr readAt(std::uint32_t at) const {
    const DKTLChar& c = story_.chars[at];
    if (c.flags & DKTL_SOFT_HYPHEN) return istr(1, c.unit);  // nobody reads it, but it is shown
    return isLetter(c) ? dkTLCharGetStr(story_, at) : istr();
  }

  bool isLeftOut(const DKTLChar& c) const { return c.flags & DKTL_LABEL && !format_.labels; }

  // Nobody knows which codes of another font show the same.
  bool isUnread(std::uint32_t at) const { return isLetter(story_.chars[at]) && readAt(at).empty(); }

  void plan() {
    struct Use {
      std::uint32_t at;
      std::set<istr> reads;
      bool unread = false;
    };
    std::map<std::uint16_t, Use> uses;
    for (std::uint32_t i = first_; i < end_; ++i) {
      if (isLeftOut(story_.chars[i])) continue;
      Use& use = uses.try_emplace(story_.chars[i].style, Use{i, {}}).first->second;
      if (const istr read = readAt(i); !read.empty()) use.reads.insert(read);
      use.unread |= isUnread(i);
    }
    for (const auto& [style, use] : uses) {
      if (use.unread) looks_[{style, kUnread}] = lookFor(style, use.at, ownFace(story_.styles[style]));
      planStyle(style, use.at, use.reads);
    }
  }

  // One font for all letters of a style where there is one; else each gets the best for itself.
  void planStyle(std::uint16_t number, std::uint32_t at, const std::set<istr>& reads) {
    istr all;
    for (const istr& read : reads) all += needOf(read);
    DKTLStyle before = story_.styles[number];
    // A letter from another font goes along with those around it.
    if (story_.chars[at].flags & DKTL_OTHER_FONT && !format_.font && (format_.bold || format_.italic))
      before.font = story_.styles[story_.chars[dkTLFindModel(story_, at)].style].font;
    if (const std::optional<Face> face = findFace(before, all, true)) {
      looks_[{number, istr()}] = lookFor(number, at, *face);
      return;
    }
    const Face own{before.font, dkTLStyleIsOutlined(before)};
    std::map<istr, std::optional<Face>> faces;
    std::optional<Face> usual;
    for (const istr& read : reads) {
      const std::optional<Face>& face = faces[read] = findFace(before, needOf(read), false);
      if (face && !usual) usual = face;
    }
    for (auto& [read, face] : faces) {
      // Who chose a font is told what it lacks. Of bold and italic letters a few may come from a font like the others.
      DKFont* like = face || format_.font || !usual ? nullptr : dkFontFindSubstituteForText(doc_, usual->font, read);
      if (like) face = Face{like, false, true};
      if (!face) missing_ += read;
      looks_[{number, read}] = lookFor(number, at, face.value_or(own));
    }
    looks_[{number, istr()}] = lookFor(number, at, usual.value_or(own));
  }

  // ---- Fonts

  struct Face {
    DKFont* font;
    bool outlined = false;  ///< to make it bold
    bool standsIn = false;
  };

  static constexpr ichar kUnread[] = u"\uFFFF";  ///< in the place of what a letter reads as

  Face ownFace(const DKTLStyle& style) const {
    const bool bold = format_.bold.value_or(isBold(style)) && style.font->kind() != DKFont::Kind::Type3;
    return {style.font, bold && !dkFontStyleIsBold(dkFontGetStyleCode(style.font))};
  }

  // Letters that join have several forms, of which another font of the document may have any: they keep their own.
  static bool hasJoined(const istr& text) {
    constexpr ichar kArabic = 0x600;  // Hebrew stands before it
    return std::any_of(text.begin(), text.end(), [](ichar c) { return c >= kArabic && vnkIsRtl(char32_t{c}); });
  }
  static bool shows(DKFont* font, const istr& text) { return dkFontFindMissing(font, text).empty(); }

  std::optional<Face> findFace(const DKTLStyle& style, const istr& text, bool forAll) const {
    if (!format_.font && !format_.bold && !format_.italic) return Face{style.font, dkTLStyleIsOutlined(style)};
    DKFont* base = format_.font.value_or(style.font);
    const DKFontStyle own = dkFontGetStyleCode(base);
    const bool exact = format_.font && own != DKFontStyle::Regular;
    const bool bold = format_.bold.value_or(exact ? dkFontStyleIsBold(own) : isBold(style));
    const bool italic = format_.italic.value_or(exact ? dkFontStyleIsItalic(own) : isItalic(style));
    if (!format_.font && hasJoined(text) && italic == isItalic(style) && (bold || !dkFontStyleIsBold(own)))
      return Face{base, bold && !dkFontStyleIsBold(own)};
    if (DKFont* font = findFont(base, style.font, dkFontStyleMake(bold, italic), text, forAll)) return Face{font};
    if (bold && !forAll && base->kind() != DKFont::Kind::Type3) {
      if (DKFont* font = findFont(base, style.font, dkFontStyleMake(false, italic), text, forAll))
        return Face{font, true};
    }
    if (format_.font && !exact && italic && !format_.italic) {  // better upright than not at all
      if (shows(base, text)) return Face{base, bold};
    }
    return {};
  }

  // Also a font for which this family stands in.
  static bool isOfFamily(const DKFont* font, const std::string& family) {
    const std::string& name = font->wish().name;
    if (family.empty() || name.empty()) return false;
    if (dkFontFamilyKey(name) == family) return true;
    const std::vector<std::string> standIns = dkFontStandInFamilies(name);
    return std::any_of(standIns.begin(), standIns.end(),
                       [&](const std::string& each) { return dkFontFamilyKey(each) == family; });
  }

  // Letters that have it already, the one that text around has, another one of the document or an installed one. What
  // only stands in for the family doesn't take letters from those that have them.
  DKFont* findFont(DKFont* base, const DKFont* own, DKFontStyle style, const istr& text, bool forAll) const {
    const std::string family = dkFontFamilyKey(base->wish().name);
    const auto suits = [&](DKFont* font) {
      return dkFontGetStyleCode(font) == style && font->vertical() == base->vertical() && shows(font, text);
    };
    if (dkFontGetStyleCode(base) == style && (base == own || suits(base))) return base;
    for (const std::uint16_t i : neighbours_) {
      DKFont* font = story_.styles[i].font;
      if (font != base && isOfFamily(font, family) && suits(font)) return font;
    }
    DKFont* found = dkDocFindFamilyStyle(doc_, base, style, text);
    return found && forAll && dkFontFamilyKey(found->wish().name) != family ? nullptr : found;
  }

  // ---- Styles

  Look lookFor(std::uint16_t number, std::uint32_t at, const Face& face) {
    const DKFont* before = story_.styles[number].font;
    const std::uint16_t changed = styleFor(number, at, face), around = dkTLStyleAround(story_, number);
    // What is typed behind a letter from another font looks as the text around that would now.
    if (around != number && face.font == before)
      dkTLNoteStandIn(story_, changed, styleFor(around, at, ownFace(story_.styles[around])));
    return {changed, face.font != before, face.standsIn};
  }

  std::uint16_t styleFor(std::uint16_t number, std::uint32_t at, const Face& face) {
    const DKTLStyle before = story_.styles[number];
    DKTLStyle style = before;
    if (face.font != style.font) dkTLStyleSetFont(style, face.font);
    setSize(style, at);
    if (format_.scale) style.scale *= *format_.scale / std::max(widthOf(style), 1e-6);
    if (format_.rise) setRise(style, *format_.rise);
    if (format_.underline) style.underline = dkTLLineChange(style.underline, *format_.underline);
    if (format_.strike) style.strike = dkTLLineChange(style.strike, *format_.strike);
    // What stands behind the letters themselves stays there.
    if (format_.letterSpace) style.charSpace = (*format_.letterSpace + spread_ / 1000) * letterUnit(style);
    if (format_.wordSpace) style.wordSpace = (*format_.wordSpace + wordSpread_ / 1000) * letterUnit(style);
    paint(style, before, face.outlined, pageOf(at));
    const std::uint16_t changed = dkTLStyleAdd(story_, style, number);
    if (changed == neighbours_.size()) {
      neighbours_.push_back(changed);
      stylePages_.push_back(pageOf(at));
    }
    return changed;
  }

  DKPage* pageOf(std::uint32_t at) const { return story_.homePages[story_.chars[at].home]; }

  // People type 10.9 where the text has 10.909.
  double sizeLike(double size) const {
    double nearest = size, least = 0.05;
    for (const DKTLStyle& each : story_.styles) {
      const double other = dkTLStyleGetSize(each), far = std::fabs(other - size);
      if (far < least) nearest = other, least = far;
    }
    return nearest;
  }

  void setSize(DKTLStyle& style, std::uint32_t at) {
    const DKTLStyle* base = findScriptBase(story_, at);
    const double around = dkTLStyleGetSize(base ? *base : story_.styles[story_.chars[at].style]);
    const double size = format_.size ? sizeLike(*format_.size) : around;
    if (!format_.script) return format_.size ? dkTLStyleResize(style, size / std::max(around, 1e-6)) : void();
    if (base) {
      dkTLStyleResize(style, around / std::max(dkTLStyleGetSize(style), 1e-6));
      setRise(style, 0);
    }
    dkTLStyleResize(style, size / std::max(around, 1e-6));
    if (*format_.script != 0) makeScript(style, *format_.script, size);
  }

  // As large and as high as those that the text has already.
  void makeScript(DKTLStyle& style, int script, double around) const {
    double size = kScriptSize * around, rise = script * kScriptRise, difference = kNearScript;
    for (const DKTLStyle& each : story_.styles) {
      const double far = std::fabs(dkTLStyleGetSize(each) - kScriptSize * around), up = riseOf(each);
      if (std::fabs(up) < kRisen || (up > 0) != (script > 0) || far >= difference) continue;
      difference = far;
      size = dkTLStyleGetSize(each);
      rise = up;
    }
    dkTLStyleResize(style, size / std::max(dkTLStyleGetSize(style), 1e-6));
    setRise(style, rise);
  }

  // Letters that are printed in four inks stay so. Greys and spot colours can't hold what was mixed.
  static DKColour paintLike(const DKTLPaint& paint, const DKColour& before, DKPage* page) {
    const bool holds = before.space && !before.isPattern() && before.space->components >= 3;
    return paint.mixed && holds ? dkColourConvertLike(page, before, paint.colour, before) : paint.colour;
  }

  // Colours and outlines. Invisible text stays invisible.
  void paint(DKTLStyle& style, const DKTLStyle& before, bool outlined, DKPage* page) {
    if ((style.mode & 3) == 3 || !style.gstate) return;
    const bool wasOutlined = dkTLStyleIsOutlined(before);
    if (!outlined && !wasOutlined && !format_.fill && !format_.stroke && !format_.lineWidth) return;
    Painted painted = paintedBy(style.mode);
    DKGState state = *style.gstate;
    if (wasOutlined) painted.stroke = false;
    if (format_.fill) {
      painted.fill = format_.fill->on;
      if (painted.fill) state.fill = paintLike(*format_.fill, style.gstate->fill, page);
    }
    if (format_.stroke) {
      painted.stroke = format_.stroke->on;
      if (painted.stroke) state.stroke = paintLike(*format_.stroke, style.gstate->stroke, page);
    }
    if (format_.lineWidth && !(format_.stroke && !format_.stroke->on)) {
      painted.stroke = true;
      state.lineWidth = *format_.lineWidth / dkTLStyleGetPenScale(style);
    }
    if (outlined && painted.fill && !painted.stroke) {
      painted.stroke = true;
      dkTLStyleOutline(page, style, state);
    }
    if (!painted.fill && !painted.stroke) painted.fill = true;  // letters don't vanish by a change of looks
    style.mode = modeFor(style.mode, painted);
    style.gstate = stateLike(state, painted, style, page);
  }

  // One that the page has, so that letters which look alike have one style: that of letters like these, or of any.
  const DKGState* stateLike(const DKGState& state, Painted painted, DKTLStyle style, DKPage* page) {
    const DKGState* found = nullptr;
    for (const std::uint16_t i : neighbours_) {
      const DKGState* each = story_.styles[i].gstate;
      if (stylePages_[i] != page || !each || !sameState(*each, state, painted)) continue;
      style.gstate = each;
      if (dkTLStyleEqual(story_.styles[i], style)) return each;
      if (!found) found = each;
    }
    if (found) return found;
    auto* made = dkPageGetContent(page)->pool.New<DKGState>(state);
    made->fill = dkPageCopyColour(page, state.fill);
    made->stroke = dkPageCopyColour(page, state.stroke);
    return made;
  }

  bool anyChange() const {
    return std::any_of(looks_.begin(), looks_.end(),
                       [](const auto& each) { return each.second.style != each.first.first; });
  }

  // ---- Letters

  void touch() {
    for (std::uint32_t i = dkTLParaOf(story_, first_); i <= dkTLParaOf(story_, end_ - 1); ++i) dkTLParaTouch(story_, i);
    for (DKTLLine& line : story_.lines) {
      if (line.first < end_ && line.end > first_) dkTLLineTouch(story_, line);
    }
  }

  void apply() {
    const std::uint16_t change = dkDocGetChangeNumber(doc_);
    for (std::uint32_t i = first_; i < end_; ++i) {
      DKTLChar& c = story_.chars[i];
      if (isLeftOut(c)) continue;
      const istr read = readAt(i);
      auto look = looks_.find({c.style, isUnread(i) ? kUnread : read});
      if (look == looks_.end()) look = looks_.find({c.style, istr()});
      const bool blank = c.flags & (DKTL_BLANK | DKTL_GAP);
      if (look->second.otherFont) {
        setCode(c, i, read, story_.styles[look->second.style]);
        if (!blank) c.adjust = spread_;  // kerning was made for the old letters
      }
      c.style = look->second.style;
      if (c.code != kNoCode) c.advance = dkTLStyleGetAdvance(story_.styles[c.style], {c.code, c.length});
      c.flags |= DKTL_BESIDE;
      if (look->second.otherFont) c.flags &= static_cast<std::uint16_t>(~DKTL_OTHER_FONT);
      if (look->second.standsIn) c.flags |= DKTL_OTHER_FONT;
      c.change = change;
    }
    story_.edited = true;
  }

  void setCode(DKTLChar& c, std::uint32_t at, const istr& read, const DKTLStyle& style) {
    if (c.flags & kSigns) return;
    if (c.flags & (DKTL_BLANK | DKTL_GAP)) return setBlank(c, style);
    std::optional<DKFontCode> code = codeFor(style.font, read);
    if (!code) {
      const istr letters = needOf(read);
      opened_.push_back({at, letters});
      code = codeFor(style.font, letters.substr(0, 1));
    }
    if (!code) return;
    c.code = code->code;
    c.length = static_cast<std::uint8_t>(code->length);
  }

  // A gap is as wide as others in that font. A blank becomes one where the font has none.
  void setBlank(DKTLChar& c, const DKTLStyle& style) {
    if (c.code != kNoCode) dkFontAddCharacters(style.font, u" ");
    const std::optional<DKFontCode> code = dkFontGetGlyphIndex(style.font, U' ');
    if (c.code != kNoCode && code) {
      c.code = code->code;
      c.length = static_cast<std::uint8_t>(code->length);
      return;
    }
    const bool wasGap = c.code == kNoCode;
    c.code = kNoCode;
    c.length = 0;
    c.advance = 0;
    c.flags = static_cast<std::uint16_t>((c.flags & ~DKTL_BLANK) | DKTL_GAP);
    if (const std::optional<double> usual = usualGap(style.font))
      c.adjust = *usual;
    else if (!wasGap)
      c.adjust = dkFontGetUsualBlank(style.font);
  }

  // Between the words of a font. Some gaps are wider: behind numbers and titles.
  std::optional<double> usualGap(const DKFont* font) {
    const auto [known, fresh] = gaps_.try_emplace(font);
    if (!fresh) return known->second;
    std::vector<double> gaps;
    for (const DKTLChar& each : story_.chars) {
      const double ems = -each.adjust / 1000 / font->em();
      if (each.flags & DKTL_GAP && each.code == kNoCode && ems > kLeastGap && ems < kMostGap &&
          story_.styles[each.style].font == font)
        gaps.push_back(each.adjust);
    }
    if (gaps.empty()) return {};
    return known->second = vnkGetMiddle(gaps);
  }

  // Where the text has a letter in a font, or its end. Mostly it has none at all in a new one.
  std::size_t findFirst(const DKFont* font, ichar letter) {
    const auto [known, fresh] = firsts_.try_emplace(font);
    for (std::size_t i = 0; fresh && i < story_.chars.size(); ++i)
      if (const DKTLChar& c = story_.chars[i]; story_.styles[c.style].font == font && isLetter(c))
        known->second.try_emplace(c.unit, i);
    const auto found = known->second.find(letter);
    return found == known->second.end() ? story_.chars.size() : found->second;
  }

  // As other letters of the text have it, else as the font gives it. Ligatures may be written as their letters.
  std::optional<DKFontCode> codeFor(DKFont* font, const istr& read) {
    const auto [known, fresh] = codes_.try_emplace({font, read});
    if (!fresh) return known->second;
    for (std::size_t i = findFirst(font, read[0]); i < story_.chars.size(); ++i) {
      const DKTLChar& c = story_.chars[i];
      if (c.unit != read[0] || !isLetter(c) || story_.styles[c.style].font != font || readAt(i) != read) continue;
      return known->second = DKFontCode{c.code, c.length};
    }
    std::size_t at = 0;
    char32_t character = istrNext(read, at);
    if (at < read.size()) {
      character = 0;
      for (char32_t ligature = 0xFB00; ligature <= 0xFB04 && !character; ++ligature) {
        if (istrSpellOut(istr(1, static_cast<ichar>(ligature))) == read) character = ligature;
      }
      if (!character) return {};
    }
    istr text;
    istrAppend(text, character);
    if (!dkFontAddCharacters(font, text).empty()) return {};
    return known->second = dkFontGetGlyphIndex(font, character);
  }

  // ---- Lines

  // Whether people would take these letters for the same, though another font may stand in for the one of the file.
  static bool areAlike(const DKTLStyle& now, const DKTLStyle& before) {
    if (!isOfFamily(before.font, dkFontFamilyKey(now.font->wish().name)) && now.font != before.font) return false;
    return isBold(now) == isBold(before) && isItalic(now) == isItalic(before) && areAlikeBesideFont(now, before);
  }
  static bool areAlikeBesideFont(const DKTLStyle& now, const DKTLStyle& before) {
    constexpr double kSameSize = 0.05, kSamePart = 0.0005;
    const auto near = [](double a, double b, double same) { return std::fabs(a - b) < same; };
    if (now.field != before.field || now.attribs != before.attribs) return false;
    if (!near(dkTLStyleGetSize(now), dkTLStyleGetSize(before), kSameSize) ||
        !near(riseOf(now), riseOf(before), kSamePart) || !near(widthOf(now), widthOf(before), kSamePart) ||
        !near(now.charSpace / letterUnit(now), before.charSpace / letterUnit(before), kSamePart) ||
        !near(now.wordSpace / letterUnit(now), before.wordSpace / letterUnit(before), kSamePart))
      return false;
    if (!(now.underline == before.underline) || !(now.strike == before.strike)) return false;
    Painted painted = paintedBy(now.mode), then = paintedBy(before.mode);
    if (dkTLStyleIsOutlined(now)) painted.stroke = false;
    if (dkTLStyleIsOutlined(before)) then.stroke = false;
    return painted.fill == then.fill && painted.stroke == then.stroke && now.gstate && before.gstate &&
           sameState(*now.gstate, *before.gstate, painted);
  }

  void noteSizes() {
    if (!format_.size) return;
    for (std::uint32_t i = dkTLParaOf(story_, first_); i <= dkTLParaOf(story_, end_ - 1); ++i)
      sizes_.push_back(dkTLParaGetSize(story_, i));
  }

  int flow() {
    const std::uint32_t first = dkTLParaOf(story_, first_), last = dkTLParaOf(story_, end_ - 1);
    for (std::uint32_t i = first; i <= last; ++i) {
      if (!sizes_.empty()) dkTLParaResize(story_, i, sizes_[i - first]);
      dkTLParaRestoreChars(story_, i, alike());
      if (const int error = dkTLReflow(story_, dkTLParaStart(story_, i))) return error;
    }
    return 0;
  }

  DKTLAlike alike() {
    return [this](std::uint16_t now, std::uint16_t before) {
      const auto [known, fresh] = alike_.try_emplace({now, before});
      if (fresh)
        known->second = now == before || (!format_.font && areAlike(story_.styles[now], story_.styles[before]));
      return known->second;
    };
  }

  // Those that were opened for a font that lacked them.
  void closeLigatures(DKTLSelection& range) {
    for (std::uint32_t para = dkTLParaOf(story_, first_); para <= dkTLParaOf(story_, end_ - 1); ++para) {
      const std::vector<DKTLParted> parted = dkTLParaFindParted(story_, para, alike());
      for (auto each = parted.rbegin(); each != parted.rend(); ++each) {
        DKTLChar sign = each->sign;
        sign.home = story_.chars[each->first].home;
        dkTLReplaceChars(range, each->first, each->end, {sign});
        const std::uint32_t shorter = each->end - each->first - 1;
        if (each->first < first_) first_ -= shorter;
        if (each->first < end_) end_ -= shorter;
        for (Ligature& open : opened_) open.at -= open.at >= each->end ? shorter : 0;
      }
    }
  }

  int openLigatures(DKTLSelection& range) {
    std::uint32_t longer = 0;
    for (auto each = opened_.rbegin(); each != opened_.rend(); ++each) {
      if (istrSpellOut(dkTLCharGetStr(story_, each->at)) == each->letters) continue;  // it is there again
      DKTLSelection ligature{&story_, each->at, each->at + 1};
      if (const int error = dkTLInsertText(ligature, each->letters)) return error;
      longer += ligature.last - each->at - 1;
    }
    (range.first < range.last ? range.last : range.first) += longer;
    return 0;
  }

  DKTLStory& story_;
  const DKTLFormat& format_;
  DKDoc* doc_;
  std::uint32_t first_ = 0, end_ = 0;
  std::vector<std::uint16_t> neighbours_;
  std::vector<const DKPage*> stylePages_;  ///< in whose memory the states of styles lie; nullptr where nothing tells
  /// By the style that letters have now, and what they read; an empty text stands for all others.
  std::map<std::pair<std::uint16_t, istr>, Look> looks_;
  istr missing_;
  std::map<std::pair<const DKFont*, istr>, std::optional<DKFontCode>> codes_;
  std::unordered_map<const DKFont*, std::unordered_map<ichar, std::size_t>> firsts_;
  std::map<const DKFont*, std::optional<double>> gaps_;
  struct Ligature {
    std::uint32_t at;
    istr letters;
  };
  std::vector<Ligature> opened_;
  std::map<std::pair<std::uint16_t, std::uint16_t>, bool> alike_;
  double spread_ = 0, wordSpread_ = 0;  ///< adjustments that all letters have, and all blanks
  std::vector<double> sizes_;           ///< of the paragraphs before
};

}  // namespace

int dkTLSelectSetFormat(DKTLSelection& range, const DKTLFormat& format, istr* missing) {
  if (range.empty()) return 0;
  if (const int error = dkTLSelectionCheck(range)) return error;
  return Formatter(*range.story, format).Run(range, missing);
}
