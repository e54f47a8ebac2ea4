/*
 * Turns the contents of a document into a Word package by appending XML to strings, which are then
 * stored as parts of one package file. Pictures are stored first, then the main text, and last the
 * heads, feet, notes, styles, settings and numbering, because writing the text collects what those
 * later parts need. The text either flows in sections and columns, or its pages are laid out as
 * text boxes over a drawn ground. The part being written, the width of its column, the state
 * within cells and the stretch of letters are members that callers set before they go deeper and
 * put back afterwards. Items are known by their addresses throughout, so the contents must stay
 * where they are while the writer runs.
 */
#include "talvek3/writers/docx.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <map>
#include <optional>
#include <set>
#include <utility>

#include "corvan2/doc/content/contentbackdrops.h"
#include "corvan2/doc/content/pagebegins.h"
#include "corvan2/page/basics/alike.h"
#include "global/icharencode.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnknumbers.h"
#include "global/vnkprogress.h"
#include "talvek3/writers/docxclauses.h"
#include "talvek3/writers/docxfit.h"
#include "talvek3/writers/docxmarks.h"
#include "talvek3/writers/docxnotes.h"
#include "talvek3/writers/docxnumbering.h"
#include "talvek3/writers/docxstyles.h"
#include "talvek3/writers/docxtables.h"
#include "talvek3/writers/exportframes.h"
#include "talvek3/writers/exportlink.h"
#include "talvek3/writers/exportpicture.h"
#include "talvek3/writers/exportsections.h"
#include "talvek3/writers/exportturned.h"
#include "talvek3/writers/officefile.h"
#include "talvek3/writers/xmltext.h"

namespace {

// Ends with the bracket that closes the start tag, so a root element is its name followed by this.
// The body, heads, feet and notes share it, and a prefix used in one of them has to be declared
// here.
constexpr char kSpaces[] =
    " xmlns:w=\"http://schemas.openxmlformats.org/wordprocessingml/2006/main\""
    " xmlns:r=\"http://schemas.openxmlformats.org/officeDocument/2006/relationships\""
    " xmlns:wp=\"http://schemas.openxmlformats.org/drawingml/2006/wordprocessingDrawing\""
    " xmlns:mc=\"http://schemas.openxmlformats.org/markup-compatibility/2006\""
    " xmlns:wps=\"http://schemas.microsoft.com/office/word/2010/wordprocessingShape\""
    " xmlns:a=\"http://schemas.openxmlformats.org/drawingml/2006/main\""
    " xmlns:pic=\"http://schemas.openxmlformats.org/drawingml/2006/picture\""
    " xmlns:w14=\"http://schemas.microsoft.com/office/word/2010/wordml\" mc:Ignorable=\"w14\">";
constexpr char kTypes[] = "application/vnd.openxmlformats-officedocument.wordprocessingml.";
constexpr char kDocument[] = "word/document.xml";
// Leaves w:rPr open: whoever uses it may add properties and has to close both elements. The
// reference in the text and the sign at the start of the note both begin with it, and so look
// alike.
constexpr char kNoteRun[] = "<w:r><w:rPr><w:rStyle w:val=\"FootnoteReference\"/>";
// Leaves a:graphic, a:graphicData and wps:wsp open. addBox and boxGraphic each close the three
// after their own contents.
constexpr char kShapeStart[] =
    "<a:graphic><a:graphicData uri=\"http://schemas.microsoft.com/office/word/2010/wordprocessingShape\"><wps:wsp>";
constexpr ichar kLineEnd = u'\u2028';
constexpr double kEMU = 12700;  // a point

std::string number(std::int64_t value) {
  return std::to_string(value);
}

// A paragraph that nobody sees, for what only paragraphs can have.
std::string lowLine(const std::string& section = {}, const std::string& place = {}, int before = 0,
                    const std::string& runs = {}) {
  // Twenty twips are one point, which is as flat as this line gets. The break, the spacing and the
  // section stand in the order that the schema wants within w:pPr, and `before` is in twips.
  return "<w:p><w:pPr>" + place + "<w:spacing w:before=\"" + std::to_string(before) +
         "\" w:after=\"0\" w:line=\"20\" w:lineRule=\"exact\"/>" + section + "</w:pPr>" + runs + "</w:p>";
}

// Good for one Run. It keeps references to the contents, the settings and the progress, so these
// have to outlive it, and the state it gathers isn't reset.
class DocxWriter {
 public:
  DocxWriter(DKDoc* doc, const VNKContent& content, const ExportSettings& settings, VNKProgress& progress)
      : doc_(doc), content_(content), settings_(settings), progress_(progress), styles_(docxFindStyles(content)) {}

  // Returns 0 or the first error that a step gives; nothing after that step is written. A cancel
  // by the user comes back the same way, as VNK_CANCEL.
  int Run(const std::string& path) {
    if (const int error = file_.Open(path)) return error;
    file_.Relate("", "officeDocument", kDocument);
    // Sections are found once, and sectionOf_ then leads from a page to its index here. Everything
    // that asks for margins or sizes goes through that map.
    sections_ = exportFindSections(content_);
    for (std::size_t i = 0; i < sections_.size(); ++i)
      for (const int page : sections_[i].pages) sectionOf_[page] = i;
    // Pictures are parts of their own, so they are written before the text that has them.
    if (const int error = writePictures()) return error;
    std::string xml = std::string(kXMLStart) + "<w:document" + kSpaces + "<w:body>";
    part_ = kDocument;
    // Either way may leave the end of the text in `xml`; writeBody has handed long stretches to
    // body_ before. What remains is joined to the closing tags, so the pieces in body_ keep their
    // order.
    if (const int error = settings_.retainLayout ? writePages(xml) : writeBody(xml)) return error;
    body_.Add(xml += "</w:body></w:document>");
    file_.Add(kDocument, kTypes + std::string("document.main+xml"), body_);
    // Has to follow the text: lists gather in numbering_, and signs of notes in noteSigns_, while
    // paragraphs are written.
    writeOthers();
    return file_.Finish(content_);
  }

 private:
  // `type` is the tail of a content type, such as "styles+xml", and is put behind kTypes.
  void add(const std::string& part, const char* type, std::string_view xml) {
    file_.Add(part, kTypes + std::string(type), xml);
  }
  void relate(const char* kind, const std::string& name) { file_.Relate(kDocument, kind, name); }

  // ---- Pages

  std::size_t sectionOf(const DItem& item) const {
    // A page that belongs to no section counts as one of the first section, so callers get a valid
    // index as long as there are sections.
    const auto found = sectionOf_.find(item.page);
    return found == sectionOf_.end() ? 0 : found->second;
  }

  // Different even pages are a setting of the whole document in Word. One head with sides is
  // enough to switch it on, which then concerns the other sections, too.
  bool hasSides() const { return std::ranges::any_of(content_.heads, &VNKHeads::sides); }

  // Text in columns is a section of its own, and the next one `continues` on the same page.
  std::string sectionProperties(const ExportSection& section, const VNKTextColumn& columns = {},
                                bool continues = false) {
    // The elements are appended in the order that the schema prescribes for w:sectPr: references,
    // notes, type, size, margins, line numbers, page numbers, columns, title page. Programs may
    // refuse a file where they are shuffled.
    std::string xml = "<w:sectPr>";
    const VNKHeads* heads = section.heads;
    // A first page of its own needs the section to begin with the very page that the head was
    // found on. A section that continues on a page begins none, so it can't have one.
    const bool ownFirst =
        heads && heads->ownFirst && !continues && !section.placed && section.pages.front() == heads->page;
    const auto refer = [&](const char* kind, const char* pages, const std::vector<DItem>& items) {
      // Parts are looked up by the address of the list of items, as relateRunning stored them.
      // Placed sections and empty lists ask for null instead, which is the part without contents.
      const auto part = running_.find({kind, section.placed || items.empty() ? nullptr : &items});
      if (part == running_.end()) return;  // no page has any
      xml += std::string("<w:") + kind + "Reference w:type=\"" + pages + "\" r:id=\"" + part->second.id + "\"/>";
    };
    for (const char* kind : {"header", "footer"}) {  // without one, a section would have that of the section before
      if (!heads) break;
      const VNKRunning& running = *kind == 'h' ? heads->header : heads->footer;
      if (ownFirst) refer(kind, "first", running.first);
      refer(kind, "default", running.all);
      // Once even pages differ anywhere, a section without an even head would show none there or
      // that of an earlier section. Heads without sides therefore name the same part twice.
      if (hasSides()) refer(kind, "even", heads->sides ? running.even : running.all);
    }
    // Brings its own quotes, so the attributes below are written without them.
    const auto twip = [](double points) { return "\"" + number(twips(points)) + "\""; };
    xml += noteNumbers_ + "<w:type w:val=\"" + (continues ? "continuous" : "nextPage") +
           "\"/><w:pgSz w:w=" + twip(section.width) + " w:h=" + twip(section.height);
    if (section.width > section.height) xml += " w:orient=\"landscape\"";
    return xml + "/><w:pgMar w:top=" + twip(section.top) + " w:right=" + twip(section.right) +
           " w:bottom=" + twip(section.bottom) + " w:left=" + twip(section.left) +
           " w:header=" + twip(exportFindHeaderPlace(section)) + " w:footer=" + twip(exportFindFooterPlace(section)) +
           " w:gutter=\"0\"/>" +
           (content_.countsLines ? "<w:lnNumType w:countBy=\"1\" w:restart=\"continuous\"/>" : "") +
           (continues ? "" : docxWriteNumbers(section)) +
           (columns.count > 1 ? "<w:cols w:num=\"" + number(columns.count) + "\" w:space=" + twip(columns.gap) + "/>"
                              : "") +
           (ownFirst ? "<w:titlePg/>" : "") + "</w:sectPr>";
  }

  // ---- The text

  int writeBody(std::string& xml) {
    // Comes first, since sectionProperties can only refer to heads and feet that have their ids
    // already.
    relateRunning();
    // The text takes half of the progress, shared evenly by its items. An empty document is
    // divided by 1 instead of 0.
    const double step = progress_.total() / 2 / static_cast<double>(std::max<std::size_t>(content_.items.size(), 1));
    const std::vector<DItem>& items = content_.items;
    // The steps from here to fits_ build on each other. Pages with much white decide where pages
    // begin; pictures that stand beside text have to be known before findBehind and before first_
    // is chosen; and whiteAround, which docxFitPages calls, reads all of these.
    white_ = exportFindWhite(content_, sections_);
    std::set<int> whitePages;
    for (const auto& [item, white] : white_) whitePages.insert(item->page);
    pageBegins_ = vnkContentFindPageBegins(content_, whitePages);
    titles_ = docxFindTitles(content_);
    widths_.emplace(content_, ExportSteps());
    findBeside();
    findBehind();
    const auto first = std::ranges::find_if_not(items, [this](const DItem& item) { return standsBeside(item); });
    if (first != items.end()) first_ = &*first;
    // While this works, fits_ is still empty, so fitOf gives its default and the white is measured
    // at full size. The result then shrinks white and leading on the pages it names.
    fits_ = docxFitPages(
        content_, *widths_, [this](std::size_t i) { return whiteAround(i); }, pageBegins_, sections_);
    const PlacedPages placed(content_);
    // Placed pages may come after the last text. The last section of the document is then one of
    // theirs, and the last text has to end its own section like one in the middle.
    const bool endsPlaced = !placed.pages.empty() && (items.empty() || placed.pages.back().page > items.back().page);
    // Word evens out columns when a continuous section follows them. For this, the section with
    // columns ends at the last item, and a section with one column and a low line closes the
    // document.
    const bool levels = !items.empty() && !endsPlaced && exportLevelsColumns(items, sections_[sectionOf(items.back())]);
    bool continues = false;  // the page of the section before
    for (std::size_t i = 0; i < items.size(); ++i) {
      if (progress_.Add(step) || progress_.Poll()) return VNK_CANCEL;
      // Before the first item of another page come the placed pages that lie between. At the very
      // first item, -1 lets page 0 take part.
      if (i == 0 || items[i - 1].page != items[i].page)
        if (const int error = addPlaced(xml, placed, i == 0 ? -1 : items[i - 1].page, items[i].page)) return error;
      const ExportSection& section = sections_[sectionOf(items[i])];
      const VNKTextColumn& columns = items[i].column;
      // What the margins and the gaps leave, shared by the columns. A page 600 wide with margins
      // of 60 and two columns 20 apart gives (600 - 120 - 20) / 2 = 230 points; with one column
      // the gap counts zero times.
      width_ = (section.width - section.left - section.right - (columns.count - 1) * columns.gap) / columns.count;
      std::string end;
      const bool last = i + 1 == items.size();
      // A section ends with an item when the next one has another section or number of columns.
      // After the last item this is needed only if something follows it; otherwise the properties
      // stand at the end of the body.
      if (last ? levels || endsPlaced
               : sectionOf(items[i + 1]) != sectionOf(items[i]) || items[i + 1].column.count != columns.count) {
        end = sectionProperties(section, columns, continues);
        // Belongs to the section that comes next: it stays on the page if only the columns
        // changed. sectionProperties above has used the old value by then, so the order matters.
        continues = last ? levels : sectionOf(items[i + 1]) == sectionOf(items[i]);
      }
      // The break needs a run, and so a paragraph of its own. Where the item begins a page, the
      // page break does the work, and a column break on top would skip a column.
      if (i > 0 && exportBeginsList(items[i - 1], items[i]) && !pageBegins_.contains(&items[i]))
        xml += lowLine({}, {}, 0, "<w:r><w:br w:type=\"column\"/></w:r>");
      // A picture that stands beside text was written with the paragraph it is anchored to, and
      // gets no place here. If a section ends with it, a low line has to carry the section
      // instead.
      if (!standsBeside(items[i]))
        addItem(xml, items[i], whiteBehind(i), end);
      else if (!end.empty())
        xml += lowLine(end);
      // A mebibyte of text is handed on at a time, so a long document doesn't sit in one growing
      // string.
      constexpr std::size_t kMuch = std::size_t{1} << 20;
      if (xml.size() < kMuch) continue;
      body_.Add(xml);
      xml.clear();
    }
    // The last placed page writes the closing section itself, so nothing may follow it.
    if (endsPlaced) return addPlaced(xml, placed, items.empty() ? -1 : items.back().page);
    if (items.empty()) xml += "<w:p/>";
    if (levels) xml += lowLine();
    // With levelled columns this is the extra section after them, hence a single column. Without
    // items there is no item to ask, and the first section gives the size of the one empty page.
    xml += sectionProperties(items.empty() ? sections_[0] : sections_[sectionOf(items.back())],
                             levels || items.empty() ? VNKTextColumn() : items.back().column, continues);
    return 0;
  }

  // What VNKContent::placed has, among text that flows.
  struct PlacedPages {
    // The frame finder wants contents, so the placed items get contents of their own, with the
    // styles that their runs refer to and those pages that are designed. `pages` refers into this
    // very object, so a copy of it would still point at the first one.
    explicit PlacedPages(const VNKContent& content) {
      // Leaves `frames` empty. That does no harm in addPlaced, which has no pages to go through
      // then.
      if (content.placed.empty()) return;
      texts.items = content.placed;
      texts.styles = content.styles;
      std::ranges::copy_if(content.pages, std::back_inserter(texts.pages), &VNKPageLook::designed);
      frames.emplace(texts, exportWordAscent, ExportSteps());
    }
    VNKContent texts;
    const std::vector<VNKPageLook>& pages = texts.pages;
    std::optional<ExportFrameFinder> frames;
  };
  // Those between two pages, or to the end of the document.
  int addPlaced(std::string& xml, const PlacedPages& placed, int behind, std::optional<int> before = {}) {
    // Both bounds are exclusive: after page 3 and before page 6, pages 4 and 5 are written.
    // Without `before` it goes on to the last page.
    for (const VNKPageLook& page : placed.pages) {
      if (page.page <= behind || (before && page.page >= *before)) continue;
      // A binary search, which relies on the placed items being sorted by page.
      const auto items = std::ranges::equal_range(placed.texts.items, page.page, {}, &DItem::page);
      if (const int error = addPage(xml, page, *placed.frames, {items.begin(), items.end()})) return error;
      const std::string section = sectionProperties(sections_[sectionOf_.at(page.page)]);
      // A section in the middle of the document has to sit in a paragraph, but the last one stands
      // in the body itself. That is the last placed page when no text comes after it.
      xml += before || &page != &placed.pages.back() ? lowLine(section) : section;
    }
    return 0;
  }

  // `after`: its distance to the next one. `section` ends with it.
  void addItem(std::string& xml, const DItem& item, int after, const std::string& section = {}) {
    if (const ParaInfo* para = std::get_if<ParaInfo>(&item.what)) {
      // Turned text becomes a text box outside of cells. In a cell it goes the way of other
      // paragraphs.
      if (!inCell_ && exportStandsTurned(content_, item))
        addTurned(xml, item, *para, section);
      else
        addPara(xml, item, *para, after, section);
      return;
    }
    // Tables can't say that they begin a page, and an office program puts a line above one that begins a text with
    // notes.
    const bool newPage = pageBegins_.contains(&item);
    // The white goes with the low line, since a table has no spacing above it. The first item of
    // the document gets one even without a page break.
    if (newPage || &item == first_) xml += lowLine({}, newPage ? "<w:pageBreakBefore/>" : "", twips(whiteAbove(item)));
    // Drawings are anchored in runs, which only a paragraph can hold, so a line ahead of the table
    // or picture takes them.
    if (beside_.contains(&item) || behind_.contains(&item)) xml += lowLine({}, {}, 0, beside(item) + behind(item));
    if (const VNKTable* table = std::get_if<VNKTable>(&item.what))
      addTable(xml, item, *table);
    else
      addPicture(xml, item, std::get<PictureInfo>(item.what), after);
    // The properties of a section can't be put into a table, and a picture's paragraph may have
    // captions after it. A line after the whole item ends the section.
    if (!section.empty()) xml += lowLine(section);
  }

  // For lists of items that aren't the main text: cells, captions and notes. The white between
  // them gives way as much as that of their page does.
  void addItems(std::string& xml, const std::vector<DItem>& items) {
    for (std::size_t i = 0; i < items.size(); ++i)
      addItem(xml, items[i], static_cast<int>(docxGetAfter(styles_, items, i, true) * fitOf(items[i]).white));
  }

  // Properties come first, then bookmarks, anchored pictures, the sign of a note and the runs.
  // addRuns reads fit_, so that has to be set before it is called.
  void addPara(std::string& xml, const DItem& item, const ParaInfo& para, int after, const std::string& section) {
    constexpr double kOneLine = 1.6;  // of its leading
    const DocxStyle& style = styles_[static_cast<std::size_t>(docxStyleOf(para))];
    // With a leading of 12 points, a box lower than 19.2 counts as one line. A box without height
    // tells nothing and doesn't count.
    const bool isLine = item.turn == 0 && item.box.height() > 0 && item.box.height() < kOneLine * para.props.leading;
    // Such a paragraph should break no line that it didn't have, so its letters are narrowed until
    // it fits. That goes for titles, for single lines in cells or reaching into the margin, and
    // for cell text with line ends of its own.
    const bool staysWhole = titles_.contains(&item) || para.props.keepLines ||
                            ((inCell_ || reachBeyond(item) > 0) && isLine) || (inCell_ && hasLineEnds(para));
    const double beyond = staysWhole ? reachBeyond(item) : 0;
    bool newPage = para.newPage || pageBegins_.contains(&item);
    double above = newPage || &item == first_ ? whiteAbove(item) : 0;
    // Pictures that go with it count from the top of a paragraph, with its white.
    if (above > 0 && (beside_.contains(&item) || behind_.contains(&item))) {
      // The white and the page break move to a line ahead. The paragraph then begins where its
      // text does, and the distances of its pictures come out right; with the break left on both,
      // a page would stay empty.
      xml += lowLine({}, newPage ? "<w:pageBreakBefore/>" : "", twips(std::exchange(above, 0)));
      newPage = false;
    }
    const std::string properties =
        paraProperties(para, style,
                       {titles_.contains(&item), newPage, isInBox(item), above, fitOf(item).leading, after, beyond}) +
        section;
    xml += "<w:p>";
    if (!properties.empty()) xml += "<w:pPr>" + properties + "</w:pPr>";
    for (const int target : item.targets) addBookmark(xml, target);
    xml += beside(item) + behind(item);
    // writeNotes sets the number, and the exchange clears it, so only the first paragraph after
    // that shows the sign. Without a sign of its own the note gets w:footnoteRef, which Word
    // numbers.
    if (note_ >= 0) {
      const std::string& sign = noteSigns_[std::exchange(note_, -1)];
      xml += kNoteRun + std::string("</w:rPr>") + (sign.empty() ? "<w:footnoteRef/>" : sign) +
             "</w:r><w:r><w:t xml:space=\"preserve\"> </w:t></w:r>";
    }
    // The room of a line: the column, what it may take of the margin, and less the white at the
    // sides of a cell.
    const double room = width_ + beyond - inCellWhite_;
    // The result goes into runProperties for every run of the paragraph. Whole paragraphs are
    // measured against a single line, others against the lines they had, and 1 leaves the letters
    // as they are.
    fit_ = staysWhole ? docxFitToLine(para, *widths_, room)
           : widths_  ? docxFitToLines(content_, para, *widths_, room)
                      : 1;
    addRuns(xml, para, style);
    xml += "</w:p>";
  }

  static bool hasLineEnds(const ParaInfo& para) {
    return std::ranges::any_of(para.runs, [](const TextRun& run) { return run.text.find(u'\u2028') != istr::npos; });
  }

  // Long lines of program text and addresses run into the margin, up to the edge of the paper.
  double reachBeyond(const DItem& item) const {
    // On a page 600 wide with a right margin of 60, text ending at 570 reaches 30 points beyond
    // 540, and gets a trifle more. The most it can have is 54, which stays 6 points off the edge
    // of the paper. In cells, columns and turned text it is 0.
    constexpr double kEdge = 6;  // points
    if (inCell_ || item.turn != 0 || item.column.count > 1 || item.box.width() <= 0) return 0;
    const ExportSection& section = sections_[sectionOf(item)];
    const double beyond = item.box.right - (section.width - section.right);
    return beyond > kVNKNear ? std::min(beyond + kVNKNear, section.right - kEdge) : 0;
  }

  // How far a text on its side reaches down from the top of what follows it, as the label of an axis does, which goes
  // with its chart. None in the margin, where stamps and running heads have their place on the page.
  std::optional<double> findPlaceOfLabel(const DItem& item, const VNKPageLook& look) const {
    const bool inMargin = item.box.right < look.left || item.box.left > look.width - look.right;
    if (inMargin || part_ != kDocument) return {};
    // The item is searched by address, so it has to be the one in the contents and no copy;
    // another isn't found and gives no distance. What counts is the next item on the page that
    // stands upright.
    const auto own = std::ranges::equal_range(content_.items, item.page, {}, &DItem::page);
    const auto next = std::find_if(std::ranges::find(own, &item, [](const DItem& each) { return &each; }), own.end(),
                                   [](const DItem& each) { return each.turn == 0; });
    // Heights count upwards from the foot of the page. If the next item begins at 500 and the
    // label at 480, the label goes 20 points below the top of the text.
    return next == own.end() ? std::optional<double>() : next->box.top - item.box.top;
  }

  // In the margin, as the stamp of an archive, or beside a drawing.
  void addTurned(std::string& xml, const DItem& item, const ParaInfo& para, const std::string& section) {
    // The line runs along the height of the box, so that is where room is added, half at each end:
    // a box 200 high grows by 10 above and 10 below.
    constexpr double kWider = 1.1;  // other fonts may be
    const auto look = std::ranges::find(content_.pages, item.page, &VNKPageLook::page);
    ExportFrame frame{{}, item.box, item.turn};
    rectGrow(frame.box, 0, (kWider - 1) / 2 * item.box.height());
    frame.items.push_back(item);
    // The text inside the box is a copy that stands upright, since the box does the turning. Being
    // a copy, it has another address and isn't found among titles, page beginnings or pictures
    // beside text. Its bookmarks are taken away here and written outside of the box.
    DItem upright = item;
    upright.turn = 0;
    upright.targets.clear();
    ParaInfo& text = std::get<ParaInfo>(upright.what);
    text.props.start = text.props.first = text.props.end = 0;
    // Lines within are as long as the box is high, so the width is swapped for that while the
    // paragraph is written, then put back.
    const double outer = std::exchange(width_, frame.box.height());
    std::string words;
    addPara(words, upright, text, 0, {});
    width_ = outer;
    std::string box;
    for (const int target : item.targets) addBookmark(box, target);
    addBox(box, *look, frame, words, findPlaceOfLabel(item, *look), item.column);
    const bool newPage = para.newPage || pageBegins_.contains(&item);
    // The box hangs on a low line, which also takes the page break and the end of the section, as
    // the paragraph inside can't do that for the page.
    xml += lowLine(section, newPage ? "<w:pageBreakBefore/>" : "", 0, box);
  }

  // Titles and slides may begin farther down than other pages.
  double whiteAbove(const DItem& item) const {
    constexpr double kLeast = 12;  // points
    const ExportSection& section = sections_[sectionOf(item)];
    // From the top margin down to the item. On a page 792 high with a margin of 72, an item whose
    // top is at 600 has 120 points above it. White of 12 points or less is dropped, and so is that
    // of an item without height.
    const double white = section.height - section.top - item.box.top;
    return item.box.height() > 0 && white > kLeast ? white * fitOf(item).white : 0;
  }

  // In twips, unlike whiteAbove, which is in points.
  int whiteBelow(const DItem& item) const {
    const auto found = white_.find(&item);
    return found == white_.end() ? 0 : twips(found->second * fitOf(item).white);
  }

  // Pages that didn't have to give way aren't in the map, and get a fit that changes nothing.
  DocxFit fitOf(const DItem& item) const {
    const auto fit = fits_.find(item.page);
    return fit == fits_.end() ? DocxFit() : fit->second;
  }
  int whiteBehind(std::size_t i) const {
    const std::vector<DItem>& items = content_.items;
    // The larger of the usual distance and the one past a picture shrinks with the page; the white
    // measured on sparse pages may then still exceed it.
    const int after = std::max(docxGetAfter(styles_, items, i), afterBeside(i));
    return std::max(static_cast<int>(after * fitOf(items[i]).white), whiteBelow(items[i]));
  }
  // In points, before any of it gave way.
  double whiteAround(std::size_t i) const {
    // In this sum over a page, a picture beside text takes no height of its own, so its height is
    // taken off again. Turned text is in a box and adds nothing.
    const DItem& item = content_.items[i];
    if (standsBeside(item)) return -item.box.height();
    if (exportStandsTurned(content_, item)) return 0;
    const auto* table = std::get_if<VNKTable>(&item.what);
    // Twips are turned into points by 20. A table brings its own distance, which addTable writes
    // in the paragraph behind it.
    const double after = table ? std::max(table->spaceAfter, whiteBelow(item) / 20.0) : whiteBehind(i) / 20.0;
    return after + (pageBegins_.contains(&item) || &item == first_ ? whiteAbove(item) : 0);
  }

  // Start and end are side by side, since a link needs only a point to jump to. The name has to
  // match the anchor in beginLink.
  void addBookmark(std::string& xml, int target) {
    const std::string id = number(target);
    xml += "<w:bookmarkStart w:id=\"" + id + "\" w:name=\"_Place" + id + "\"/><w:bookmarkEnd w:id=\"" + id + "\"/>";
  }

  // Where a paragraph stands: `before` in points, `after` in twips.
  struct ParaPlace {
    // addPara fills these by position, so fields can't be reordered here alone.
    bool keepsNext = false, newPage = false, inBox = false;
    double before = 0, tight = 1;  ///< the latter as DocxFit::leading
    int after = 0;
    double beyond = 0;  ///< its lines reach so far into the margin
  };
  // What a paragraph has and its style hasn't, in the standard's order.
  std::string paraProperties(const ParaInfo& para, const DocxStyle& style, const ParaPlace& place) {
    std::string xml;
    // A heading is put in a list only if it has a label. The result is the number of the list in
    // numbering.xml, and 0 means none, which the tests below rely on.
    const int list = para.props.list != DKTLList::None && (para.heading == 0 || !para.label.empty())
                         ? numbering_.Add(para, isTight(para))
                         : 0;
    if (para.heading)
      xml += "<w:pStyle w:val=\"Heading" + number(docxStyleOf(para)) + "\"/>";
    else if (list)
      xml += "<w:pStyle w:val=\"ListParagraph\"/>";
    if (place.keepsNext && !para.heading) xml += "<w:keepNext/>";
    if (inCell_ && para.heading) xml += "<w:keepNext w:val=\"0\"/>";  // it would hold its row and what is below that
    if (place.newPage) xml += "<w:pageBreakBefore/>";
    // Levels count from 1 in the contents and from 0 in Word, which has nine: level 3 becomes 2,
    // and 12 is held at 8.
    if (list)
      xml += "<w:numPr><w:ilvl w:val=\"" + number(std::clamp<int>(para.props.level, 1, 9) - 1) +
             "\"/><w:numId w:val=\"" + number(list) + "\"/></w:numPr>";
    xml += borders(para);
    xml += tabs(para);
    if (para.fromRight) xml += "<w:bidi/>";
    const DocxPara look = docxParaOf(para);
    // A paragraph without a leading of its own takes that of its style. On a full page both are
    // reduced by the same share.
    const auto leading = static_cast<int>(place.tight * (look.leading ? look.leading : style.para.leading));
    const bool hasSigns = std::ranges::any_of(para.runs, [](const TextRun& run) { return run.picture >= 0; });
    const bool tight = place.tight < 1 || docxIsTight(para.props.leading, exportGetSize(content_, para));
    // Exact lines don't grow, which keeps boxes and full pages at their height. Pictures among the
    // letters would be cut off by them, so such a paragraph keeps lines that may grow.
    const bool exact = place.inBox || (tight && leading > 0 && !hasSigns);
    // Compared with the style, so w:spacing stays out of paragraphs that look like it. Leading and
    // its rule go together, and a difference in one writes both.
    const bool ownLeading = exact != style.tight || leading != style.para.leading;
    if (place.before > 0 || place.after != style.para.after || ownLeading) {
      xml += "<w:spacing";
      if (place.before > 0) xml += " w:before=\"" + number(twips(place.before)) + "\"";
      if (place.after != style.para.after) xml += " w:after=\"" + number(place.after) + "\"";
      if (ownLeading) xml += " w:line=\"" + number(leading) + "\" w:lineRule=\"" + (exact ? "exact" : "atLeast") + "\"";
      xml += "/>";
    }
    xml += indents(para, list, place.beyond);
    if (look.align != style.para.align) xml += "<w:jc w:val=\"" + look.align + "\"/>";
    // The look of the label is the last element here, and addPara puts the section after it, as
    // the schema wants.
    return xml + (list ? labelProperties(para, style) : "");
  }

  // Whether a label fills the room before its text, in its new font.
  bool isTight(const ParaInfo& para) const {
    // A label "12." of size 10 that can't be measured counts 3 * 0.6 * 10 = 18 points, and 2 more
    // for the gap. Room of 18 is too little for it, room of 25 is enough.
    constexpr double kDigit = 0.6, kGap = 0.2;  // sizes; the former is what wide fonts have
    if (para.label.empty()) return false;
    const int look = exportGetLabel(para).style;
    const double size = content_.styles[static_cast<std::size_t>(look)].size;
    // Measured widths are preferred, with the stretch of the letters. A result of 0 means that the
    // font tells nothing, and the estimate takes over.
    const double known = widths_ ? widths_->GetOwn(look, para.label) * fit_ : 0;
    const double width = known > 0 ? known : static_cast<double>(para.label.size()) * kDigit * size;
    return para.props.start - para.props.first < width + kGap * size;
  }

  // Office programs give a label the look of the mark that ends its paragraph.
  std::string labelProperties(const ParaInfo& para, const DocxStyle& style) const {
    // A copy, from which lines through or below, raised letters and ground are removed. They
    // belong to the words the label was taken from, and would else show on the number as well.
    CharStyle label = content_.styles[static_cast<std::size_t>(exportGetLabel(para).style)];
    label.underline = label.strike = false;
    label.script = 0;
    label.ground.reset();
    const std::string xml = docxRunProperties(label, style.letters, false, label.stretch * fit_);
    return xml.empty() ? xml : "<w:rPr>" + xml + "</w:rPr>";
  }

  std::string indents(const ParaInfo& para, int list, double beyond) const {
    constexpr int kSame = 20;
    // The first line counts from the start of the others: a start of 36 points with a first line
    // at 18 gives 720 and -360 twips, written as a hanging indent of 360. `beyond` makes the right
    // one smaller, even negative, which lets lines into the margin.
    int start = twips(para.props.start), end = twips(para.props.end - beyond), first = twips(para.props.first) - start;
    if (para.props.align == DKTLAlign::Centre) {  // only where its middle lies elsewhere
      // Equal indents don't move the middle, so just the difference is kept: 100 and 40 become 60
      // and 0, while 40 and 100 become 0 and 60.
      const int more = start - end;
      start = std::max(more, 0);
      end = std::max(-more, 0);
      first = 0;
    }
    // Longer numbers may begin further left, but their texts are aligned.
    const bool same = list ? std::abs(start - twips(numbering_.GetStart(list, para))) <= kSame
                           : std::abs(start) <= kSame && std::abs(first) <= kSame;
    std::string xml;
    if (!same) {
      xml += " w:left=\"" + number(start) + "\"";
      xml += (first < 0 ? " w:hanging=\"" : " w:firstLine=\"") + number(std::abs(first)) + "\"";
    }
    if (std::abs(end) > kSame) xml += " w:right=\"" + number(end) + "\"";
    return xml.empty() ? xml : "<w:ind" + xml + "/>";
  }

  static std::string borders(const ParaInfo& para) {
    if (!para.ruleAbove && !para.ruleBelow) return {};
    // Paragraphs with the same lines are taken for one, whose lines stand around all of them.
    return "<w:pBdr>" + docxWriteRule("top", para.ruleAbove) + docxWriteRule("bottom", para.ruleBelow) +
           docxWriteRule("between", para.ruleBelow ? para.ruleBelow : para.ruleAbove) + "</w:pBdr>";
  }

  static std::string tabs(const ParaInfo& para) {
    if (!para.props.tabs || para.props.tabs->empty()) return {};
    // Indexed by the number of the tab's kind, so the order has to be that of DKTLTabKind.
    constexpr const char* kKinds[] = {"left", "right", "center", "decimal"};
    std::string xml = "<w:tabs>";
    for (const DKTLTab& tab : *para.props.tabs) {
      xml += std::string("<w:tab w:val=\"") + kKinds[static_cast<int>(tab.kind)] + "\"";
      if (tab.leader)
        xml += std::string(" w:leader=\"") +
               (tab.leader == U'-'   ? "hyphen"
                : tab.leader == U'_' ? "underscore"
                                     : "dot") +
               "\"";
      xml += " w:pos=\"" + number(twips(tab.at)) + "\"/>";
    }
    return xml + "</w:tabs>";
  }

  // ---- Letters

  void addRuns(std::string& xml, const ParaInfo& para, const DocxStyle& style) {
    // Neighbouring runs of one link share a hyperlink element. It is closed when the link changes
    // and at the end, and `open` says whether one was written, since a link may turn out to have
    // no address.
    int link = -1;
    bool open = false;
    for (const TextRun& run : para.runs) {
      if (run.link != link) {
        if (std::exchange(open, false)) xml += "</w:hyperlink>";
        link = run.link;
        open = beginLink(xml, link);
      }
      // Such a run stands for a small picture among the words. The number is its place in the list
      // of signs, and the text of the run isn't written.
      if (run.picture >= 0) {
        const DItem& sign = content_.signs[static_cast<std::size_t>(run.picture)];
        addDrawing(xml, sign, std::get<PictureInfo>(sign.what));
        continue;
      }
      addText(xml, run, runProperties(run.style, style, docxIsFromRight(run.text)));
    }
    if (open) xml += "</w:hyperlink>";
  }

  std::string runProperties(int letters, const DocxStyle& style, bool fromRight = false) const {
    const auto at = static_cast<std::size_t>(letters);
    // Laid out pages have a stretch for each style, found with their frames; flowing text has
    // none. Both are multiplied by the fit of the paragraph.
    return docxRunProperties(content_.styles[at], style.letters, fromRight,
                             (letters_ ? (*letters_)[at].stretch : 1) * fit_);
  }

  // Returns whether an element was opened, which the caller then has to close. Without that, the
  // words are written plain.
  bool beginLink(std::string& xml, int link) {
    if (link < 0 || !settings_.hyperlinks) return false;
    const VNKContentLink& to = content_.links[static_cast<std::size_t>(link)];
    if (to.target >= 0) {
      xml += "<w:hyperlink w:anchor=\"_Place" + number(to.target) + "\">";
      return true;
    }
    const std::string address = exportGetAddress(to.link);
    if (address.empty()) return false;
    // Ids of relationships hold within one part. The key has the part in it, so a link in a head
    // isn't given the id from the body, while repeated use in one part adds no second
    // relationship.
    std::string& name = linkNames_[{part_, link}];
    if (name.empty()) name = file_.Relate(part_, "hyperlink", address, true);
    xml += "<w:hyperlink r:id=\"" + name + "\">";
    return true;
  }

  void addText(std::string& xml, const TextRun& run, const std::string& properties) {
    // A number beyond the list of notes is written as ordinary text, because Word wouldn't find a
    // note to go with it.
    if (run.note >= 0 && static_cast<std::size_t>(run.note) < content_.notes.size()) {
      // Word numbers notes, but for those that have a sign of their own.
      const bool counts = vnkAreDigits(run.text);
      // Kept for addPara, which puts the same sign before the text of the note. For a counted note
      // it stays empty, and that is how addPara knows.
      std::string& sign = noteSigns_[run.note];
      if (!counts) sign = "<w:t>" + xmlText(istrtoUTF8(run.text)) + "</w:t>";
      xml += kNoteRun + properties + "</w:rPr><w:footnoteReference" + (counts ? "" : " w:customMarkFollows=\"1\"") +
             " w:id=\"" + number(run.note + 1) + "\"/>" + sign + "</w:r>";
      return;
    }
    const std::string begin = "<w:r>" + (properties.empty() ? "" : "<w:rPr>" + properties + "</w:rPr>");
    xml += begin;
    // Text is written up to the next character that needs an element, then that element, then the
    // rest. All within one run, unless a field parts it.
    istrview rest = run.text;
    while (!rest.empty()) {
      // A character that is tested below has to be in this set, too, or it would go out as part of
      // the text.
      const std::size_t end = std::min(rest.find_first_of(u"\t\u2028\uFFFB\uFFFC\u001F\n"), rest.size());
      if (end > 0) {
        xml += "<w:t xml:space=\"preserve\">";
        xmlAppendText(xml, rest.substr(0, end));
        xml += "</w:t>";
      }
      if (end == rest.size()) break;
      if (rest[end] == u'\t') xml += "<w:tab/>";
      if (rest[end] == kPartedWord) xml += "<w:softHyphen/>";
      if (rest[end] == kLineEnd || rest[end] == u'\n') xml += "<w:br/>";
      // A field can't stand inside a run. The run is closed, and another with the same look begins
      // after the field. `now` is what is shown until a program works the field out.
      const auto addField = [&](const char* name, std::size_t now) {
        xml += std::string("</w:r><w:fldSimple w:instr=\" ") + name + " \">" + begin + "<w:t>" + std::to_string(now) +
               "</w:t></w:r></w:fldSimple>" + begin;
      };
      if (rest[end] == kPageNumber) addField("PAGE", 1);
      if (rest[end] == kPageCount) addField("NUMPAGES", content_.pages.size());
      rest.remove_prefix(end + 1);
    }
    xml += "</w:r>";
  }

  // ---- Pages that look as they did: text boxes over a picture of what is no text

  int writePages(std::string& xml) {
    constexpr double kMargin = 18;
    // Frames are found for the whole document once, and then asked for page by page.
    const ExportFrameFinder frames(content_, exportWordAscent, {});
    std::string section;  // of the page before
    const int error = exportForEachPage(content_, [&](const VNKPageLook& page, std::span<const DItem> items) -> int {
      if (progress_.Add(progress_.total() / 2 / static_cast<double>(content_.pages.size())) || progress_.CheckCancel())
        return VNK_CANCEL;
      if (const int failed = addPage(xml, page, frames, items)) return failed;
      // Each page is a section, since pages may differ in size. It is written after the contents
      // of its page, in a low line, or in the body for the last one.
      section = sectionProperties({page.width, page.height, kMargin, kMargin, kMargin, kMargin, {}});
      if (&page != &content_.pages.back()) xml += lowLine(section);
      return 0;
    });
    xml += section;
    return error;
  }

  // For pages of a laid out document as well as for single placed pages among flowing text. The
  // whole page hangs on one low line, with the ground first, so that the boxes lie above it.
  int addPage(std::string& xml, const VNKPageLook& page, const ExportFrameFinder& frames,
              std::span<const DItem> items) {
    letters_ = &frames.letters();
    std::string boxes;
    if (const int error = addGround(boxes, page)) return error;
    for (ExportFrame& frame : frames.Find(items)) {
      // Text at other angles gets no box. Its bookmarks are still written, so links to it have
      // somewhere to go.
      if (exportIsSlanted(frame.turn)) {
        for (const DItem& item : frame.items)
          for (const int target : item.targets) addBookmark(boxes, target);
        continue;
      }
      exportTurnByQuarters(frame);
      addFrame(boxes, page, frame);
    }
    // Flowing text may come next, and must not be stretched like this page.
    letters_ = nullptr;
    fit_ = 1;
    xml += lowLine({}, {}, 0, boxes);
    return 0;
  }

  // A place on the page, for `what` is drawn there. `down`: how far below the top of the paragraph that has it, if it
  // goes with that. Text runs beside it then, unless it lies behind text.
  void anchor(std::string& xml, const VNKPageLook& page, const Rect& box, bool behind, const std::string& what,
              std::optional<double> down = {}, const std::string& words = {}, const VNKTextColumn& column = {}) {
    constexpr double kWhite = 6;  // points beside a picture
    const auto emu = [](double points) { return number(vnkRound(points * kEMU)); };
    // One number serves as id and as height in the pile, so later drawings lie over earlier ones.
    // It counts through all parts and isn't reset, which keeps ids distinct.
    const std::string id = number(++drawings_);
    // Words are kept away only from something that goes with a paragraph and isn't behind it. That
    // gets 6 points at either side, or 76200 units.
    const bool wraps = down && !behind;
    const std::string beside = number(wraps ? vnkRound(kWhite * kEMU) : 0);
    // Places count from the column or the page, and from the paragraph or the page. Heights in the
    // contents run upwards and in Word downwards, hence the page's height less the top of the box.
    // No extent goes below one point.
    xml += "<wp:anchor distT=\"0\" distB=\"0\" distL=\"" + beside + "\" distR=\"" + beside +
           std::string("\" simplePos=\"0\" relativeHeight=\"") + id + "\" behindDoc=\"" + (behind ? "1" : "0") +
           "\" locked=\"0\" layoutInCell=\"" + (down ? "1" : "0") +
           "\" allowOverlap=\"1\"><wp:simplePos x=\"0\" y=\"0\"/><wp:positionH "
           "relativeFrom=\"" +
           (column.count > 1 ? "column" : "page") + "\"><wp:posOffset>" + emu(box.left - column.left) +
           "</wp:posOffset></wp:positionH><wp:positionV relativeFrom=\"" + (down ? "paragraph" : "page") +
           "\"><wp:posOffset>" + emu(down.value_or(page.height - box.top)) +
           "</wp:posOffset></wp:positionV><wp:extent cx=\"" + emu(std::max(box.width(), 1.0)) + "\" cy=\"" +
           emu(std::max(box.height(), 1.0)) + "\"/>" +
           (wraps ? "<wp:wrapSquare wrapText=\"bothSides\"/>" : "<wp:wrapNone/>") + "<wp:docPr id=\"" + id +
           "\" name=\"" +
           (behind ? "Page "
            : down ? "Picture "
                   : "Text ") +
           id + "\"" + words + "/>" + what + "</wp:anchor>";
  }

  int addGround(std::string& xml, const VNKPageLook& page) {
    // Without a document to draw from, pages have no ground, which is no error. The same goes for
    // a page whose picture comes back empty.
    if (!doc_) return 0;
    ExportPicture picture;
    if (const int error = exportDrawGround(doc_, page.page, ExportOver::Upright, progress_, picture)) return error;
    if (picture.bytes.empty()) return 0;
    const std::string name = "media/page" + number(page.page + 1) + "." + picture.suffix;
    file_.Add("word/" + name, picture.type, picture.bytes);
    // The sides go top, left, bottom, right, with the origin at the lower left: this is the whole
    // page.
    const Rect box{page.height, 0, 0, page.width};
    xml += "<w:r><w:drawing>";
    anchor(xml, page, box, true, pictureGraphic(name, page.width, page.height, number(page.page + 1)));
    xml += "</w:drawing></w:r>";
    return 0;
  }

  void addFrame(std::string& xml, const VNKPageLook& page, const ExportFrame& frame) {
    std::string text;
    for (std::size_t i = 0; i < frame.items.size(); ++i) {
      // Fits lie side by side with the items, one for each, and are set before the runs are
      // written.
      fit_ = frame.fits[i];
      addLaidPara(text, frame.items[i], std::get<ParaInfo>(frame.items[i].what));
    }
    addBox(xml, page, frame, text);
  }

  // `frame`: its place, and how its lines go. The text box is as high as its text.
  void addBox(std::string& xml, const VNKPageLook& page, const ExportFrame& frame, const std::string& text,
              std::optional<double> down = {}, const VNKTextColumn& column = {}) {
    // The turn of the frame becomes a direction of text. Only for negative turns is the first item
    // asked whether its letters stand upright, so such a frame has to begin with a paragraph.
    const char* flow = frame.turn == 0                                         ? "horz"
                       : frame.turn > 0                                        ? "vert270"
                       : std::get<ParaInfo>(frame.items.front().what).vertical ? "eaVert"
                                                                               : "vert";
    xml += "<w:r><mc:AlternateContent><mc:Choice Requires=\"wps\"><w:drawing>";
    // A box that goes with a paragraph is put behind the text, so that words don't move out of its
    // way. One with a place on the page lies in front.
    anchor(xml, page, frame.box, down.has_value(),
           kShapeStart + std::string("<wps:cNvSpPr txBox=\"1\"/><wps:spPr><a:xfrm><a:off x=\"0\" y=\"0\"/><a:ext") +
               extent(frame.box.width(), frame.box.height()) +
               "/></a:xfrm><a:prstGeom prst=\"rect\"><a:avLst/></a:prstGeom><a:noFill/></wps:spPr><wps:txbx>"
               "<w:txbxContent>" +
               text + "</w:txbxContent></wps:txbx><wps:bodyPr vert=\"" + flow +
               "\" wrap=\"square\" lIns=\"0\" tIns=\"0\" rIns=\"0\" bIns=\"0\"><a:spAutoFit/></wps:bodyPr></wps:wsp>"
               "</a:graphicData></a:graphic>",
           down, {}, column);
    xml += "</w:drawing></mc:Choice></mc:AlternateContent></w:r>";
  }

  // Everything is written out here and nothing left to styles or numbering: lines of exact height,
  // so that they land where they were, and labels as plain text at the start.
  void addLaidPara(std::string& xml, const DItem& item, const ParaInfo& para) {
    xml += "<w:p><w:pPr>" + tabs(para);
    if (para.fromRight) xml += "<w:bidi/>";
    const int first = twips(para.props.first - para.props.start);
    xml += "<w:spacing w:before=\"0\" w:after=\"" + number(twips(para.props.spaceAfter)) + "\" w:line=\"" +
           number(twips(para.props.leading)) + "\" w:lineRule=\"exact\"/><w:ind w:left=\"" +
           number(twips(para.props.start)) + "\" w:right=\"" + number(twips(para.props.end)) +
           (first < 0 ? "\" w:hanging=\"" : "\" w:firstLine=\"") + number(std::abs(first)) + "\"/><w:jc w:val=\"" +
           docxGetAlign(para.props.align) + "\"/></w:pPr>";
    for (const int target : item.targets) addBookmark(xml, target);
    if (!para.label.empty()) {
      const TextRun label = exportGetLabel(para);
      addText(xml, label, runProperties(label.style, styles_[0]));
    }
    addRuns(xml, para, styles_[0]);
    xml += "</w:p>";
  }

  // Ends with a paragraph at least one point high, since tables that touch would be joined by
  // Word. With 6 points of space on a page that keeps half its white, it is 60 twips high; with
  // none, 20.
  void addTable(std::string& xml, const DItem& item, const VNKTable& table) {
    // docxWriteTable calls this for the contents of a cell. The state is exchanged and put back in
    // reverse, because a cell may have a table in it, which comes through here again. Bookmarks of
    // the table go to its first cell, even if no cell is given.
    const auto addCell = [&](std::string& to, const VNKTableCell* cell, double width, double white, bool first) {
      if (first)
        for (const int target : item.targets) addBookmark(to, target);
      const double outer = std::exchange(width_, width);
      const double outerWhite = std::exchange(inCellWhite_, white);
      const bool within = std::exchange(inCell_, true);
      const std::optional<double> edge = std::exchange(cellEdge_, cell ? docxFindTextEdge(*cell) : std::nullopt);
      if (cell) addItems(to, cell->items);
      cellEdge_ = edge;
      inCell_ = within;
      inCellWhite_ = outerWhite;
      width_ = outer;
    };
    docxWriteTable(
        xml, item,
        {sections_[sectionOf(item)], width_, inCell_, cellEdge_, widths_ ? &*widths_ : nullptr, fitOf(item).white},
        addCell);
    // It parts tables, too.
    xml += "<w:p><w:pPr><w:spacing w:after=\"0\" w:line=\"" +
           number(std::max(twips(std::max(table.spaceAfter * fitOf(item).white, 1.0)), whiteBelow(item))) +
           "\" w:lineRule=\"exact\"/></w:pPr></w:p>";
  }

  // ---- Pictures

  int writePictures() {
    // Goes through the lists of texts, then the backdrops, then the signs among words. A picture
    // that isn't reached here has no file and is left out by the methods that draw.
    for (const std::vector<DItem>* items : vnkContentListTexts(content_))
      if (const int error = writePictures(*items)) return error;
    if (const int error = writePictures(content_.backdrops)) return error;
    return writePictures(content_.signs);
  }
  int writePictures(const std::vector<DItem>& items) {
    for (const DItem& item : items) {
      const auto* picture = std::get_if<PictureInfo>(&item.what);
      // Pictures made of plain boxes are written as shapes in behind, so no file is stored for
      // them. Tables are searched cell by cell, at any depth.
      if (picture && picture->boxes.empty())
        if (const int error = writePicture(item)) return error;
      if (const VNKTable* table = std::get_if<VNKTable>(&item.what))
        for (const auto& row : table->rows)
          for (const VNKTableCell& cell : row)
            if (const int error = writePictures(cell.items)) return error;
    }
    return 0;
  }

  int writePicture(const DItem& item) {
    // Fresh settings, so that pictures are stored in the form they have, whatever the user chose
    // for pictures as an export of their own.
    ExportSettings pictures;
    pictures.imageFormat = kExportAsStored;
    if (progress_.CheckCancel()) return VNK_CANCEL;
    ExportPicture picture;
    if (const int error = exportLoadPicture(doc_, item, pictures, progress_, picture)) return error;
    const std::string name =
        "media/image" + number(static_cast<std::int64_t>(pictures_.size()) + 1) + "." + picture.suffix;
    file_.Add("word/" + name, picture.type, picture.bytes);
    // The address of the item is the key with which the text finds the file again.
    pictures_[&item] = name;
    return 0;
  }

  void addPicture(std::string& xml, const DItem& item, const PictureInfo& picture, int after) {
    constexpr int kUsual = 120;  // twips
    // Six points above and below, but none in a cell, where the row would grow by them. With
    // captions the usual distance stays in a cell, too.
    const int least = inCell_ && picture.captions.empty() ? 0 : kUsual;
    // With what names it, but it would hold the row of a cell on one page.
    const bool keepsNext =
        !inCell_ && !picture.captions.empty() && 2 * item.box.height() < sections_[sectionOf(item)].height;
    // Lines of a fixed height would cut it off.
    xml += std::string("<w:p><w:pPr>") + (keepsNext ? "<w:keepNext/>" : "") + "<w:spacing w:before=\"" + number(least) +
           "\" w:after=\"" + number(std::max(after, least)) +
           "\" w:line=\"240\" w:lineRule=\"auto\"/><w:ind w:left=\"" + number(twips(picture.start)) +
           "\" w:firstLine=\"0\"/><w:jc w:val=\"";
    xml += docxGetAlign(picture.align) + std::string("\"/></w:pPr>");
    for (const int target : item.targets) addBookmark(xml, target);
    addDrawing(xml, item, picture);
    xml += "</w:p>";
    addItems(xml, picture.captions);
  }

  // Whether a picture may stand beside the few lines of a name or an address, or beside labels with their texts. What
  // has running text beside it may belong to another column.
  static bool isFree(const DItem& item, const Rect& picture) {
    constexpr double kLines = 2.5;
    // In a placed table, the words in the cells decide and not the box of the table, which may
    // well stretch across the picture.
    if (const auto* table = std::get_if<VNKTable>(&item.what); table && table->placed)
      return std::ranges::all_of(table->rows, [&](const auto& row) {
        return std::ranges::all_of(row, [&](const VNKTableCell& cell) {
          return std::ranges::none_of(cell.items, [&](const DItem& text) { return rectOverlapX(text.box, picture); });
        });
      });
    // Other kinds of items, pictures among them, aren't free. With a leading of 12, a paragraph
    // has to be lower than 30 points, which is two lines.
    const auto* para = std::get_if<ParaInfo>(&item.what);
    return para && item.turn == 0 && !rectOverlapX(item.box, picture) &&
           item.box.height() < kLines * std::max(para->props.leading, 1.0);
  }
  // A sign at the edge of a paragraph whose first lines leave it room, or all of them: text runs around it in Word,
  // too.
  static bool runsAround(const DItem& item, const Rect& picture) {
    constexpr double kSlack = 6, kMost = 0.4, kNear = 24;  // points; of the paragraph; points
    const Rect& text = item.box;
    // The picture has to begin level with the text, within 6 points, and be at most 0.4 times as
    // wide.
    if (!std::holds_alternative<ParaInfo>(item.what) || item.turn != 0 || picture.width() > kMost * text.width() ||
        std::fabs(picture.top - text.top) > kSlack)
      return false;
    // Clear of the text, it has to be nearer than 24 points, and the text at most about as high as
    // the picture. Otherwise lines below it would spread out under the picture.
    if (!rectOverlapX(text, picture))
      return std::max(text.left - picture.right, picture.left - text.right) < kNear &&
             text.height() < picture.height() + 2 * kSlack;
    // Within the box of the text, it has to end before the text does and lie at its left or right
    // edge.
    return picture.bottom > text.bottom - kSlack &&
           (std::fabs(picture.left - text.left) < kSlack || std::fabs(picture.right - text.right) < kSlack);
  }
  void findBeside() {
    for (const DItem& picture : content_.items) {
      const auto* info = std::get_if<PictureInfo>(&picture.what);
      // Captions and bookmarks would be lost, as an anchored picture gets no paragraph to hold
      // them.
      if (!info || !info->captions.empty() || !picture.targets.empty()) continue;
      const DItem* first = nullptr;
      bool alone = true, tables = false;
      for (const DItem& item : std::ranges::equal_range(content_.items, picture.page, {}, &DItem::page)) {
        const bool elsewhere = item.column.count > 1 && item.column.number != picture.column.number;
        // Only what is level with the picture matters, and where there are columns, only its own
        // column.
        if (&item == &picture || elsewhere || !rectOverlapY(item.box, picture.box)) continue;
        alone &= isFree(item, picture.box) || runsAround(item, picture.box);
        tables |= std::holds_alternative<VNKTable>(item.what);
        // The topmost neighbour becomes the anchor. One neighbour that doesn't allow the picture
        // is enough to give it a paragraph of its own.
        if (!first || item.box.top > first->box.top) first = &item;
      }
      if (!first || !alone) continue;
      beside_.emplace(first, &picture);
      // The flag is passed to anchor as lying behind the text: words in tables can't make way, so
      // the picture is laid under them without wrapping.
      standBeside_.emplace(&picture, tables);
    }
  }
  bool standsBeside(const DItem& item) const { return standBeside_.contains(&item); }
  // The white below a paragraph is that to the next text, not to a picture that stands between them in reading order.
  int afterBeside(std::size_t i) const {
    constexpr double kMost = 36;  // points
    const std::vector<DItem>& items = content_.items;
    if (i + 2 >= items.size() || !standsBeside(items[i + 1]) || items[i].page != items[i + 2].page) return 0;
    // If a text ends at 500 and the text after the picture begins at 480, this gives 20 points, or
    // 400 twips. Overlaps count as 0.
    return twips(std::clamp(items[i].box.bottom - items[i + 2].box.top, 0.0, kMost));
  }
  std::string beside(const DItem& item) {
    std::string xml;
    for (auto [each, end] = beside_.equal_range(&item); each != end; ++each) {
      const DItem& picture = *each->second;
      const auto found = pictures_.find(&picture);
      if (found == pictures_.end()) continue;
      const istr& words = std::get<PictureInfo>(picture.what).words;
      const double width = picture.box.width(), height = picture.box.height();
      xml += "<w:r><w:drawing>";
      // Heads and feet would cut off what reaches out of them, but not what has its place on the page.
      // One that reaches a little above its text would have the line before that run around it, too.
      constexpr double kLevel = 3;  // points
      std::optional<double> down;
      // Stays empty in heads, feet and notes, which places the picture by the page. In the main
      // text it goes with its paragraph when that moves.
      if (part_ == kDocument) down = item.box.top - picture.box.top;
      if (down && std::fabs(*down) < kLevel) down = 0;
      anchor(xml, *std::ranges::find(content_.pages, picture.page, &VNKPageLook::page), picture.box,
             standBeside_.at(&picture), pictureGraphic(found->second, width, height, number(drawings_)), down,
             words.empty() ? "" : " descr=\"" + xmlText(istrtoUTF8(words)) + "\"", picture.column);
      xml += "</w:drawing></w:r>";
    }
    return xml;
  }

  // What runs to the edge of the paper hangs on the first text of its page, else on the first one that lies on it, also
  // in a cell, or the nearest one where nothing does: a bar code has its number below it.
  void findBehind() {
    for (const DItem& picture : content_.backdrops) {
      // A picture at the edge takes the first item that stands by itself. Others need an item
      // whose middle lies on them or that has text there, as merely touching isn't enough.
      const bool atEdge = vnkIsAtPageEdge(content_, picture);
      const auto page = std::ranges::equal_range(content_.items, picture.page, {}, &DItem::page);
      auto item = std::ranges::find_if(page, [&](const DItem& each) {
        return !standsBeside(each) &&
               (atEdge || rectHasPoint(picture.box, rectCentre(each.box)) || vnkHasTextOn(each, picture.box));
      });
      const auto liesOn = [&picture](const DItem& each) { return rectOverlap(each.box, picture.box); };
      // The nearest item is taken only if no item overlaps the picture. Those that stand beside
      // text count as infinitely far, because they have no paragraph to hang something on. A page
      // without items gives no anchor.
      if (item == page.end() && std::ranges::none_of(page, liesOn))
        item = std::ranges::min_element(page, {}, [&](const DItem& each) {
          return standsBeside(each) ? HUGE_VAL : std::fabs(each.box.top - picture.box.top);
        });
      if (item != page.end()) behind_.emplace(&*item, &picture);
    }
  }
  // Boxes behind texts are as high as they were: lines may not grow in other fonts. They would cut pictures off.
  bool isInBox(const DItem& item) const {
    // Its middle has to lie in a backdrop that isn't at the edge of the page. paraProperties then
    // gives it exact lines, which is why paragraphs with pictures among the letters are excluded.
    const auto& runs = std::get<ParaInfo>(item.what).runs;
    return std::ranges::none_of(runs, [](const TextRun& run) { return run.picture >= 0; }) &&
           std::ranges::any_of(content_.backdrops, [&](const DItem& box) {
             return box.page == item.page && rectHasPoint(box.box, rectCentre(item.box)) &&
                    !vnkIsAtPageEdge(content_, box);
           });
  }
  std::string behind(const DItem& item) {
    std::string xml;
    for (auto [each, end] = behind_.equal_range(&item); each != end; ++each) {
      const DItem& picture = *each->second;
      const VNKPageLook& page = *std::ranges::find(content_.pages, item.page, &VNKPageLook::page);
      const bool atEdge = vnkIsAtPageEdge(content_, picture);
      const auto place = [&](const Rect& box, const std::string& what) {
        // At the edge the picture keeps its place on the page, whatever happens to the text.
        // Elsewhere it moves with its item.
        anchor(xml, page, box, true, what, atEdge ? std::nullopt : std::optional(item.box.top - box.top));
      };
      // Plain boxes are drawn as shapes, one by one and in their order, so later ones lie on top.
      // The picture's file comes after them, if it has one.
      for (const VNKPlainBox& box : std::get<PictureInfo>(picture.what).boxes) {
        xml += "<w:r><mc:AlternateContent><mc:Choice Requires=\"wps\"><w:drawing>";
        place(box.box, boxGraphic(box));
        xml += "</w:drawing></mc:Choice></mc:AlternateContent></w:r>";
      }
      const auto found = pictures_.find(&picture);
      if (found == pictures_.end()) continue;
      xml += "<w:r><w:drawing>";
      place(picture.box, pictureGraphic(found->second, picture.box.width(), picture.box.height(), number(drawings_)));
      xml += "</w:drawing></w:r>";
    }
    return xml;
  }

  static std::string boxGraphic(const VNKPlainBox& box) {
    constexpr double kWhole = 100000;  // of the shorter side, in which corners are measured
    // A corner of 5 on a box 100 by 20 is 5 / 20 of the shorter side, or 25000. The least of one
    // point keeps a flat box from dividing by zero.
    const double side = std::max(std::min(box.box.width(), box.box.height()), 1.0);
    return kShapeStart + std::string("<wps:cNvSpPr/><wps:spPr><a:xfrm><a:off x=\"0\" y=\"0\"/><a:ext") +
           extent(box.box.width(), box.box.height()) +
           "/></a:xfrm><a:prstGeom prst=\"roundRect\"><a:avLst><a:gd name=\"adj\" fmla=\"val " +
           number(vnkRound(box.corner / side * kWhole)) + "\"/></a:avLst></a:prstGeom><a:solidFill><a:srgbClr val=\"" +
           docxGetColour(box.colour) +
           "\"/></a:solidFill><a:ln><a:noFill/></a:ln></wps:spPr><wps:bodyPr/></wps:wsp></a:graphicData></a:graphic>";
  }

  void addDrawing(std::string& xml, const DItem& item, const PictureInfo& picture) {
    const auto found = pictures_.find(&item);
    if (found == pictures_.end()) return;
    // Pictures shrink and don't grow, and both sides by the same factor. One 500 wide in a column
    // of 250 is halved, unless the page asks for less still.
    const double scale = std::min(std::min(1.0, width_ / std::max(item.box.width(), 1.0)), fitToPage(item));
    const double width = item.box.width() * scale, height = item.box.height() * scale;
    const std::string id = number(++drawings_);
    xml += "<w:r><w:drawing><wp:inline distT=\"0\" distB=\"0\" distL=\"0\" distR=\"0\"><wp:extent" +
           extent(width, height) + "/><wp:docPr id=\"" + id + "\" name=\"Picture " + id + "\"" +
           (picture.words.empty() ? "" : " descr=\"" + xmlText(istrtoUTF8(picture.words)) + "\"") + "/>" +
           pictureGraphic(found->second, width, height, id) + "</wp:inline></w:drawing></w:r>";
  }

  // Slides are full from top to bottom, and other fonts may need more room than theirs. Their picture has to stay on
  // the page of its title. One that is higher than the text may be would leave a page without anything before it.
  double fitToPage(const DItem& item) const {
    constexpr double kAround = 30, kLeast = 0.5, kAlone = 16;  // points; of its size; points
    const ExportSection& page = sections_[sectionOf(item)];
    const double most = page.height - page.top - page.bottom;
    if (item.box.height() <= 0) return 1;
    // Upright pages look at the picture alone: with 648 points between the margins, 632 may be
    // filled, so a picture 700 high is scaled by about 0.9.
    if (page.width <= page.height) return std::min((most - kAlone) / item.box.height(), 1.0);
    // On wide pages the other items take their height first. If 438 points are left to begin with
    // and the others need 138, a picture 400 high gets 300, a scale of 0.75.
    double room = most - kAround;
    for (const DItem& other : content_.items) {
      if (other.page != item.page || &other == &item) continue;
      const auto* para = std::get_if<ParaInfo>(&other.what);
      room -= other.box.height() + (para ? std::max(para->props.spaceAfter, 0.0) : 0);
    }
    const double fits = room / item.box.height();
    // Where less than half of it would fit, shrinking won't save the page, and it keeps its size.
    return fits > kLeast ? std::min(fits, 1.0) : 1;
  }

  static std::string extent(double width, double height) {
    // At least one unit, as an extent of zero or less draws nothing. The result begins with a
    // space, to follow the name of an element.
    const auto emu = [](double points) { return number(std::max<std::int64_t>(vnkRound(points * kEMU), 1)); };
    return " cx=\"" + emu(width) + "\" cy=\"" + emu(height) + "\"";
  }

  // Also relates the file to the part that is being written, so part_ has to be right before this
  // is called. A picture in a head needs its relationship there and not in the document.
  std::string pictureGraphic(const std::string& name, double width, double height, const std::string& id) {
    return "<a:graphic><a:graphicData uri=\"http://schemas.openxmlformats.org/drawingml/2006/picture\"><pic:pic>"
           "<pic:nvPicPr><pic:cNvPr id=\"" +
           id + "\" name=\"Picture " + id + "\"/><pic:cNvPicPr/></pic:nvPicPr><pic:blipFill><a:blip r:embed=\"" +
           file_.Relate(part_, "image", name) +
           "\"/><a:stretch><a:fillRect/></a:stretch></pic:blipFill><pic:spPr><a:xfrm><a:off x=\"0\" y=\"0\"/><a:ext" +
           extent(width, height) +
           "/></a:xfrm><a:prstGeom "
           "prst=\"rect\"><a:avLst/></a:prstGeom></pic:spPr></pic:pic></a:graphicData></a:graphic>";
  }

  // ---- The other parts

  // The page that tells how a head looks may have other margins than most.
  void fitTabs(ParaInfo& head) const {
    // Works on the copy that writeRunning made. It acts only if the last tab is at the end of the
    // line: with that at 400 and a width of 450, a tab at 200 moves to 225.
    if (!head.props.tabs || head.props.tabs->empty()) return;
    std::vector<DKTLTab> tabs = *head.props.tabs;
    if (tabs.back().kind != DKTLTabKind::End || tabs.back().at <= 0) return;
    const double scale = width_ / tabs.back().at;
    for (DKTLTab& tab : tabs) tab.at *= scale;
    head.props.tabs = std::move(tabs);
  }

  // A logo takes no line of its own where the words of the head or foot have theirs.
  void findBesideHeads(const std::vector<DItem>& items) {
    for (const DItem& logo : items) {
      if (!std::holds_alternative<PictureInfo>(logo.what) || logo.turn != 0) continue;
      const auto words = std::ranges::find_if(items, [&logo](const DItem& item) {
        return std::holds_alternative<ParaInfo>(item.what) && item.turn == 0 && rectOverlapY(item.box, logo.box);
      });
      if (words == items.end()) continue;
      beside_.emplace(&*words, &logo);
      // Laid behind the words in heads and feet, so that they don't run around it.
      standBeside_[&logo] = true;
    }
  }

  // Each head and foot is a part of its own, and one for pages that have none.
  void relateRunning() {
    // Names and relates the parts before their contents are written, as sections in the text refer
    // to them by id. The files follow in writeOthers.
    for (const char* kind : {"header", "footer"}) {
      int count = 0;
      const auto relate = [&](const std::vector<DItem>* items) {
        RunningPart& part = running_[{kind, items}];
        part.file = kind + number(++count) + ".xml";
        part.id = file_.Relate(kDocument, kind, part.file);
      };
      for (const VNKHeads& heads : content_.heads) {
        const VNKRunning& running = *kind == 'h' ? heads.header : heads.footer;
        for (const std::vector<DItem>* items : {&running.all, &running.even, &running.first})
          if (!items->empty()) relate(items);
      }
      // The empty part is needed only if some page has a head or foot of this kind; otherwise
      // there is nothing to keep off the other pages.
      if (count > 0) relate(nullptr);
    }
  }

  void writeRunning(const std::string& kind, const std::string& file, const std::vector<DItem>& items) {
    const std::string element = kind == "header" ? "w:hdr" : "w:ftr";
    // Pictures and links that are written from here on get their relationships in this part.
    part_ = "word/" + file;
    // Width comes from a section that isn't placed, if there is one, since placed sections refer
    // to the empty part.
    const auto found = std::ranges::find(sections_, false, &ExportSection::placed);
    const ExportSection& section = found == sections_.end() ? sections_[0] : *found;
    width_ = section.width - section.left - section.right;
    std::string xml = std::string(kXMLStart) + "<" + element + kSpaces;
    if (items.empty()) xml += lowLine();  // more would push away what fills a page
    findBesideHeads(items);
    for (std::size_t i = 0; i < items.size(); ++i) {
      if (standsBeside(items[i])) continue;
      const auto* para = std::get_if<ParaInfo>(&items[i].what);
      const int after = docxGetAfter(styles_, items, i, true);
      if (para && para->entity == "Watermark" && !para->runs.empty()) {
        xml += docxWriteWatermark(items[i], content_.styles[static_cast<std::size_t>(para->runs[0].style)], ++marks_);
      } else if (para) {
        // Tabs and the page count are changed in a copy, but the item passed on is the one in the
        // contents, by whose address the logos beside it are found.
        ParaInfo counted = *para;
        docxMarkPageCount(counted, content_.pages.size());
        fitTabs(counted);
        exportStandsTurned(content_, items[i]) ? addTurned(xml, items[i], counted, {})
                                               : addPara(xml, items[i], counted, after, {});
      } else {
        addItem(xml, items[i], after);
      }
    }
    add(part_, (kind + "+xml").c_str(), xml + "</" + element + ">");
  }

  void writeNotes() {
    if (content_.notes.empty()) return;
    part_ = "word/footnotes.xml";
    // The separators take -1 and 0, so the notes themselves begin at 1. addText adds 1 to its
    // index in the same way, and both have to agree.
    std::string xml = std::string(kXMLStart) + "<w:footnotes" + kSpaces +
                      "<w:footnote w:type=\"separator\" w:id=\"-1\"><w:p><w:r><w:separator/></w:r></w:p></w:footnote>"
                      "<w:footnote w:type=\"continuationSeparator\" w:id=\"0\"><w:p><w:r><w:continuationSeparator/>"
                      "</w:r></w:p></w:footnote>";
    for (std::size_t i = 0; i < content_.notes.size(); ++i) {
      xml += "<w:footnote w:id=\"" + number(static_cast<std::int64_t>(i) + 1) + "\">";
      note_ = static_cast<int>(i);
      addItems(xml, content_.notes[i]);
      // A note has to have at least one paragraph, so an empty one gets an empty paragraph.
      xml += content_.notes[i].empty() ? "<w:p/></w:footnote>" : "</w:footnote>";
    }
    add(part_, "footnotes+xml", xml + "</w:footnotes>");
    relate("footnotes", "footnotes.xml");
  }

  void writeOthers() {
    static const std::vector<DItem> kNone;  // not a copy of the others: pictures are known by their items
    for (const auto& [key, part] : running_) writeRunning(key.first, part.file, key.second ? *key.second : kNone);
    writeNotes();
    add("word/styles.xml", "styles+xml",
        kXMLStart + docxWriteStyles(styles_, content_.language, docxHasLoneLines(content_)));
    relate("styles", "styles.xml");
    add("word/settings.xml", "settings+xml",
        docxWriteSettings((hasSides() ? "<w:evenAndOddHeaders/>" : "") + noteNumbers_));
    relate("settings", "settings.xml");
    // Tested last, because heads, feet and notes may add lists as well. With no list, neither the
    // part nor its relationship is written.
    if (numbering_.empty()) return;
    add("word/numbering.xml", "numbering+xml", kXMLStart + numbering_.Write());
    relate("numbering", "numbering.xml");
  }

  DKDoc* doc_;
  const VNKContent& content_;
  // Made from content_, which therefore has to be declared before it: members are set up in the
  // order of their declaration.
  const std::string noteNumbers_ = docxWriteNoteNumbers(content_);
  const ExportSettings& settings_;
  VNKProgress& progress_;
  DocxStyles styles_;
  OfficeFile file_;
  VNKZipPieces body_;  ///< of the text, which can be large
  DocxNumbering numbering_;
  std::string part_;  ///< that is written
  std::set<const DItem*> pageBegins_, titles_;
  std::map<const DItem*, double> white_;  ///< below texts of pages that have much of it
  std::map<int, DocxFit> fits_;           ///< of full pages
  int marks_ = 0;                         ///< watermarks that were written
  bool inCell_ = false;
  double inCellWhite_ = 0;               ///< beside the text there, in points
  std::optional<double> cellEdge_ = {};  ///< see DocxTablePlace::edge
  struct RunningPart {
    std::string file, id;
  };
  // The address tells two lists apart even if they have the same items.
  std::map<std::pair<std::string, const std::vector<DItem>*>, RunningPart> running_;  ///< null: for pages without one
  std::vector<ExportSection> sections_;
  std::map<int, std::size_t> sectionOf_;  ///< by page
  std::map<std::pair<std::string, int>, std::string> linkNames_;
  std::map<const DItem*, std::string> pictures_;
  std::multimap<const DItem*, const DItem*> beside_;     ///< paragraphs, and pictures that stand beside them
  std::map<const DItem*, bool> standBeside_;             ///< these pictures; whether tables do, which can't run around
  const DItem* first_ = nullptr;                         ///< that stands by itself
  std::multimap<const DItem*, const DItem*> behind_;     ///< items, and pictures that lie behind their page's texts
  const std::vector<ExportLetters>* letters_ = nullptr;  ///< of pages that keep their layout
  std::optional<ExportLetterWidths> widths_;             ///< of others
  double fit_ = 1;                                       ///< of a paragraph: how much wider its letters are
  int drawings_ = 0;
  int note_ = -1;                         ///< that begins with the next paragraph
  std::map<int, std::string> noteSigns_;  ///< of notes that have no number
  double width_ = 0;                      ///< of the column that is written, in points
};

}  // namespace

int exportWriteDocx(DKDoc* doc, const VNKContent& content, const ExportSettings& settings, const std::string& path,
                    VNKProgress& progress) {
  if (settings.retainLayout) return DocxWriter(doc, content, settings, progress).Run(path);
  // Both steps give new contents only where they have changed something. The writer keeps a
  // reference, so these results are held in variables here until it is done. Pages that keep their
  // layout skip both and are written as they are.
  const std::optional<VNKContent> turned = exportTurnPages(content);
  const VNKContent& upright = turned ? *turned : content;
  const std::optional<VNKContent> counted = docxCountClauses(upright);
  return DocxWriter(doc, counted ? *counted : upright, settings, progress).Run(path);
}
