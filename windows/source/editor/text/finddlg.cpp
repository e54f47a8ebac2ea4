/*
 * Finds text in the open document, marks the matches on the page and replaces them singly or
 * throughout. Typing starts a timer that leads to searchTyped, while the buttons and commands go
 * through FindNext and searchFrom; both ways use searchPage, which fills page_ and matches_ for
 * one page, and then show(), which scrolls there and sets current_. paint() draws from the same
 * three fields, and forget() empties the marks when the content changes or the dialog is closed.
 * Replacing reads the page and searches it again, since the marks are just boxes.
 */
#include "editor/text/finddlg.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPainter>
#include <QPushButton>

#include "corvan2/vnkpagetext.h"
#include "dkd/document/dkdoc.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkpagecontent.h"
#include "editor/text/findformatdlg.h"
#include "global/icharcase.h"
#include "global/vnkerror.h"
#include "platform/busy.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "platform/windowplace.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/combohistory.h"
#include "utils/msgbox.h"
#include "utils/pagenumber.h"
#include "utils/progress.h"

namespace {
// Begins anew with each letter, so a word typed quickly is searched for once.
constexpr int kTypingPause = 200;  // milliseconds
constexpr int kReplace = 3071;     // the command
constexpr char kHistoryKey[] = "Find Replace/Find", kReplacementKey[] = "Find Replace/Replace";
}  // namespace

CFindDialog::CFindDialog(CMainFrame& frame) : CDialog("Find", &frame), frame_(frame) {
  OnUser("format", [this] { chooseFormat(); });
  const struct { const char *control, *key; } lists[] = {{"text", kHistoryKey}, {"replacement", kReplacementKey}};
  for (const auto& list : lists) LoadComboHistory(*Item<QComboBox>(list.control), list.key);
  // The list has the former replacements, but the field starts empty, so none is used unless it is
  // chosen.
  Item<QComboBox>("replacement")->setEditText({});
  auto* next = Item<QPushButton>("next");
  next->setAutoDefault(true);
  next->setDefault(true);
  connect(next, &QPushButton::clicked, this, [this] { FindNext(); });
  connect(Item<QPushButton>("previous"), &QPushButton::clicked, this, [this] { FindNext(false); });
  connect(Item<QPushButton>("replace"), &QPushButton::clicked, this, [this] { replace(); });
  connect(Item<QPushButton>("replaceAll"), &QPushButton::clicked, this, [this] { replaceAll(); });
  typing_.setSingleShot(true);
  typing_.setInterval(kTypingPause);
  connect(&typing_, &QTimer::timeout, this, [this] { searchTyped(); });
  for (const char* control : {"text", "matchCase", "wholeWords"}) OnUser(control, [this] { restart(); });
  showReplacing(false);
  using Me = CFindDialog;
  Command(57636, "OnUpdateFind", &Me::OnEditFind, &Me::OnUpdateFind);
  Command(kReplace, "OnUpdateReplace", &Me::OnEditReplace, &Me::OnUpdateReplace);
  Command(57640, "OnUpdateFind", &Me::OnEditFindAgain, &Me::OnUpdateFindAgain);
  // The marks are places on a page and no longer fit when its content changes. An edit made from
  // here can bring Edited too, so replace() copies what it needs beforehand.
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::ContentGoing, this, &CFindDialog::forget);
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::Edited, this, &CFindDialog::forget);
  frame.GetSevoView().AddLayer([this](QPainter& painter, int page) { paint(painter, page); });
}

void CFindDialog::chooseFormat() {
  CFindRepFormatDialog dialog(format_, this);
  if (!GetActiveDKDoc() || dialog.DoModal() != QDialog::Accepted) return;
  format_ = dialog.GetFormat();
  const QString text = dialog.GetText();
  Item<QPushButton>("format")->setText(text.isEmpty() ? translated("For&mat...") : translated("For&mat: %1").arg(text));
}

void CFindDialog::OnEditFind() {
  Open();
}

void CFindDialog::OnEditReplace() {
  Open(true);
}

void CFindDialog::OnEditFindAgain() {
  FindNext();
}

void CFindDialog::OnUpdateFind(CCmdUI& ui) {
  ui.Enable(frame_.IsDocumentOpen());
}

void CFindDialog::OnUpdateReplace(CCmdUI& ui) {
  ui.Enable(frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
}

void CFindDialog::OnUpdateFindAgain(CCmdUI& ui) {
  // Works while the dialog is hidden, but needs a text that was searched for before.
  ui.Enable(frame_.IsDocumentOpen() && !search_.text.empty());
}

// In the small form the button asks for the large one.
void CFindDialog::showReplacing(bool on) {
  replacing_ = on;
  for (const char* control : {"replaceLabel", "replacement", "replaceAll"}) item(control)->setVisible(on);
  Item<QPushButton>("replace")->setText(translated("&Replace") + (on ? QString() : QStringLiteral(" >>")));
  setWindowTitle(translated(on ? "Find & Replace Text" : "Find"));
  adjustSize();
}

void CFindDialog::Open(bool replace) {
  showReplacing(replace);
  if (!isVisible()) Item<QLabel>("status")->clear();
  Enable({"replace"}, CommandRouter::get().IsEnabled(kReplace));
  if (!isVisible()) {
    // Beside the text: in the upper right corner, until the user puts it elsewhere.
    const CTalvekSevoView& view = frame_.GetSevoView();
    // With a view 1000 wide and a dialog 400 wide this gives x = 1000 - 400 - 24 = 576, measured
    // in the view and then turned into a place on the screen.
    move(view.mapToGlobal(QPoint(view.width() - width() - 24, 8)));
    // Stays the same while the dialog is open, so each typed search begins at the same page. A
    // negative page from the view becomes 0.
    begun_ = std::max(view.GetCurrentPage(), 0);
  }
  // Named in full, for show(page, match) of this class hides the one without arguments.
  QDialog::show();
  activateWindow();
  auto* text = Item<QComboBox>("text");
  text->setFocus();
  text->lineEdit()->selectAll();
}

void CFindDialog::OnCancel() {
  // A search that is still waiting would otherwise run and mark matches after the dialog is
  // hidden.
  typing_.stop();
  keepWindowPlace(*this, objectName());
  hide();
  forget();
}

void CFindDialog::forget() {
  // No page has the index -1, so paint() draws nothing until the next search. current_ may keep
  // its value, for it is read only where there are matches.
  page_ = -1;
  matches_.clear();
  frame_.GetSevoView().viewport()->update();
}

DKTextSearch CFindDialog::getSearch() const {
  return {Item<QComboBox>("text")->currentText().toStdU16String(), Item<QCheckBox>("matchCase")->isChecked(),
          Item<QCheckBox>("wholeWords")->isChecked(), format_};
}

// Leaves page_ and matches_ set for this page, even when nothing is found. A match has a list of
// boxes, since it may run over several lines. They are turned by the page's matrix into the
// coordinates that show() and paint() hand to the view.
bool CFindDialog::searchPage(int index) {
  matches_.clear();
  page_ = index;
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
  if (!page) return false;
  const DKPageText text = vnkPageGetText(page);
  const DKMatrix shown = dkPageGetMatrix(page);
  for (const DKTextRange& range : dkPageTextFind(text, search_)) {
    std::vector<Rect> boxes = dkPageTextGetBoxes(text, range);
    for (Rect& box : boxes) box = dkRectTransform(box, shown);
    if (!boxes.empty()) matches_.push_back(std::move(boxes));
  }
  // A page without matches is let go, so a search through a long document doesn't hold on to all
  // it has passed.
  if (matches_.empty()) frame_.GetSevoView().ReleasePage(index);
  return !matches_.empty();
}

void CFindDialog::restart() {
  // The pages counted so far were searched for the old text, so it begins again at begun_.
  searched_ = 0;
  typing_.start();
}

// From where the search began, whatever the first letters have led to. Other input comes first, and then it goes on.
void CFindDialog::searchTyped() {
  CTalvekSevoView& view = frame_.GetSevoView();
  search_ = getSearch();
  if (!GetActiveDKDoc() || search_.text.empty()) {
    Item<QLabel>("status")->clear();
    return forget();
  }
  // Tries again after another pause. searched_ is left alone, so no progress is lost.
  if (CBusyScope::busy()) return typing_.start();
  const int count = dkDocGetPageCount(GetActiveDKDoc());
  // Counts on from begun_ and round the end: with 10 pages, begun_ 7 and searched_ 4 it gives 11 %
  // 10 = 1.
  const auto page = [&] { return (begun_ + searched_) % count; };
  Item<QLabel>("status")->setText(translated("Searching..."));  // seen only when it takes long
  {
    CInputWatch input;
    while (searched_ < count && !searchPage(page())) {
      // Counted before input is looked at, so this page is not searched twice. If the input
      // changes the text, restart() sets searched_ back to 0; if not, the timer goes on from here.
      ++searched_;
      if (input.Poll()) return typing_.start();
    }
  }
  // True as well for a document without pages: 0 equals 0, and page(), which would divide by 0,
  // has not been called.
  if (searched_ == count) return showNothing();
  // Earlier letters may have led away from begun_. After this step show() finds the page current
  // and leaves out frame_.GoToPage.
  if (view.GetCurrentPage() != begun_) view.GoToPageIndex(page());  // Back leads to the beginning at once
  show(page(), 0);
}

// From the match that is shown, or from the page that is, once round the document.
void CFindDialog::FindNext(bool forward) {
  // A search still waiting would begin at begun_ again and take away the match found here.
  typing_.stop();
  DKDoc* doc = GetActiveDKDoc();
  const QString typed = Item<QComboBox>("text")->currentText();
  if (!doc || typed.isEmpty()) return Open(replacing_ && isVisible());
  const DKTextSearch search = getSearch();
  // Compared before search_ is overwritten. With another text or option the search takes in the
  // current page again instead of going on from the old match.
  const bool same = search == search_;
  search_ = search;
  if (Item<QComboBox>("text")->itemText(0) != typed) SaveComboHistory(*Item<QComboBox>("text"), kHistoryKey);
  const int current = frame_.GetSevoView().GetCurrentPage();
  // When the user has turned to another page, the search begins there and not at the old match.
  const bool goesOn = same && page_ == current && !matches_.empty();
  // With 3 matches and current_ 2, forward asks 3 < 3 and goes on to the next page. Backward, 0 is
  // tested first, for current_ - 1 would wrap round to a huge number.
  if (goesOn && (forward ? current_ + 1 < matches_.size() : current_ > 0))
    return show(page_, forward ? current_ + 1 : current_ - 1);
  searchFrom(goesOn ? current + (forward ? 1 : -1) : current, forward);
}

// Once round the document.
void CFindDialog::searchFrom(int start, bool forward) {
  const int count = dkDocGetPageCount(GetActiveDKDoc());
  auto* status = Item<QLabel>("status");
  {
    CProgressDialog progress(translated("Find"), this);
    // Takes as many steps as there are pages. Of 5 pages, from index 3 forward it goes 3, 4, 0, 1,
    // 2, so a search that left page 2 ends there and finds a sole match again.
    for (int i = 0; i < count; ++i) {
      // The remainder of a negative number is negative in C++, hence the second step: from 0
      // backward with 10 pages, -1 % 10 is -1, plus 10 is 9. A start equal to count becomes 0.
      const int page = ((start + (forward ? i : -i)) % count + count) % count;
      // Going backward, the last match of a page is the nearest one.
      if (searchPage(page)) return show(page, forward ? 0 : matches_.size() - 1);
      if (progress.progress().Add(100.0 / count)) {
        vnkErrorClear();
        forget();
        return status->clear();  // stopped: it may well be on the pages that were not searched
      }
    }
  }
  showNothing();
}

void CFindDialog::showNothing() {
  forget();
  Item<QLabel>("status")->setText(translated("'%1' was not found.").arg(QString::fromStdU16String(search_.text)));
}

void CFindDialog::show(int page, std::size_t match) {
  current_ = match;
  // There is a first box, for searchPage keeps no match without one.
  const Rect& box = matches_[match].front();
  CTalvekSevoView& view = frame_.GetSevoView();
  if (page != view.GetCurrentPage()) frame_.GoToPage(page);
  // Page coordinates grow upwards, so the bottom edge is the origin and top minus bottom the
  // height, which keeps it positive.
  const QRectF place(box.left, box.bottom, box.right - box.left, box.top - box.bottom);
  view.EnsureRectVisible(page, place, isVisible() ? frameGeometry() : QRect());
  // At the ends of the document there is nothing left to scroll.
  const QRect seen = view.PageRectToClient(page, place);
  if (isVisible()) moveWindowOff(*this, seen.translated(view.viewport()->mapToGlobal(QPoint())));
  view.viewport()->update();
  Item<QLabel>("status")->setText(
      translated("Page %1: %2 of %3").arg(GetPageName(GetActiveDKDoc(), page)).arg(match + 1).arg(matches_.size()));
}

// ---- Replace

// The match that is shown, and then on to the next one; without one it only finds.
void CFindDialog::replace() {
  if (!replacing_) return Open(true);
  if (!frame_.GetSevoView().LeaveEditingState()) return;  // what was typed on the page may change its matches
  // The marks must belong to what the controls say now. Otherwise the first press finds and shows
  // a match, and the next one replaces it.
  const bool shown = page_ >= 0 && !matches_.empty() && getSearch() == search_;
  if (!shown) return FindNext();
  if (!frame_.GetActiveDocument().MayEditPage(page_)) return;
  // Copied, for forget() may run during the edit, setting page_ to -1 and emptying matches_. The
  // numbers of the box go into what before the edit for the same reason.
  const int index = page_;
  const std::size_t current = current_;
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
  const DKPageText text = vnkPageGetText(page);
  // The marks hold no text ranges, so the page is searched again and the range with the same
  // number taken. If there are now too few, it goes on finding.
  const std::vector<DKTextRange> found = dkPageTextFind(text, search_);
  if (current >= found.size()) return FindNext();
  SaveComboHistory(*Item<QComboBox>("replacement"), kReplacementKey);
  const istr replacement = Item<QComboBox>("replacement")->currentText().toStdU16String();
  const Rect& box = matches_[current].front();
  const DocChange what{DocChange::Look | DocChange::Text, index, index,
                       QRectF(box.left, box.bottom, box.width(), box.height())};
  bool left = false;
  // A match that can't be replaced because it runs over several texts is no failure: left notes
  // it, the error is cleared and 0 goes back, so the edit doesn't report one.
  const auto change = [&] {
    const int error = dkPageTextReplace(page, text, found[current], written(text, found[current], replacement));
    left = error && vnkErrorCode() == VNK_NOT_IN_SCOPE;
    if (left) vnkErrorClear();
    return left ? 0 : error;
  };
  if (!frame_.GetActiveDocument().Edit("Replace", DK_PERM_MODIFY, what, change, "The text could not be changed."))
    return;
  if (left) {
    // FindNext writes its own status, so the message has to come after it.
    FindNext();
    return Item<QLabel>("status")->setText(translated("Left unchanged, for it runs over several texts: %1").arg(1));
  }
  // What was written may hold the searched text again: go on behind it.
  const std::size_t again = dkPageTextFind({replacement, {}, {}}, search_).size();
  if (searchPage(index) && current + again < matches_.size()) return show(index, current + again);
  searchFrom(index + 1, true);
}

// Who looks for any capitals wants those of the place that is found.
istr CFindDialog::written(const DKPageText& text, const DKTextRange& range, istrview replacement) const {
  if (search_.matchCase) return istr(replacement);
  // The range is cut out of the page's text as the pattern for the capitals. With matchCase the
  // replacement stays as it was typed.
  return istrTakeCapitals(replacement, istrview(text.text).substr(range.first, range.length));
}

// From the end, so that the places before it stay what they are.
int CFindDialog::replaceOnPage(int index, istrview replacement, int& replaced, int& left) {
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
  if (!page) return 0;
  const DKPageText text = vnkPageGetText(page);
  std::vector<DKTextRange> found = dkPageTextFind(text, search_);
  if (!dkPageGetContent(page)->complete) {  // it would lose the rest when it is written anew
    left += static_cast<int>(found.size());
    found.clear();
  }
  int error = 0;
  // With matches at 10 and 50, the one at 50 is changed first and 10 still holds, so one reading
  // of the text serves the whole page. A match over several texts is counted and passed over;
  // another error ends the loop.
  for (auto range = found.rbegin(); range != found.rend() && !error; ++range) {
    if (!dkPageTextReplace(page, text, *range, written(text, *range, replacement)))
      ++replaced;
    else if (vnkErrorCode() == VNK_NOT_IN_SCOPE)
      ++left;
    else
      error = vnkErrorCode();
  }
  // Let go page by page, so that a long document is not held in memory as a whole.
  frame_.GetSevoView().ReleasePage(index);
  return error;
}

void CFindDialog::replaceAll() {
  DKDoc* doc = GetActiveDKDoc();
  search_ = getSearch();
  if (search_.text.empty() || !frame_.GetSevoView().LeaveEditingState()) return;
  SaveComboHistory(*Item<QComboBox>("text"), kHistoryKey);
  SaveComboHistory(*Item<QComboBox>("replacement"), kReplacementKey);
  const istr replacement = Item<QComboBox>("replacement")->currentText().toStdU16String();
  const int count = dkDocGetPageCount(doc);
  int replaced = 0, left = 0;
  DocChange what{DocChange::Look | DocChange::Text};
  const auto change = [&] {
    int error = 0;
    CProgressDialog progress(translated("Replace All"), this);
    for (int page = 0; page < count && !error; ++page) {
      const int before = replaced;
      error = replaceOnPage(page, replacement, replaced, left);
      // Widens the extent to the pages that really changed: replacements on pages 2 and 5 leave
      // first at 2 and last at 5. A negative first means that none has changed yet.
      if (replaced > before) what.last = page;
      if (replaced > before && what.first < 0) what.first = page;
      // A stop becomes an error, which ends the loop and tells Edit that the change did not run to
      // its end.
      if (!error && progress.progress().Add(100.0 / count)) error = vnkErrorSet(VNK_CANCEL);
    }
    QString result = translated("%1 changes").arg(replaced);
    if (left) result += u'\n' + translated("Left unchanged, for it runs over several texts: %1").arg(left);
    Item<QLabel>("status")->setText(result);
    return error;
  };
  frame_.GetActiveDocument().Edit("Replace All", DK_PERM_MODIFY, what, change, "The text could not be changed.");
  forget();
}

void CFindDialog::paint(QPainter& painter, int page) const {
  if (page != page_) return;
  // Multiplying colours the white paper and leaves black letters black, so the text stays readable
  // under the marks.
  painter.setCompositionMode(QPainter::CompositionMode_Multiply);
  for (std::size_t i = 0; i < matches_.size(); ++i) {
    for (const Rect& box : matches_[i]) {
      // Turned into window coordinates at each painting, since scrolling and zooming move the
      // place.
      const QRectF place(box.left, box.bottom, box.right - box.left, box.top - box.bottom);
      painter.fillRect(frame_.GetSevoView().PageRectToClient(page, place),
                       i == current_ ? QColor(255, 170, 60) : QColor(255, 240, 120));
    }
  }
  // Put back, for the painter belongs to the view and may be used for more after this.
  painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
}
