// A style says what stands around each thing; its macros are functions of a place in the text. Where several marks
// stand around the same letters, that with the higher nesting level stands within the others.
//
// In the text form every mark is a prefix, digits, and a suffix, with a blank behind it that doesn't count.
#include "talvek3/translate/transfile.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstring>
#include <map>
#include <set>

#include "dkd/document/dkobjectids.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/visual/dkcolourarray.h"
#include "global/ezxml.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"
#include "talvek3/macros/macrolength.h"
#include "talvek3/macros/srep.h"
#include "talvek3/macros/vnkstyle.h"
#include "talvek3/translate/transmarkup.h"
#include "talvek3/writers/xmltext.h"

namespace {

// kFonts ends the text and begins the table of fonts; the reader looks for it from the end.
constexpr std::string_view kTextStart = "1D00D1", kFonts = "1FONTS2", kByteOrder = "\xEF\xBB\xBF";
// The writer cuts names to this length, and the reader takes a longer one for the end of the
// table.
constexpr std::size_t kLongestName = 99;
constexpr int kMostLevels = 9;
constexpr ichar kLineBreak = 0x2028;

// "<BR/>" and "<TAB/>" stand for a line break and a tab in the text form. Where a document says so itself, each has one
// more slash.
struct Sign {
  // A length of 0 means that nothing was found. One slash makes a real sign, more make text that
  // only looks like one.
  std::size_t at = 0, length = 0, slashes = 0;
  bool isBreak = false;
};
/// The first one from a place on; behind the end of the text when there is none.
Sign findSign(std::string_view text, std::size_t from = 0) {
  // In "<BR//>" the name ends at 3 and '>' stands at 5, so the length is 6 with 2 slashes. A '<'
  // that begins no sign is passed over and the search goes on behind it.
  for (std::size_t at = text.find('<', from); at < text.size(); at = text.find('<', at + 1)) {
    const std::string_view rest = text.substr(at);
    const std::size_t name = rest.starts_with("<BR/") ? 3 : rest.starts_with("<TAB/") ? 4 : 0;
    const std::size_t end = name ? rest.find_first_not_of('/', name) : rest.npos;
    // Also refuses the case where nothing but slashes follows, since `end` is then npos.
    if (end < rest.size() && rest[end] == '>') return {at, end + 1, end - name, name == 3};
  }
  return {text.size()};
}

// ---- Writing

class Writer {
 public:
  // Keeps references only: the file and the text must outlive the writer.
  Writer(const TransFile& file, std::string& out) : file_(file), out_(out) {}

  // The style has to be loaded first, since all markup comes from it, and the macros must be there
  // before the first markup is expanded. Any error stops at once and leaves `out_` half written.
  int Run(std::string_view style, const std::vector<TransStory>& stories) {
    if (const int error = style_.Load(style, [](std::string_view) { return false; })) return error;
    // Decides how letters are written: escaped for XML, or as plain text in which signs get one
    // more slash.
    isXML_ = style_.GetText("CHAR MAP", "Form") == "HTML";
    addMacros();
    out_ = kByteOrder;
    if (const int error = start("DOC MARKUP")) return error;
    for (const TransStory& story : stories)
      if (const int error = write(story)) return error;
    if (const int error = end("DOC MARKUP")) return error;
    // Stands behind the end of the document, because the reader cuts the content at the table.
    if (!style_.GetText("FONTLUT", "Start").empty()) writeFonts();
    return 0;
  }

 private:
  int start(std::string_view markup) { return macros_.Expand(style_.GetMarkup(markup).start, out_); }
  int end(std::string_view markup) { return macros_.Expand(style_.GetMarkup(markup).end, out_); }

  int write(const TransStory& story) {
    story_ = &story;
    // Macros in the markup of the story would otherwise tell the page and place of an old
    // paragraph.
    para_ = nullptr;  // that of the story before
    int level = 0, error = start("STORY MARKUP");
    // A style without markup for lists gets all items as ordinary paragraphs, as the wanted level
    // then stays 0.
    const bool lists = !style_.GetMarkup("BULLET LIST").start.empty();
    for (const TransPara& para : story.paras) {
      para_ = &para;
      // Lists are opened and closed one level at a time: levels 0, 2, 1 open two lists before the
      // second paragraph and close one before the third. Levels above 9 are written as 9, which is
      // as deep as the XML reader goes.
      const int wanted = lists ? std::min(para.level, kMostLevels) : 0;
      for (; level < wanted && !error; ++level) error = start("BULLET LIST");
      for (; level > wanted && !error; --level) error = end("BULLET LIST");
      const char* markup = level > 0 ? "LIST ITEM" : "PARA MARKUP";
      if (!error) error = start(markup);
      for (const TransRun& run : para.runs)
        if (!error) error = write(run);
      // Marks never reach over the end of a paragraph. They have to close before its own markup
      // does, or the two would cross.
      if (!error) error = closeMarks(0);
      if (!error) error = end(markup);
      if (error) return error;
    }
    // The last paragraph may leave lists open; they end before the story does.
    for (; level > 0 && !error; --level) error = end("BULLET LIST");
    return error ? error : end("STORY MARKUP");
  }

  // Markup that stands around letters, and what it says of them: where that changes it ends, and may begin again.
  struct Mark {
    // `section` names the part of the style that holds the markup. `applies` is used only while
    // the marks of a run are gathered; IsLike doesn't look at it.
    const char* section;
    bool applies;
    double value = 0, near = 0;  ///< values as near as that are no change
    std::string_view name = {};
    bool ofBlanks = false;           ///< also tells how white space looks; all others pass over that
    const TransRun* from = nullptr;  ///< whose letters opened it
    // Marks without a value have 0 on both sides, so for bold or italic the same section is
    // enough.
    bool IsLike(const Mark& other) const {
      return std::string_view(section) == other.section && std::fabs(value - other.value) <= near && name == other.name;
    }
  };

  // In the order in which they are opened; a style may want another one.
  std::vector<Mark> marksOf(const TransRun& run) {
    // Differences up to these don't count as a change: sizes of 10 and 10.05 share one mark.
    constexpr double kSize = 0.1, kScale = 0.1, kRise = 1, kDark = 0.01;
    const TransSeen& seen = run.seen;
    const bool coloured = std::max({seen.colour.r, seen.colour.g, seen.colour.b}) >= kDark;
    // Once a file has told of narrow letters, it tells of usual ones, too.
    scaled_ |= std::fabs(seen.scale - 1) > kScale;
    // The names are sections of the style, so a mark appears only if the style defines it. COLOUR
    // and COLOUR_ID carry the same value, which lets a style choose either form.
    std::vector<Mark> marks = {
        {"FONT MARKUP", true, 0, 0, seen.family},
        {"BOLD MARKUP", seen.bold},
        {"ITALIC MARKUP", seen.italic},
        {"MONO SPACED MARKUP", run.fixedPitch},
        {"FONT SIZE MARKUP", seen.size > 0, seen.size, kSize},
        {"HREF MARKUP", seen.link != 0, static_cast<double>(seen.link), 0, {}, true},
        {"COLOUR", coloured, static_cast<double>(packed(seen.colour))},
        {"COLOUR_ID", coloured, static_cast<double>(packed(seen.colour))},
        {"SUPER SCRIPT MARKUP", seen.rise > kRise},
        {"SUB SCRIPT MARKUP", seen.rise < -kRise},
        {"TEXT RISE MARKUP", std::fabs(seen.rise) > kSize, seen.rise, kSize},
        {"TEXT SCALE MARKUP", scaled_, seen.scale, kScale},
        {"CHARSTYLE_USE MARKUP", run.look != 0, static_cast<double>(run.look), 0, {}, true},
        {"IS RAW CHAR MARKUP", seen.isRaw},
        {"UNDERLINE MARKUP", seen.underline, 0, 0, {}, true},
    };
    // Sections without start markup are dropped here, so they are neither opened nor closed later.
    std::erase_if(marks,
                  [this](const Mark& each) { return !each.applies || style_.GetMarkup(each.section).start.empty(); });
    // The sort has to be stable: sections of the same nesting level keep the order of the list
    // above.
    std::ranges::stable_sort(marks, {}, [this](const Mark& each) { return style_.GetMarkup(each.section).nesting; });
    // Points at the caller's run, which has to stay in place until the mark is closed.
    for (Mark& each : marks) each.from = &run;
    return marks;
  }

  // Closes the innermost marks until `depth` are left. The run is set back to the one that opened
  // each mark, so that macros in the end markup tell of the look that ends and not of the next
  // one.
  int closeMarks(std::size_t depth) {
    int error = 0;
    for (; open_.size() > depth && !error; open_.pop_back()) {
      run_ = open_.back().from;
      error = end(open_.back().section);
    }
    return error;
  }

  // What ends closes all that was opened after it, so that markup always nests.
  int changeMarks(const TransRun& run, bool blank) {
    std::vector<Mark> wanted = marksOf(run);
    if (blank) std::erase_if(wanted, [](const Mark& each) { return !each.ofBlanks; });
    const auto isIn = [](const std::vector<Mark>& marks, const Mark& mark) {
      return std::ranges::any_of(marks, [&](const Mark& each) { return each.IsLike(mark); });
    };
    // The first open mark that is no longer wanted decides how much closes. With font, bold and
    // italic open and only bold gone, italic and bold are closed and italic is opened again. For
    // blanks, marks that tell nothing of white space neither end nor begin.
    const auto ended =
        std::ranges::find_if(open_, [&](const Mark& each) { return (!blank || each.ofBlanks) && !isIn(wanted, each); });
    int error = closeMarks(static_cast<std::size_t>(ended - open_.begin()));
    run_ = &run;
    for (const Mark& each : wanted) {
      // Marks that stayed open are left alone; the others open in the order of `wanted`.
      if (error || isIn(open_, each)) continue;
      error = start(each.section);
      open_.push_back(each);
    }
    return error;
  }

  int write(const TransRun& run) {
    const istrview text = run.text;
    // Only white space at the start of a run is set apart, so that it comes before marks such as
    // bold. Blanks further on stay within the marks of the letters. A run of nothing but blanks
    // has no second part.
    const std::size_t white = std::min(text.find_first_not_of(u" \t\u00A0\u2028"), text.size());
    for (const bool blank : {true, false}) {
      const istrview part = blank ? text.substr(0, white) : text.substr(white);
      if (part.empty()) continue;
      if (const int error = changeMarks(run, blank)) return error;
      writeText(part);
    }
    return 0;
  }

  // Keeps letters that look like a sign apart from real ones: "<BR/>" in the document becomes
  // "<BR//>", which the reader turns back. The slash goes in before the '>', and the search goes
  // on from there.
  static std::string withMoreSlashes(std::string text) {
    for (Sign sign = findSign(text); sign.length; sign = findSign(text, sign.at + sign.length))
      text.insert(sign.at + sign.length - 1, 1, '/');
    return text;
  }
  void writeText(istrview text) {
    for (std::size_t at = 0; at < text.size();) {
      // Text is written up to the next tab or line break, and that one becomes a sign in both
      // forms. Without one the rest of the text is taken.
      const std::size_t end = std::min(text.find_first_of(u"\t\u2028", at), text.size());
      if (isXML_)
        xmlAppendText(out_, text.substr(at, end - at));
      else
        out_ += withMoreSlashes(istrtoUTF8(text.substr(at, end - at)));
      if (end < text.size()) out_ += text[end] == kLineBreak ? "<BR/>" : "<TAB/>";
      at = end + 1;
    }
  }

  // Each entry is four hexadecimal digits, the name, "9F" and a blank, so font 10 begins with
  // "000a". Four digits end at 0xFFFF, and so does the table.
  void writeFonts() {
    out_ += std::string(kFonts) + '\n';
    for (std::size_t i = 0; i < file_.fonts.size() && i <= 0xFFFF; ++i) {
      char number[8];
      std::snprintf(number, sizeof number, "%04x", static_cast<unsigned>(i));
      out_ += number + file_.fonts[i].substr(0, kLongestName) + "9F ";
    }
  }

  // ---- Macros

  void add(const char* name, std::function<std::string()> text) {
    // The function runs at each expansion and not here, so it sees the story, paragraph and run of
    // that moment.
    macros_.Push(name, [text = std::move(text)](const Srep::Arguments&, std::string& out) {
      out += text();
      return 0;
    });
  }

  struct Segment {
    istr text;
    bool hasLetters = false;
  };

  // Other programs know segments by this number.
  static std::string hashOf(istrview text) {
    // The number must come out the same bit for bit. The left shift is done unsigned because a
    // signed one could overflow. For "A" it is (98760 | 6172) ^ 65 = 104861; an empty text gives
    // 12345.
    std::int32_t hash = 12'345;
    for (const ichar c : text)
      hash = (static_cast<std::int32_t>(static_cast<std::uint32_t>(hash) << 3) | hash >> 1) ^ c;
    return std::to_string(hash);
  }

  // A sentence ends at a sign before white space, but not behind the initial of a name.
  static std::vector<Segment> segmentsOf(const istr& text) {
    constexpr std::size_t kShort = 10;
    // Up to 10 units are taken as one segment without looking for sentences; an empty paragraph
    // gives one empty segment too.
    if (text.size() <= kShort) return {{text}};
    std::vector<Segment> segments;
    Segment segment;
    std::size_t start = 0;
    const auto isBlank = [&text](std::size_t at) { return vnkIsSpace(char32_t{text[at]}); };
    // Stops before the last unit, as a sign there has no blank behind it. Such an end is covered
    // by the rest that is added after the loop.
    for (std::size_t at = 0; at + 1 < text.size(); ++at) {
      const ichar c = text[at];
      segment.hasLetters |= vnkIsAlpha(char32_t{c});
      const bool isEnd = (c == u'.' || c == u'!' || c == u'?') && isBlank(at + 1);
      // In "by J. Smith" the full stop is at 4 and a blank at 2, so one letter stands alone before
      // it and the sentence goes on.
      if (!isEnd || (c == u'.' && at >= 3 && isBlank(at - 2))) continue;
      segment.text = text.substr(start, at + 1 - start);
      // Leaves an empty segment for the next sentence, so that it finds out about letters anew.
      segments.push_back(std::exchange(segment, {}));
      while (at + 1 < text.size() && isBlank(at + 1)) ++at;
      // Blanks between two sentences belong to neither.
      start = at + 1;
    }
    segment.text = text.substr(std::min(start, text.size()));
    if (!segment.text.empty()) segments.push_back(segment);
    return segments;
  }

  // Sentences, each within its own marks.
  int addSegments(const VNKMarkup& markup, std::string& out) {
    // Needs a paragraph, so its macro may stand only in markup that is expanded within one.
    for (const Segment& segment : segmentsOf(para_->GetText())) {
      // While it is set, HASH and HAS_ALPHA tell of the sentence. It is cleared before an error is
      // returned too, since it points into a list that ends with the loop.
      segment_ = &segment;
      int error = macros_.Expand(markup.start, out);
      if (isXML_)
        xmlAppendText(out, segment.text);
      else
        out += istrtoUTF8(segment.text);
      if (!error) error = macros_.Expand(markup.end, out);
      segment_ = nullptr;
      if (error) return error;
    }
    return 0;
  }

  // Each look of a paragraph once.
  int addLooks(const VNKMarkup& markup, std::string& out) {
    // The macros for looks read `run_`, so each run is put there in turn and the former one comes
    // back at the end.
    const TransRun* now = run_;
    std::set<int> known;
    int error = 0;
    for (const TransRun& run : para_->runs) {
      // The first run with a look stands for all others with it: looks 1, 2, 1 give two entries.
      if (error || !known.insert(run.look).second) continue;
      run_ = &run;
      error = macros_.Expand(markup.start, out);
    }
    run_ = now;
    return error;
  }

  // With `galley_` set, the macros for page, place and number tell of this galley and not of the
  // paragraph.
  int addGalleys(const VNKMarkup& markup, std::string& out) {
    for (const TransGalley& galley : story_->galleys) {
      galley_ = &galley;
      const int error = macros_.Expand(markup.start, out);
      galley_ = nullptr;
      if (error) return error;
    }
    return 0;
  }

  // ---- Places

  int page() const { return galley_ ? galley_->page : para_ ? para_->page : story_->page; }
  // The page is that of the galley being told, else of the paragraph, else of the story. Without a
  // getSheet function the sheet is empty.
  Rect sheet() const { return file_.getSheet ? file_.getSheet(page()) : Rect(); }
  // The innermost thing known gives the box. At the level of the story that is the line of its
  // first paragraph, or an empty box if it has none.
  Rect box() const {
    return galley_ ? galley_->box : para_ ? para_->line : story_->paras.empty() ? Rect() : story_->paras[0].line;
  }
  const TransGalley& galley() const {
    // Static because a reference is returned, which must outlive the call.
    static const TransGalley kNone;
    return galley_ ? *galley_ : story_->galleys.empty() ? kNone : story_->galleys.front();
  }

  // The place is worked out when the macro is expanded, and macroAppendLength gets the arguments
  // written in the style.
  void addLength(const char* name, std::function<double()> points) {
    macros_.Push(name, [points = std::move(points)](const Srep::Arguments& arguments, std::string& out) {
      return macroAppendLength(points(), arguments, out);
    });
  }
  void addPlaces() {
    addLength("WIDTH", [this] { return box().width(); });
    addLength("HEIGHT", [this] { return box().height(); });
    addLength("POSX", [this] { return box().left; });
    // Counted downwards from the top of the sheet: a top of 700 on a sheet that ends at 800 gives
    // 100. POSYR gives the bottom edge as it is, without the sheet.
    addLength("POSY", [this] { return sheet().top - box().top; });
    addLength("POSYR", [this] { return box().bottom; });
    addLength("PAGEPOSX", [this] { return sheet().left; });
    addLength("PAGEPOSY", [this] { return sheet().bottom; });
    addLength("PAGEWIDTH", [this] { return sheet().width(); });
    addLength("PAGEHEIGHT", [this] { return sheet().height(); });
  }

  // ---- Colours

  static unsigned packed(const DKRGB& colour) {
    // Parts must lie between 0 and 1, or they would spill into the bits of the next one. 1, 0.5
    // and 0 give 255, 128 and 0, so 0xff8000.
    const auto part = [](float value) { return static_cast<unsigned>(std::lround(value * 255)); };
    return part(colour.r) << 16 | part(colour.g) << 8 | part(colour.b);
  }
  std::vector<std::pair<int, DKRGB>> colours() const {
    return file_.getColours ? file_.getColours() : std::vector<std::pair<int, DKRGB>>();
  }
  // Looks for the same colour after rounding, then for black, and gives 0 if the list has neither.
  std::string findColour(const DKRGB& colour) const {
    const auto all = colours();
    for (const unsigned wanted : {packed(colour), 0U}) {
      const auto found = std::ranges::find(all, wanted, [](const auto& each) { return packed(each.second); });
      if (found != all.end()) return std::to_string(found->first);
    }
    return "0";
  }

  void addMacros() {
    const auto number = [](double value) { return vnkFtoa(value, 1); };
    // Outside of a run, such as in the markup of a story, these macros give nothing.
    const auto ofRun = [this](auto give) { return [this, give] { return run_ ? give(*run_) : std::string(); }; };
    srepAddDates(macros_, [](const std::string& date, std::string& out) { out += xmlText(date); });
    add("FNAME", [this] { return xmlText(file_.name); });
    add("PAGECOUNT", [this] { return std::to_string(file_.pageCount); });
    add("PAGE", [this] { return std::to_string(page() + 1); });
    add("PAGEUID", [this] { return file_.getUid ? file_.getUid(page()) : std::string(); });
    add("GALLEY_IDS", [this] {
      std::string ids;
      for (const TransGalley& each : story_->galleys) ids += (ids.empty() ? "" : ",") + std::to_string(each.id);
      return ids;
    });
    add("GALLEY_ID", [this] { return std::to_string(galley().id); });
    add("GALLEY_NEXT", [this] { return std::to_string(galley().next); });
    add("GALLEY_PREV", [this] { return std::to_string(galley().previous); });
    add("GALLEY_ORDER", [this] { return std::to_string(story_->mark); });
    add("FID", [this] { return std::to_string(para_ ? para_->id : 0); });
    add("LISTLEVEL", [this] { return std::to_string(para_ ? para_->level : 0); });
    add("Align", [this] { return std::string(transAlignGetName(para_ ? para_->stands : TransAlign())); });
    // The number is that of the sentence within SEGMENTS, otherwise that of the whole paragraph.
    add("HASH", [this] { return hashOf(segment_ ? segment_->text : para_ ? para_->GetText() : istr()); });
    add("HAS_ALPHA", [this] { return std::string(segment_ && segment_->hasLetters ? "1" : "0"); });
    // Static because the macros below keep references to the entries and are called after this
    // function has returned.
    static constexpr struct {
      const char *name, *markup;
      int (Writer::*add)(const VNKMarkup& markup, std::string& out);
    } kInner[] = {{"SEGMENTS", "SEGMENTS MARKUP", &Writer::addSegments},
                  {"CHARSTYLE_DEFS", "CHARSTYLE_DEFS MARKUP", &Writer::addLooks},
                  {"GALLEY_DEFS", "GALLEY_DEFS MARKUP", &Writer::addGalleys}};
    for (const auto& each : kInner) {
      macros_.Push(each.name, [this, &each](const Srep::Arguments&, std::string& out) {
        const VNKMarkup& markup = style_.GetMarkup(each.markup);
        // A style that uses such a macro has to define its section too; leaving it out is an error
        // and not an empty result.
        if (markup.start.empty()) return vnkErrorSet(VNK_DOES_NOT_EXIST, "No definition for [%s]", each.name);
        return (this->*each.add)(markup, out);
      });
    }
    addPlaces();
    add("STYLENUM", ofRun([](const TransRun& run) { return std::to_string(run.look); }));
    add("STYLENAME", ofRun([](const TransRun& run) {
          constexpr std::size_t kLongest = 29;
          // The first word of the run after its blanks, at most 29 units: "Hello world" gives
          // "Hello".
          const istr text = run.text.substr(std::min(run.text.find_first_not_of(u" \t"), run.text.size()));
          return xmlText(istrtoUTF8(text.substr(0, std::min(text.find_first_of(u" \t\u2028"), kLongest))));
        }));
    add("FONTNAME", ofRun([](const TransRun& run) { return xmlText(run.seen.family); }));
    add("FONTID", ofRun([this](const TransRun& run) {
          // The number is the place in the same list that writeFonts writes. A family that isn't
          // there gives 0, the number of the first.
          const auto found = std::ranges::find(file_.fonts, run.seen.family);
          return std::to_string(found == file_.fonts.end() ? 0 : found - file_.fonts.begin());
        }));
    add("FONTSIZE", ofRun([number](const TransRun& run) { return number(run.seen.size); }));
    add("WEIGHT", ofRun([](const TransRun& run) { return std::string(run.seen.bold ? "bold" : "normal"); }));
    add("FONTSTYLE", ofRun([](const TransRun& run) { return std::string(run.seen.italic ? "italic" : "normal"); }));
    // In whole percent: 0.85 gives 85.
    add("TEXTSCALE", ofRun([](const TransRun& run) { return std::to_string(std::lround(run.seen.scale * 100)); }));
    add("TEXTRISE", ofRun([number](const TransRun& run) { return number(run.seen.rise); }));
    add("UNDERLINE", ofRun([](const TransRun& run) { return std::string(run.seen.underline ? "1" : "0"); }));
    add("IS_RAW_CHAR",
        ofRun([](const TransRun& run) { return std::string(run.seen.isRaw ? "israwchars=\"1\"" : ""); }));
    add("HREF", ofRun([](const TransRun& run) {
          // Holds "xref:", up to eight digits and the final zero, 14 bytes in all. A run without a
          // link leaves it empty.
          char text[16] = "";
          if (run.seen.link) std::snprintf(text, sizeof text, "xref:%x", static_cast<unsigned>(run.seen.link));
          return std::string(text);
        }));
    add("COLOUR_ID", ofRun([this](const TransRun& run) { return findColour(run.seen.colour); }));
    add("CA_OFFSET", [this] {
      // One more than the number of the last colour in the list, which relies on the order that
      // getColours gives.
      const auto all = colours();
      return std::to_string(all.empty() ? 0 : all.back().first + 1);
    });
    for (const char* name : {"COLOR", "COLOUR"}) {
      add(name, ofRun([](const TransRun& run) {
            const unsigned rgb = packed(run.seen.colour);
            char text[8];
            // Black is written as a single 0, other colours with six digits.
            std::snprintf(text, sizeof text, rgb ? "%06x" : "0", rgb);
            return std::string(text);
          }));
    }
  }

  const TransFile& file_;
  std::string& out_;
  VNKStyle style_;
  // Its functions hold `this`, so a writer must not be copied or moved once they are added.
  Srep macros_;
  bool isXML_ = false;
  // This and the next two pointers are set as writing goes down from story to run. The macros read
  // them, so each has to be right before markup is expanded.
  const TransStory* story_ = nullptr;
  const TransPara* para_ = nullptr;
  const TransRun* run_ = nullptr;
  std::vector<Mark> open_;               ///< around the last letter, the outermost first
  bool scaled_ = false;                  ///< letters were narrower or wider than their font has them
  const TransGalley* galley_ = nullptr;  ///< that is being told, or a part of a paragraph
  const Segment* segment_ = nullptr;
};

// ---- Reading

void readParas(const ezxml& element, int level, TransStory& story, VNKProgress* progress) {
  // Lists that are nested deeper than the writer goes are left out, which also bounds the
  // recursion.
  if (level > kMostLevels) return;
  for (const auto& child : element.children) {
    // Only leaves the loop; readXML notices afterwards that the user has cancelled.
    if (progress && progress->Poll()) return;
    const std::string name = vnkStrLower(child->name);
    if (name == "ul") readParas(*child, level + 1, story, progress);
    if (name != "p" && name != "li") continue;
    TransPara para;
    para.level = level;
    // A missing or unreadable id leaves the number as it was in a new paragraph.
    if (const std::string* id = ezxml_attr_nocase(child.get(), "id"))
      std::from_chars(id->data(), id->data() + id->size(), para.id);
    transReadElement(*child, para);
    // Paragraphs are matched by number later on, so those without a positive one are dropped.
    if (para.id > 0) story.paras.push_back(std::move(para));
    // Done after the item itself is stored, so that paragraphs keep the order in which they are
    // read. It happens even if the item was dropped.
    for (const auto& inner : child->children)  // a list within an item
      if (vnkStrLower(inner->name) == "ul") readParas(*inner, level + 1, story, progress);
  }
}

int readXML(std::string_view content, const std::string& path, std::vector<TransStory>& stories,
            VNKProgress* progress) {
  // Skips anything before the first '<', such as a byte order mark. If there is none the parser
  // gets an empty text.
  content = content.substr(std::min(content.find('<'), content.size()));
  // Stories are collected by this callback; the root that comes back is looked at only for errors.
  const auto take = [&](const ezxml& child) {
    if (vnkStrLower(child.name) == "story") readParas(child, 0, stories.emplace_back(), progress);
  };
  const std::unique_ptr<ezxml_root> root = ezxml_parse_str(content, progress, take);
  // Tested before the root, so that a stopped parse isn't reported as a syntax error.
  if (progress && progress->cancelled()) return VNK_CANCEL;
  if (!root || root->name.empty() || !root->error.empty()) {
    if (root && !root->error.empty())
      return vnkErrorSet(VNK_SYNTAX, "XML Parse Error: %s\nin file %s", root->error.c_str(), path.c_str());
    return vnkErrorSet(VNK_SYNTAX, "XML Parse Error: %s", path.c_str());
  }
  return 0;
}

// Reads the text form back: findMark splits the content at the marks, `take` changes the current
// story, paragraph, font and look, and `add` gives the text between two marks to the last
// paragraph. The prefixes and suffixes come from the style, so it has to agree with the one that
// wrote the file.
class TextReader {
 public:
  int Run(std::string_view content, std::string_view style, std::vector<TransStory>& stories, VNKProgress* progress) {
    if (const int error = style_.Load(style, [](std::string_view) { return false; })) return error;
    // The last occurrence counts, as the document's own text may hold the same letters.
    const std::size_t fonts = content.rfind(kFonts);
    if (fonts == std::string_view::npos)
      return vnkErrorSet(VNK_DOES_NOT_EXIST, "Missing font table in translation file");
    // Comes first because marks in the text name fonts by their number in this table.
    readFonts(content.substr(fonts + kFonts.size()));
    content = content.substr(0, fonts);
    // Takes paragraphs that come before any mark of a story, and may stay empty.
    stories.emplace_back();
    for (std::size_t at = 0; at < content.size();) {
      if (progress && progress->Poll()) return VNK_CANCEL;
      Mark mark;
      const std::size_t next = findMark(content, at, mark);
      add(stories.back(), content.substr(at, next - at));
      if (next == content.size()) break;
      take(mark, stories);
      // Skips one blank, which belongs to the mark; a second one is text.
      at = mark.end + (mark.end < content.size() && content[mark.end] == ' ');
    }
    // Waits until all has been read, since a paragraph may still get further runs after a change
    // of font or look.
    for (TransStory& story : stories)
      for (TransPara& para : story.paras) trimEnd(para);
    return 0;
  }

 private:
  // The order has to match kSections, and it decides which kind wins when two have the same
  // prefix. kKinds is the count.
  enum Kind { Doc, Story, Para, Look, Font, kKinds };
  struct Mark {
    Kind kind = Doc;
    std::int64_t number = 0;
    std::size_t end = 0;
  };

  bool readMark(std::string_view content, std::size_t at, Kind kind, Mark& mark) const {
    static constexpr const char* kSections[] = {"DOC MARKUP", "STORY MARKUP", "PARA MARKUP", "CHARSTYLE_USE MARKUP",
                                                "FONT MARKUP"};
    const std::string &prefix = style_.GetText(kSections[kind], "Prefix"),
                      &suffix = style_.GetText(kSections[kind], "Suffix");
    const auto has = [&](std::size_t place, const std::string& text) {
      // Case makes no difference. The place is kept within the content because substr throws
      // beyond its end.
      return vnkStricmp(content.substr(std::min(place, content.size()), text.size()), text) == 0;
    };
    // A kind for which the style has no prefix is never found; otherwise it would fit everywhere.
    if (prefix.empty() || !has(at, prefix)) return false;
    const std::size_t digits = at + prefix.size();
    // Takes all digits that follow, so a suffix must not begin with one. With the prefix "P" and
    // the suffix "E", "P12E" at 0 gives the number 12 and the end 4. A minus is read too; `take`
    // sorts out such numbers.
    const auto read = std::from_chars(content.data() + digits, content.data() + content.size(), mark.number);
    const auto end = static_cast<std::size_t>(read.ptr - content.data());
    if (read.ec != std::errc() || end == digits || !has(end, suffix)) return false;
    mark.kind = kind;
    mark.end = end + suffix.size();
    return true;
  }

  // The first one from a place on, or the end of the text.
  std::size_t findMark(std::string_view content, std::size_t at, Mark& mark) const {
    // Tries every place with every kind. At the end of the content `mark` may hold leftovers, so
    // callers must look at the place first.
    for (; at < content.size(); ++at) {
      for (int kind = 0; kind < kKinds; ++kind)
        if (readMark(content, at, static_cast<Kind>(kind), mark)) return at;
    }
    return content.size();
  }

  void take(const Mark& mark, std::vector<TransStory>& stories) {
    // Every mark but that of a look sets the look back to 0, so a look has to be named again after
    // a change of font. Numbers are limited because they are read with 64 bits.
    look_ = mark.kind == Look ? static_cast<int>(std::clamp<std::int64_t>(mark.number, 0, INT32_MAX)) : 0;
    if (mark.kind == Story) stories.emplace_back();
    if (mark.kind == Font) {
      const auto found = fonts_.find(mark.number);
      // An unknown number means that no font is wished for.
      family_ = found == fonts_.end() ? std::string() : found->second;
    } else if (mark.kind != Look) {
      // A font doesn't reach over the start of a document, story or paragraph.
      family_.clear();
      // A paragraph with a number out of range is skipped: its text is dropped until the next
      // valid one begins.
      inPara_ = mark.kind == Para && mark.number > 0 && mark.number <= INT32_MAX;
      if (inPara_) stories.back().paras.push_back({.id = static_cast<std::int32_t>(mark.number)});
    }
  }

  void add(TransStory& story, std::string_view text) const {
    // Text between paragraphs belongs to nothing and is dropped.
    if (!inPara_ || story.paras.empty()) return;
    istr run;
    // Makes a run of the gathered letters. The font is kept as a wish, and only if a mark has
    // named one.
    const auto flush = [&] {
      if (run.empty()) return;
      story.paras.back().runs.push_back({.text = std::exchange(run, {}), .look = look_});
      if (!family_.empty())
        story.paras.back().runs.back().wish = std::make_shared<const TransWish>(TransWish{.family = family_});
    };
    while (!text.empty()) {
      const Sign sign = findSign(text);
      // Line ends in the file count as blanks, so an editor may wrap the text; a real break has to
      // be "<BR/>". Without a sign, `at` is the length and all the rest is taken.
      for (const ichar c : utf8toistr(text.substr(0, sign.at))) run += c == u'\n' || c == u'\r' ? u' ' : c;
      // Takes one slash away again: of "<BR//>" the first 4 units are kept and '>' is added, which
      // gives "<BR/>" as text.
      if (sign.slashes > 1)
        run += utf8toistr(text.substr(sign.at, sign.length - 2)) + u'>';
      else if (sign.slashes == 1)
        run += sign.isBreak ? kLineBreak : u'\t';
      text.remove_prefix(sign.at + sign.length);
    }
    flush();
  }

  static void trimEnd(TransPara& para) {
    // Runs that become empty are removed, and the trimming goes on in the one before. A paragraph
    // of blanks keeps its number but has no runs.
    while (!para.runs.empty()) {
      istr& text = para.runs.back().text;
      while (!text.empty() && text.back() == u' ') text.pop_back();
      if (!text.empty()) return;
      para.runs.pop_back();
    }
  }

  // Ends at what is no entry.
  void readFonts(std::string_view text) {
    for (;;) {
      text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
      int number = 0;
      // Searched from 4 on, so that "9F" within the digits of a number isn't taken for the end.
      const std::size_t end = text.find("9F", 4);
      if (text.size() < 4 || end == std::string_view::npos || end - 4 > kLongestName ||
          std::from_chars(text.data(), text.data() + 4, number, 16).ptr != text.data() + 4)
        return;
      // "000aArial9F" puts "Arial" at 10. If a number comes twice, the later name counts.
      fonts_[number] = text.substr(4, end - 4);
      text.remove_prefix(end + 2);
    }
  }

  VNKStyle style_;
  std::map<std::int64_t, std::string> fonts_;
  std::string family_;
  int look_ = 0;
  bool inPara_ = false;
};

}  // namespace

int transWrite(std::string_view style, const TransFile& file, const std::vector<TransStory>& stories,
               std::string& out) {
  return Writer(file, out).Run(style, stories);
}

// Some editors save all text in units of two bytes.
static std::string fromWide(std::string_view content, VNKProgress* progress) {
  constexpr std::size_t kPiece = 1 << 18;  // units
  // FE FF means that the high byte of each unit comes first; otherwise the low one does.
  const bool big = content.starts_with("\xFE\xFF");
  std::string out;
  istr text;
  // Begins behind the byte order mark. A single byte left at the end is ignored.
  for (std::size_t at = 2; at + 1 < content.size(); at += 2) {
    const auto byte = [&](std::size_t i) { return static_cast<unsigned char>(content[at + i]); };
    text += static_cast<ichar>(byte(big ? 0 : 1) << 8 | byte(big ? 1 : 0));
    // A unit from D800 to DBFF is the first half of a pair. The piece then grows by one more unit,
    // so that both halves are converted together.
    if (text.size() < kPiece || (text.back() & 0xFC00) == 0xD800) continue;  // half a letter
    out += istrtoUTF8(std::exchange(text, {}));
    if (progress && progress->PollStep()) break;
  }
  return out + istrtoUTF8(text);
}

// Only files that aren't text have such bytes.
static bool hasZero(std::string_view text, VNKProgress* progress) {
  // Searched in pieces of 4 MB so that the user can cancel. Cancelling gives true as well, so the
  // caller has to ask for that before it trusts the answer.
  constexpr std::size_t kPiece = 1 << 22;
  for (; !text.empty(); text.remove_prefix(std::min(kPiece, text.size())))
    if (text.substr(0, kPiece).find('\0') != text.npos || (progress && progress->PollStep())) return true;
  return false;
}

// Tells the kind of a file by its first bytes and adds what it holds to `stories`. Text in
// two-byte units is converted and read by a second call, which can't repeat itself, as UTF-8 never
// contains the bytes FE or FF.
int transRead(std::string_view content, std::string_view textStyle, const std::string& path,
              std::vector<TransStory>& stories, VNKProgress* progress) {
  if (content.starts_with("\xFE\xFF") || content.starts_with("\xFF\xFE")) {
    const std::string narrow = fromWide(content, progress);
    return progress && progress->cancelled() ? VNK_CANCEL : transRead(narrow, textStyle, path, stories, progress);
  }
  if (content.starts_with(kByteOrder)) content.remove_prefix(kByteOrder.size());
  const std::string_view text = content.substr(std::min(content.find_first_not_of(" \r\n\t"), content.size()));
  if (text.empty()) return vnkErrorSet(VNK_INVALID_DATA, "Invalid Translation file");
  const bool isText = text.starts_with(kTextStart);
  // The search through the whole file is made only for what could be XML by its first sign.
  const bool isXML = !isText && text.front() == '<' && !hasZero(text, progress);
  if (progress && progress->cancelled()) return VNK_CANCEL;
  if (!isText && !isXML)
    return vnkErrorSet(VNK_INVALID_DATA, "This file is no translation. Choose one that was exported as XML or text.");
  if (const int error =
          isText ? TextReader().Run(text, textStyle, stories, progress) : readXML(content, path, stories, progress))
    return error;
  // One story with a paragraph is enough; empty ones beside it stay in the list.
  if (std::ranges::any_of(stories, [](const TransStory& story) { return !story.paras.empty(); })) return 0;
  return vnkErrorSet(VNK_INVALID_DATA, "This file has no paragraphs with the numbers that they had in the export.");
}

int dkTranslateWriteFile(DKDoc* doc, const std::string& documentName, std::string_view style, const TransWhat& what,
                         const std::string& path, VNKProgress& progress, int& paragraphs) {
  std::vector<TransStory> stories;
  if (const int error = dkTranslateExport(doc, what, progress, stories)) return error;
  paragraphs = 0;
  for (const TransStory& story : stories) paragraphs += static_cast<int>(story.paras.size());
  TransFile file{documentName, dkDocGetPageCount(doc)};
  // These functions hold the document and are called while macros are expanded, so a style that
  // doesn't use them costs nothing. A page that can't be had gives an empty value.
  file.getSheet = [doc](int number) {
    const DKPage* page = dkDocGetPage(doc, number);
    return page ? dkRectTransform(page->mediaBox, dkPageGetMatrix(page)) : Rect();
  };
  file.getUid = [doc](int number) {
    const DKPage* page = dkDocGetPage(doc, number);
    return page ? dkPageGetOID(page) : std::string();
  };
  // Asked for anew at every macro that needs colours, with the same progress as the export.
  file.getColours = [doc, &progress] {
    std::vector<std::pair<int, DKRGB>> colours;
    for (const DKSwatch& each : dkDocGetColourCatalogue(doc, &progress))
      colours.emplace_back(each.number, each.colour.rgb());
    return colours;
  };
  // Each family once, in the order of its first use in the list. The place here becomes the number
  // of the font in the file.
  for (const DKFontListEntry& entry : dkDocGetFontList(doc)) {
    const std::string family = dkFontGetFamilyAndStyle(entry.name).family;
    if (std::ranges::find(file.fonts, family) == file.fonts.end()) file.fonts.push_back(family);
  }
  // The whole text is made in memory first, so that an error in the style leaves an existing file
  // as it was.
  std::string text;
  if (const int error = transWrite(style, file, stories, text)) return error;
  return vnkWriteFile(path, text);
}

int dkTranslateReadFile(const std::string& path, std::string_view textStyle, std::vector<TransStory>& stories,
                        VNKProgress* progress) {
  constexpr std::uint64_t kPiece = 1 << 20;
  if (!vnkFileExists(path)) return vnkErrorSet(VNK_OPEN_FAILED, "%s", path.c_str());
  std::shared_ptr<VNKSource> source;
  if (const int error = VNKSource::Open(path, source)) return error;
  const std::uint64_t size = source->size();
  // Goes through the file in pieces of 1 MB before the whole is asked for, so that a read error or
  // a cancel shows up early. The last piece is only as long as what remains.
  for (std::uint64_t at = 0; at < size; at += kPiece) {
    if (!source->Data(at, std::min(kPiece, size - at)))
      return vnkErrorSet(VNK_READ_FAILED, "Cannot read '%s': %s", path.c_str(), std::strerror(errno));
    if (progress && progress->PollStep()) return VNK_CANCEL;
  }
  // The content belongs to `source`, which has to live until transRead returns. An empty file
  // gives length 0 and is refused there.
  const char* content = reinterpret_cast<const char*>(source->Data(0, size));
  return transRead({content, static_cast<std::size_t>(size)}, textStyle, path, stories, progress);
}
