#include "editor/text/texteditor.h"

#include <QLocale>
#include <QScopedValueRollback>
#include <algorithm>
#include <limits>

#include "commandnames.h"
#include "corvan2/doc/recognise/showscanned.h"
#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/net/formfit.h"
#include "corvan2/flow/net/pageguard.h"
#include "corvan2/flow/newrows.h"
#include "corvan2/flow/rows/emptycell.h"
#include "corvan2/flow/rows/listrows.h"
#include "corvan2/flow/stories.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/page/markedtext.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkclauses.h"
#include "dkd/edit/dkfields.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfontaudit.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dklists.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/layout/dkwordparts.h"
#include "dkd/security/dksecurity.h"
#include "editor/text/placedtexts.h"
#include "editor/text/quotes.h"
#include "editor/text/textchange.h"
#include "editor/text/textfitting.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "platform/busy.h"
#include "platform/resource.h"
#include "sevo/document/docrestrictions.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/prefs.h"
#include "utils/spelllanguage.h"

namespace {

constexpr int kReach = 8;         // pixels beyond its frame from which a click still means a line
constexpr int kPause = 3000;      // milliseconds after which typing is another step for Undo
constexpr int kShown = 40;        // milliseconds after which a click has been answered
constexpr int kRest = 500;        // milliseconds after which the user rests
constexpr double kNewLine = 1.2;  // heights of letters from the top of a new box to below its first line

// The page at a point of the window, or the nearest one, and the point in its own space.
DKPage* nearestPage(const CTalvekSevoView& view, QPoint client, int& index, Point& point) {
  index = view.column().At(view.ClientToDoc(client).y());
  DKPage* page = index < 0 ? nullptr : dkDocGetPage(GetActiveDKDoc(), index);
  DKMatrix toPage;
  if (!page || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return nullptr;
  const QPointF shown = view.column().ToPage(index, view.ClientToDoc(client));
  point = dkPointTransform({shown.x(), shown.y()}, toPage);
  return page;
}

bool showsPage(const DKTLStory& story, const DKPage* page) {
  return std::any_of(story.galleys.begin(), story.galleys.end(),
                     [page](const DKTLGalley& galley) { return galley.page == page; });
}

// Other programs know one kind of line end.
QString shownText(const istr& text) {
  return QString::fromStdU16String(text).replace(QChar::LineSeparator, u'\n');
}

// Whether text without room is fitted as Text Fitting was last set, instead of being noted.
bool isFittedUnasked() {
  const DKTLAutofitSettings settings = LoadGalleyFittingSettings();
  return !GetTalvekPreferences().oversetAsk && (settings.shrink || settings.adjust);
}

}  // namespace

TextEditor::TextEditor(CMainFrame& frame, bool textPlus)
    : frame_(frame),
      textPlus_(textPlus),
      permission_(textPlus ? DK_PERM_FILL_FORMS : DK_PERM_MODIFY),
      caret_(frame.GetSevoView()),
      tableKeys_(frame, *this),
      oversetNote_(frame.GetSevoView(), *this) {
  using Me = TextEditor;
  Command(Cmd::Copy, &Me::OnCopy, &Me::OnUpdateCopy);
  Command(Cmd::Cut, &Me::OnCut, &Me::OnUpdateCopy);
  CommandRange(Cmd::Paste, Cmd::Paste, &Me::OnPaste, &Me::OnUpdatePaste);
  CommandRange(Cmd::PasteAsPlainText, Cmd::PasteAsPlainText, &Me::OnPaste, &Me::OnUpdatePaste);
  Command(Cmd::DeleteSelection, &Me::OnDelete, &Me::OnUpdateSelected);
  Command(Cmd::DeleteRow, &Me::OnDeleteRow, &Me::OnUpdateRow);
  Command(Cmd::InsertRow, &Me::OnInsertRow, &Me::OnUpdateRow);
  Command(Cmd::SelectAll, &Me::OnSelectAll, &Me::OnUpdateEdit);
  Command(Cmd::SelectNone, &Me::OnSelectNone, &Me::OnUpdateSelected);
  for (const int id : {Cmd::ObjectColours, Cmd::ColourOfObjects}) Command(id, &Me::OnColour, &Me::OnUpdateColour);
  for (const int id : {Cmd::TagProperties, Cmd::Tag}) Command(id, &Me::OnTag, &Me::OnUpdateTag);
  for (const int id : {Cmd::InsertLeftToRightMark, Cmd::InsertRightToLeftMark})
    CommandRange(id, id, &Me::OnMark, &Me::OnUpdateEdit);
  fitTimer_.setSingleShot(true);
  fitTimer_.setInterval(kRest);
  connect(&fitTimer_, &QTimer::timeout, this, [this] { CBusyScope::busy() ? fitTimer_.start() : fitNow(); });
  prepareTimer_.setSingleShot(true);
  connect(&prepareTimer_, &QTimer::timeout, this, [this] { CBusyScope::busy() ? prepareTimer_.start() : prepare(); });
  frame.GetSevoView().installEventFilter(this);
  // Somebody else may have changed the text around the caret.
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::Edited, this, [this] {
    const auto checked = qScopeGuard([this] {
      if (!changing_) oversetNote_.Check();
    });
    if (changing_ || !IsOpen() || fresh_ || !selection_.story) return;
    waits_ = false;
    selection_ = {};
    renew() ? frame_.GetSevoView().viewport()->update() : Close();
  });
  connect(&GetWishes(), &Wishes::HyphenationChanged, this, [this] {
    if (IsOpen() && !fresh_ && CanChange())
      Change("Hyphenation", [](DKTLSelection& range) { return dkTLReflowEdited(*range.story); });
  });
}

// ---- The mark and the story

void TextEditor::SetMark(const Mark& mark) {
  forget(mark);
  findCaret();
}

void TextEditor::SetMarkSoon(const Mark& mark) {
  forget(mark);
  caret_.Take(TextCaret::Shape());
  QTimer::singleShot(0, this, [this] {
    CInputWatch::RunBetween([this] {  // the page may be being drawn
      if (IsOpen() && !fresh_ && !selection_.story) findCaret();
    });
  });
}

void TextEditor::forget(const Mark& mark) {
  fitNow();
  mark_ = mark;
  fresh_ = lineGone_ = false;
  selection_ = {};
  next_.reset();
  newParas_.reset();
  nextCell_.reset();
  EndRun();
  refused_ = false;
  caret_.composed.clear();
}

void TextEditor::findCaret() {
  if (mark_.page >= 0 && renew())
    caret_.Show();
  else
    Close();
}

// Who may only fill in forms doesn't touch other texts.
int TextEditor::findStories(DKPage* page, std::vector<DKTLStory*>& stories) const {
  if (const int error = vnkPageBeginEdit(page, stories)) return error;
  if (textPlus_)
    std::erase_if(stories, [](const DKTLStory* story) { return !dkTLGalleyIsTextPlus(story->galleys.front()); });
  return 0;
}

// Finds the story of the mark again when the one that was known is gone. Asking is cheap while the page stays as it is.
// What is marked over several pages is in the story of the first one: the last one may have another with a part of it,
// and an empty paragraph that has gone there shows nothing by which its story could be known.
bool TextEditor::renew() {
  const DKPage* page = mark_.page < 0 ? nullptr : dkDocGetPage(GetActiveDKDoc(), mark_.page);
  if (!page || fresh_) return false;
  const auto& frames = caret_.shape().frames;
  std::vector<int> pages{mark_.page};
  if (!frames.empty() && frames.front().page >= 0 && frames.front().page < mark_.page)
    pages.insert(pages.begin(), frames.front().page);
  std::vector<DKTLStory*> stories;
  const auto read = [&](int index) {
    stories.clear();
    DKPage* read = dkDocGetPage(GetActiveDKDoc(), index);
    if (read && findStories(read, stories)) vnkErrorClear();
  };
  const auto isOwn = [&](const DKTLStory* story) { return story == selection_.story && story->shown == life_.lock(); };
  for (const int index : pages) {
    read(index);
    if (std::ranges::any_of(stories, isOwn)) return true;
  }
  if (mark_.length == 0) pages = {mark_.page};
  DKTLPlace place;
  selection_.story = nullptr;
  for (auto index = pages.begin(); index != pages.end() && !selection_.story; ++index) {
    read(*index);
    selection_.story = dkTLFindNearest(stories, page, mark_.at, kReach, place);
  }
  if (!selection_.story) return false;
  life_ = selection_.story->shown;
  if (mark_.paragraph) place = {place.at + 1};
  const std::int64_t first = static_cast<std::int64_t>(place.at) - mark_.length;
  const auto last = static_cast<std::int64_t>(dkTLStoryEnd(*selection_.story));
  selection_.first = static_cast<std::uint32_t>(std::clamp<std::int64_t>(first, 0, last));
  selection_.last = std::min(place.at, dkTLStoryEnd(*selection_.story));
  selection_.atLineEnd = place.atLineEnd;
  selection_.within = place.within;
  caret_.Take(selection_);
  return true;
}

void TextEditor::select(std::uint32_t first, DKTLPlace last) {
  beforeAll_.reset();
  lineGone_ = false;
  selection_.first = first;
  selection_.last = last.at;
  selection_.atLineEnd = last.atLineEnd;
  selection_.within = last.within;
  life_ = selection_.story->shown;
  mark_.length = static_cast<std::int64_t>(last.at) - static_cast<std::int64_t>(first);
  // A place in text without room has no point on a page: then the last one stays.
  caret_.Take(selection_);
  const TextCaret::Shape& shape = caret_.shape();
  if (shape.page < 0) return;
  mark_.page = shape.page;
  mark_.at = {(shape.foot.x + shape.head.x) / 2, (shape.foot.y + shape.head.y) / 2};
  // There the next paragraph begins, perhaps with a bullet.
  const DKTLStory& story = *selection_.story;
  mark_.paragraph = last.at > first && story.chars[last.at - 1].flags & DKTL_PARA_END;
  if (!mark_.paragraph) return;
  const DKTLCaret end = dkTLGetCaret(story, {last.at - 1});
  mark_.page = dkDocFindPage(end.page->doc, end.page->ref);
  mark_.at = {(end.foot.x + end.head.x) / 2, (end.foot.y + end.head.y) / 2};
}

void TextEditor::Enter(const DKTLSelection& at) {
  if (fresh_) Close();
  EndRun();
  selection_ = at;
  select(at.first, at.caret());
  caret_.Show();
}

void TextEditor::Select(const DKTLSelection& range) {
  EndRun();
  select(range.first, range.caret());
  caret_.Show();
}

bool TextEditor::KeepsPage(int page) const {
  return std::ranges::any_of(GetFrames(), [page](const auto& each) { return each.page == page; });
}

DKText* TextEditor::GetObject() {
  if (!renew()) return nullptr;
  const DKTLStory& story = *selection_.story;
  const DKTLLine& line = story.lines[dkTLLineOf(story, selection_.caret())];
  return line.texts.empty() ? nullptr : line.texts.front();
}

std::map<int, std::vector<Quad>> TextEditor::GetMarked() const {
  std::map<int, std::vector<Quad>> places;
  for (const Area& each : caret_.shape().marked) places[each.page].push_back(each.quad);
  return places;
}

QString TextEditor::GetSelectedText() {
  if (!HasSelection() || !renew()) return {};
  return shownText(dkTLSelectionGetText(selection_));
}

void TextEditor::Close() {
  fitNow();
  frame_.GetSevoView().viewport()->update();
  mark_ = {};
  selection_ = {};
  fresh_ = false;
  next_.reset();
  newParas_.reset();
  nextCell_.reset();
  EndRun();
  caret_.Clear();
}

// ---- The mouse

bool TextEditor::Click(QPoint client, Unit unit, bool extend) {
  fitNow();
  const CTalvekSevoView& view = frame_.GetSevoView();
  if (extend && IsOpen() && !fresh_) {
    unit_ = Character;
    if (renew()) clicked_ = {selection_.story, selection_.first, selection_.first};
    return DragTo(client);
  }
  int index = -1;
  Point point;
  DKPage* page = nearestPage(view, client, index, point);
  std::vector<DKTLStory*> stories;
  if (!page) return false;
  if (findStories(page, stories)) return vnkErrorClear(), false;
  const bool inCell = vnkPageKeepCell(page, point, stories);
  const double reach = inCell ? std::numeric_limits<double>::max() : kFrameGap + kReach / view.column().zoom();
  DKTLPlace place;
  DKTLStory* story = dkTLFindNearest(stories, page, point, reach, place);
  if (!story) return false;
  selection_ = clicked_ = {story, place.at, place.at, place.atLineEnd, place.within};
  unit_ = unit;
  if (unit == Word) dkTLSelectWordUnder(clicked_, page, point);
  if (unit == Paragraph) dkTLSelectParagraph(clicked_);
  refused_ = fresh_ = false;
  column_.reset();
  EndRun();
  select(clicked_.first, clicked_.caret());
  caret_.Light();  // the page stays under the mouse, for the next click means the same place
  prepareTimer_.start(kShown);
  QTimer::singleShot(kRest, this, [this] {
    if (IsOpen()) dkDocGetFontList(GetActiveDKDoc());  // which the first change of a font would wait for
  });
  return true;
}

double TextEditor::GetNewSize() {
  const double size = QString::fromStdString(GetTalvekPreferences().fontSize).toDouble();
  return std::clamp(size, 1.0, 1000.0);
}

double TextEditor::GetSizeOfNew() const {
  if (!textPlus_) return GetNewSize();
  return std::clamp(QString::fromStdString(GetTalvekPreferences().textPlusFontSize).toDouble(), 1.0, 1000.0);
}

void TextEditor::Begin(int index, const QRectF& box, double size) {
  const DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
  DKMatrix toPage;
  if (!page || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return;
  if (!frame_.GetActiveDocument().CheckPermission(permission_)) return;
  Close();
  const double top = box.bottom();  // points count upward
  newSize_ = size;
  fresh_ = true;
  refused_ = false;
  box_ = box;
  mark_ = {index, dkPointTransform({box.left(), top - size}, toPage), 0};
  const Rect frame{top, box.left(), std::min(box.top(), top - kNewLine * size), box.right()};
  caret_.Take({{{index, dkQuadTransform(quadFromRect(frame), toPage)}},
               {},
               -1,
               index,
               dkPointTransform({box.left(), top - kNewLine * size}, toPage),
               dkPointTransform({box.left(), top - (kNewLine - 1) * size}, toPage)});
  caret_.Light();
}

void TextEditor::BeginIn(int index, const VNKEmptyCell& cell) {
  const Rect room = dkRectTransform(cell.room, dkPageGetMatrix(dkDocGetPage(GetActiveDKDoc(), index)));
  Begin(index, QRectF(QPointF(room.left, room.bottom), QPointF(room.right, room.top)),
        cell.letters.size.value_or(GetSizeOfNew()));
  if (!fresh_) return;
  next_ = cell.letters;
  nextCell_ = cell;
}

// Whether the mouse went over another text on its way along a line. It may have been too fast to be seen there.
static bool hasPassedOther(const std::vector<DKTLStory*>& stories, const DKTLSelection& from, const DKPage* page,
                           Point to) {
  const double begin = vnkGetCaretPlace(from).x;
  return std::ranges::any_of(stories, [&](const DKTLStory* story) {
    return story != from.story && std::ranges::any_of(story->lines, [&](const DKTLLine& line) {
             const DKTLGalley& galley = story->galleys[line.galley];
             const Rect box = dkTLLineGetBox(line);
             return galley.page == page && dkMatrixIsIdentity(galley.turn) && box.top > to.y && box.bottom < to.y &&
                    box.left > std::min(begin, to.x) && box.right < std::max(begin, to.x);
           });
  });
}

// The place of the story that is nearest; `other`: the mouse is over text that belongs to another story.
DKTLPlace TextEditor::placeAt(QPoint client, bool beyond, bool& other) {
  const DKTLStory& story = *selection_.story;
  int index = -1;
  Point point;
  DKPage* page = nearestPage(frame_.GetSevoView(), client, index, point);
  if (!page) return selection_.caret();
  DKTLPlace place;
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(page, stories)) vnkErrorClear();
  const DKTLStory* under = dkTLFindNearest(stories, page, point, 0.5, place);
  other = under ? under != &story
                : beyond || hasPassedOther(stories, clicked_, page, point) ||
                      (showsPage(story, page) && vnkPageAreInOtherCells(page, vnkGetCaretPlace(clicked_), point));
  if (showsPage(story, page)) return dkTLCharNearest(story, page, point);
  return index > mark_.page ? DKTLPlace{dkTLStoryEnd(story)} : DKTLPlace{};
}

bool TextEditor::DragTo(QPoint client, bool beyond) {
  if (!renew()) return false;
  if (clicked_.story != selection_.story) clicked_ = selection_;
  bool other = false;
  const DKTLPlace place = placeAt(client, beyond, other);
  if (other) return false;
  DKTLSelection here{selection_.story, place.at, place.at, place.atLineEnd};
  if (unit_ == Word) dkTLSelectWordOrNumber(here);
  if (unit_ == Paragraph) dkTLSelectParagraph(here);
  column_.reset();
  EndRun();
  if (here.begin() < clicked_.begin())
    select(clicked_.end(), {here.begin()});
  else
    select(clicked_.begin(), here.end() > clicked_.end() ? DKTLPlace{here.end(), here.atLineEnd}
                                                         : DKTLPlace{clicked_.end(), clicked_.atLineEnd});
  frame_.GetSevoView().viewport()->update();
  return true;
}

void TextEditor::Paint(QPainter& painter, int page) const {
  if (IsOpen()) caret_.Paint(painter, page);
}

// ---- Typing

// Without a message box, which would stop who types.
static void tellWhyNot() {
  const int error = vnkErrorCode();
  vnkErrorClear();
  ShowNoticeOfEdit(error == VNK_NOT_AVAILABLE ? translated("No font has the character that was typed.")
                   : error == VNK_PERMISSION  ? translated("This text is locked.")
                                              : translated("The text could not be changed."));
}

// A paragraph that was taken as a whole is written anew, and the next one doesn't join it.
static void keepParaEnd(DKTLSelection& at, istrview text) {
  if (at.empty() || text.ends_with(u'\n') || !(at.story->chars[at.end() - 1].flags & DKTL_PARA_END)) return;
  at = {at.story, at.begin(), at.end() - 1};
}

void TextEditor::Type(const QString& text) {
  const istr typed = text.toStdU16String();
  if (fresh_) return void(typeFirst(typed));
  const bool hasNext = GetNextFormat();
  change("Typing", [&](DKTLSelection& at) {
    keepParaEnd(at, typed);
    return typed == u"\n" && dkTLIsAtClauseEnd(at) ? dkTLEndClause(at) : typeWithFormat(at, typed);
  });
  if (!hasNext) next_.reset();
  nextAt_ = selection_.last;  // a new item has its label before it
}

void TextEditor::InsertSign(const std::function<std::optional<DKFontCharUse>(bool vertical)>& take) {
  EndTyping();
  const bool first = fresh_;
  if (first && !typeFirst(u"x")) return;  // there has to be a text that it can stand in
  change("Insert Character", [&](DKTLSelection& at) {
    if (first) at.first = dkTLStepLeft(*at.story, at.last);
    const DKFont* font = at.story->styles[at.story->chars[dkTLFindModel(*at.story, at.begin())].style].font;
    const std::optional<DKFontCharUse> sign = take(font && font->vertical());
    if (!sign) return vnkErrorSet(VNK_NOT_AVAILABLE, "The font cannot be embedded");
    return dkTLInsertSign(at, *sign);
  });
  EndRun();
}

int TextEditor::ChangeLetters(const char* name, const std::function<int(DKTLSelection&)>& edit) {
  int error = 0;
  Change(name, [&](DKTLSelection& range) {
    DKTLSelection letters = range;
    if (range.empty()) dkTLSelectWord(letters);
    error = edit(letters);
    if (!range.empty()) range = letters;
    return 0;
  });
  return error;
}

void TextEditor::SetNextFormat(const DKTLFormat& format) {
  next_ = format;
  nextAt_ = fresh_ ? 0 : selection_.last;
}

const DKTLFormat* TextEditor::GetNextFormat() const {
  return next_ && (fresh_ || (selection_.empty() && selection_.last == nextAt_)) ? &*next_ : nullptr;
}

// What follows looks like the letter before it, so the format is only needed once. Blanks and new lines lend it to
// nobody.
int TextEditor::typeWithFormat(DKTLSelection& at, const istr& text) {
  const std::uint32_t first = at.begin();
  const std::optional<DKTLFormat> format = GetNextFormat() ? std::exchange(next_, {}) : std::nullopt;
  if (const int error = dkTLInsertText(at, text)) return error;
  DKTLSelection typed{at.story, first, at.last};
  if (format && dkTLSelectSetFormat(typed, *format)) vnkErrorClear();  // the letter stands there all the same
  at.last = at.first = typed.last;
  if (text.find_first_not_of(u" \t\n\u2028") == istr::npos) next_ = format;
  return 0;
}

// The first letter makes the text, and what follows is typed into it.
bool TextEditor::typeFirst(const istr& text) {
  std::size_t letter = text.find_first_not_of(u" \t\n\u2028");
  if (letter == istr::npos) return false;
  const std::size_t first = letter;
  istrNext(text, letter);
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  if (refused_ && !document.CheckPermission(permission_)) return false;
  if (!document.MayEditPage(mark_.page)) return refused_ = true, false;
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), mark_.page);
  DKTLSelection made;
  int error = 0;
  changing_ = true;
  const DocChange what{DocChange::Look | DocChange::Text, mark_.page, mark_.page, {}, true};
  const bool allowed = document.Edit("Typing", permission_, what, [&] {
    const TalvekPreferences& preferences = GetTalvekPreferences();
    DKFont* font = dkDocGetFontByName(page->doc, textPlus_ ? preferences.textPlusFontName : preferences.fontName);
    if (!font) font = dkDocGetDefaultFont(page->doc);
    const Rect box{box_.bottom(), box_.left(), box_.top(), box_.right()};
    error = vnkPageNewTextBox(page, box, font, newSize_, istrview(text).substr(first, letter - first), made);
    if (error) return 0;
    if (textPlus_) dkTLGalleySetTextPlus(made.story->galleys.front(), false);
    VNKEmptyCell cell = std::exchange(nextCell_, {}).value_or(VNKEmptyCell());
    cell.letters = std::exchange(next_, {}).value_or(DKTLFormat());
    error = vnkBeginInCell(cell, made);  // notes the frame: it may stay a single letter
    return 0;
  });
  changing_ = false;
  if (!allowed) return refused_ = true, false;  // a signature is to stay
  if (error) return tellWhyNot(), false;
  fresh_ = false;
  selection_ = made;
  select(made.first, made.caret());
  caret_.Light();
  run_ = true;
  typed_.start();
  if (const auto paras = std::exchange(newParas_, {}))
    change("Typing", [&paras](DKTLSelection& at) { return dkTLSelectSetParaFormat(at, *paras); });
  if (letter < text.size()) Type(QString::fromStdU16String(text.substr(letter)));
  return true;
}

bool TextEditor::Drag(const char* name, bool goesOn, const std::function<int(DKTLSelection&)>& edit) {
  run_ = goesOn;
  typed_.start();
  return change(name, edit);
}

// Items go with their bullets, and notes with their boxes.
bool TextEditor::takeOut() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  if (!HasSelection() || !renew() || !document.MayEditPage(mark_.page) || !vnkSelectionHasSign(selection_))
    return false;
  const Quad begin = dkTLSelectionGetBBoxes(selection_).front().quad;
  const Mark mark{mark_.page, {(begin.p[0].x + begin.p[1].x) / 2, (begin.p[0].y + begin.p[1].y) / 2}};
  const bool leavesLine = !mark_.paragraph;
  changing_ = true;
  const bool done = document.Edit("Delete", permission_, {DocChange::Look | DocChange::Text},
                                  [this] { return vnkSelectionTakeOut(selection_); });
  changing_ = false;
  if (!done) return false;
  SetMark(mark);
  if (!renew()) return true;
  // Before what has come there, or behind what is left above.
  const DKTLStory& story = *selection_.story;
  const std::uint32_t para = dkTLParaOf(story, selection_.last);
  const DKTLCaret caret = dkTLGetCaret(story, selection_.caret());
  const bool isAbove = (mark.at.x - caret.foot.x) * (caret.head.x - caret.foot.x) +
                           (mark.at.y - caret.foot.y) * (caret.head.y - caret.foot.y) <
                       0;
  moveTo(DKTLPlace{isAbove ? story.paras[para].end - 1 : dkTLLabelEnd(story, para)}, false);
  lineGone_ = leavesLine;
  return true;
}

void TextEditor::remove(bool before, bool word) {
  if (std::exchange(lineGone_, false)) return;
  if (takeOut()) return;
  change(run_ ? "Typing" : "Delete", [&](DKTLSelection& at) {
    if (at.empty() && word) at.last = before ? dkTLWordLeft(*at.story, at.first) : dkTLWordRight(*at.story, at.first);
    return at.empty() ? dkTLDeleteChar(at, before) : dkTLDeleteWithClauses(at);
  });
}

// The language of a text is that of its words, else the one of the document or the preferences.
static QLocale languageOf(const DKTLStory& story) {
  const QString usual = kSpellLanguages[GetDocumentLanguageIndex(GetActiveDKDoc())].code,
                read = QString::fromUtf8(story.patterns.data(), static_cast<qsizetype>(story.patterns.size()));
  const QString own = read.section(u'-', 0, 0);
  return QLocale(own.isEmpty() || usual.startsWith(own) ? usual : own);
}

// A quotation mark or apostrophe becomes a curly one, if the font of the text has it or can get it. Scripts that run
// from the right have straight ones within words.
QString TextEditor::curled(const QString& text) {
  if (!GetTalvekPreferences().smartQuotes || (text != u"\"" && text != u"'")) return text;
  const DKTLStory& story = *selection_.story;
  if (std::ranges::any_of(story.chars, [](const DKTLChar& each) { return vnkIsRtl(each.unit); })) return text;
  const std::uint32_t at = selection_.begin();
  const istr before = dkTLGetStr(story, dkTLParaStart(story, dkTLParaOf(story, at)), at);
  const QString curly = CurlQuote(languageOf(story), text[0], QString::fromStdU16String(before));
  const std::uint16_t style = story.chars[at > 0 ? at - 1 : at].style;
  DKFont* font = style < story.styles.size() ? story.styles[style].font : nullptr;
  const istr mark = curly.trimmed().toStdU16String();
  const bool has = font && (dkFontFindMissing(font, mark).empty() ||
                            dkFontNameFindMissing(GetActiveDKDoc(), font->wish().name, mark).empty());
  return has ? curly : text;
}

// Scans often have their text behind the picture, for searching and copying only.
static bool isUnseen(const DKTLStory& story, std::uint32_t at) {
  const std::uint16_t style = story.chars[at].style;
  return style < story.styles.size() && story.styles[style].mode == 3;
}

// All of it stands in the document when this returns. On one page only the band that changed is drawn, at once.
bool TextEditor::change(const char* name, const std::function<int(DKTLSelection&)>& edit) {
  if (!renew()) return false;
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  if (refused_ && !document.CheckPermission(permission_)) return false;
  if (!document.MayEditPage(mark_.page)) return refused_ = true, false;
  const bool joins = run_ && typed_.isValid() && typed_.elapsed() < kPause;
  const std::uint64_t before = GetActiveDKDoc()->changes;
  DKTLSelection after = selection_;
  DocChange what{DocChange::Look | DocChange::Text, mark_.page, mark_.page, {}, true};
  int error = 0;
  const TextRest restBefore = GetTextRest(*selection_.story);
  changing_ = true;
  const bool allowed = document.Edit(joins ? nullptr : name, permission_, what, [&] {
    bool shown = false;
    error = vnkShowScanned(after, shown);
    if (error) return 0;
    std::vector<DKTLDamage> damages;
    error = vnkChangeStory(
        *after.story, [&](DKTLStory&) { return edit(after); }, &damages);
    NoteDamage(damages, what);
    const DKPage* page = dkDocGetPage(GetActiveDKDoc(), mark_.page);
    for (const DKTLDamage& damage : damages) {
      const Rect area = dkRectTransform(damage.area, dkPageGetMatrix(damage.page));
      if (damage.page == page && !shown) what.area |= QRectF(area.left, area.bottom, area.width(), area.height());
    }
    what.atOnce = what.first == what.last && !shown;
    return 0;
  });
  changing_ = false;
  if (!allowed) return refused_ = true, false;
  if (error) return tellWhyNot(), false;
  const DKTLStory& story = *after.story;
  if (!joins && !dkDocGetOCRCorrectionMode(GetActiveDKDoc()) && isUnseen(story, after.begin() ? after.begin() - 1 : 0))
    SetStatusText(translated("This text is invisible: the page shows a picture of it, which stays as it is."));
  if (dkTLStoryIsFitted(story) && !vnkStoryIsFittedToForm(story)) {
    if (!fitting_) fitLater();
  } else if (HasNoRoom(story) && isFittedUnasked()) {
    fitLater();
  } else if (const TextRest rest = GetTextRest(story); rest != restBefore) {
    oversetNote_.Tell(rest);
    harms_ = vnkStoryHarmsPages(story);  // else the next key would tell of that in its place
    smaller_ = vnkStoryIsFittedToForm(story);
  } else if (const bool harms = vnkStoryHarmsPages(story); harms != std::exchange(harms_, harms)) {
    SetStatusText(harms ? translated("There is no room here: this text lies on something else.") : QString());
  } else if (const bool smaller = vnkStoryIsFittedToForm(story); smaller != std::exchange(smaller_, smaller)) {
    SetStatusText(smaller ? translated("There is little room here, so the letters get smaller.") : QString());
  }
  if (after.empty() && after.last > selection_.begin()) fontNote_.Look(story, selection_.begin(), after.last);
  if (GetActiveDKDoc()->changes != before) {  // else there is no step that the next key could join
    run_ = true;
    typed_.start();
    prepareTimer_.start(kPause);
  }
  column_.reset();
  selection_ = after;
  select(after.first, after.caret());
  caret_.Show();
  return true;
}

// While the user rests, what the next key would have to wait for.
void TextEditor::prepare() {
  if (!IsOpen()) return;
  frame_.GetActiveDocument().PrepareEdit();
  if (const DKTLSelection* range = GetSelection()) DKTLWordParter{*range->story};  // reads the patterns
}

// Text that keeps to its box would jump with each key.
void TextEditor::fitLater() {
  DKDoc* doc = GetActiveDKDoc();
  dkDocSetAutoFitQueuing(doc, true);
  dkDocQueueAutoFit(doc, selection_.story, [this] { fit(); });
  fitTimer_.start();
  waits_ = true;
}

void TextEditor::fitNow() {
  fitTimer_.stop();
  if (DKDoc* doc = GetActiveDKDoc()) dkDocRunAutoFit(doc);
}

// One step for Undo with what was typed.
void TextEditor::fit() {
  if (!std::exchange(waits_, false)) return;
  const QScopedValueRollback<bool> fitting(fitting_, true);
  Drag("Text Fitting", true, [](DKTLSelection& range) {
    DKTLStory& story = *range.story;
    if (dkTLStoryIsFitted(story)) return dkTLAutofit(story);
    if (!HasNoRoom(story)) return 0;
    if (const int error = dkTLStorySetAutofitSettings(story, LoadGalleyFittingSettings())) return error;
    return dkTLAutofit(story);
  });
}

bool TextEditor::CanChange() {
  return IsOpen() && frame_.GetActiveDocument().CheckPermission(permission_) && GetSelection();
}

bool TextEditor::Change(const char* name, const std::function<int(DKTLSelection&)>& edit) {
  EndRun();
  const bool changed = change(name, edit);
  fitNow();
  EndRun();
  return changed;
}

// ---- Commands

void TextEditor::OnUpdateCopy(CCmdUI& ui) {
  const bool cuts = ui.m_nID == Cmd::Cut;
  ui.Enable(HasSelection() && (!cuts || frame_.GetActiveDocument().CheckPermission(permission_)));
}

void TextEditor::OnUpdateEdit(CCmdUI& ui) {
  ui.Enable(IsOpen());
}

void TextEditor::OnUpdatePaste(CCmdUI& ui) {
  ui.Enable(IsOpen() && TextClipboard::HasText() && frame_.GetActiveDocument().CheckPermission(permission_));
}

void TextEditor::OnUpdateSelected(CCmdUI& ui) {
  ui.Enable(HasSelection() &&
            (ui.m_nID != Cmd::DeleteSelection || frame_.GetActiveDocument().CheckPermission(permission_)));
}

void TextEditor::OnUpdateRow(CCmdUI& ui) {
  ui.Enable(IsOpen() && !textPlus_ && frame_.GetActiveDocument().CheckPermission(permission_) &&
            tableKeys_.HasRow(ui.m_nID == Cmd::InsertRow));
}

void TextEditor::OnInsertRow() {
  EndTyping();
  tableKeys_.InsertRow();
}

void TextEditor::OnDeleteRow() {
  EndTyping();
  tableKeys_.DeleteRow();
}

void TextEditor::OnCopy() {
  copy();
}

bool TextEditor::copy() {
  if (!MayCopyContent()) return false;
  if (renew() && !selection_.empty()) clipboard_.Copy(selection_, GetSelectedText());
  return true;
}

void TextEditor::OnCut() {
  if (copy()) OnDelete();
}

void TextEditor::OnDelete() {
  EndRun();
  remove(false, false);
  EndRun();
}

void TextEditor::OnPaste(int id) {
  const auto content = TextClipboard::Read(id == Cmd::Paste && GetTalvekPreferences().pasteWithFormatting);
  if (!content) return;
  if (fresh_ && !nextCell_ && id == Cmd::Paste && pastePlaced()) return;
  const bool replaces = fresh_ && content->formatted;
  if (fresh_) {
    if (!typeFirst(replaces ? u"x" : content->plain) || !replaces) return;
    select(0, {selection_.last});  // in its place comes the text
  } else {
    EndRun();
  }
  const bool pasted = change("Paste", [&](DKTLSelection& at) {
    keepParaEnd(at, content->plain);
    return clipboard_.Paste(at, *content);
  });
  EndRun();
  if (!pasted && replaces) frame_.GetActiveDocument().ForgetUndoStep();
}

// A row that was copied out of a table, or whatever else lay in several boxes, is nothing to be typed into one.
bool TextEditor::pastePlaced() {
  constexpr double kMiddle = 0.3;  // of a letter's height over the foot of its line
  const int page = mark_.page;
  return PastePlacedTexts(frame_, page, {mark_.at.x, mark_.at.y + kMiddle * newSize_}) && (Close(), true);
}

void TextEditor::OnSelectAll() {
  if (fresh_ && nextCell_) return;  // an empty cell keeps its caret
  if (fresh_) return selectPage ? selectPage() : void();
  if (!renew()) return;
  DKTLSelection all = selection_;
  dkTLSelectStory(all);
  const DKTLPlace before = beforeAll_.value_or(selection_.caret());
  EndRun();
  select(all.first, {all.last});
  beforeAll_ = before;
  frame_.GetSevoView().viewport()->update();
}

// The end of all that was marked may be many pages away.
void TextEditor::OnSelectNone() {
  if (renew()) moveTo(beforeAll_.value_or(selection_.caret()), false);
}

void TextEditor::OnUpdateColour(CCmdUI& ui) {
  ui.Enable(chooseColour && (IsNew() ? frame_.GetActiveDocument().CheckPermission(permission_) : CanChange()));
}

void TextEditor::OnColour() {
  chooseColour();
}

void TextEditor::OnUpdateTag(CCmdUI& ui) {
  const DKTLSelection* range = editTag && CanChange() ? GetSelection() : nullptr;
  ui.Enable(range && (!range->empty() || dkTLSelectGetField(*range)));
}

void TextEditor::OnTag() {
  editTag();
}

// Nobody sees them, but they tell signs beside them which way to run.
void TextEditor::OnMark(int id) {
  Type(QString(QChar(id == Cmd::InsertLeftToRightMark ? 0x200E : 0x200F)));
}
